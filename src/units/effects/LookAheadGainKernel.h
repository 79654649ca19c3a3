#pragma once

#include <atomic>

#include "units/framework/AUEffectBase.h"

/// Follows a target: after the given time it is within a thousandth of the way.
class SmoothingTime {
 public:
  void Set(Float32 seconds, Float64 stepsPerSecond);
  Float32 Follow(Float32 value, Float32 target) const { return value + mPart * (target - value); }

 private:
  Float32 mSeconds = -1;
  Float64 mStepsPerSecond = 0;
  Float32 mPart = 0;  // of the way in one step
};

/// Base of the units that set a gain for each short block of samples. The block after may already be known: then the
/// gain falls before a peak arrives, and the sound comes a block later. Whatever is still too loud is bent into full
/// scale. All interleaved channels have the same gain. The samples are 8.24 or 16-bit.
class LookAheadGainKernel : public AUKernelBase {
 public:
  explicit LookAheadGainKernel(AUEffectBase& unit) : AUKernelBase(unit) {}

  void Reset() override;
  void Process(const SInt32* source, SInt32* destination, UInt32 frames, UInt32 channels, bool&) override {
    ProcessInternal(source, destination, frames, channels);
  }
  void Process(const SInt16* source, SInt16* destination, UInt32 frames, UInt32 channels, bool&) override {
    ProcessInternal(source, destination, frames, channels);
  }

  /// How late the sound comes while the look-ahead is on.
  UInt32 GetDelayFrames() const { return mDelayFrames; }

 protected:
  /// Reads the parameters. Gains are found once a block.
  virtual void CalculateCoeffs(Float64 blocksPerSecond) = 0;
  /// The gain for a block with this peak.
  virtual Float32 CalcGain(Float32 level) = 0;

  /// A parameter held within limits that no sound needs to pass.
  Float32 GetLimited(UInt32 id, Float32 lowest, Float32 highest);
  void SetLookAhead(bool lookAhead) { mLookAhead = lookAhead; }
  /// The knee begins at the level, which is one of full scale for none.
  void SetClipLevel(bool enable, Float32 decibels);
  bool IsFirstBlock() const { return mIsFirstBlock; }

 private:
  static constexpr UInt32 kLongestBlock = 32;
  static constexpr UInt32 kMaximumChannels = 2;
  using Block = SInt32[kLongestBlock * kMaximumChannels];

  template <class Sample>
  void ProcessInternal(const Sample* source, Sample* destination, UInt32 frames, UInt32 channels);
  void ProcessBlock(SInt32* block, UInt32 frames, UInt32 channels);
  void Delay(SInt32* block, UInt32 samples, UInt32 delayed);
  void ApplyGain(SInt32* block, UInt32 frames, UInt32 channels, Float32 gain, Float32 peak);

  UInt32 mFrames = 0;  // of a call, for which the block was chosen
  UInt32 mBlockFrames = kLongestBlock;
  Float64 mBlocksPerSecond = 0;
  std::atomic<UInt32> mDelayFrames{kLongestBlock};  // stays until the next reset, whatever the blocks do

  bool mLookAhead = true;
  bool mClips = true;
  Float32 mClipLevel = 1;
  SInt32 mKneeStart = 0, mKneeEnd = 0, mKneeCoefficient = 0;  // 8.24

  bool mIsFirstBlock = true;
  SInt32 mCurrentGain = 0;  // 8.24, at the start of the next block
  Float32 mPeaks[2] = {};   // of the last blocks, the latest first
  Block mDelayed = {};
};
