#include "server/queues/AudioQueueObject.h"

#include <algorithm>
#include <cmath>

#include "Quillon/QLData.h"
#include "Sonorix/AudioFormat.h"
#include "server/common/ClientFormat.h"
#include "server/common/SessionCallbacks.h"
#include "utility/HvFormatter.h"
#include "utility/TextBuilder.h"
#include "utility/XLog.h"

namespace {

constexpr Float64 kDecodeBufferSeconds = 1.5;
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
  const bool isPlayable =
      isInput || !format.IsPCM() || (format.IdentifyCommonPCMFormat(samples) && format.NumberBuffers() == 1);
  if (!isPlayable) Throw(kQueueError_FormatNotSupported);
  return CheckClientFormat(
      format, {.refusal = kQueueError_FormatNotSupported, .rateMayBeOpen = !isInput, .samplesMayBeOpen = isInput});
}

AudioQueueObject::AudioQueueObject(std::shared_ptr<AudioQueueKeeper> keeper, bool isInput,
                                   const AudioStreamBasicDescription& format, UInt32 flags)
    : AQIONodeClient(keeper->ClientProcess(), isInput),
      mKeeper(std::move(keeper)),
      mFlags(flags),
      mDataFormat(CheckFormat(isInput, format)) {
  if (!PassesThrough() && !mDataFormat.IsPCM() && !CanConvert(isInput, mDataFormat.formatID)) {
    Throw(kQueueError_FormatNotSupported);
  }
  if (isInput) CompleteRecordingFormat();
  mDecodeBufferFrames = static_cast<UInt32>(SampleRate() * kDecodeBufferSeconds);
  mRefillThreshold = mMostFramesAtOnce = mDecodeBufferFrames / 3;
  mDevice = UsualDevice();
}

/// Clients may leave out what the encoder decides.
void AudioQueueObject::CompleteRecordingFormat() {
  UInt32 size = sizeof(AudioStreamBasicDescription);
  if (mDataFormat.IsPCM()) {
    ThrowIfError(AudioFormatGetProperty(kFormatProperty_FormatInfo, 0, nullptr, &size, &mDataFormat));
  }
  const HvStreamBasicDescription source(mDataFormat.sampleRate, HvStreamBasicDescription::kInt16,
                                        mDataFormat.channelsPerFrame, true);
  AudioConverterRef probe = nullptr;
  ThrowIfError(AudioConverterNew(&source, &mDataFormat, &probe));
  size = sizeof mMaximumPacketSize;
  AudioConverterGetProperty(probe, kConverterProperty_MaximumOutputPacketSize, &size, &mMaximumPacketSize);
  AudioStreamBasicDescription completed;
  size = sizeof completed;
  if (AudioConverterGetProperty(probe, kConverterProperty_DestinationFormat, &size, &completed) == kNoError) {
    mDataFormat = completed;
  }
  AudioConverterDispose(probe);
}

AudioQueueObject::~AudioQueueObject() { Dispose(); }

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
  const ConverterConnection* converter = Converter();
  if (isInput || !mIsStarted || mIsPaused || !converter || !converter->thread) {
    Dispose();
    return true;
  }
  try {
    mWorkQueue.Add({.kind = AQCommand::kFlush});
    mWorkQueue.Add({.kind = AQCommand::kDispose});
  } catch (...) {  // the client has no memory left for that
    Dispose();
    return true;
  }
  mIsDisposing = true;
  WakeConverter();
  return false;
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
  if (mName.empty()) {
    text.Add("%s; pid=%d>", isInput ? "rec" : "play", mKeeper->ClientProcess());
  } else {
    text.Add("%.128s>", mName.c_str());
  }
  return buffer;
}

void AudioQueueObject::PrintObject(FILE* file) {
  char description[256];
  std::fprintf(file, "%s\n", AQIONodeClientDescription(description, sizeof description));
  std::fprintf(file, "  isInput=%d, isRunning=%d, isStarted=%d, isPaused=%d\n", isInput, isRunning.load(),
               mIsStarted.load(), mIsPaused.load());
  std::fprintf(file, "  Audio device: '%s'", mDevice.c_str());
  if (mConnection) {
    std::fprintf(file, ", %u channels, sr=%.f Hz", Node().GetDeviceNumberChannels(isInput),
                 Node().GetDeviceSampleRate());
  }
  std::fprintf(file, "\n  Data format: %s\n", HvFormatter(mDataFormat).get());
  if (mContentLayout.NumberChannels() != 0) {
    std::fprintf(file, "    channel layout: %s\n", HvFormatter(mContentLayout).get());
  }
  if (mMagicCookie) {
    std::fprintf(file, "    magic cookie: set, %zu bytes\n", QLDataGetLength(mMagicCookie));
  } else {
    std::fprintf(file, "    magic cookie: not set\n");
  }
  if (isInput) std::fprintf(file, "    maximum output packet size: %u\n", mMaximumPacketSize);
  std::fprintf(file, "  Decode buffer: %u frames\n", mDecodeBufferFrames);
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
