#include <algorithm>

#include "server/queues/AudioQueueObject.h"
#include "utility/XLog.h"

// How a queue starts, pauses and stops.

QueueState AudioQueueObject::State() const {
  if (mIsStarted) {
    return mIsPaused ? QueueState::kPaused : mStopIsQueued ? QueueState::kStopping : QueueState::kRunning;
  }
  return mIsPrimed ? QueueState::kPrimed : QueueState::kStopped;
}

void AudioQueueObject::AcquirePlayResources() {
  Connect();
  QueueConverter& converter = Converter();
  converter.Open();
  converter.AcquireHardwareCodec();
  OSStatus refused = kQueueError_HardwareCodecRefused;
  mConverterError.compare_exchange_strong(refused, kNoError);
  if (converter.decodeAhead.isDerived || !converter.HasHardwareToItself()) converter.DeriveDecodeAhead();
  if (mIsOffline || mThread) return;
  AQConverterThread& thread = AQConverterManager::Get().AddQueueToThread(shared_from_this(), converter.HardwareName());
  const IOHold io(*this);
  mThread = &thread;
}

void AudioQueueObject::LeaveConverterThread() {
  if (mThread) {
    AQConverterThread* thread;
    {
      const IOHold io(*this);
      thread = std::exchange(mThread, nullptr);
    }
    thread->RemoveQueue(*this);
  }
  Converter().ReleaseHardwareCodec();
}

void AudioQueueObject::ReleasePlayResources() {
  if (mIsStarted) Throw(kQueueError_InvalidState);
  LeaveConverterThread();
}

void AudioQueueObject::Start(const XAudioTimeStamp& startTime) {
  try {
    StartAt(Sane(startTime));
  } catch (...) {
    StopAndTell();
    throw;
  }
}

QueueAction AudioQueueObject::PrepareStart() {
  AcquirePlayResources();
  const QueueAction action = ActionOf(QueueCall::kStart, State());
  if (action == QueueAction::kNothing) return action;
  mIsPausedByClient = false;
  if (mMeters) mMeters->Reset();
  if (action == QueueAction::kStart) {
    mPausePosition = 0;
    mIsStarted = true;
  }
  return action;
}

void AudioQueueObject::BeginCycles() {
  {
    const IOHold io(*this);
    mClock.Restart();
  }
  ThrowIfError(Node().AddRunningClient(*this, true));
  if (mIsOffline || mClock.LastCycle() != kNoSampleTime) return;
  XLog::Log(3, "AudioQueueObject(%p, %d)::StartRunning: ERROR: last sample time not set", static_cast<void*>(this),
            isInput);
  Throw(kQueueError_CannotStart);
}

bool AudioQueueObject::BeginCycle(const XAudioTimeStamp& nodeTime, UInt32 frames) {
  mClock.BeginCycle(nodeTime.sampleTime, frames);
  return mPendingFormatChanges == 0;
}

void AudioQueueObject::BeginFadeOut() {
  if (isRunning && !mIsPaused) Node().SetSilent(*this, true);
}

void AudioQueueObject::FadeOut() {
  BeginFadeOut();
  if (isRunning) Node().AwaitSilence(*this);
}

void AudioQueueObject::BeginPause(bool forInterruption) {
  if (!forInterruption) mIsPausedByClient = mIsStarted;
  if (ActionOf(QueueCall::kPause, State()) == QueueAction::kPause) {
    FadeOut();
    HoldPosition();
    Paused(forInterruption);
  }
  if (!forInterruption) return;
  const ConverterHold hold(*this);
  StopFromPause();
  LeaveConverterThread();
  mIsReleasedForInterruption = true;
}

void AudioQueueObject::HoldPosition() {
  // Each cycle is either played or not counted.
  const IOHold io(*this);
  if (mClock.HasAnchor()) {
    const SInt64 position = mClock.NextCycle() - mClock.Anchor() - FramesToRepeat();
    // One that has only just been resumed has not come further. One that waits for its start goes on waiting.
    mPausePosition = mPausePosition > 0 ? std::max<SInt64>(mPausePosition, position) : position;
  }
  mIsPaused = true;
  ++mPauses;
}

void AudioQueueObject::StopFromPause() {
  if (!mIsPaused || !isRunning) return;
  if (!mIsOffline) Node().RemoveRunningClient(*this, true);  // there no first cycle would tell where to go on
  const ConverterHold hold(*this);
  Converter().PowerDown();
}

void AudioQueueObject::EndPause(const XAudioTimeStamp& time, bool forInterruption) {
  if (!mIsPaused) return;
  AcquirePlayResources();
  ++mPauses;
  PrepareResume(forInterruption);
  if (!isRunning) {
    BeginCycles();
  } else if (!mIsOffline && !Node().AwaitIOCycle(false)) {
    Throw(kQueueError_CannotStart);
  }

  SInt64 resumeTime;
  if (HasSampleTime(time) || HasHostTime(time)) {
    const XAudioTimeStamp there = HasSampleTime(time) ? time : OnDevice(time, kAudioTimeStamp_SampleTimeValid);
    resumeTime = timestampGenerator.DeviceTimeToIONodeTime(there.sampleTime, false);
  } else {
    resumeTime = NextResumeTime();
  }
  resumeTime = Sane(AtSampleTime(resumeTime)).sampleTime;
  {
    const IOHold io(*this);
    mClock.SetAnchor(resumeTime - mPausePosition);
    Resume();
    mIsPaused = false;
  }
  Node().SetSilent(*this, false);
}

AudioQueueObject::StopState AudioQueueObject::Stop(bool immediate) {
  if (immediate || ActionOf(QueueCall::kStopAfterAudio, State()) != QueueAction::kQueueStop) return StopNow();
  if (!mIsStarted && mWorkQueue.IsEmpty() && Converter().HasRunDry()) return kStoppedBefore;
  EnqueueStop();
  mStopIsQueued = true;
  WakeConverter();
  return kStopQueued;
}

void AudioQueueObject::EnqueueStop() { mWorkQueue.Add({.kind = AQCommand::kStop}); }

AudioQueueObject::StopState AudioQueueObject::StopNow() {
  FadeOut();
  const bool wasStarted = mIsStarted.exchange(false);
  mIsPaused = mIsPausedByClient = false;
  ++mPauses;
  mRunningNotice = kNotOwed;
  Empty();
  if (mNode && isRunning) Node().RemoveRunningClient(*this, true);
  LeaveConverterThread();
  return wasStarted ? kStopped : kStoppedBefore;
}

void AudioQueueObject::StopAndTell() {
  if (Stop(true) == kStopped) PropertyChanged(kQueueProperty_IsRunning);
}

void AudioQueueObject::Reset() {
  FadeOut();
  Empty();
  if (mNode) Node().ResetProcessors(*this);
  if (isRunning && !mIsPaused) Node().SetSilent(*this, false);  // what comes next is to be heard
}

void AudioQueueObject::Empty() {
  // The step in progress is not worth waiting for.
  Converter().AbandonDecoding();
  const ConverterHold hold(*this);
  Converter().Clear();
  for (const AQCommand& command : mWorkQueue.TakeAll()) {
    if (command.buffer) HandBack(*command.buffer);
  }
  PerformFlush();
  mIsPrimed = false;
  mConverterError = kNoError;
  mStopIsQueued = false;
  if (mNode) Node().ClearScheduledParameters(*this);
  ResetFadeVolume();
}

void AudioQueueObject::ResetFadeVolume() {
  SetParameterNow(kQueueParameter_FadeRampTime, 0);
  SetParameterNow(kQueueParameter_FadeVolume, 1);
}

OSStatus AudioQueueObject::SetParameterNow(UInt32 id, Float32 value) {
  value = mParameters.Set(id, value);
  return mNode ? mNode->SetParameters(*this, nullptr, 1, &id, &value) : OSStatus{kNoError};
}
