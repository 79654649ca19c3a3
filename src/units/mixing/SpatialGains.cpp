#include "units/mixing/SpatialGains.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"

std::array<Float32, 2> EqualPowerGains(Float32 azimuth) {
  // Between 45 and 135 degrees the sound is at one side only. All numbers are those of whole degrees, with six digits.
  const auto gainAt = [](SInt32 degrees) {
    const SInt32 fromLeft = std::min(std::abs(degrees - 270), 360 - std::abs(degrees - 270));
    const Float64 angle = std::clamp(fromLeft - 45, 0, 90) * std::numbers::pi / 180;
    return static_cast<Float32>(std::round(std::cos(angle) * 1e6) / 1e6);
  };
  const SInt32 degrees = (SaturateTo<SInt32>(azimuth) % 360 + 360) % 360;
  return {gainAt(degrees), gainAt(360 - degrees)};
}

DistanceLaw::DistanceLaw(const AUDistanceParameters& parameters) : mParameters(parameters) {
  const auto& [reference, maximum, attenuation] = parameters;
  const Float64 room = Float64{maximum} - reference;
  mRolloff = room == 0 ? 1 : static_cast<Float32>(reference * (std::pow(10, 0.05 * attenuation) - 1) / room);
}

DistanceLaw::Effect DistanceLaw::At(Float32 distance, UInt32 model) const {
  const auto& [reference, maximum, attenuation] = mParameters;
  Effect effect{1, 0};
  if (distance < reference) {
    effect.nearness = (reference - distance) / reference;
    distance = reference;
  }
  distance = std::min(distance, maximum);
  if (mRolloff == 0) return effect;
  switch (model) {
    case kDistanceModel_Power:
      effect.gain = static_cast<Float32>(std::pow(distance, -1.3));
      break;
    case kDistanceModel_Exponential:
      if (reference > 0) effect.gain = std::pow(distance / reference, -mRolloff);
      break;
    case kDistanceModel_Inverse: {
      const Float32 denominator = (distance - reference) * mRolloff + reference;
      if (reference > 0 && denominator > 0) effect.gain = reference / denominator;
      break;
    }
    case kDistanceModel_Linear:
      if (maximum > reference) effect.gain = 1 - (distance - reference) / (maximum - reference);
      break;
  }
  return effect;
}
