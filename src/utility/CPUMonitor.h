#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// The recent load of a render cycle. The render thread adds, any thread may ask.
class CPUMonitor {
 public:
  void Clear();
  /// Returns the load of this cycle.
  Float32 AddSample(UInt64 elapsedTicks, Float64 availableTicks);
  /// Time used by time available, without the two highest and the two lowest cycles; 0 before the seventh.
  Float64 GetLoad() const;

 private:
  static constexpr SInt32 kSamples = 24;

  std::atomic<SInt32> mCount = 0;
  std::atomic<SInt32> mNext = 0;
  std::atomic<Float32> mLoads[kSamples] = {};
};
