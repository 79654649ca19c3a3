#include "units/dsp/BiquadCoefficients.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>

namespace {

using std::numbers::pi;

constexpr Float64 kHighestFrequency = 0.99 * pi;

struct Polynomials {
  Float64 b0, b1, b2, a0, a1, a2;
};

/// Any section, as a corner with gains of its own below, at and above it. What lies between two of these sounds like
/// something between them. The mean of the coefficients may ring instead.
struct Shape {
  Float64 low, middle;  // the square of the corner, and the corner times the damping
  Float64 bottomGain, middleGain, topGain;
};

Shape ShapeOf(const BiquadCoefficients& c) {
  constexpr Float64 kLeast = 1e-15;  // rounding may leave less of corners near 0
  const Float64 low = std::max(kLeast, 1 + c.a1 + c.a2), high = std::max(kLeast, 1 - c.a1 + c.a2);
  const Float64 middle = std::max(kLeast, 1 - c.a2), ofHigh = 1 / high;
  return {low * ofHigh, 2 * middle * ofHigh, (c.b0 + c.b1 + c.b2) / low, (c.b0 - c.b2) / middle,
          (c.b0 - c.b1 + c.b2) * ofHigh};
}

BiquadCoefficients SectionOf(const Shape& s) {
  const Float64 high = 4 / (1 + s.middle + s.low), low = high * s.low, middle = high * s.middle / 2;
  const Float64 outer = (s.bottomGain * low + s.topGain * high) / 4, inner = s.middleGain * middle / 2;
  return {(low - high) / 2, 1 - middle, outer + inner, (s.bottomGain * low - s.topGain * high) / 2, outer - inner};
}

/// Goes a part of the way in even ratios.
Float64 Turn(Float64 start, Float64 end, Float64 part) {
  if (!(std::abs(end - start) < 0.5 * std::abs(start))) return start * std::pow(end / start, part);
  // Sweeps are always this near. There it is as good as the power, and takes a fraction of the time.
  return start * ((1 - part) * start + (1 + part) * end) / ((1 + part) * start + (1 - part) * end);
}

/// The same for a gain, unless it comes from nothing, goes there or turns over. Half of the way from -30 dB to 30 dB is
/// 0 dB; their mean would be 24 dB, long before the corner is where it belongs.
Float64 Fade(Float64 start, Float64 end, Float64 part) {
  return start * end > 1e-6 ? Turn(start, end, part) : std::lerp(start, end, part);
}

}  // namespace

OSStatus BiquadCoefficients::Set(Type type, Float64 frequency, Float64 gain) {
  return SetQ(type, frequency, std::numbers::sqrt2 / 2, gain);
}

OSStatus BiquadCoefficients::SetQ(Type type, Float64 frequency, Float64 Q, Float64 gain) {
  if (!(frequency > 0)) {
    SetBypass();
    return kParameterError;
  }
  // Whoever turns something up to infinity gets as much as can be had.
  return Design(type, std::min(frequency, kHighestFrequency), std::clamp(Q, 1e-6, 1e6), std::clamp(gain, -300., 300.));
}

OSStatus BiquadCoefficients::SetBW(Type type, Float64 frequency, Float64 bandwidth, Float64 gain) {
  const Float64 w = std::min(frequency, kHighestFrequency);
  return SetQ(type, w, 1 / (2 * std::sinh(std::numbers::ln2 / 2 * bandwidth * w / std::sin(w))), gain);
}

bool BiquadCoefficients::Approach(const BiquadCoefficients& target, UInt32 frames) {
  using Self = BiquadCoefficients;
  const auto isClose = [&](auto member) {
    return std::abs(target.*member - this->*member) < 1e-10 * std::max(1., std::abs(target.*member));
  };
  const Shape start = ShapeOf(*this), end = ShapeOf(target);
  const auto isWild = [&](auto gain) { return !(std::abs(end.*gain - start.*gain) < 200); };
  if (std::ranges::all_of(std::array{&Self::a1, &Self::a2, &Self::b0, &Self::b1, &Self::b2}, isClose) ||
      std::ranges::any_of(std::array{&Shape::bottomGain, &Shape::middleGain, &Shape::topGain}, isWild)) {
    *this = target;
    return true;
  }
  const Float64 part = frames / 256.;
  *this = SectionOf({Turn(start.low, end.low, part), Turn(start.middle, end.middle, part),
                     Fade(start.bottomGain, end.bottomGain, part), Fade(start.middleGain, end.middleGain, part),
                     Fade(start.topGain, end.topGain, part)});
  return false;
}

OSStatus BiquadCoefficients::Design(Type type, Float64 frequency, Float64 Q, Float64 gain) {
  const Float64 c = std::cos(frequency);
  const Float64 alpha = std::sin(frequency) / (2 * Q);
  const Float64 G = std::pow(10, gain / 20);
  const Float64 A = std::pow(10, gain / 40);
  const Float64 slope = 2 * std::sqrt(A) * alpha;

  Float64 scale = G;
  Polynomials p{0, 0, 0, 1 + alpha, -2 * c, 1 - alpha};
  switch (type) {
    case kGain:
      *this = {.b0 = G};
      return kNoError;
    case kLowPass:
      p.b0 = p.b2 = (1 - c) / 2;
      p.b1 = 1 - c;
      break;
    case kHighPass:
      p.b0 = p.b2 = (1 + c) / 2;
      p.b1 = -(1 + c);
      break;
    case kBandPass:
      p.b0 = alpha;
      p.b2 = -alpha;
      break;
    case kBandStop:
      p.b0 = p.b2 = 1;
      p.b1 = -2 * c;
      break;
    case kAllPass:
      p.b0 = 1 - alpha;
      p.b1 = -2 * c;
      p.b2 = 1 + alpha;
      break;
    case kParametric:
      p.b0 = 1 + alpha * A * A;
      p.b1 = -2 * c;
      p.b2 = 1 - alpha * A * A;
      scale = 1;
      break;
    case kLowShelf:
      p = {A * ((A + 1) - (A - 1) * c + slope), 2 * A * ((A - 1) - (A + 1) * c), A * ((A + 1) - (A - 1) * c - slope),
           (A + 1) + (A - 1) * c + slope,       -2 * ((A - 1) + (A + 1) * c),    (A + 1) + (A - 1) * c - slope};
      scale = 1;
      break;
    case kHighShelf:
      p = {A * ((A + 1) + (A - 1) * c + slope), -2 * A * ((A - 1) + (A + 1) * c), A * ((A + 1) + (A - 1) * c - slope),
           (A + 1) - (A - 1) * c + slope,       2 * ((A - 1) - (A + 1) * c),      (A + 1) - (A - 1) * c - slope};
      scale = 1;
      break;
    case kDoublePoleLowPass: {
      const Float64 g = std::pow(10, 0.75 * gain / 40), h = std::pow(10, 0.25 * gain / 40);
      const Float64 pole = (1 - g * c - std::sqrt(2 * g * (1 - c) - g * g * (1 - c * c))) / (1 - g);
      *this = {-2 * pole, pole * pole, h * (1 - pole) * (1 - pole), 0, 0};
      return kNoError;
    }
    case kParametricByBandwidth: {
      const Float64 k = 4 * std::tan(frequency / (2 * Q)) / (1 + G);
      const Float64 beta = 0.5 * (1 - k) / (1 + k);
      const Float64 gamma = (0.5 + beta) * c;
      const Float64 boost = (G - 1) * (0.5 - beta);
      *this = {-2 * gamma, 2 * beta, 1 + boost, -2 * gamma, 2 * beta - boost};
      return kNoError;
    }
    default:
      return kParameterError;
  }
  *this = {p.a1 / p.a0, p.a2 / p.a0, scale * p.b0 / p.a0, scale * p.b1 / p.a0, scale * p.b2 / p.a0};
  return kNoError;
}

void GetFrequencyResponse(std::span<AudioUnitFrequencyResponseBin> bins, std::span<const BiquadCoefficients> sections,
                          Float64 sampleRate) {
  constexpr Float64 kNothing = -200;
  for (AudioUnitFrequencyResponseBin& bin : bins) {
    if (bin.frequency < 0) return;
    if (!(bin.frequency > 0 && bin.frequency < sampleRate / 2)) {
      bin.magnitude = kNothing;
      continue;
    }
    const std::complex<Float64> delay = std::polar(1.0, -2 * pi * bin.frequency / sampleRate);
    std::complex<Float64> response = 1;
    for (const BiquadCoefficients& section : sections) {
      response *=
          (section.b0 + delay * (section.b1 + delay * section.b2)) / (1.0 + delay * (section.a1 + delay * section.a2));
    }
    bin.magnitude = 20 * std::log10(std::abs(response));
  }
}
