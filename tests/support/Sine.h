#pragma once

#include <cmath>
#include <numbers>
#include <vector>

/// Frames of a sine whose frequency is given in cycles a frame.
inline std::vector<double> Sine(size_t frames, double frequency, double amplitude) {
  std::vector<double> sine(frames);
  for (size_t i = 0; i < frames; ++i) sine[i] = amplitude * std::sin(2 * std::numbers::pi * frequency * i);
  return sine;
}

/// How far a signal's part of the given frequency stands above all the rest of it, in dB.
inline double SignalToNoise(const std::vector<double>& signal, double frequency) {
  // The sine and cosine that fit best, from the normal equations.
  double ss = 0, cc = 0, sc = 0, ys = 0, yc = 0, yy = 0;
  for (size_t i = 0; i < signal.size(); ++i) {
    const double s = std::sin(2 * std::numbers::pi * frequency * i);
    const double c = std::cos(2 * std::numbers::pi * frequency * i);
    ss += s * s, cc += c * c, sc += s * c;
    ys += signal[i] * s, yc += signal[i] * c, yy += signal[i] * signal[i];
  }
  const double determinant = ss * cc - sc * sc;
  const double a = (ys * cc - yc * sc) / determinant;
  const double b = (yc * ss - ys * sc) / determinant;
  const double fitted = a * ys + b * yc;
  return 10 * std::log10(fitted / (yy - fitted));
}
