#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "server/queues/PlaybackQueue.h"

// How a queue is rendered without a device, as fast as its codec can.

namespace {

constexpr UInt32 kSliceFrames = 512;

/// How a queue's frames become those of a render.
class RateChange {
 public:
  RateChange(PlaybackQueue& queue, Float64 renderSampleRate) {
    const Float64 ratio = queue.SampleRate() / renderSampleRate * queue.GetParameter(kQueueParameter_PlayRate);
    if (ratio > 0) mRatio = ratio;
    if (mRatio != 1) mReadAhead = kOfflineReadAhead;
    if (queue.wantsTimePitch) mReadAhead += SaturateTo<SInt64>(queue.SampleRate() * kTimePitchSeconds);
  }

  /// The queue's frames for that many.
  SInt64 Needed(UInt32 frames) const { return SaturateTo<SInt64>(std::ceil(frames * mRatio)) + mReadAhead; }
  /// What the queue's frames are enough for, when more follow and when they are the last ones.
  UInt32 Possible(SInt64 available) const { return Count(std::floor((available - mReadAhead) / mRatio)); }
  UInt32 Rest(SInt64 available) const { return Count(std::ceil(available / mRatio)); }

 private:
  static UInt32 Count(Float64 frames) { return SaturateTo<UInt32>(std::max(frames, 0.0)); }

  Float64 mRatio = 1;  // how many frames of the queue make one
  SInt64 mReadAhead = 0;
};

}  // namespace

void PlaybackQueue::SetOfflineRender(std::optional<OfflineFormat> format, std::shared_ptr<AQIONode> node) {
  if (format && (!format->format.IsPCM() || !format->format.IsInterleaved())) Throw(kQueueError_FormatNotSupported);
  if (format) CheckFormat(false, format->format);
  if (!mIsOffline && !format && !node) return;
  if (mIsOffline || State() != QueueState::kStopped) StopAndTell();  // else what is enqueued is still to be played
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

SInt64 PlaybackQueue::OfflineFramesAvailable() {
  const SInt64 available = mDecoder.Player().FramesToRender();
  return available > 0 || !HasDecodedTheEnd() ? available : mDecoder.FramesOnTheirWay();
}

/// False when there are not that many frames, and none come for now.
bool PlaybackQueue::DecodeOffline(SInt64 frames) {
  for (SInt64 available = OfflineFramesAvailable(); available < frames;) {
    const bool worked = RunConverter() == StepResult::kMore;
    const SInt64 before = std::exchange(available, OfflineFramesAvailable());
    if (!worked && available <= before) return false;
  }
  return true;
}

/// Whether the player has the end of the sound. Only when nothing more could be decoded.
bool PlaybackQueue::HasDecodedTheEnd() {
  if (const AQCommand* next = mWorkQueue.Head()) return next->kind == AQCommand::kStop;
  return mDecoder.Player().StreamEnds() && !mDecoder.HasLatchedTime();
}

PlaybackQueue::OfflineProspect PlaybackQueue::PreflightOfflineRender(Float64 renderSampleRate, UInt32 frames) {
  if (!mIsStarted) return {};
  Connect();
  mDecoder.Open();
  const RateChange change(*this, renderSampleRate);
  const bool isLast = !DecodeOffline(change.Needed(frames)) && HasDecodedTheEnd();
  if (!mIsStarted) return {};  // that was the turn of a stop
  const SInt64 available = OfflineFramesAvailable();
  UInt32 possible = isLast ? 0 : change.Possible(available);
  // The client may wait for its last buffer before it enqueues the next one. One that it gets now may come again.
  const bool isWaiting = mWorkQueue.GetHeadFacts().kind != AQCommand::kBuffer && mOfflineCompletions.empty();
  if (possible == 0 && (isLast || isWaiting)) possible = change.Rest(available);
  return {.frames = possible, .isRunning = true, .isAtEnd = isLast && available <= 0};
}

void PlaybackQueue::OfflineRender(const XAudioTimeStamp& time, AQBuffer& buffer, UInt32 frames) {
  if (!mOfflineFormat) Throw(kQueueError_WrongRenderMode);
  const HvStreamBasicDescription& format = mOfflineFormat->format;
  if (UInt64{frames} * format.bytesPerFrame > buffer.capacity) Throw(kParameterError);

  const ConverterHold hold(*this);
  Connect();
  mDecoder.Open();
  const AudioUnit renderer = Node().GetOfflineRenderer();
  if (!renderer) Throw(-1);

  AudioTimeStamp renderTime = ToAudioTimeStamp(time);
  const RateChange change(*this, format.sampleRate);
  const bool wasStarted = mIsStarted;
  buffer.byteSize = 0;
  for (UInt32 done = 0; done < frames;) {
    UInt32 count = std::min(frames - done, kSliceFrames);
    if (!DecodeOffline(change.Needed(count))) {
      if (wasStarted && !mIsStarted) break;
      // Without enough frames the rest is silence, unless more are to come or the queue stops there.
      const bool stops = !mWorkQueue.IsEmpty() && HasDecodedTheEnd();
      if (stops) count = std::min(count, change.Rest(OfflineFramesAvailable()));
      if (count == 0 || (!stops && (!mWorkQueue.IsEmpty() || mDecoder.HasLatchedTime()))) break;
    }

    AudioBufferList output{1, {{format.channelsPerFrame, count * format.bytesPerFrame, buffer.data + buffer.byteSize}}};
    UInt32 flags = 0;
    ThrowIfError(AudioUnitRender(renderer, &flags, &renderTime, 0, count, &output));
    renderTime.sampleTime += count;
    done += count;
    buffer.byteSize = done * format.bytesPerFrame;
  }
  DecodeOffline(1);  // a stop comes with the last frame
}

std::vector<UInt32> PlaybackQueue::TakeOfflineCompletions() {
  {
    const ConverterHold hold(*this);
    mDecoder.TakeBackPlayed();
  }
  return std::exchange(mOfflineCompletions, {});
}
