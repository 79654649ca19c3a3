/*
 * Measures the low-pass filter by its impulse response. Respond sends a single 1 followed by zeros
 * through a fresh filter, and GainAt correlates the response with a complex sine to get the gain
 * at one frequency in decibels. The test compares the gain at 0 Hz with the highest gain around
 * the cutoff.
 */
#include "units/sampler/voice/LPFilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

/// What the filter makes of an impulse.
std::vector<Float32> Respond(Float32 cutoff, Float32 resonance, size_t frames) {
  LPFilter filter;
  filter.Set(cutoff, resonance);
  std::vector<Float32> signal(frames);
  signal[0] = 1;
  filter.Process(signal.data(), static_cast<UInt32>(frames), 0);
  return signal;
}

Float64 GainAt(const std::vector<Float32>& response, Float64 cyclesPerFrame) {
  std::complex<Float64> sum = 0;
  for (size_t i = 0; i < response.size(); ++i) {
    sum += Float64{response[i]} * std::polar(1.0, -2 * std::numbers::pi * cyclesPerFrame * static_cast<Float64>(i));
  }
  return 20 * std::log10(std::abs(sum));
}

TEST(LPFilterTest, TheResonanceStandsOutByItsDecibels) {
  for (const Float32 cutoff : {500, 2000, 5000}) {
    for (int resonance = 0; resonance <= 20; ++resonance) {
      const std::vector<Float32> response = Respond(cutoff, static_cast<Float32>(resonance), 4096);
      // The response must have died out by its end, or cutting it at 4096 frames would distort the
      // gains.
      ASSERT_LT(std::abs(response.back()), 1e-5) << cutoff << " Hz, " << resonance << " dB";
      const Float64 low = GainAt(response, 0);
      // Half of the resonance is taken off the low end: for 20 dB it sits at -10 dB and the peak
      // near +10 dB.
      EXPECT_NEAR(low, -resonance / 2.0, 0.05) << cutoff << " Hz, " << resonance << " dB";
      Float64 peak = low;
      for (Float64 f = 0.5 * cutoff; f < 1.5 * cutoff; f += cutoff / 50) {
        peak = std::max(peak, GainAt(response, f / 44100));
      }
      EXPECT_NEAR(peak - low, resonance, 2) << cutoff << " Hz, " << resonance << " dB";
    }
  }
}

}  // namespace
