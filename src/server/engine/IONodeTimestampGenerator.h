#pragma once

#include "realtime/Latest.h"

class DeviceTimeTracker;

/// Converts the time of a device into a client's own samples, on any thread.
struct IONodeTimestampGenerator {
  /// With the check, a time more than 0.2 s away from the device's present cycle is replaced by what the host clock
  /// says.
  SInt64 DeviceTimeToIONodeTime(SInt64 deviceSampleTime, bool checkAgainstHostClock) const;

  std::atomic<const DeviceTimeTracker*> tracker{nullptr};  // of the node's output or input; set while a client is added
  std::atomic<Float64> sampleRate{0};                      // the client's
  std::atomic<SInt32> frameOffset{0};  // of its samples on their way to the device, in its own frames

  /// Which sample of the client and which one of the device belong together, as of the client's latest cycle.
  struct Anchor {
    SInt64 nodeSampleTime;
    SInt64 deviceSampleTime;
  };
  Latest<Anchor> anchor;
};
