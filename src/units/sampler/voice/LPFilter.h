#pragma once

#include <array>

#include "Sonorix/SonorixBase.h"

/// The resonant low-pass filter of a sounding zone. Its coefficients are polynomials of the cutoff, one set for each
/// whole decibel of resonance.
class LPFilter {
 public:
  /// Works out the polynomials of all filters. To be called once before any renders.
  static void Prepare();

  /// The cutoff is in Hz, the resonance in dB.
  void Set(Float32 cutoff, Float32 resonance);
  /// Before other sound than what it has filtered so far.
  void Reset() {
    mHistory = {};
    mCutoff = 0;
  }

  /// Whether the cutoff was another one at the last call. Then the next change must come soon.
  bool IsMoving() const { return mIsMoving; }
  void Process(Float32* samples, UInt32 frames, UInt32 channel);

 private:
  struct Output {
    Float64 last = 0;
    Float64 beforeLast = 0;
  };

  Float32 mCutoff = 0;
  UInt32 mRow = 0;
  bool mIsMoving = false;
  Float64 mInput = 0;  // coefficients
  Float64 mLast = 0;
  Float64 mBeforeLast = 0;
  std::array<Output, 2> mHistory;
};
