/*
 * Keeps the loads of recent cycles in a ring and reports a trimmed mean, sorting a private copy so
 * that the ring itself stays in order of arrival.
 */
#include "utility/CPUMonitor.h"

#include <algorithm>
#include <numeric>

void CPUMonitor::Clear() {
  mCount = 0;
  mNext = 0;
}

Float32 CPUMonitor::AddSample(UInt64 elapsedTicks, Float64 availableTicks) {
  // Written this way round so that NaN is refused too, not just zero and negative time.
  if (!(availableTicks > 0)) return 0;
  const auto load = static_cast<Float32>(static_cast<Float64>(elapsedTicks) / availableTicks);
  const SInt32 place = mNext;
  mLoads[place] = load;
  mNext = (place + 1) % kSamples;
  mCount = std::min(mCount + 1, kSamples);
  return load;
}

Float64 CPUMonitor::GetLoad() const {
  const SInt32 count = mCount;
  if (count < 7) return 0;
  Float32 loads[kSamples];
  std::copy_n(mLoads, count, loads);
  std::sort(loads, loads + count);
  return std::accumulate(loads + 2, loads + count - 2, 0.0) / (count - 4);
}
