#pragma once

#include <array>

#include "Sonorix/AudioUnit.h"

/// Gains on the left and on the right that make a sound come from an azimuth, with the same power everywhere.
std::array<Float32, 2> EqualPowerGains(Float32 azimuth);

/// How far a sound is heard, and by which law it falls.
class DistanceLaw {
 public:
  explicit DistanceLaw(const AUDistanceParameters& parameters);

  const AUDistanceParameters& Parameters() const { return mParameters; }

  struct Effect {
    Float32 gain;
    Float32 nearness;  // 0 from the reference distance on, 1 at the listener
  };
  /// Of a kDistanceModel_... at a distance in meters.
  Effect At(Float32 distance, UInt32 model) const;

 private:
  AUDistanceParameters mParameters;
  Float32 mRolloff;
};
