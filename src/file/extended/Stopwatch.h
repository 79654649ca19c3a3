#pragma once

#include "platform/threads/HostClock.h"

/// Adds the host time until the end of the scope to a sum, if there is one.
class Stopwatch {
 public:
  explicit Stopwatch(UInt64* sum) : mSum(sum), mStart(sum ? mach_absolute_time() : 0) {}
  ~Stopwatch() {
    if (mSum) *mSum += mach_absolute_time() - mStart;
  }

 private:
  UInt64* const mSum;
  const UInt64 mStart;
};
