#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "server/queues/AudioQueueObject.h"

// How a queue is rendered without a device, as fast as its codec can.

namespace {

constexpr UInt32 kSliceFrames = 512;
constexpr UInt32 kRateConverterFrames = 64;  // which a change of rate reads ahead

}  // namespace

void AudioQueueObject::SetOfflineRender(std::optional<OfflineFormat> format, std::shared_ptr<AQIONode> node) {
  if (isInput) Throw(kQueueError_WrongDirection);
  if (format && (!format->format.IsPCM() || !format->format.IsInterleaved())) Throw(kQueueError_FormatNotSupported);
  if (format) CheckFormat(false, format->format);
  if (!mIsOffline && !format && !node) return;
  StopAndTell();
  Disconnect();
  mIsOffline = false;
  mOfflineFormat.reset();
  mOfflineNode.reset();
  for (const UInt32 id : TakeOfflineCompletions()) mKeeper->OutputBufferDone(id);
  if (!format && !node) return;

  mIsOffline = true;
  mOfflineFormat = std::move(format);
  mOfflineNode = std::move(node);
  try {
    Connect();
  } catch (...) {
    mIsOffline = false;
    mOfflineFormat.reset();
    mOfflineNode.reset();
    throw;
  }
}

SInt64 AudioQueueObject::OfflineFramesAvailable(ConverterConnection& converter) {
  ScheduledSlicePlayer& player = *converter.Player();
  const SInt64 rendered = player.EndOfLastRender();
  return player.CurrentEndOfTimeline() - (rendered == kNoSampleTime ? 0 : rendered);
}

/// False when there are not that many frames, and none come for now.
bool AudioQueueObject::DecodeOffline(ConverterConnection& converter, SInt64 frames) {
  for (SInt64 available = OfflineFramesAvailable(converter); available < frames;) {
    const bool worked = RunConverter(0) == StepResult::kMore;
    const SInt64 before = std::exchange(available, OfflineFramesAvailable(converter));
    if (!worked && available <= before) return false;
  }
  return true;
}

AudioQueueObject::OfflineProspect AudioQueueObject::PreflightOfflineRender(Float64 renderSampleRate, SInt64 renderTime,
                                                                           UInt32 frames) {
  OfflineProspect prospect;
  prospect.isRunning = mIsStarted;
  if (!mIsStarted) return prospect;
  ConverterConnection& converter = Connect().GetConverter();
  const Float64 ratio = SampleRate() / renderSampleRate * mParameters.Get(kQueueParameter_PlayRate);
  const bool changesRate = ratio > 0 && ratio != 1;
  const SInt64 needed = changesRate ? SaturateTo<SInt64>(std::ceil(frames * ratio + kRateConverterFrames)) : frames;
  if (!DecodeOffline(converter, needed)) {
    prospect.isAtEnd = mWorkQueue.IsEmpty() && !mDecoder.HasLatchedTime() && mEndOfPlayedData != kNoSampleTime &&
                       mEndOfPlayedData <= renderTime;
  }

  SInt64 available = OfflineFramesAvailable(converter);
  if (changesRate) {
    available = SaturateTo<SInt64>(std::ceil(available / ratio));
    const AQCommand* head = mWorkQueue.Head();
    const bool isLast =
        prospect.isAtEnd ||
        (head && (head->endsTheStream || head->kind == AQCommand::kStop || head->kind == AQCommand::kDispose));
    if (!isLast) available -= kRateConverterFrames;
  }
  prospect.frames = static_cast<UInt32>(std::clamp<SInt64>(available, 0, UINT32_MAX));
  return prospect;
}

void AudioQueueObject::OfflineRender(const XAudioTimeStamp& time, AQBuffer& buffer, UInt32 frames) {
  if (!mIsOffline || !mOfflineFormat) Throw(kQueueError_WrongRenderMode);
  const HvStreamBasicDescription& format = mOfflineFormat->format;
  if (UInt64{frames} * format.bytesPerFrame > buffer.capacity) Throw(kParameterError);

  const ConverterHold hold(*this);
  ConverterConnection& converter = Connect().GetConverter();
  const AudioUnit renderer = Node().GetOfflineRenderer();
  if (!renderer) Throw(-1);

  AudioTimeStamp renderTime = ToAudioTimeStamp(time);
  const Float64 ratio = SampleRate() / format.sampleRate * mParameters.Get(kQueueParameter_PlayRate);
  buffer.byteSize = 0;
  for (UInt32 done = 0; done < frames;) {
    const UInt32 count = std::min(frames - done, kSliceFrames);
    const bool changesRate = ratio > 0 && ratio != 1;
    const SInt64 needed = changesRate ? SaturateTo<SInt64>(count * ratio + kRateConverterFrames) : count;
    // Without enough frames the rest is silence, unless more are to come.
    if (!DecodeOffline(converter, needed) && (!mWorkQueue.IsEmpty() || mDecoder.HasLatchedTime())) break;

    AudioBufferList output{1, {{format.channelsPerFrame, count * format.bytesPerFrame, buffer.data + buffer.byteSize}}};
    UInt32 flags = 0;
    ThrowIfError(AudioUnitRender(renderer, &flags, &renderTime, 0, count, &output));
    renderTime.sampleTime += count;
    done += count;
    buffer.byteSize = done * format.bytesPerFrame;
  }
}

std::vector<UInt32> AudioQueueObject::TakeOfflineCompletions() {
  if (ConverterConnection* converter = Converter()) {
    const ConverterHold hold(*this);
    TakeBackPlayed(*converter);
  }
  return std::exchange(mOfflineCompletions, {});
}
