#pragma once

#include <cstdint>
#include <ctime>

/// How many nanoseconds a tick of the host clock lasts, as a fraction.
struct HostTimeBase {
  uint32_t numerator;
  uint32_t denominator;
};
inline constexpr HostTimeBase kHostTimeBase{1, 1};

/// Ticks since the machine started: never 0, never set back, the same in all processes.
inline uint64_t mach_absolute_time() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  const uint64_t ticks = static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
  return ticks ? ticks : 1;
}

/// The host time that lies so many nanoseconds ahead; the end of all time when that is too far.
inline uint64_t HostTimeAfter(uint64_t nanoseconds) {
  const uint64_t now = mach_absolute_time();
  return nanoseconds <= UINT64_MAX - now ? now + nanoseconds : UINT64_MAX;
}

/// A duration; 0 for none, 292 years at most.
constexpr uint64_t NanosecondsOf(double seconds) {
  if (!(seconds > 0)) return 0;
  return seconds < 9e9 ? static_cast<uint64_t>(seconds * 1e9) : INT64_MAX;
}

/// A host time as the timed waits on CLOCK_MONOTONIC take it.
inline timespec TimespecOfHostTime(uint64_t ticks) {
  return {static_cast<time_t>(ticks / 1'000'000'000), static_cast<long>(ticks % 1'000'000'000)};
}
