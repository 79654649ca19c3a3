#pragma once

#include <array>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// Lets 16-bit sound reach two ears as if there was a head between them: later and darker at the one that is turned
/// away.
class SphericalHead {
 public:
  /// The gain of an ear, which moves evenly during a slice.
  struct Gain {
    Float32 start, end;
  };

  void Allocate(Float64 sampleRate);
  void Reset();

  /// Where the sound comes from, in degrees to the right and up. The next slice takes it there.
  void SetDirection(Float32 azimuth, Float32 elevation);
  /// Adds the sound to two channels with 24 bits of fraction.
  void Process(const SInt16* input, UInt32 frames, const std::array<Gain, 2>& gains,
               const std::array<SInt32*, 2>& output);

  /// Frames until the sound reaches the left and the right ear.
  static std::array<UInt32, 2> CalcInterAuralTimeDelays(Float32 azimuth, Float32 elevation, Float64 sampleRate);

 private:
  /// A filter of the first order, whose numbers have 15 bits of fraction.
  struct Shadow {
    SInt32 feedback = 0, direct = 0, previous = 0;

    Shadow operator+(const Shadow& other) const {
      return {feedback + other.feedback, direct + other.direct, previous + other.previous};
    }
    Shadow operator-(const Shadow& other) const {
      return {feedback - other.feedback, direct - other.direct, previous - other.previous};
    }
    Shadow operator/(SInt32 frames) const { return {feedback / frames, direct / frames, previous / frames}; }
  };
  struct Ear {
    SInt64 delay = 0, targetDelay = 0;  // in frames, with 22 bits of fraction
    Shadow shadow, targetShadow;
    SInt32 state = 0;
  };
  static Shadow ShadowAt(Float64 hertz, Float64 sampleRate);

  Float64 mSampleRate = 0;
  std::vector<SInt16> mLine;  // as many frames as a power of two
  UInt32 mPosition = 0;
  std::array<Ear, 2> mEars;
};
