#include "server/queues/QueueTime.h"

#include "platform/Saturate.h"

AudioTimeStamp ToAudioTimeStamp(const XAudioTimeStamp& time) {
  AudioTimeStamp result{};
  result.sampleTime = static_cast<Float64>(time.sampleTime);
  result.hostTime = time.hostTime;
  result.rateScalar = time.rateScalar;
  result.flags = time.flags;
  return result;
}

XAudioTimeStamp FromAudioTimeStamp(const AudioTimeStamp& time) {
  XAudioTimeStamp result;
  result.sampleTime = SaturateTo<SInt64>(time.sampleTime);
  result.hostTime = time.hostTime;
  result.rateScalar = time.rateScalar;
  result.flags = time.flags & kQueueTimeFlags;
  return result;
}
