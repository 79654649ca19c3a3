#pragma once

#include "units/dsp/IIRFilter.h"

/// One filter section of one channel. Frequencies are parts of half the sample rate. Parameters that cannot be designed
/// let everything pass. Sound that is under way glides to new ones.
class Biquad {
 public:
  /// The higher the resonance in dB, the softer the corner.
  void GetLopassParams(Float64 frequency, Float64 resonance);
  void GetHipassParams(Float64 frequency, Float64 resonance);
  void GetLowShelfParams(Float64 frequency, Float64 gain);
  void GetHighShelfParams(Float64 frequency, Float64 gain);
  BiquadCoefficients& Coefficients() { return mCoefficients; }

  void Reset() {
    mHistory = {};
    mHasSound = false;
  }

  void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
               UInt32 destinationStride);
  /// The same in single precision.
  void Process_Float32(const Float32* source, Float32* destination, UInt32 frames, UInt32 sourceStride,
                       UInt32 destinationStride);

 private:
  template <class Run>
  void Glide(UInt32 frames, Run&& run);

  BiquadCoefficients mCoefficients, mPresent;
  bool mHasSound = false;    // since the last reset
  UInt32 mFramesOfStep = 0;  // that are left on the way from the present coefficients
  BiquadHistory<Float64> mHistory;
};
