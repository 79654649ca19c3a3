#pragma once

#include <algorithm>
#include <mutex>

#include "server/queues/QueueTime.h"
#include "utility/HvHostTimeBase.h"

/// When the next frames that a client enqueues are to be heard, as far as he said. Any thread may ask.
class ExplicitStart {
 public:
  /// Of what comes first. Nothing is known without a time.
  void Reset(const XAudioTimeStamp& time) {
    const std::lock_guard lock(mLock);
    mTime = time;
    mDelayedTime = kNoSampleTime;
    mFramesSince = 0;
    mIsOfFirst = true;
  }
  void Set(const XAudioTimeStamp& time) {
    const std::lock_guard lock(mLock);
    mIsOfFirst = mIsOfFirst && mFramesSince == 0;
    mTime = time;
    mDelayedTime = kNoSampleTime;
    mFramesSince = 0;
  }
  /// What comes next is to be heard then, or behind the frames before it when those take longer.
  void Delay(SInt64 sampleTime) {
    const std::lock_guard lock(mLock);
    if (mTime.flags == 0 && mFramesSince == 0) mTime = AtSampleTime(sampleTime);  // there are none
    mTime.flags &= kAudioTimeStamp_SampleTimeValid;
    mDelayedTime = std::max(mDelayedTime, sampleTime - mFramesSince);
  }
  /// The first frames are to be heard then, unless a later time was known for them that counts. Returns what it is now.
  SInt64 Settle(SInt64 sampleTime, bool knownCounts) {
    const std::lock_guard lock(mLock);
    if (!mIsOfFirst) return sampleTime;
    if (knownCounts && HasSampleTime(mTime)) sampleTime = std::max(sampleTime, mTime.sampleTime);
    mTime = AtSampleTime(sampleTime);
    return sampleTime;
  }
  void AddFrames(UInt32 frames) {
    const std::lock_guard lock(mLock);
    mFramesSince += frames;
  }

  /// Behind what has been enqueued since.
  XAudioTimeStamp Next(Float64 sampleRate) const {
    const std::lock_guard lock(mLock);
    XAudioTimeStamp time = mTime;
    time.flags &= kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
    time.sampleTime = HasSampleTime(time) ? std::max(time.sampleTime, mDelayedTime) + mFramesSince : kNoSampleTime;
    if (HasHostTime(time) && sampleRate > 0) time.hostTime += HvHostTimeBase::FromSeconds(mFramesSince / sampleRate);
    return time;
  }

 private:
  mutable std::mutex mLock;
  XAudioTimeStamp mTime = AtSampleTime(0);
  SInt64 mDelayedTime = kNoSampleTime;  // for what comes next, when it is later
  SInt64 mFramesSince = 0;
  bool mIsOfFirst = true;  // the time; else there are frames before it
};
