#pragma once

#include "Sonorix/SonorixBase.h"
#include "platform/threads/HostClock.h"

/// Converts the ticks of the host clock.
class HvHostTimeBase {
 public:
  static UInt64 GetCurrentTime() { return mach_absolute_time(); }

  /// Ticks a second.
  static constexpr Float64 GetFrequency() { return 1e9 * kHostTimeBase.denominator / kHostTimeBase.numerator; }

  static constexpr UInt64 ToNanoseconds(UInt64 ticks) {
    return ticks / kHostTimeBase.denominator * kHostTimeBase.numerator;
  }
  static constexpr Float64 ToSeconds(UInt64 ticks) { return static_cast<Float64>(ticks) / GetFrequency(); }
  /// Of a duration of 0 or more.
  static constexpr UInt64 FromSeconds(Float64 seconds) { return static_cast<UInt64>(seconds * GetFrequency()); }
};
