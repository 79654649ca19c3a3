#pragma once

#include "Sonorix/SonorixBase.h"
#include "platform/Saturate.h"

/// A time on a device or in a client's own samples: whole frames, unlike AudioTimeStamp. Messages and callback records
/// carry its 28 bytes as they stand here.
#pragma pack(push, 4)
struct XAudioTimeStamp {
  SInt64 sampleTime = 0;
  UInt64 hostTime = 0;
  Float64 rateScalar = 1;
  UInt32 flags = 0;  // which of the times are valid, as in AudioTimeStamp
};
#pragma pack(pop)
static_assert(sizeof(XAudioTimeStamp) == 28);

/// All zeros for null.
inline XAudioTimeStamp ToXAudioTimeStamp(const AudioTimeStamp* time) {
  if (!time) return {0, 0, 0, 0};
  constexpr UInt32 kFlags =
      kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid | kAudioTimeStamp_RateScalarValid;
  return {SaturateTo<SInt64>(time->sampleTime), time->hostTime, time->rateScalar, time->flags & kFlags};
}
/// The other times in the application's record stay as they are.
inline void CopyTime(const XAudioTimeStamp& from, AudioTimeStamp& to) {
  to.sampleTime = static_cast<Float64>(from.sampleTime);
  to.hostTime = from.hostTime;
  to.rateScalar = from.rateScalar;
  to.flags = from.flags;
}
