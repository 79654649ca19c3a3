#include "server/engine/ClientTime.h"

#include <cmath>

#include "platform/Saturate.h"
#include "server/engine/DeviceTimeTracker.h"
#include "utility/HvHostTimeBase.h"

void ResetClientTime(AQIONodeClient& client) {
  client.nextNodeSampleTime = 0;
  client.isFirstCycle = true;
  client.resynchronisationMark = 0;
}

void NoteOutputEnd(AQIONodeClient& client, const AudioTimeStamp& time, Float64 latency) {
  constexpr Float64 kMargin = 0.05;  // seconds
  if (client.outputEndHostTime != 0) return;
  const UInt64 now = time.flags & kAudioTimeStamp_HostTimeValid ? time.hostTime : 1;
  client.outputEndHostTime = now + HvHostTimeBase::FromSeconds(latency + kMargin);
}

static void Step(AQIONodeClient& client, UInt32 frames, Float64 rate) {
  const DeviceTimeTracker* tracker = client.timestampGenerator.tracker;
  XAudioTimeStamp& time = client.nodeTime;
  if (!tracker) {
    time.sampleTime = kNoSampleTime;
    time.flags = 0;
    return;
  }
  const DeviceTimeTracker::Times& device = tracker->Now();
  if (client.isFirstCycle) {
    client.isFirstCycle = false;
    time.sampleTime = device.sampleTime;
  } else if (device.resynchronisation == client.resynchronisationMark) {
    time.sampleTime = client.nextNodeSampleTime;
  } else {
    const Float64 seconds = device.sampleRate > 0 ? device.framesAcrossIt * rate / device.sampleRate : 0;
    time.sampleTime += SaturateTo<SInt64>(std::floor(seconds * client.timestampGenerator.sampleRate + 0.5));
  }
  client.resynchronisationMark = device.resynchronisation;
  time.hostTime = device.hostTime;
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
  client.nextNodeSampleTime = time.sampleTime + frames;
  client.timestampGenerator.anchor.Set({time.sampleTime, device.DeviceSampleTime()});
}

void StepClientTime(AQIONodeClient& client, UInt32 frames, Float64 rate) {
  if (!client.preparesOutput) Step(client, frames, rate);
}

void PrepareClientOutput(AQIONodeClient& client, UInt32 deviceFrames) {
  const DeviceTimeTracker* const tracker = client.timestampGenerator.tracker;
  const Float64 deviceRate = tracker ? tracker->Now().sampleRate : 0;
  const Float64 ratio = deviceRate > 0 ? client.ioFormat.sampleRate / deviceRate : 1;
  const Float64 wanted = client.unpreparedFrames + deviceFrames * ratio;
  const auto frames = SaturateTo<UInt32>(std::floor(wanted));
  client.unpreparedFrames = wanted - frames;
  Step(client, frames, 1);
  client.PrepareOutput(client.nodeTime, frames);
}
