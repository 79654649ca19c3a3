/*
 * Shapes a source's value from 0 to 1 before Get() scales it: it is inverted first, then bent, and
 * mirrored or stretched to -1 to 1 if bipolar.
 */
#include "units/sampler/voice/Connection.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr Float32 kSteepness = 20.0f / 48;  // 20 log10(x^2) of 96 dB

Float32 Bend(Connection::Curve curve, Float32 value) {
  switch (curve) {
    case Connection::kConcave:
      // At 0.9 this gives about 0.417. The test for 1 avoids the logarithm of 0.
      return value >= 1 ? 1 : std::min(1.0f, -kSteepness * std::log10(1 - value));
    case Connection::kConvex:
      return value <= 0 ? 0 : std::min(1.0f, 1 + kSteepness * std::log10(value));
    case Connection::kSwitch:
      return value < 0.5f ? 0 : 1;
    default:
      return value;
  }
}

}  // namespace

Float32 Connection::Transform(Float32 value) const {
  if (mShape.isInverse) value = 1 - value;
  if (!mShape.isBipolar) return Bend(mShape.curve, value);
  if (mShape.curve != kConcave && mShape.curve != kConvex) return 2 * Bend(mShape.curve, value) - 1;
  // 0.25 becomes -0.5, is bent as 0.5 and gets its sign back.
  const Float32 fromMiddle = 2 * value - 1;  // the curve is mirrored there
  return std::copysign(1.0f, fromMiddle) * Bend(mShape.curve, std::abs(fromMiddle));
}
