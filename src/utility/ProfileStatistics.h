#pragma once

#include <vector>

#include "Sonorix/SonorixBase.h"

/// How long an operation takes. For one user at a time.
class ProfileStatistics {
 public:
  enum Which : UInt32 { kCount = 0x1, kSum = 0x2, kMinimum = 0x4, kMaximum = 0x8, kMean = 0x10, kAll = 0x1F };

  struct Value {
    const char* key;
    UInt32 value;
  };

  void Reset() { *this = {}; }
  void AddSample(UInt64 ticks);

  /// Those that are asked for, in the order above. The scale is the number of units in a second.
  std::vector<Value> FetchStats(UInt32 scale, UInt32 which = kAll) const;

 private:
  UInt32 mCount = 0;
  UInt64 mSum = 0;
  UInt64 mMinimum = UINT64_MAX;
  UInt64 mMaximum = 0;
};
