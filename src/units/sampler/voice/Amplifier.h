#pragma once

#include "Sonorix/SonorixBase.h"

/// How loud a zone is on each side.
class Amplifier {
 public:
  /// Voices can be made softer, not louder: up to 0 dB. The pan goes from -0.5 to 0.5.
  void Set(Float32 decibels, Float32 pan) {
    if (decibels != mDecibels) SetGain(decibels);
    if (pan != mPan) SetPan(pan);
  }
  Float32 Gain(UInt32 side) const { return mGain * mSides[side]; }

 private:
  void SetGain(Float32 decibels);
  void SetPan(Float32 pan);

  Float32 mDecibels = 0;
  Float32 mPan = 1;  // out of range: the first one is always new
  Float32 mGain = 1;
  Float32 mSides[2] = {};
};
