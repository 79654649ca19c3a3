#include <algorithm>

#include "platform/Saturate.h"
#include "server/queues/AudioQueueObject.h"

// A queue's time, that of its device, and the parameters that follow it.

XAudioTimeStamp AudioQueueObject::GetCurrentQueueTime(UInt32 timeline, bool& outDiscontinuity) {
  AQIONode& node = Connect();
  outDiscontinuity = timeline != 0 && mClock.TakeDiscontinuity(timeline);
  if (!mIsStarted || !mClock.HasAnchor()) Throw(kQueueError_InvalidState);
  if (mIsPaused) return AtSampleTime(mPausePosition);
  AudioTimeStamp deviceTime{};
  ThrowIfError(node.DeviceGetCurrentTime(deviceTime));
  XAudioTimeStamp time = FromAudioTimeStamp(deviceTime);
  time.sampleTime = timestampGenerator.DeviceTimeToIONodeTime(time.sampleTime, true) - mClock.Anchor();
  return time;
}

XAudioTimeStamp AudioQueueObject::GetCurrentDeviceTime() {
  AudioTimeStamp time{};
  ThrowIfError(Connect().DeviceGetCurrentTime(time));
  return FromAudioTimeStamp(time);
}

void AudioQueueObject::DeviceTranslateTime(const XAudioTimeStamp& time, XAudioTimeStamp& ioTime) {
  AudioTimeStamp result = ToAudioTimeStamp(ioTime);
  ThrowIfError(Connect().DeviceTranslateTime(ToAudioTimeStamp(time), result));
  ioTime = FromAudioTimeStamp(result);
}

void AudioQueueObject::DeviceGetNearestStartTime(XAudioTimeStamp& ioTime, UInt32 flags) {
  AudioTimeStamp time = ToAudioTimeStamp(ioTime);
  ThrowIfError(Connect().DeviceGetNearestStartTime(time, flags));
  ioTime = FromAudioTimeStamp(time);
}

XAudioTimeStamp AudioQueueObject::OnDevice(const XAudioTimeStamp& time, UInt32 wanted) {
  AudioTimeStamp result{};
  result.flags = wanted;
  const OSStatus status = Node().DeviceTranslateTime(ToAudioTimeStamp(time), result);
  return status == kNoError ? FromAudioTimeStamp(result) : XAudioTimeStamp{};
}

XAudioTimeStamp AudioQueueObject::TimeAt(SInt64 queueTime) {
  if (!mClock.HasAnchor()) return AtSampleTime(queueTime);
  const SInt64 deviceTime = timestampGenerator.anchor.Get().deviceSampleTime;
  const SInt64 nodeTime = timestampGenerator.DeviceTimeToIONodeTime(deviceTime, false);
  const Float64 nodeRate = timestampGenerator.sampleRate;
  const Float64 ratio = nodeRate > 0 ? Node().GetDeviceSampleRate() / nodeRate : 1;
  const auto later = static_cast<Float64>(mClock.Anchor() + queueTime - nodeTime) * ratio;
  XAudioTimeStamp time = OnDevice(AtSampleTime(deviceTime + SaturateTo<SInt64>(later)), kQueueTimeFlags);
  if (time.flags == 0) return AtSampleTime(queueTime);
  time.sampleTime = queueTime;
  return time;
}

void AudioQueueObject::SetParameter(UInt32 id, Float32 value) { ThrowIfError(SetParameterNow(id, value)); }

void AudioQueueObject::ScheduleParameters(const XAudioTimeStamp& time, std::span<const UInt32> ids,
                                          std::span<const Float32> values) {
  if (ids.size() != values.size()) Throw(kParameterError);
  if (time.flags == 0) {
    for (size_t i = 0; i < ids.size(); ++i) SetParameter(ids[i], values[i]);
    return;
  }
  std::vector<Float32> checked(values.size());
  std::transform(ids.begin(), ids.end(), values.begin(), checked.begin(), QueueParameters::Check);
  const XAudioTimeStamp when = Sane(time);
  ThrowIfError(Connect().SetParameters(*this, &when, static_cast<int>(ids.size()), ids.data(), checked.data()));
}
