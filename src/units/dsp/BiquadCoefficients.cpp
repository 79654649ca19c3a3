#include "units/dsp/BiquadCoefficients.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <optional>

namespace {

using std::numbers::pi;

constexpr Float64 kHighestFrequency = 0.99 * pi;

struct Polynomials {
  Float64 b0, b1, b2, a0, a1, a2;
};

/// A low pass or a high pass.
struct Pass {
  bool isHigh;
  Float64 corner, damping, gain;
};

/// Null for other sections.
std::optional<Pass> PassOf(const BiquadCoefficients& c) {
  const bool isHigh = c.b1 == -2 * c.b0;
  const Float64 low = 1 + c.a1 + c.a2, high = 1 - c.a1 + c.a2, middle = 1 - c.a2;
  if (!(c.b0 == c.b2 && (isHigh || c.b1 == 2 * c.b0) && low > 0 && high > 0 && middle > 0)) return std::nullopt;
  return Pass{isHigh, std::sqrt(low / high), 2 * middle / std::sqrt(low * high), 4 * c.b0 / (isHigh ? high : low)};
}

BiquadCoefficients Between(const Pass& start, const Pass& end, Float64 part) {
  const Float64 corner = start.corner * std::pow(end.corner / start.corner, part);
  const Float64 damping = start.damping * std::pow(end.damping / start.damping, part);
  const Float64 high = 4 / (1 + corner * (damping + corner)), low = high * corner * corner;
  const Float64 outer = std::lerp(start.gain, end.gain, part) * (end.isHigh ? high : low) / 4;
  return {(low - high) / 2, 1 - damping * high * corner / 2, outer, (end.isHigh ? -2 : 2) * outer, outer};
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
  constexpr Float64 kClose = 1e-10, kWild = 200;
  const Float64 part = frames / 256.;
  BiquadCoefficients next;
  bool isClose = true;
  for (const auto member : {&BiquadCoefficients::a1, &BiquadCoefficients::a2, &BiquadCoefficients::b0,
                            &BiquadCoefficients::b1, &BiquadCoefficients::b2}) {
    const Float64 way = target.*member - this->*member;
    next.*member = std::abs(way) < kWild ? this->*member + part * way : target.*member;
    isClose = isClose && std::abs(way) < kClose;
  }
  if (isClose) {
    next = target;
  } else if (const auto start = PassOf(*this), end = PassOf(target); start && end && start->isHigh == end->isHigh) {
    next = Between(*start, *end, part);  // the mean of an open and a closed one rings
  }
  *this = next;
  return isClose;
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
