#pragma once

#include <algorithm>

#include "server/engine/ClientTime.h"

/// The times that a message or a record can carry valid.
inline constexpr UInt32 kQueueTimeFlags =
    kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid | kAudioTimeStamp_RateScalarValid;

constexpr bool HasSampleTime(const XAudioTimeStamp& time) { return time.flags & kAudioTimeStamp_SampleTimeValid; }
constexpr bool HasHostTime(const XAudioTimeStamp& time) { return time.flags & kAudioTimeStamp_HostTimeValid; }

constexpr XAudioTimeStamp AtSampleTime(SInt64 sampleTime) {
  XAudioTimeStamp time;
  time.sampleTime = sampleTime;
  time.flags = kAudioTimeStamp_SampleTimeValid;
  return time;
}

/// A client's time, held far from the ends of the range: sums with it cannot pass them.
constexpr XAudioTimeStamp Sane(XAudioTimeStamp time) {
  constexpr SInt64 kFar = SInt64{1} << 60;
  time.sampleTime = std::clamp(time.sampleTime, -kFar, kFar);
  time.flags &= kQueueTimeFlags;
  return time;
}

/// The time as the nodes' device calls take and give it.
AudioTimeStamp ToAudioTimeStamp(const XAudioTimeStamp& time);
XAudioTimeStamp FromAudioTimeStamp(const AudioTimeStamp& time);
