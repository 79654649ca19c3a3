#include <algorithm>

#include "platform/Saturate.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

// How a client's buffers come into a queue and go back.

namespace {

constexpr size_t kMostOfflineCompletions = 0x10000;

UInt32 CheckFrames(UInt64 frames) {
  if (frames > INT32_MAX) Throw(kParameterError);
  return static_cast<UInt32>(frames);
}

/// What is left to hear of a buffer.
UInt32 NetFrames(const AQCommand& command) {
  const UInt64 trimmed = UInt64{command.trimAtStart} + command.trimAtEnd;
  return trimmed > command.frames ? command.frames : command.frames - static_cast<UInt32>(trimmed);
}

}  // namespace

AQBuffer& AudioQueueObject::AllocateBuffer(UInt32 capacity, UInt32 descriptionCapacity) {
  return AddBuffer(
      std::make_unique<AQBuffer>(capacity, descriptionCapacity, mKeeper->ClientUser(), mKeeper->ClientMemory()));
}

AQBuffer& AudioQueueObject::AllocateBuffer(UInt32 capacity, void* data, UInt32 descriptionCapacity,
                                           AudioStreamPacketDescription* descriptions) {
  return AddBuffer(std::make_unique<AQBuffer>(capacity, data, descriptionCapacity, descriptions));
}

AQBuffer& AudioQueueObject::AddBuffer(std::unique_ptr<AQBuffer> buffer) {
  if (isInput) {
    const UInt32 packetBytes = mDataFormat.bytesPerPacket != 0 ? mDataFormat.bytesPerPacket : mMaximumPacketSize;
    const UInt32 packets = packetBytes != 0 ? buffer->capacity / packetBytes : 0;
    if (packets == 0) Throw(kParameterError);
    const auto descriptions = static_cast<UInt32>(buffer->descriptions.size());
    buffer->packetCapacity = descriptions != 0 ? std::min(packets, descriptions) : packets;
    buffer->frameCapacity = mDataFormat.bytesPerFrame != 0 ? buffer->capacity / mDataFormat.bytesPerFrame
                                                           : mDataFormat.framesPerPacket * packets;
  }
  const UInt32 id = buffer->id;
  return *(mBuffers[id] = std::move(buffer));
}

AQBuffer& AudioQueueObject::FindBufferByID(UInt32 id) {
  const auto found = mBuffers.find(id);
  if (found == mBuffers.end()) Throw(kParameterError);
  return *found->second;
}

void AudioQueueObject::FreeBuffer(UInt32 id) {
  const AQBuffer& buffer = FindBufferByID(id);
  if (buffer.enqueueCount > 0) {
    XLog::Log(3, "AudioQueueObject::FreeBuffer: buffer %u has enqueue count of %d", id, buffer.enqueueCount.load());
    Throw(kQueueError_BufferEnqueued);
  }
  mBuffers.erase(id);
}

AQCommand AudioQueueObject::MakeBufferCommand(AQBuffer& buffer, const Enqueueing& what) const {
  AQCommand command{.kind = AQCommand::kBuffer, .buffer = &buffer, .startTime = Sane(what.startTime)};
  if (isInput) {
    if (buffer.enqueueCount > 0) {
      XLog::Log(3, "AudioQueueEnqueueBuffer: invalid attempt to enqueue buffer %u a second time", buffer.id);
      Throw(kParameterError);
    }
    return command;
  }
  if (what.byteSize == 0) Throw(kQueueError_EmptyBuffer);
  if (what.byteSize > buffer.capacity || what.descriptionsInBuffer > buffer.descriptions.size()) Throw(kParameterError);

  // The client can change its buffer at any time: descriptions are copied before they are checked.
  const UInt32 packetBytes = mDataFormat.bytesPerPacket;
  if (packetBytes == 0 || mDataFormat.framesPerPacket == 0) {
    const auto described =
        !what.descriptions.empty() ? what.descriptions : buffer.descriptions.first(what.descriptionsInBuffer);
    command.descriptions.assign(described.begin(), described.end());
  }
  UInt64 variableFrames = 0;
  for (const AudioStreamPacketDescription& packet : command.descriptions) {
    if (packet.startOffset < 0 || packet.startOffset > what.byteSize ||
        packet.dataByteSize > what.byteSize - packet.startOffset) {
      Throw(kParameterError);
    }
    variableFrames += packet.variableFramesInPacket;
  }
  command.packets =
      packetBytes != 0 && command.descriptions.empty() ? what.byteSize / packetBytes : command.descriptions.size();
  command.frames = CheckFrames(mDataFormat.framesPerPacket != 0 ? UInt64{mDataFormat.framesPerPacket} * command.packets
                                                                : variableFrames);

  // Negative numbers of frames become more than a buffer can have.
  command.trimAtStart = static_cast<UInt32>(what.trimAtStart);
  command.trimAtEnd = static_cast<UInt32>(what.trimAtEnd);
  command.parameterEvents.memory = {mKeeper->ClientMemory(), what.parameterEvents.size_bytes()};
  for (const AudioQueueParameterEvent& event : what.parameterEvents) {
    command.parameterEvents.values.push_back(
        {event.parameterID, QueueParameters::Check(event.parameterID, event.value)});
  }
  return command;
}

XAudioTimeStamp AudioQueueObject::EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) {
  if (mOfflineCompletions.size() >= kMostOfflineCompletions) Throw(kMemoryFullError);
  AQCommand command = MakeBufferCommand(buffer, what);
  const UInt32 netFrames = NetFrames(command);
  if (!isInput && !mIsOffline && mDecoder.FramesDecoded() == 0 && Converter()) {
    const ConverterHold hold(*this);
    const IOHold io(*this);
    Converter()->CheckChangeDecodeFormat();
  }

  XAudioTimeStamp actualStart;
  actualStart.sampleTime = kNoSampleTime;
  bool isTimed = isInput;
  if (!isInput) {
    const std::lock_guard lock(mExplicitStartLock);
    if (HasSampleTime(command.startTime) || HasHostTime(command.startTime)) {
      mExplicitStart = command.startTime;
      mFramesSinceExplicitStart = 0;
    }
    isTimed = HasSampleTime(mExplicitStart) || HasHostTime(mExplicitStart);
    if (isTimed) actualStart = TimeAfterExplicitStart();
  }

  ++buffer.enqueueCount;
  try {
    mWorkQueue.Add(std::move(command));
  } catch (...) {
    --buffer.enqueueCount;
    throw;
  }
  buffer.byteSize = isInput ? 0 : what.byteSize;
  if (isInput) {
    if (mIsStarted) WakeConverter();
    return actualStart;
  }
  if (mIsPrimed) ConvertSoon();

  if (!isTimed && mIsStarted && !mIsPrimed) {
    // The buffer has been accepted: after a failure it comes back like the others.
    CatchStatus(0, 0, [&] {
      Prime(netFrames);
      return kNoError;
    });
    const std::lock_guard lock(mExplicitStartLock);
    if (HasSampleTime(mExplicitStart)) actualStart = mExplicitStart;
  }
  {
    const std::lock_guard lock(mExplicitStartLock);
    mFramesSinceExplicitStart += netFrames;
  }
  CompleteTime(actualStart);
  return actualStart;
}

XAudioTimeStamp AudioQueueObject::TimeAfterExplicitStart() const {
  XAudioTimeStamp time = mExplicitStart;
  time.flags &= kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
  time.sampleTime = HasSampleTime(time) ? time.sampleTime + mFramesSinceExplicitStart : kNoSampleTime;
  if (HasHostTime(time) && mDataFormat.sampleRate > 0) {
    time.hostTime += HvHostTimeBase::FromSeconds(mFramesSinceExplicitStart / mDataFormat.sampleRate);
  }
  return time;
}

/// Adds the host time to a queue time, or the other way round, while the queue runs.
void AudioQueueObject::CompleteTime(XAudioTimeStamp& time) {
  if (HasSampleTime(time) == HasHostTime(time) || mIsOffline || !mIsStarted || mIsPaused || !mConnection) return;
  if (!mClock.HasAnchor()) return;
  AudioTimeStamp result{};
  if (HasHostTime(time)) {
    result.flags = kAudioTimeStamp_SampleTimeValid;
    if (Node().DeviceTranslateTime(ToAudioTimeStamp(time), result) != kNoError) return;
    const SInt64 deviceTime = SaturateTo<SInt64>(result.sampleTime);
    time.sampleTime = timestampGenerator.DeviceTimeToIONodeTime(deviceTime, false) - mClock.Anchor();
  } else {
    result.flags = kAudioTimeStamp_HostTimeValid;
    const XAudioTimeStamp deviceTime = AtSampleTime(DeviceSampleTimeOf(time.sampleTime));
    if (Node().DeviceTranslateTime(ToAudioTimeStamp(deviceTime), result) != kNoError) return;
    time.hostTime = result.hostTime;
  }
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
}

void AudioQueueObject::EnqueueSilence(UInt32 options, SInt64 value) {
  if (isInput) Throw(kQueueError_WrongDirection);
  AQCommand silence{.kind = AQCommand::kSilence};
  silence.endsTheStream = options & kQueueSilence_EndsTheStream;
  if (options & kQueueSilence_Frames) {
    silence.frames = static_cast<UInt32>(std::clamp<SInt64>(value, 0, INT32_MAX));
  } else {
    silence.startTime = Sane(AtSampleTime(value));
  }
  mWorkQueue.Add({.kind = AQCommand::kFlush});
  mWorkQueue.Add(std::move(silence));
  WakeConverter();
}

void AudioQueueObject::ScheduleFlush() {
  mWorkQueue.Add({.kind = AQCommand::kFlush});
  if (isInput || mIsPrimed) WakeConverter();
}

void AudioQueueObject::HandBack(AQBuffer& buffer) {
  const UInt32 id = buffer.id;
  --buffer.enqueueCount;  // the client may free it as soon as he knows
  if (mIsDisposing) return;
  if (mIsOffline) {
    mOfflineCompletions.push_back(id);
  } else {
    mKeeper->OutputBufferDone(id);
  }
}

void AudioQueueObject::HandBackRecorded(AQBuffer& buffer, const XAudioTimeStamp& time, UInt32 packets,
                                        std::span<const AudioStreamPacketDescription> descriptions) {
  const UInt32 id = buffer.id;
  const UInt32 byteSize = buffer.byteSize;
  --buffer.enqueueCount;
  if (!mIsDisposing) mKeeper->InputBufferDone(id, byteSize, time, packets, descriptions);
}

void AudioQueueObject::TakeBackPlayed(ConverterConnection& converter) {
  ScheduledSlicePlayer* player = converter.Player();
  if (!player) return;
  for (ScheduledSlice* slice = player->TakePlayed(); slice;) {
    ScheduledSlice* next = slice->next;
    AQBuffer* buffer = slice->buffer;
    converter.FreeSlice(*slice);
    if (buffer) HandBack(*buffer);
    slice = next;
  }
}
