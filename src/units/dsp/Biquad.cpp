#include "units/dsp/Biquad.h"

#include <cmath>
#include <numbers>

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

void Biquad::Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
                     UInt32 destinationStride) {
  Biquad_Process_Float64(frames, source, sourceStride, destination, destinationStride, mCoefficients, mHistory);
}

void Biquad::Process_Float32(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
                             UInt32 destinationStride) {
  BiquadHistory<Float32> history{static_cast<Float32>(mHistory.x1), static_cast<Float32>(mHistory.x2),
                                 static_cast<Float32>(mHistory.y1), static_cast<Float32>(mHistory.y2)};
  Biquad_Process_Float32(frames, source, sourceStride, destination, destinationStride, mCoefficients, history);
  mHistory = {history.x1, history.x2, history.y1, history.y2};
}
