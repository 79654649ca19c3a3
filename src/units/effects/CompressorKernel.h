#pragma once

#include <array>
#include <atomic>
#include <cmath>

#include "Sonorix/SonorixBase.h"

/// Turns down what is louder than one threshold and what is quieter than another. The energy of the last 256 frames
/// steers the gain, and the sound comes as much later. All times are those of 44,100 frames a second.
class CompressorKernel {
 public:
  struct Settings {
    Float32 compressionThreshold;  // dB, as the next two
    Float32 headroom;              // above that threshold, never passed
    Float32 expansionRatio;
    Float32 expansionThreshold;  // dB
    Float32 attackTime, releaseTime;
    Float32 masterGain;  // dB
  };
  static constexpr UInt32 kDelayFrames = 256;

  explicit CompressorKernel(Float64) {}

  void Reset();

  /// One channel, or two with one gain.
  template <UInt32 kChannels>
  void Process(const std::array<const Float32*, kChannels>& source, const std::array<Float32*, kChannels>& destination,
               UInt32 frames, const Settings& settings);
  void ProcessSilence();

  // Smoothed, in dB.
  Float32 GetCompressionAmount() const { return -20 * std::log10(mSmoothedGain); }
  Float32 GetInputLevel() const { return mInputLevel; }
  Float32 GetOutputLevel() const { return mOutputLevel; }

 private:
  struct Step {
    Float32 target;       // gain
    Float32 coefficient;  // below 1 a part of the way to the target, else a factor
  };
  Step FindStep(const Settings& settings);
  void Hear(Float32 sample);
  void Follow(std::atomic<Float32>& level, Float32 target) { level = level + (target - level) * 0.02f; }

  std::array<Float32, kDelayFrames> mWindow{};  // squares
  std::array<std::array<Float32, 2>, kDelayFrames> mLine{};
  UInt32 mIndex = 0;  // in both
  Float64 mEnergy = 0;
  Float32 mLongTermSum = 0, mLongTermEnergy = 0;
  Float32 mGain = 1;
  bool mIsExpanding = false;
  std::atomic<Float32> mSmoothedGain{1}, mInputLevel{-120}, mOutputLevel{-120};
};
