#include "server/queues/AQOfflineMixer.h"

#include <algorithm>

#include "Quillon/QLData.h"
#include "queue/protocol/QueuePropertyValues.h"
#include "server/common/ClientFormat.h"
#include "server/engine/VirtualAudioDevices.h"
#include "server/queues/AQServer.h"
#include "server/queues/PlaybackQueue.h"

namespace {

constexpr UInt32 kMostFrames = 16384;  // a render of the mix
constexpr UInt32 kMixSliceFrames = 512;
constexpr UInt32 kCompletionStep = 512;  // bytes
constexpr UInt64 kMostBlockBytes = 256 << 20;
constexpr size_t kMostStarts = 4096;
constexpr UInt32 kMixerProperty_SampleTime = SONORIX_4CC("qost");
/// Some queue has to be fed first.
constexpr OSStatus kNoDataYet = 9;

HvStreamBasicDescription MixFormatFor(const HvStreamBasicDescription& output) {
  using Format = HvStreamBasicDescription;
  const bool isFloat = MixEngineAlwaysFloat();
  return {output.sampleRate, isFloat ? Format::kFloat32 : Format::kInt16, output.channelsPerFrame, !isFloat};
}

}  // namespace

AQOfflineMixer::AQOfflineMixer(mach_port_t port, const MessageSender& sender, std::shared_ptr<ClientLimits> limits,
                               const HvStreamBasicDescription& output, const HvAudioChannelLayout& layout)
    : Client(port, sender),
      mLimits(std::move(limits)),
      mPlace(mLimits->queues, 1),
      mOutputFormat(CheckClientFormat(output, {.refusal = kQueueError_FormatNotSupported})),
      mMixFormat(MixFormatFor(output)),
      mDevice(std::make_shared<AQMEDevice>(mMixFormat, layout)),
      mMix("offline mix", mMixFormat),
      mBlock(sender.UserID()) {
  mMix.AllocateBuffers(kMostFrames * mMixFormat.bytesPerFrame);
  ThrowIfError(AudioConverterNew(&mMixFormat, &mOutputFormat, &mConverter));
}

AQOfflineMixer::~AQOfflineMixer() {
  for (const ConnectedQueue& queue : std::exchange(mQueues, {})) Detach(*queue.owner);
  if (mConverter) AudioConverterDispose(mConverter);
}

template <class Function>
bool AQOfflineMixer::With(const ConnectedQueue& queue, Function&& function) {
  const HvMutex::Locker lock(queue.owner->GetMutex());
  const auto object = queue.owner->GetQueue();
  if (object) function(*object);
  return object != nullptr;
}

AQOfflineMixer::ConnectedQueue* AQOfflineMixer::Find(UInt32 queueID) {
  const auto found = std::find_if(mQueues.begin(), mQueues.end(),
                                  [=](const ConnectedQueue& queue) { return queue.owner->SerialNumber() == queueID; });
  return found == mQueues.end() ? nullptr : &*found;
}

// Properties

UInt32 AQOfflineMixer::GetPropertySize(UInt32 propertyID) {
  const HvMutex::Locker lock(mMutex);
  if (propertyID == kMixerProperty_SampleTime) return sizeof mSampleTime;
  UInt32 size = 0;
  ThrowIfError(AudioConverterGetPropertyInfo(mConverter, propertyID, &size, nullptr));
  return size;
}

QLRef AQOfflineMixer::GetProperty(UInt32 propertyID) {
  const HvMutex::Locker lock(mMutex);
  std::vector<UInt8> value(GetPropertySize(propertyID));
  if (propertyID == kMixerProperty_SampleTime) {
    std::memcpy(value.data(), &mSampleTime, sizeof mSampleTime);
    return AQSerializeProperty(propertyID, value);
  }
  auto size = static_cast<UInt32>(value.size());
  ThrowIfError(AudioConverterGetProperty(mConverter, propertyID, &size, value.data()));
  value.resize(std::min<size_t>(size, value.size()));
  return AQSerializeOwnedProperty(propertyID, value);
}

void AQOfflineMixer::SetProperty(UInt32 propertyID, ByteSpan data) {
  if (data.size() > kMostPropertyBytes) Throw(kMemoryFullError);
  const HvMutex::Locker lock(mMutex);
  if (propertyID == kMixerProperty_SampleTime) {
    UInt32 size = sizeof mSampleTime;
    AQDeserializeProperty(propertyID, data, &mSampleTime, size);
    return;
  }
  const MarshalledValue value = AQDeserializeProperty(propertyID, data);
  ThrowIfError(AudioConverterSetProperty(mConverter, propertyID, static_cast<UInt32>(value.Bytes().size()),
                                         value.Bytes().data()));
}

// Queues

void AQOfflineMixer::Reset(SInt64 sampleTime) {
  const HvMutex::Locker lock(mMutex);
  for (ConnectedQueue& queue : mQueues) {
    With(queue, [](AudioQueueObject& object) {
      if (object.Stop(true) == AudioQueueObject::kStopped) object.PropertyChanged(kQueueProperty_IsRunning);
    });
    queue.hasStarted = false;
    queue.end.reset();
  }
  mDevice->Reset();
  AudioConverterReset(mConverter);
  mStarts.clear();
  mIsAtEnd = false;
  mSampleTime = sampleTime;
}

void AQOfflineMixer::ConnectQueue(const std::shared_ptr<AudioQueueOwner>& owner) {
  std::shared_ptr<AQOfflineMixer> previous;
  {
    const HvMutex::Locker lock(mMutex);
    if (Find(owner->SerialNumber())) Throw(kParameterError);
    ConnectedQueue queue{owner};
    const bool isThere = With(queue, [&](AudioQueueObject& object) {
      object.Playback().SetOfflineRender(std::nullopt, mDevice);
      previous = std::exchange(owner->mixer, weak_from_this()).lock();
    });
    if (!isThere) Throw(kQueueError_Gone);
    mQueues.push_back(std::move(queue));
  }
  if (previous) previous->ForgetQueue(owner->SerialNumber());
}

void AQOfflineMixer::DisconnectQueue(AudioQueueOwner& owner) {
  if (const auto mixer = Detach(owner)) mixer->ForgetQueue(owner.SerialNumber());
}

std::shared_ptr<AQOfflineMixer> AQOfflineMixer::Detach(AudioQueueOwner& owner) {
  const HvMutex::Locker lock(owner.GetMutex());
  if (const auto queue = owner.GetQueue()) queue->Playback().SetOfflineRender(std::nullopt, nullptr);
  return std::exchange(owner.mixer, {}).lock();
}

void AQOfflineMixer::ForgetQueue(UInt32 queueID) {
  const HvMutex::Locker lock(mMutex);
  std::erase_if(mQueues, [=](const ConnectedQueue& queue) { return queue.owner->SerialNumber() == queueID; });
  std::erase_if(mStarts, [=](const ScheduledStart& start) { return start.queueID == queueID; });
}

void AQOfflineMixer::ScheduleQueueStart(UInt32 queueID, const XAudioTimeStamp& time) {
  if (time.flags != kAudioTimeStamp_SampleTimeValid) Throw(kParameterError);
  const HvMutex::Locker lock(mMutex);
  if (mStarts.size() >= kMostStarts) Throw(kMemoryFullError);
  const auto place = std::find_if(mStarts.begin(), mStarts.end(),
                                  [&](const ScheduledStart& start) { return start.sampleTime >= time.sampleTime; });
  mStarts.insert(place, {queueID, time.sampleTime});
}

// Rendering

void AQOfflineMixer::StartDueQueues() {
  while (!mStarts.empty() && mStarts.front().sampleTime <= mSampleTime) {
    const UInt32 queueID = mStarts.front().queueID;
    mStarts.pop_front();
    // No render goes past a start: the next frame is the one.
    if (const ConnectedQueue* queue = Find(queueID)) {
      With(*queue, [](AudioQueueObject& object) { object.Start({}); });
    }
  }
}

SInt64 AQOfflineMixer::FramesAvailable(UInt32 wanted, bool& outAllEnded) {
  SInt64 available = kMostFrames;
  outAllEnded = true;
  for (ConnectedQueue& queue : mQueues) {
    if (queue.end) continue;
    PlaybackQueue::OfflineProspect prospect;
    With(queue, [&](AudioQueueObject& object) {
      prospect = object.Playback().PreflightOfflineRender(mMixFormat.sampleRate, wanted);
    });
    if (!prospect.isRunning) {
      if (queue.hasStarted) {
        queue.end = 0;
      } else {
        outAllEnded = false;
      }
      continue;
    }
    queue.hasStarted = true;
    if (prospect.isAtEnd) {
      queue.end = mSampleTime + prospect.frames;
    } else {
      outAllEnded = false;
      available = std::min<SInt64>(available, prospect.frames);
    }
  }
  return available;
}

OSStatus AQOfflineMixer::RenderPCM(UInt32& ioFrames, AudioBufferList& output) {
  const UInt32 wanted = std::exchange(ioFrames, 0);
  for (AudioBuffer& buffer : Buffers(output)) buffer = {buffer.numberChannels, 0, nullptr};
  StartDueQueues();
  bool allEnded = false;
  SInt64 frames = FramesAvailable(std::min(wanted, kMostFrames), allEnded);
  if (frames == 0) return kNoDataYet;

  if (allEnded || !mStarts.empty()) {
    SInt64 end = mSampleTime + frames;
    if (allEnded && mStarts.empty()) {
      SInt64 last = mSampleTime;
      for (const ConnectedQueue& queue : mQueues) last = std::max(last, queue.end.value_or(0));
      end = std::min(end, last);
    }
    if (!mStarts.empty()) end = std::min(end, mStarts.front().sampleTime);
    if (end <= mSampleTime) {
      mIsAtEnd = true;
      return kNoError;
    }
    frames = end - mSampleTime;
  }
  frames = std::min<SInt64>(frames, wanted);

  const UInt32 bytesPerFrame = mMixFormat.bytesPerFrame;
  BufferListStorage slice(mMixFormat);
  UInt32 done = 0;
  // Only the first slice may be a short one: a rest waits for the next call.
  while (done < frames && (done == 0 || frames - done >= kMixSliceFrames)) {
    const auto count = static_cast<UInt32>(std::min<SInt64>(frames - done, kMixSliceFrames));
    for (UInt32 i = 0; i < mMixFormat.NumberBuffers(); ++i) {
      auto* mix = static_cast<UInt8*>(mMix.GetBufferList().buffers[i].data);
      slice[i] = {mMixFormat.ChannelsPerBuffer(), count * bytesPerFrame, mix + done * bytesPerFrame};
    }
    AudioTimeStamp time{};
    time.sampleTime = static_cast<Float64>(mSampleTime);
    time.flags = kAudioTimeStamp_SampleTimeValid;
    UInt32 flags = 0;
    const OSStatus status = AudioUnitRender(mDevice->GetOfflineRenderer(), &flags, &time, 0, count, &slice.List());
    if (status != kNoError) return status;
    mSampleTime += count;
    done += count;
  }
  for (UInt32 i = 0; i < output.numberBuffers; ++i) {
    output.buffers[i].data = mMix.GetBufferList().buffers[i].data;
    output.buffers[i].dataByteSize = done * bytesPerFrame;
  }
  ioFrames = done;
  return kNoError;
}

OSStatus AQOfflineMixer::EncoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                          AudioStreamPacketDescription**, void* mixer) {
  return CatchStatus(kMemoryFullError, -1,
                     [&] { return static_cast<AQOfflineMixer*>(mixer)->RenderPCM(*ioPackets, *ioData); });
}

std::vector<UInt32> AQOfflineMixer::TakeCompletions() {
  std::vector<UInt32> words;
  for (const ConnectedQueue& queue : mQueues) {
    std::vector<UInt32> buffers;
    With(queue, [&](AudioQueueObject& object) { buffers = object.Playback().TakeOfflineCompletions(); });
    if (buffers.empty()) continue;
    words.push_back(queue.owner->SerialNumber());
    words.push_back(static_cast<UInt32>(buffers.size()));
    words.insert(words.end(), buffers.begin(), buffers.end());
  }
  words.push_back(0);
  return words;
}

AQOfflineMixer::Rendered AQOfflineMixer::Render(UInt32 bytesPerBuffer, bool wantsDescriptions, UInt32 packets) {
  const HvMutex::Locker lock(mMutex);
  const UInt32 descriptionCapacity = wantsDescriptions ? packets : 0;
  const UInt64 size = SharedAudioBufferList::BlockSize(mOutputFormat.NumberBuffers(), bytesPerBuffer,
                                                       descriptionCapacity, mCompletionBytes);
  if (size > kMostBlockBytes) Throw(kMemoryFullError);
  if (size > mBlock.Size()) {
    mBlockShare = {mLimits->memory, size};  // the old block counts until there is room for the new one
  }
  AudioBufferList* list = nullptr;
  AudioStreamPacketDescription* descriptions = nullptr;
  ThrowIfError(
      mBlock.PrepareToWrite(mOutputFormat, bytesPerBuffer, descriptionCapacity, list, descriptions, mCompletionBytes));

  Rendered rendered;
  rendered.packets = packets;
  const OSStatus status =
      AudioConverterFillComplexBuffer(mConverter, EncoderInputProc, this, &rendered.packets, list, descriptions);
  // What was played stays with the queues: the next render tells of it.
  if (status != kNoError && status != kNoDataYet) Throw(status);
  mBlock.SetFilled(list->buffers[0].dataByteSize, wantsDescriptions ? rendered.packets : 0);

  rendered.completions = TakeCompletions();
  const std::span<UInt8> room = mBlock.GetExtraBytes();
  const ByteSpan words(reinterpret_cast<const UInt8*>(rendered.completions.data()), rendered.completions.size() * 4);
  if (words.size() <= room.size()) {
    std::copy(words.begin(), words.end(), room.begin());
    rendered.completions.clear();
  } else {
    std::fill_n(room.begin(), std::min<size_t>(room.size(), sizeof(UInt32)), 0);
    mCompletionBytes += kCompletionStep;
  }
  rendered.block = mBlock.GetToken();
  rendered.isAtEnd = mIsAtEnd && (mOutputFormat.IsPCM() || rendered.packets == 0);  // an encoder holds packets back
  return rendered;
}
