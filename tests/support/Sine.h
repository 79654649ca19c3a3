#pragma once

#include <cmath>
#include <numbers>
#include <numeric>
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
  const std::vector<double> sine = Sine(signal.size(), frequency, 1);
  std::vector<double> cosine(signal.size());
  for (size_t i = 0; i < signal.size(); ++i) cosine[i] = std::cos(2 * std::numbers::pi * frequency * i);
  const auto product = [](const std::vector<double>& x, const std::vector<double>& y) {
    return std::inner_product(x.begin(), x.end(), y.begin(), 0.0);
  };
  const double ss = product(sine, sine), cc = product(cosine, cosine), sc = product(sine, cosine);
  const double ys = product(signal, sine), yc = product(signal, cosine);
  const double a = (ys * cc - yc * sc) / (ss * cc - sc * sc);
  const double b = (yc * ss - ys * sc) / (ss * cc - sc * sc);

  double wanted = 0, rest = 0;
  for (size_t i = 0; i < signal.size(); ++i) {
    const double fitted = a * sine[i] + b * cosine[i];
    wanted += fitted * fitted;
    rest += (signal[i] - fitted) * (signal[i] - fitted);
  }
  return 10 * std::log10(wanted / rest);
}
