#pragma once

#include "Sonorix/SonorixBase.h"

/// The levels of one channel, for displays: linear amplitudes with full scale at 1.0. A sine of full scale
/// has an average of 1.0.
class PowerMeter {
 public:
  /// 44100 until set.
  void SetSampleRate(Float64 sampleRate);
  /// Displayed values follow the latest block instead of falling slowly.
  void SetNoSmoothing(bool noSmoothing) { mNoSmoothing = noSmoothing; }
  bool GetNoSmoothing() const { return mNoSmoothing; }
  void Reset();

  /// The stride counts samples, so that one channel of interleaved data can be metered in place.
  void Process(const float* samples, SInt32 stride, SInt32 frames);
  void Process_Int16(const SInt16* samples, SInt32 stride, SInt32 frames);
  /// Samples with 24 fractional bits.
  void Process_Int32(const SInt32* samples, SInt32 stride, SInt32 frames);
  void ProcessSilence(SInt32 frames);

  Float64 SampleRate() const { return mSampleRate; }
  Float64 DisplayedPeak() const { return mLevels.displayedPeak; }
  Float64 DisplayedAverage() const { return mLevels.displayedAverage; }
  /// Stays for almost a second before it falls.
  Float64 HeldPeak() const { return mLevels.heldPeak; }
  /// Since the last reset, of float samples only.
  Float32 MaximumPeak() const { return mLevels.maximumPeak; }
  bool SawInfinity() const { return mLevels.infinitySeen; }
  bool SawNaN() const { return mLevels.nanSeen; }

 private:
  struct Levels {
    Float32 maximumPeak = 0;
    bool infinitySeen = false;
    bool nanSeen = false;
    Float64 meanSquare = 0;
    SInt64 integerMeanSquare = 0;  // of samples with 15 fractional bits
    SInt64 framesHeld = 0;
    Float64 displayedPeak = 0;
    Float64 displayedAverage = 0;
    Float64 heldPeak = 0;
  };

  template <int Shift, class Sample>
  void ProcessInteger(const Sample* samples, SInt32 stride, SInt32 frames);
  void PrepareBlock(SInt32 frames);
  void Update(Float64 peak, Float64 rms, SInt32 frames);

  Float64 mSampleRate = 0;
  Float64 mHoldDecay = 0;  // factors for one frame
  Float64 mDisplayDecay = 0;
  SInt32 mBlockSize = -1;  // the fractions of the distance that a block of this size falls
  Float64 mHoldFall = 0;
  Float64 mDisplayFall = 0;
  bool mNoSmoothing = false;
  Levels mLevels;
};
