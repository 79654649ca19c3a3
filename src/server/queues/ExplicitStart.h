#pragma once

#include <algorithm>
#include <mutex>

#include "server/queues/QueueTime.h"
#include "utility/HvHostTimeBase.h"

/// When the next frames that a client enqueues are to be heard, as far as he said. Any thread may ask.
class ExplicitStart {
 public:
  /// Nothing is known without a time.
  void Set(const XAudioTimeStamp& time) {
    const std::lock_guard lock(mLock);
    mTime = time;
    mFramesSince = 0;
  }
  /// The time is that, unless a later one was known that counts. Returns what it is now.
  SInt64 Settle(SInt64 sampleTime, bool knownCounts) {
    const std::lock_guard lock(mLock);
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
    time.sampleTime = HasSampleTime(time) ? time.sampleTime + mFramesSince : kNoSampleTime;
    if (HasHostTime(time) && sampleRate > 0) time.hostTime += HvHostTimeBase::FromSeconds(mFramesSince / sampleRate);
    return time;
  }

 private:
  mutable std::mutex mLock;
  XAudioTimeStamp mTime = AtSampleTime(0);
  SInt64 mFramesSince = 0;
};
