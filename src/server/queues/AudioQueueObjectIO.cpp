#include <algorithm>

#include "server/queues/AudioQueueObject.h"
#include "utility/HvHostTimeBase.h"

// What the I/O thread of the node does with a queue. It waits for nobody: while somebody else changes the queue, the
// queue is silent.

UInt32 AudioQueueObject::DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers,
                                       bool handOverAllowed, SInt64& outSampleTime) {
  const RenderGate::Pass pass(mRenderGate);
  if (pass != RenderGate::kOpen) return kDequeue_NoData;
  mClock.BeginCycle(nodeTime.sampleTime, frames);
  ConverterConnection* converter = Converter();
  if (mIsPaused || mPendingFormatChanges != 0 || !converter) return kDequeue_NoData;

  ScheduledSlicePlayer& player = *converter->Player();
  const UInt32 result = player.Render(nodeTime, frames, buffers, handOverAllowed && !mIsOffline, outSampleTime);
  MeterBufferList(frames, result & kDequeue_NoData ? nullptr : &buffers);
  const bool hasNews = player.TakeBufferNotice() || mRunningNotice == kDue;
  if (hasNews || converter->NeedToConvert(mWorkQueue.GetHeadFacts(), mRefillThreshold)) WakeConverter();
  return result;
}

void AudioQueueObject::StartTimeResolved(SInt64 nodeSampleTime) {
  mClock.SetAnchor(nodeSampleTime);
  RunningNotice owed = kOwed;
  mRunningNotice.compare_exchange_strong(owed, kDue);
}

void AudioQueueObject::SliceBegins(const ScheduledSlice& slice) {
  for (const AudioQueueParameterEvent& event : slice.parameterEvents.values) {
    if (QueueParameters::IsKnown(event.parameterID)) SetParameterNow(event.parameterID, event.value);
  }
}

bool AudioQueueObject::EnqueueInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) {
  const RenderGate::Pass pass(mRenderGate);
  ConverterConnection* converter = pass == RenderGate::kOpen ? Converter() : nullptr;
  if (!converter) return true;
  if (mPendingFormatChanges == 0) {
    StoreInput(*converter->Input(), nodeTime, frames, buffers);
    MeterBufferList(frames, &buffers);
    if (converter->NeedToConvert(mWorkQueue.GetHeadFacts(), 0)) WakeConverter();
  } else {
    mClock.BeginCycle(nodeTime.sampleTime, frames);
  }
  return true;
}

void AudioQueueObject::StoreInput(InputRingBuffer& input, const XAudioTimeStamp& nodeTime, UInt32 frames,
                                  const AudioBufferList& buffers) {
  mClock.BeginCycle(nodeTime.sampleTime, frames);
  if (!mIsStarted || mIsPaused) return;
  const UInt64 start = mInputStartHostTime;
  UInt32 skipped = start == kStartNotKnown ? frames : 0;
  if (skipped == 0 && HasHostTime(nodeTime) && nodeTime.hostTime < start) {
    const Float64 early = HvHostTimeBase::ToSeconds(start - nodeTime.hostTime) * ioFormat.sampleRate;
    skipped = static_cast<UInt32>(std::min<Float64>(early, frames));
  }
  // Queue time goes on with the first frame that is stored.
  if (mInputBegins) mClock.SetAnchor(nodeTime.sampleTime + skipped - mPausePosition);
  if (skipped == frames) return;
  mInputBegins = false;
  if (skipped != 0 && mMeters) mMeters->Reset();
  input.StoreCycle(buffers, skipped, frames, nodeTime.sampleTime);
}
