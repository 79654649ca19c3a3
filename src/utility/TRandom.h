#pragma once

#include <array>

#include "Sonorix/SonorixBase.h"

/// A subtractive lagged-Fibonacci generator. The same seed gives the same numbers everywhere.
class TRandom {
 public:
  void Seed(UInt32 seed) {
    mTable.fill(0);
    UInt32 a = seed, b = 1;
    for (UInt32 k = 0; k < 54; ++k) {
      mTable[21 * k % 55] = b;
      const UInt32 next = a - b;
      a = b;
      b = next;
    }
    for (int round = 0; round < 4; ++round) {
      for (UInt32 i = 0; i < 55; ++i) mTable[i] -= mTable[(i + 31) % 55];
    }
    mFirst = 0;
    mSecond = 31;
  }

  UInt32 Next() {
    mFirst = (mFirst + 1) % 55;
    mSecond = (mSecond + 1) % 55;
    return mTable[mFirst] -= mTable[mSecond];
  }

 private:
  std::array<UInt32, 55> mTable = {};
  UInt32 mFirst = 0;
  UInt32 mSecond = 31;
};
