#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>

#include "utility/HvMixMap.h"

/// How much of each input channel goes to each output channel. Panning changes the levels in place, on any thread.
class MixMatrix {
 public:
  explicit MixMatrix(HvMixMap map)
      : mMap(std::move(map)), mLevels(std::make_unique<std::atomic<Float32>[]>(mMap.levels.size())) {
    for (size_t i = 0; i < mMap.levels.size(); ++i) mLevels[i] = mMap.levels[i];
  }

  UInt32 Inputs() const { return mMap.rows; }
  UInt32 Outputs() const { return mMap.columns; }
  /// Levels, a row for each input.
  size_t Size() const { return mMap.levels.size(); }
  Float32 operator[](size_t index) const { return mLevels[index].load(std::memory_order_relaxed); }

  /// Where a level glides to. There are no infinite ones: it would never come back from there.
  Float32 Target(size_t index, Float32 gain) const {
    constexpr Float32 kHighest = 1e6f;
    const Float32 level = (*this)[index] * gain;
    return std::isnan(level) ? 0 : std::clamp(level, -kHighest, kHighest);
  }

  /// Sets a level to a part of what it is without panning.
  void Balance(size_t index, Float32 gain) const { Pan(index, mMap.levels[index] * gain); }
  void Pan(size_t index, Float32 level) const { mLevels[index].store(level, std::memory_order_relaxed); }

 private:
  const HvMixMap mMap;
  const std::unique_ptr<std::atomic<Float32>[]> mLevels;
};
