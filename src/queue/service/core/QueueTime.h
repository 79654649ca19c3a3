#pragma once

#include "queue/engine/XAudioTimeStamp.h"

/// Stands for a sample time that is not known. The I/O nodes use the same.
inline constexpr SInt64 kUnsetSampleTime = -2147483648LL;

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

/// The time as the nodes' device calls take and give it.
AudioTimeStamp ToAudioTimeStamp(const XAudioTimeStamp& time);
XAudioTimeStamp FromAudioTimeStamp(const AudioTimeStamp& time);
