#pragma once

#include <span>

#include "Sonorix/AudioUnit.h"
#include "utility/Status.h"

/// A second-order filter section: (b0 + b1/z + b2/z²) / (1 + a1/z + a2/z²).
struct BiquadCoefficients {
  enum Type : UInt32 {
    kGain,
    kLowPass,
    kHighPass,
    kBandPass,  // 0 dB at the peak
    kBandStop,
    kAllPass,
    kParametric,
    kLowShelf,
    kHighShelf,
    kDoublePoleLowPass,
    kParametricByBandwidth  // Q is the frequency over the bandwidth, which narrows with the gain
  };

  // Frequencies are angles a sample, gains dB. A frequency of 0 or less gives the section that does nothing and
  // kParameterError; one above 0.99 π counts as that.

  OSStatus Set(Type type, Float64 frequency, Float64 gain);
  OSStatus SetQ(Type type, Float64 frequency, Float64 Q, Float64 gain);
  /// The bandwidth in octaves.
  OSStatus SetBW(Type type, Float64 frequency, Float64 bandwidth, Float64 gain);
  void SetBypass() { *this = {}; }

  /// For how many frames a section usually stays as it is on its way to another one.
  static constexpr UInt32 kStepFrames = 16;
  /// One step there. At once the new section would take what the old one left for a wave of its own, which may be a
  /// hundred times as loud. True when it has arrived.
  bool Approach(const BiquadCoefficients& target, UInt32 frames = kStepFrames);

  bool operator==(const BiquadCoefficients&) const = default;
  /// At half the sample rate.
  Float64 GainAtTop() const { return (b0 - b1 + b2) / (1 - a1 + a2); }
  /// Whether it has no more to say than a factor.
  bool IsGainOnly() const { return a1 == 0 && a2 == 0 && b1 == 0 && b2 == 0; }

  Float64 a1 = 0, a2 = 0, b0 = 1, b1 = 0, b2 = 0;

 private:
  OSStatus Design(Type type, Float64 frequency, Float64 Q, Float64 gain);
};

/// Fills in the magnitudes of a cascade, up to the first bin with a negative frequency.
void GetFrequencyResponse(std::span<AudioUnitFrequencyResponseBin> bins, std::span<const BiquadCoefficients> sections,
                          Float64 sampleRate);
