#pragma once

#include "utility/HvQLCollections.h"

/// How long an operation takes. For one user at a time.
class ProfileStatistics {
 public:
  enum Which : UInt32 { kCount = 0x1, kSum = 0x2, kMinimum = 0x4, kMaximum = 0x8, kMean = 0x10, kAll = 0x1F };

  void Reset() { *this = {}; }
  void AddSample(UInt64 ticks);

  /// Appends a dictionary with the name as its key and an array of those that are asked for, in the order above. The
  /// scale is the number of units in a second.
  void FetchStats(HvQLArray& output, const HvQLKey& name, UInt32 scale, UInt32 which = kAll) const;

 private:
  UInt32 mCount = 0;
  UInt64 mSum = 0;
  UInt64 mMinimum = UINT64_MAX;
  UInt64 mMaximum = 0;
};

struct ProfileUtilities {
  /// Appends a dictionary of that one entry.
  static void AddKeyValueToArray(HvQLArray& array, const HvQLKey& key, UInt32 value);
};
