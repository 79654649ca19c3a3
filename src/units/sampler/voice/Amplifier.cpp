#include "units/sampler/voice/Amplifier.h"

#include <algorithm>
#include <cmath>
#include <numbers>

void Amplifier::SetGain(Float32 decibels) {
  constexpr Float32 kSilence = -96;
  mDecibels = decibels;
  mGain = decibels <= kSilence ? 0 : std::pow(10.0f, std::min(decibels, 0.0f) / 20);
}

/// Both sides together are equally loud wherever the sound is.
void Amplifier::SetPan(Float32 pan) {
  mPan = pan;
  const Float32 angle = (std::clamp(pan, -0.5f, 0.5f) + 0.5f) * std::numbers::pi_v<Float32> / 2;
  mSides[0] = std::cos(angle);
  mSides[1] = std::sin(angle);
}
