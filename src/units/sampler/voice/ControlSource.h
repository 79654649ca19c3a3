#pragma once

#include <algorithm>
#include <atomic>

#include "Sonorix/SonorixBase.h"

/// A value from 0 to 1 that any thread sets and sounding voices follow. It lives as long as its unit, so that voices
/// need no hold on it.
using ControlSource = std::atomic<Float32>;

/// What sources and connections come to, held in a range. Huge scales can bring about what is not a number: it becomes
/// the least.
constexpr Float32 Limit(Float32 value, Float32 least, Float32 most) {
  return value > least ? std::min(value, most) : least;
}
