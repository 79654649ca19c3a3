#include "server/engine/DeviceTimeTracker.h"

#include <cmath>

#include "platform/Saturate.h"
#include "utility/HvHostTimeBase.h"

void DeviceTimeTracker::SetSampleRate(Float64 rate) {
  mTimes.sampleRate = rate;
  mLatest.Set(mTimes);
}

void DeviceTimeTracker::AddDeviceTime(const AudioTimeStamp& time, UInt32 frames) {
  const Times previous = mTimes;
  mTimes.hostTime = time.hostTime;
  mTimes.rateScalar = time.rateScalar;
  mTimes.flags =
      time.flags & (kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid | kAudioTimeStamp_RateScalarValid);
  const SInt64 sampleTime = SaturateTo<SInt64>(time.sampleTime);

  if (mRestart.exchange(false)) {
    mTimes.offset = 0;
    mTimes.resynchronisation = 0;
    mTimes.framesAcrossIt = 0;
  } else if (sampleTime != mExpected) {
    if (previous.flags & mTimes.flags & kAudioTimeStamp_HostTimeValid && time.hostTime >= previous.hostTime) {
      const bool hasScalar = time.flags & kAudioTimeStamp_RateScalarValid && time.rateScalar > 0;
      const Float64 rate = mTimes.sampleRate / (hasScalar ? time.rateScalar : 1.0);
      mTimes.framesAcrossIt = std::floor(rate * HvHostTimeBase::ToSeconds(time.hostTime - previous.hostTime) + 0.5);
      mTimes.resynchronisation = time.hostTime;
      mTimes.offset = previous.sampleTime + SaturateTo<SInt64>(mTimes.framesAcrossIt) - sampleTime;
    } else {
      mTimes.offset = 0;
    }
  }
  mTimes.sampleTime = sampleTime + mTimes.offset;
  mExpected = sampleTime + frames;
  mLatest.Set(mTimes);
}
