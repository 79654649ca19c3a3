#include "server/engine/IONodeTimestampGenerator.h"

#include <cmath>

#include "platform/Saturate.h"
#include "platform/hardware/AudioHardware.h"
#include "server/engine/DeviceTimeTracker.h"
#include "utility/HvHostTimeBase.h"

SInt64 IONodeTimestampGenerator::DeviceTimeToIONodeTime(SInt64 deviceSampleTime, bool checkAgainstHostClock) const {
  constexpr Float32 kNearSeconds = 0.2f;
  const Anchor latest = anchor.Get();
  const DeviceTimeTracker* const follows = tracker;
  const Float64 rate = sampleRate;
  if (!follows || !(rate > 0)) return latest.nodeSampleTime;
  const DeviceTimeTracker::Times device = follows->Get();
  if (!(device.sampleRate > 0)) return latest.nodeSampleTime;

  // In the midst of a cycle the client may be one behind the device; a client that stopped stays where it was.
  const SInt64 present = device.DeviceSampleTime();
  const bool isCurrent = std::abs(present - latest.deviceSampleTime) <= SInt64{kMostCycleFrames};
  const SInt64 reference = isCurrent ? latest.deviceSampleTime : present;

  const Float64 ratio = device.sampleRate / rate;
  const SInt64 clientFrames = latest.nodeSampleTime - frameOffset;
  const SInt64 start = reference - SaturateTo<SInt64>(std::floor(static_cast<Float64>(clientFrames) * ratio + 0.5));
  if (checkAgainstHostClock) {
    const Float64 distance = static_cast<Float64>(deviceSampleTime - present) / device.sampleRate;
    if (std::abs(static_cast<Float32>(distance)) > kNearSeconds) {
      const auto ticks = static_cast<SInt64>(HvHostTimeBase::GetCurrentTime() - device.hostTime);
      const Float64 seconds = static_cast<Float64>(ticks) / HvHostTimeBase::GetFrequency();
      deviceSampleTime = present + SaturateTo<SInt64>(std::floor(device.sampleRate * seconds + 0.5));
    }
  }
  return SaturateTo<SInt64>(static_cast<Float64>(deviceSampleTime - start) / ratio);
}
