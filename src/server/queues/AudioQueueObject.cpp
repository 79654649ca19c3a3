#include "server/queues/AudioQueueObject.h"

#include <algorithm>

#include "Quillon/QLData.h"
#include "Sonorix/AudioFormat.h"
#include "server/common/ClientFormat.h"
#include "utility/HvFormatter.h"
#include "utility/TextBuilder.h"
#include "utility/XLog.h"

namespace {

constexpr size_t kMostPropertyListeners = 4096;

bool CanConvert(bool encodes, UInt32 formatID) {
  const UInt32 property = encodes ? kFormatProperty_EncodableFormats : kFormatProperty_DecodableFormats;
  UInt32 size = 0;
  ThrowIfError(AudioFormatGetPropertyInfo(property, 0, nullptr, &size));
  std::vector<UInt32> formats(size / sizeof(UInt32));
  ThrowIfError(AudioFormatGetProperty(property, 0, nullptr, &size, formats.data()));
  return std::find(formats.begin(), formats.end(), formatID) != formats.end();
}

}  // namespace

HvStreamBasicDescription AudioQueueObject::CheckFormat(bool isInput, const HvStreamBasicDescription& format) {
  HvStreamBasicDescription::CommonPCMFormat samples;
  const bool isPlayable = isInput || !format.IsPCM() || format.IdentifyCommonPCMFormat(samples);
  const bool needsSeveralBuffers = format.IsPCM() && format.NumberBuffers() > 1;
  if (!isPlayable || needsSeveralBuffers) Throw(kQueueError_FormatNotSupported);
  return CheckClientFormat(
      format, {.refusal = kQueueError_FormatNotSupported, .rateMayBeOpen = !isInput, .samplesMayBeOpen = isInput});
}

AudioQueueObject::AudioQueueObject(std::shared_ptr<AudioQueueKeeper> keeper, bool isInput,
                                   const AudioStreamBasicDescription& format, UInt32 flags)
    : AQIONodeClient(keeper->ClientProcess(), isInput),
      mFlags(flags),
      mDataFormat(CheckFormat(isInput, format)),
      mKeeper(std::move(keeper)),
      mWorkQueue(mKeeper->ClientMemory()),
      mDevice(UsualDevice()) {
  if (!PassesThrough() && !mDataFormat.IsPCM() && !CanConvert(isInput, mDataFormat.formatID)) {
    Throw(kQueueError_FormatNotSupported);
  }
}

void AudioQueueObject::Dispose() {
  if (std::exchange(mIsDisposed, true)) return;
  FadeOut();  // while the converter thread still feeds it
  mIsDisposing = true;
  const ConverterHold hold(*this);
  CatchStatus(0, 0, [this] {
    Stop(true);
    return kNoError;
  });
  Disconnect();
  mBuffers.clear();
  mKeeper->Disposed();
}

bool AudioQueueObject::ScheduleDisposal() {
  Dispose();
  return true;
}

AQBuffer& AudioQueueObject::AllocateBuffer(UInt32 capacity, UInt32 descriptionCapacity) {
  return AddBuffer(
      std::make_unique<AQBuffer>(capacity, descriptionCapacity, mKeeper->ClientUser(), mKeeper->ClientMemory()));
}

AQBuffer& AudioQueueObject::AllocateBuffer(UInt32 capacity, void* data, UInt32 descriptionCapacity,
                                           AudioStreamPacketDescription* descriptions) {
  return AddBuffer(std::make_unique<AQBuffer>(capacity, data, descriptionCapacity, descriptions));
}

AQBuffer& AudioQueueObject::AddBuffer(std::unique_ptr<AQBuffer> buffer) {
  MeasureBuffer(*buffer);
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

void AudioQueueObject::EnqueueCommand(AQCommand command, UInt32 byteSize) {
  AQBuffer& buffer = *command.buffer;
  const UInt32 previousSize = std::exchange(buffer.byteSize, byteSize);  // the converter thread may take it at once
  ++buffer.enqueueCount;
  try {
    mWorkQueue.Add(std::move(command));
  } catch (...) {
    --buffer.enqueueCount;
    buffer.byteSize = previousSize;
    throw;
  }
}

void AudioQueueObject::EnableMetering(bool enable) {
  Connect();
  auto meters = enable ? std::make_unique<LevelMeters>(mDataFormat.channelsPerFrame, SampleRate()) : nullptr;
  const IOHold io(*this);
  mMeters.swap(meters);
}

void AudioQueueObject::SetConverterError(OSStatus error) {
  OSStatus none = kNoError;
  if (mConverterError.compare_exchange_strong(none, error)) PropertyChanged(kQueueProperty_ConverterError);
}

void AudioQueueObject::AddPropertyListener(UInt32 propertyID) {
  const std::lock_guard lock(mPropertyListenerMutex);
  if (mListenedProperties.size() >= kMostPropertyListeners) Throw(kMemoryFullError);
  mListenedProperties.push_back(propertyID);
}

void AudioQueueObject::RemovePropertyListener(UInt32 propertyID) {
  const std::lock_guard lock(mPropertyListenerMutex);
  const auto found = std::find(mListenedProperties.begin(), mListenedProperties.end(), propertyID);
  if (found != mListenedProperties.end()) mListenedProperties.erase(found);
}

void AudioQueueObject::PropertyChanged(UInt32 propertyID) {
  if (mIsDisposing) return;
  const std::lock_guard lock(mPropertyListenerMutex);
  if (std::find(mListenedProperties.begin(), mListenedProperties.end(), propertyID) != mListenedProperties.end()) {
    mKeeper->PropertyChanged(propertyID);
  }
}

char* AudioQueueObject::AQIONodeClientDescription(char* buffer, UInt32 size) const {
  TextBuilder text(buffer, size);
  text.Add("<AudioQueueObject@%p; ", static_cast<const void*>(this));
  if (name.empty()) {
    text.Add("%s; pid=%d>", isInput ? "rec" : "play", mKeeper->ClientProcess());
  } else {
    text.Add("%.128s>", name.c_str());
  }
  return buffer;
}

void AudioQueueObject::PrintObject(FILE* file) {
  char description[256];
  std::fprintf(file, "%s\n", AQIONodeClientDescription(description, sizeof description));
  std::fprintf(file, "  isInput=%d, isRunning=%d, isStarted=%d, isPaused=%d\n", isInput, isRunning.load(),
               mIsStarted.load(), mIsPaused.load());
  std::fprintf(file, "  Audio device: '%s'", mDevice.c_str());
  if (mNode) {
    std::fprintf(file, ", %u channels, sr=%.f Hz", Node().GetDeviceNumberChannels(isInput),
                 Node().GetDeviceSampleRate());
  }
  std::fprintf(file, "\n");
  PrintFormat(file);
  std::fprintf(file, "  Decode buffer: %u frames\n", Converter().decodeAhead.buffer);
  std::fprintf(file, "  Parameters:\n    Volume:                %7.3f\n", mParameters.Get(kQueueParameter_Volume));
  std::fprintf(file, "  Buffers:\n");
  for (const auto& [id, buffer] : mBuffers) {
    std::fprintf(file, "    [%3u] : %u bytes (capacity %u) @ %p", id, buffer->byteSize, buffer->capacity,
                 static_cast<void*>(buffer->data));
    if (!buffer->descriptions.empty()) std::fprintf(file, "; %zu packet descriptions", buffer->descriptions.size());
    std::fprintf(file, "; enqueue count=%d\n", buffer->enqueueCount.load());
  }
  std::fprintf(file, "  Commands:\n");
  int count = 0;
  mWorkQueue.ForEach([&](const AQCommand& command) {
    std::fprintf(file, "    [%d] : ", count++);
    command.Show(file);
  });
  if (count == 0) std::fprintf(file, "    (empty)\n");
}

void AudioQueueObject::PrintFormat(FILE* file) {
  std::fprintf(file, "  Data format: %s\n", HvFormatter(mDataFormat).get());
  if (mContentLayout.NumberChannels() != 0) {
    std::fprintf(file, "    channel layout: %s\n", HvFormatter(mContentLayout).get());
  }
  if (const QLRef& cookie = Converter().MagicCookie()) {
    std::fprintf(file, "    magic cookie: set, %zu bytes\n", QLDataGetLength(cookie));
  } else {
    std::fprintf(file, "    magic cookie: not set\n");
  }
}
