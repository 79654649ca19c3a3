#include "units/dsp/Biquad.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

using std::numbers::pi;

Float64 QOfResonance(Float64 decibels) { return std::pow(10, -decibels / 20); }

}  // namespace

void Biquad::GetLopassParams(Float64 frequency, Float64 resonance) {
  mCoefficients.SetQ(BiquadCoefficients::kLowPass, pi * frequency, QOfResonance(resonance), 0);
}

void Biquad::GetHipassParams(Float64 frequency, Float64 resonance) {
  mCoefficients.SetQ(BiquadCoefficients::kHighPass, pi * frequency, QOfResonance(resonance), 0);
}

void Biquad::GetLowShelfParams(Float64 frequency, Float64 gain) {
  mCoefficients.Set(BiquadCoefficients::kLowShelf, pi * frequency, gain);
}

void Biquad::GetHighShelfParams(Float64 frequency, Float64 gain) {
  mCoefficients.Set(BiquadCoefficients::kHighShelf, pi * frequency, gain);
}

/// Runs pieces, each from its first frame on, in which the present coefficients stay.
template <class Run>
void Biquad::Glide(UInt32 frames, Run&& run) {
  if (!std::exchange(mHasSound, true)) mPresent = mCoefficients;
  for (UInt32 start = 0, count; start < frames; start += count) {
    if (mFramesOfStep == 0 && !mPresent.Approach(mCoefficients)) mFramesOfStep = BiquadCoefficients::kStepFrames;
    count = mFramesOfStep > 0 ? std::min(frames - start, mFramesOfStep) : frames - start;
    mFramesOfStep -= std::min(count, mFramesOfStep);
    run(start, count);
  }
}

void Biquad::Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
                     UInt32 destinationStride) {
  Glide(frames, [&](size_t start, UInt32 count) {
    Biquad_Process_Float64(count, source + start * sourceStride, sourceStride, destination + start * destinationStride,
                           destinationStride, mPresent, mHistory);
  });
}

void Biquad::Process_Float32(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
                             UInt32 destinationStride) {
  BiquadHistory<Float32> history{static_cast<Float32>(mHistory.x1), static_cast<Float32>(mHistory.x2),
                                 static_cast<Float32>(mHistory.y1), static_cast<Float32>(mHistory.y2)};
  Glide(frames, [&](size_t start, UInt32 count) {
    Biquad_Process_Float32(count, source + start * sourceStride, sourceStride, destination + start * destinationStride,
                           destinationStride, mPresent, history);
  });
  mHistory = {history.x1, history.x2, history.y1, history.y2};
}
