#pragma once

#include "units/dsp/Biquad_8dot24.h"

/// Darkens 16-bit sound as a wall does. Changes glide from slice to slice.
class OcclusionFilter {
 public:
  /// Takes the filter to an attenuation in dB, 0 or below, at once.
  void Reset(Float32 attenuation, Float64 sampleRate);
  void Process(Float32 attenuation, Float64 sampleRate, SInt16* samples, UInt32 frames);

 private:
  void Design(Float64 sampleRate);

  Float32 mTarget = 0;   // dB at 5 kHz
  Float32 mCurrent = 0;  // the same, as the filter is now
  bool mIsActive = false;
  Biquad_8dot24::State mFilter;
};
