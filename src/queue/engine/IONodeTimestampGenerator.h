#pragma once

#include "Sonorix/SonorixBase.h"

class DeviceTimeTracker;

/// Converts the time of a device into a client's own samples.
struct IONodeTimestampGenerator {
  /// With the check, a time more than 0.2 s away from the device's present cycle is replaced by what the host clock
  /// says.
  SInt64 DeviceTimeToIONodeTime(SInt64 deviceSampleTime, bool checkAgainstHostClock) const;

  const DeviceTimeTracker* tracker = nullptr;  // of the node's output or input; set while a client is added
  Float64 sampleRate = 0;                      // the client's
  SInt32 frameOffset = 0;                      // of the client's samples on their way to the device, in its own frames
  const SInt64* nodeSampleTime = nullptr;      // the client's present time
};
