#include "units/mixing/OcclusionFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

/// Half of the attenuation is left to what the filter cannot do. Not-a-number is none.
Float32 TargetOf(Float32 attenuation) { return attenuation < 0 ? 0.5f * std::max(attenuation, -100.0f) : 0; }

constexpr Float32 kInaudible = -0.1f;  // dB
constexpr Float32 kClose = 0.2f;

}  // namespace

void OcclusionFilter::Reset(Float32 attenuation, Float64 sampleRate) {
  mFilter.Reset();
  mTarget = mCurrent = TargetOf(attenuation);
  mIsActive = mCurrent <= kInaudible;
  if (mIsActive) Design(sampleRate);
}

void OcclusionFilter::Process(Float32 attenuation, Float64 sampleRate, SInt16* samples, UInt32 frames) {
  mTarget = TargetOf(attenuation);
  if (mCurrent != mTarget) {
    mCurrent += (mTarget - mCurrent) * (mCurrent >= -20 ? 0.1f : 0.2f);
    if (std::abs(mCurrent - mTarget) < kClose) mCurrent = mTarget;
    const bool wasActive = mIsActive;
    mIsActive = mCurrent != mTarget || mCurrent <= kInaudible;
    if (mIsActive && !wasActive) mFilter.Reset();
    if (mIsActive) Design(sampleRate);
  }
  if (mIsActive) Biquad_8dot24::Process16mTo16m(samples, samples, frames, mFilter);
}

/// Two equal poles. A part of the attenuation holds for all frequencies.
void OcclusionFilter::Design(Float64 sampleRate) {
  const Float64 angle = 2 * std::numbers::pi * 5000 / sampleRate, cosine = std::cos(angle);
  const Float64 gain = std::pow(10, 0.0375 * mCurrent), gainOfAll = std::pow(10, 0.0125 * mCurrent);
  const Float64 root = std::sqrt(2 * gain * (1 - cosine) - gain * gain * (1 - cosine * cosine));
  const Float64 pole = (1 - gain * cosine - root) / (1 - gain);
  mFilter.SetCoefficients(-2 * pole, pole * pole, (1 - pole) * (1 - pole) * gainOfAll, 0, 0);
}
