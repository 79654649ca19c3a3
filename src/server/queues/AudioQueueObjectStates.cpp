#include <unistd.h>

#include <algorithm>

#include "platform/Saturate.h"
#include "server/common/MutedProcesses.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

// How a queue primes, starts, pauses and stops.

namespace {

constexpr Float64 kUsualPrimeSeconds = 0.25;
constexpr Float64 kMostSecondsAtOnce = 0.2;  // decoded in one step
constexpr Float64 kPrimeGraceSeconds = 0.5;
constexpr OSStatus kHardwareInUse = SONORIX_4CC("hwiu");

}  // namespace

QueueState AudioQueueObject::State() const {
  if (mIsStarted) {
    return mIsPaused ? QueueState::kPaused : mStopIsQueued ? QueueState::kStopping : QueueState::kRunning;
  }
  return mIsPrimed ? QueueState::kPrimed : QueueState::kStopped;
}

void AudioQueueObject::AcquirePlayResources() {
  ConverterConnection& converter = Connect().GetConverter();
  converter.AcquireHardwareCodec();
  OSStatus refused = kQueueError_HardwareCodecRefused;
  mConverterError.compare_exchange_strong(refused, kNoError);
  if (mDerivesDecodeAhead || !converter.HasHardwareToItself()) DeriveDecodeAhead(&converter);
  if (mIsOffline || converter.thread) return;
  AQConverterThread& thread = AQConverterManager::Get().AddQueueToThread(shared_from_this(), converter.HardwareName());
  const IOHold hold(*this);
  converter.thread = &thread;
}

void AudioQueueObject::DeriveDecodeAhead(const ConverterConnection* converter) {
  const UInt32 third = mDecodeBufferFrames / 3;
  if (!converter || converter->HasHardwareToItself()) {
    mMostFramesAtOnce = mRefillThreshold = third;
  } else {
    // Little at a time, so that the queues of a thread do not wait for each other.
    mMostFramesAtOnce = std::min(static_cast<UInt32>(SampleRate() * kMostSecondsAtOnce), third);
    mRefillThreshold = mDecodeBufferFrames - mMostFramesAtOnce;
  }
  mDerivesDecodeAhead = true;
}

void AudioQueueObject::LeaveConverterThread() {
  ConverterConnection* converter = Converter();
  if (!converter) return;
  if (converter->thread) {
    AQConverterThread* thread;
    {
      const IOHold hold(*this);
      thread = std::exchange(converter->thread, nullptr);
    }
    thread->RemoveQueue(*this);
  }
  converter->ReleaseHardwareCodec();
}

void AudioQueueObject::ReleasePlayResources() {
  if (mIsStarted) Throw(kQueueError_InvalidState);
  LeaveConverterThread();
}

UInt32 AudioQueueObject::Prime(UInt32 frames) {
  if (isInput) Throw(kQueueError_WrongDirection);
  const UInt32 target = mIsOffline    ? INT32_MAX
                        : frames != 0 ? std::min<UInt32>(frames, INT32_MAX)
                                      : static_cast<UInt32>(SampleRate() * kUsualPrimeSeconds);
  try {
    AcquirePlayResources();
    mDecoder.ForgetBlock();  // there may be room by now
    mPrimeRequest = mIsOffline ? 0 : target;
    mIsPrimed = true;
    const Float64 seconds = std::min(target, mDecodeBufferFrames) / SampleRate();
    const UInt64 end = HvHostTimeBase::GetCurrentTime() + HvHostTimeBase::FromSeconds(seconds + kPrimeGraceSeconds);
    for (;;) {
      const bool worked = mIsOffline && RunConverter(INT32_MAX) == StepResult::kMore;
      const AQCommand::Kind next = mWorkQueue.GetHeadFacts().kind;
      if (mDecoder.FramesDecoded() >= target || mDecoder.IsBlocked()) break;
      if (next != AQCommand::kBuffer && next != AQCommand::kSilence) break;
      if (worked) continue;
      if (HvHostTimeBase::GetCurrentTime() > end) Throw(kQueueError_PrimeTimedOut);
      WakeConverter();
      usleep(1000);
    }
    // Damaged packets between good ones are passed over.
    if (mConverterError != kNoError && mDecoder.FramesDecoded() == 0) Throw(mConverterError);
  } catch (...) {
    const OSStatus status = StatusOfCurrentException(kMemoryFullError, -1);
    if (status != kHardwareInUse || mDecoder.FramesDecoded() != 0) {
      XLog::Log(3, "Prime failed (%s); will stop (%u/%llu frames)", HvX4CCString(status).get(), target,
                static_cast<unsigned long long>(mDecoder.FramesDecoded()));
    }
    mPrimeRequest = 0;
    StopAndTell();
    throw;
  }
  mPrimeRequest = 0;
  return static_cast<UInt32>(std::min<UInt64>(mDecoder.FramesDecoded(), UINT32_MAX));
}

void AudioQueueObject::Start(const XAudioTimeStamp& startTime) {
  try {
    StartAt(Sane(startTime));
  } catch (...) {
    StopAndTell();
    throw;
  }
}

void AudioQueueObject::StartAt(const XAudioTimeStamp& startTime) {
  const UInt64 now = HvHostTimeBase::GetCurrentTime();
  if (!isInput && !mIsPrimed) Prime(mDecodeBufferFrames);
  AcquirePlayResources();
  const QueueAction action = ActionOf(QueueCall::kStart, State());
  if (action == QueueAction::kNothing) return;
  mIsPausedByClient = false;

  if (isInput) {
    if (action == QueueAction::kStart) {
      const ConverterHold hold(*this);
      const IOHold io(*this);
      Converter()->Input()->Restart();
      mInputBegins = true;
    }
    // A sample time means something only when the device runs.
    const bool isLater = HasSampleTime(startTime) && !HasHostTime(startTime);
    mInputStartHostTime = isLater ? kStartNotKnown : HasHostTime(startTime) ? startTime.hostTime : now;
  }
  if (mMeters) mMeters->Reset();

  if (action == QueueAction::kResume) {
    EndPause(startTime, false);
  } else {
    mIsStarted = true;
    mRunningNotice = kOwed;
    BeginRunning();
    if (isInput) {
      mRunningNotice = kNotOwed;
      PropertyChanged(kQueueProperty_IsRunning);
    } else {
      const XAudioTimeStamp start = NodeTimeOfStart(startTime);
      const IOHold io(*this);
      Converter()->Player()->Start(start);
    }
  }
  if (isInput && mInputStartHostTime == kStartNotKnown) StartRecordingAt(startTime, now);
}

void AudioQueueObject::StartRecordingAt(const XAudioTimeStamp& startTime, UInt64 now) {
  AudioTimeStamp result{};
  result.flags = kAudioTimeStamp_HostTimeValid;
  const OSStatus status = Node().DeviceTranslateTime(ToAudioTimeStamp(AtSampleTime(startTime.sampleTime)), result);
  mInputStartHostTime = status == kNoError ? result.hostTime : now;
}

void AudioQueueObject::BeginRunning() {
  mPausePosition = 0;
  if (isInput) {
    const ConverterHold hold(*this);
    mEncoder.Restart();
  } else {
    // What comes first later is to be heard when it comes.
    if (mDecoder.FramesDecoded() == 0) {
      const std::lock_guard lock(mExplicitStartLock);
      mExplicitStart = {};
      mFramesSinceExplicitStart = 0;
    }
    Node().ResetProcessors(*this);
    ResetProcessMute();
  }
  {
    const IOHold io(*this);
    mClock.Restart();
    if (!isInput) Converter()->Player()->Disable();
  }
  ThrowIfError(Node().AddRunningClient(*this, true));
  if (mIsOffline || mClock.LastCycle() != kNoSampleTime) return;
  XLog::Log(3, "AudioQueueObject(%p, %d)::StartRunning: ERROR: last sample time not set", static_cast<void*>(this),
            isInput);
  Throw(kQueueError_CannotStart);
}

XAudioTimeStamp AudioQueueObject::NodeTimeOfStart(const XAudioTimeStamp& startTime) const {
  XAudioTimeStamp start = startTime;
  if (!HasSampleTime(start) && !HasHostTime(start)) start.flags = 0;
  // Without a device no cycle has told the node's time yet.
  if (HasSampleTime(start) && !mIsOffline) {
    start.sampleTime = timestampGenerator.DeviceTimeToIONodeTime(start.sampleTime, false);
  }
  return Sane(start);
}

void AudioQueueObject::BeginFadeOut() {
  if (isRunning && !isInput && !mIsPaused) Node().SetSilent(*this, true);
}

void AudioQueueObject::FadeOut() {
  BeginFadeOut();
  if (isRunning) Node().AwaitSilence(*this);
}

void AudioQueueObject::BeginPause(bool forInterruption) {
  if (!forInterruption) mIsPausedByClient = mIsStarted;
  const bool pauses = ActionOf(QueueCall::kPause, State()) == QueueAction::kPause;
  if (pauses) {
    FadeOut();
    HoldPosition();
  }
  if (pauses && isInput) {
    const ConverterHold hold(*this);
    mEncoder.NotePause(mPausePosition);
  }
  if (forInterruption) {
    const ConverterHold hold(*this);
    StopFromPause();
    LeaveConverterThread();
    mIsReleasedForInterruption = true;
    return;
  }
  if (!pauses || isInput) return;
  if (Node().FreewheelingDisabled()) {
    Node().RemoveRunningClient(*this, true);
  } else if (mPauseTimeout != 0) {
    mKeeper->RunLater(mPauseTimeout / 1000.0, [pause = mPauses](AudioQueueObject& queue) {
      if (queue.mPauses == pause) queue.StopFromPause();
    });
  }
}

void AudioQueueObject::HoldPosition() {
  // Each cycle is either played or not counted.
  const IOHold io(*this);
  mIsPaused = true;
  if (mClock.HasAnchor()) mPausePosition = mClock.NextCycle() - mClock.Anchor();
  ++mPauses;
}

void AudioQueueObject::StopFromPause() {
  if (!mIsPaused || !isRunning) return;
  Node().RemoveRunningClient(*this, true);
  const ConverterHold hold(*this);
  if (ConverterConnection* converter = Converter()) converter->PowerDown();
}

void AudioQueueObject::EndPause(const XAudioTimeStamp& time, bool forInterruption) {
  if (!mIsPaused) return;
  AcquirePlayResources();
  ++mPauses;
  if (!isInput) {
    if (!forInterruption) ResetFadeVolume();
    Node().ResetProcessors(*this);
    ResetProcessMute();
  } else {
    const IOHold io(*this);
    Converter()->Input()->SkipGap();
    mInputBegins = true;
  }

  if (!isRunning) {
    {
      const IOHold io(*this);
      mClock.Restart();
    }
    ThrowIfError(Node().AddRunningClient(*this, true));
    if (!mIsOffline && mClock.LastCycle() == kNoSampleTime) Throw(kQueueError_CannotStart);
  } else if (!mIsOffline && !Node().AwaitIOCycle(false)) {
    Throw(kQueueError_CannotStart);
  }

  SInt64 resumeTime;
  if (HasSampleTime(time) || HasHostTime(time)) {
    SInt64 deviceTime = time.sampleTime;
    if (!HasSampleTime(time)) {
      AudioTimeStamp result{};
      result.flags = kAudioTimeStamp_SampleTimeValid;
      Node().DeviceTranslateTime(ToAudioTimeStamp(time), result);
      deviceTime = SaturateTo<SInt64>(result.sampleTime);
    }
    resumeTime = timestampGenerator.DeviceTimeToIONodeTime(deviceTime, false);
  } else if (isInput) {
    resumeTime = mClock.NextCycle();
  } else {
    resumeTime = mClock.LastCycle() + 2 * SInt64{Node().GetIOCycleSizeFrames()};
  }
  resumeTime = Sane(AtSampleTime(resumeTime)).sampleTime;
  {
    const IOHold io(*this);
    mClock.SetAnchor(resumeTime - mPausePosition);
    if (!isInput) Converter()->Player()->Start(AtSampleTime(mClock.Anchor()), mPausePosition);
    mIsPaused = false;
  }
  Node().SetSilent(*this, false);
}

AudioQueueObject::StopState AudioQueueObject::Stop(bool immediate) {
  ConverterConnection* converter = Converter();
  if (!immediate && ActionOf(QueueCall::kStopAfterAudio, State()) == QueueAction::kQueueStop) {
    const bool isSilent = !converter || !converter->Player() || converter->Player()->HasRunDry();
    if (!mIsStarted && mWorkQueue.IsEmpty() && isSilent) return kStoppedBefore;
    if (!isInput) EnqueueSilence(kQueueSilence_Frames | kQueueSilence_EndsTheStream, 0);
    mWorkQueue.Add({.kind = AQCommand::kStop});
    mStopIsQueued = true;
    WakeConverter();
    return kStopQueued;
  }

  FadeOut();
  const bool wasStarted = mIsStarted.exchange(false);
  mIsPaused = mIsPausedByClient = false;
  ++mPauses;
  mRunningNotice = kNotOwed;
  Reset();
  {
    const std::lock_guard lock(mExplicitStartLock);
    mExplicitStart = AtSampleTime(0);
    mFramesSinceExplicitStart = 0;
  }
  if (mConnection && isRunning) Node().RemoveRunningClient(*this, true);
  LeaveConverterThread();
  return wasStarted ? kStopped : kStoppedBefore;
}

void AudioQueueObject::StopAndTell() {
  if (Stop(true) == kStopped) PropertyChanged(kQueueProperty_IsRunning);
}

void AudioQueueObject::Reset() {
  // The step in progress is not worth waiting for.
  if (ConverterConnection* converter = Converter()) converter->AbandonDecoding();
  const ConverterHold hold(*this);
  if (ConverterConnection* converter = Converter()) {
    {
      const IOHold io(*this);
      if (isInput) mEncoder.FlushPendingInput(*converter, true);
      converter->ClearOutput();
    }
    TakeBackPlayed(*converter);
  }
  for (const AQCommand& command : mWorkQueue.TakeAll()) {
    if (command.buffer) isInput ? HandBackRecorded(*command.buffer, {}, 0, {}) : HandBack(*command.buffer);
  }
  PerformFlush();
  mDecoder.Reset();
  mIsPrimed = false;
  mPrimeRequest = 0;
  mConverterError = kNoError;
  mStopIsQueued = false;
  {
    const std::lock_guard lock(mExplicitStartLock);
    mExplicitStart = {};
    mFramesSinceExplicitStart = 0;
  }
  if (mConnection) Node().ClearScheduledParameters(*this);
  ResetFadeVolume();
}

void AudioQueueObject::ResetFadeVolume() {
  SetParameterNow(kQueueParameter_FadeRampTime, 0);
  SetParameterNow(kQueueParameter_FadeVolume, 1);
}

void AudioQueueObject::ResetProcessMute() {
  if (!mIsOffline) SetParameterNow(kQueueParameter_ProcessMute, MutedProcesses::Contains(EffectiveProcess()) ? 0 : 1);
}

void AudioQueueObject::SetParameterNow(UInt32 id, Float32 value) {
  value = mParameters.Set(id, value);
  if (mConnection) Node().SetParameters(*this, nullptr, 1, &id, &value);
}
