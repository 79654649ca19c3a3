/*
 * Filters each channel recursively from the input and its own last two outputs. Set() picks a row
 * by the resonance and evaluates its polynomials at the cutoff; Process() then uses these
 * coefficients until the next Set(). The rows are made once, from five known ones, and Prepare()
 * does so ahead of rendering because the first use of Rows() pays for it.
 */
#include "units/sampler/voice/LPFilter.h"

#include <cmath>

#include "units/sampler/voice/ControlSource.h"

namespace {

constexpr UInt32 kRows = 21;  // 0 to 20 dB

/// c[0] + c[1] x + c[2] x^2 + c[3] x^3
using Cubic = std::array<Float64, 4>;

Float64 Evaluate(const Cubic& c, Float64 x) { return c[0] + x * (c[1] + x * (c[2] + x * c[3])); }

/// Of what the filter gave last and before that.
struct Feedback {
  Cubic last;
  Cubic beforeLast;
};

// Measured at every fifth row. Those between follow the resonance smoothly.
constexpr UInt32 kKnownEvery = 5;
constexpr Feedback kKnown[] = {
    {{-2.001966482, 1.949694265, -0.6395353617, 0.4091442966},
     {0.9997260828, -1.778520534, 1.405927106, -0.5519255075}},
    {{-2.001404319, 0.8464944292, 0.9961012536, -0.6011218058},
     {1.00011856, -0.7665090936, 0.3548225758, -0.08426746652}},
    {{-2.001152452, 0.4708117824, 1.407718899, -0.7911635447},
     {1.000084102, -0.4187133756, 0.1282719433, -0.007292240764}},
    {{-2.00097603, 0.2688047253, 1.590259599, -0.8526477844},
     {1.000050344, -0.2333975271, 0.04992376749, 0.007083680779}},
    {{-2.000861712, 0.1562263611, 1.679131597, -0.8741253823},
     {1.000028593, -0.1308311001, 0.02088624531, 0.007272370142}},
};

/// The polynomial of the resonance's gain that goes through all known rows, at another row.
Cubic Interpolate(Cubic Feedback::*coefficients, UInt32 row) {
  const auto gain = [](UInt32 decibels) { return std::pow(10, decibels / -20.0); };
  Cubic result = {};
  for (UInt32 i = 0; i < std::size(kKnown); ++i) {
    // Lagrange's weights: at a known row its own weight is 1 and the others are 0, so row 5 gives
    // back the second entry of kKnown.
    Float64 weight = 1;
    for (UInt32 j = 0; j < std::size(kKnown); ++j) {
      if (j == i) continue;
      const Float64 other = gain(j * kKnownEvery);
      weight *= (gain(row) - other) / (gain(i * kKnownEvery) - other);
    }
    for (UInt32 k = 0; k < result.size(); ++k) result[k] += weight * (kKnown[i].*coefficients)[k];
  }
  return result;
}

struct Row {
  Feedback feedback;
  Float64 level;  // at 0 Hz: half the resonance below the input
};

std::array<Row, kRows> MakeRows() {
  std::array<Row, kRows> rows;
  for (UInt32 i = 0; i < kRows; ++i) {
    rows[i].feedback = {Interpolate(&Feedback::last, i), Interpolate(&Feedback::beforeLast, i)};
    // Row 20 gives about 0.316, which is -10 dB.
    rows[i].level = std::pow(10, i / -40.0);
  }
  return rows;
}

const std::array<Row, kRows>& Rows() {
  static const std::array<Row, kRows> rows = MakeRows();
  return rows;
}

}  // namespace

void LPFilter::Prepare() { Rows(); }

void LPFilter::Set(Float32 cutoff, Float32 resonance) {
  // Fractions are dropped: 7.9 dB uses row 7.
  const UInt32 row = static_cast<UInt32>(Limit(resonance, 0, kRows - 1));
  cutoff = Limit(cutoff / 10000, 0.016f, 1);
  // Set before the early return, so that a second call with the same cutoff ends the movement.
  // After Reset() the cutoff is 0, below the least one here, so the next call works everything out
  // again.
  mIsMoving = cutoff != mCutoff;
  if (!mIsMoving && row == mRow) return;
  mCutoff = cutoff;
  mRow = row;
  const auto& [feedback, level] = Rows()[row];
  mLast = Evaluate(feedback.last, cutoff);
  mBeforeLast = Evaluate(feedback.beforeLast, cutoff);
  // A constant input settles where output * (1 + mLast + mBeforeLast) equals mInput * input, so
  // this factor makes the gain at 0 Hz exactly the level.
  mInput = (1 + mLast + mBeforeLast) * level;
}

void LPFilter::Process(Float32* samples, UInt32 frames, UInt32 channel) {
  // Carried from block to block, so that the sound goes on without a break. The channel must be 0
  // or 1.
  Output history = mHistory[channel];
  for (UInt32 i = 0; i < frames; ++i) {
    const Float64 output = mInput * samples[i] - mLast * history.last - mBeforeLast * history.beforeLast;
    history = {output, history.last};
    samples[i] = static_cast<Float32>(output);
  }
  mHistory[channel] = history;
}
