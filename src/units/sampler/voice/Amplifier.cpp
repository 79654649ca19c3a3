/*
 * Works out the factors that Gain() multiplies, so that the power, cosine and sine are needed only
 * when a value changes.
 */
#include "units/sampler/voice/Amplifier.h"

#include <cmath>
#include <numbers>

#include "units/sampler/voice/ControlSource.h"

void Amplifier::SetGain(Float32 decibels) {
  constexpr Float32 kSilence = -96;
  mDecibels = decibels;
  mGain = decibels > kSilence ? std::pow(10.0f, std::min(decibels, 0.0f) / 20) : 0;
}

/// Both sides together are equally loud wherever the sound is.
void Amplifier::SetPan(Float32 pan) {
  mPan = pan;
  // A pan of 0 gives 45 degrees, about 0.707 on each side.
  const Float32 angle = (Limit(pan, -0.5f, 0.5f) + 0.5f) * std::numbers::pi_v<Float32> / 2;
  mSides[0] = std::cos(angle);
  mSides[1] = std::sin(angle);
}
