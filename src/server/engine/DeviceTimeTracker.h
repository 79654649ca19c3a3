#pragma once

#include "realtime/Latest.h"

/// Makes a continuous sample time of a device's: over jumps and restarts it goes on as the host's clock does.
class DeviceTimeTracker {
 public:
  struct Times {
    Float64 sampleRate = 0;
    // Of the latest cycle.
    SInt64 sampleTime = 0;
    UInt64 hostTime = 0;
    Float64 rateScalar = 1;
    UInt64 flags = 0;              // as in AudioTimeStamp: which of the three are valid
    SInt64 offset = 0;             // from the device's own sample time
    UInt64 resynchronisation = 0;  // the host time at which the device's time jumped last
    Float64 framesAcrossIt = 0;

    SInt64 DeviceSampleTime() const { return sampleTime - offset; }
  };

  // For the I/O thread, or while no cycle can run.

  void SetSampleRate(Float64 rate);
  void AddDeviceTime(const AudioTimeStamp& time, UInt32 frames);
  const Times& Now() const { return mTimes; }
  SInt64 NextSampleTime() const { return mExpected + mTimes.offset; }

  // For any thread.

  Times Get() const { return mLatest.Get(); }
  /// The next cycle begins a new time.
  void Restart() { mRestart = true; }

 private:
  Times mTimes;
  SInt64 mExpected = 0;  // what the device's next sample time should be
  std::atomic<bool> mRestart{true};
  Latest<Times> mLatest;
};
