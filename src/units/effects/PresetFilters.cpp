#include "units/effects/PresetFilters.h"

#include <cmath>
#include <iterator>
#include <numbers>

namespace {

constexpr Float64 kFixedOne = 1 << 24;

struct Filter {
  BiquadCoefficients::Type type;
  Float64 frequency;
  Float64 gain;
  Float64 shape = 0;  // the steepness of a shelf, the Q of a peak; 0 for the usual one
};
constexpr auto kLow = BiquadCoefficients::kLowShelf;
constexpr auto kHigh = BiquadCoefficients::kHighShelf;
constexpr auto kPeak = BiquadCoefficients::kParametric;
constexpr Filter kFilters[] = {
    {kLow, 150, 4.8},
    {kPeak, 500, 2},
    {kPeak, 5200, 4},   // Acoustic
    {kLow, 180, 6},     // Bass Booster
    {kLow, 280, -7.5},  // Bass Reducer
    {kLow, 150, 5},
    {kHigh, 4000, 3.5},
    {kPeak, 520, -2.5},  // Classical
    {kPeak, 90, 6.5},
    {kPeak, 1800, 4},
    {kPeak, 5500, 3.5},  // Dance
    {kLow, 100, 5},
    {kHigh, 4000, -4.5},
    {kPeak, 1400, 3},  // Deep
    {kLow, 100, 5},
    {kHigh, 6000, 5},
    {kPeak, 500, -3},              // Electronic
    {kPeak, 1000, 0, 0.64383815},  // flat, of no preset
    {kLow, 200, 5},
    {kHigh, 11000, 4},
    {kPeak, 750, -2.5},  // Hip-Hop
    {kHigh, 5000, 4},
    {kPeak, 440, 3},
    {kPeak, 750, -3},  // Jazz
    {kLow, 80, 4.5},
    {kHigh, 6000, 4.5},
    {kPeak, 1200, -2},  // Latin
    {kLow, 80, 6},
    {kPeak, 4000, -6},
    {kPeak, 8000, 6},  // Loudness
    {kPeak, 600, 4},
    {kPeak, 4000, -4},
    {kPeak, 10000, 3},  // Lounge
    {kLow, 64, 3},
    {kPeak, 400, 3},
    {kPeak, 2000, 4},  // Piano
    {kLow, 80, -3},
    {kHigh, 8000, -3},
    {kPeak, 700, 5},  // Pop
    {kHigh, 2000, 3.5},
    {kPeak, 90, 7.5},
    {kPeak, 600, -3},  // R&B
    {kLow, 130, 5},
    {kHigh, 4000, 4.5},
    {kPeak, 900, -2},  // Rock
    {kLow, 200, 3},
    {kHigh, 3500, -7},  // Small Speakers
    {kLow, 60, -3.5},
    {kPeak, 1800, 4.8},     // Spoken Word
    {kHigh, 2500, 6, 0.6},  // Treble Booster
    {kHigh, 2100, -7},      // Treble Reducer
    {kPeak, 90, -4},
    {kPeak, 1000, 5},
    {kPeak, 14000, -3},  // Vocal Booster
};
static_assert(std::size(kFilters) == kPresetFilters);

}  // namespace

BiquadCoefficients DesignPresetFilter(UInt32 index, Float64 sampleRate) {
  const Filter& filter = kFilters[index];
  const Float64 w = 2 * std::numbers::pi * filter.frequency / sampleRate;
  Float64 Q = filter.shape != 0 ? filter.shape : 1;
  if (filter.type != kPeak) {
    const Float64 steepness = filter.shape != 0 ? filter.shape : 0.5;
    const Float64 A = std::pow(10, filter.gain / 40);
    Q = 1 / std::sqrt((A + 1 / A) * (1 / steepness - 1) + 2);
  }
  BiquadCoefficients section;
  section.SetQ(filter.type, w, Q, filter.gain);
  for (Float64* each : {&section.a1, &section.a2, &section.b0, &section.b1, &section.b2}) {
    *each = std::round(*each * kFixedOne) / kFixedOne;
  }
  return section;
}
