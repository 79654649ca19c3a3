#pragma once

#include <atomic>

#include "Sonorix/AudioQueue.h"

/// The values of a queue's parameters as they were set last. Any thread sets and reads them.
class QueueParameters {
 public:
  static constexpr UInt32 kCount = 14;  // numbered from 1

  QueueParameters();

  static bool IsKnown(UInt32 parameterID) { return parameterID >= 1 && parameterID <= kCount; }
  /// The value as mixers can use it: held in the parameter's range. Throws -50 for what is no number. Leaves unknown
  /// parameters alone.
  static Float32 Check(UInt32 parameterID, Float32 value);

  // These throw for unknown parameters.
  /// Returns the value that was stored.
  Float32 Set(UInt32 parameterID, Float32 value);
  Float32 Get(UInt32 parameterID) const;

  /// Calls function(ID, value) for each that was ever set, in the order of their numbers.
  template <class Function>
  void ForEachSet(Function&& function) const {
    for (UInt32 i = 0; i < kCount; ++i) {
      if (mValues[i].isSet) function(i + 1, mValues[i].value.load());
    }
  }

 private:
  struct Value {
    std::atomic<Float32> value;
    std::atomic<bool> isSet;
  };
  Value mValues[kCount];
};
