#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernels/Zarn.h"
#include "platform/Saturate.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 {
  kSlowLowerCut = SONORIX_4CC("sllc"),
  kSlowUpperCut = SONORIX_4CC("sluc"),
  kAGCBlockSize = SONORIX_4CC("blks"),
  kPreGain = SONORIX_4CC("preg"),
  kMaximumLoudness = SONORIX_4CC("mlth"),
  kAGCNoiseThreshold = SONORIX_4CC("posg"),
  kSlowRiseRate = SONORIX_4CC("slls"),
  kSlowFallRate = SONORIX_4CC("slus"),
  kSlowTime = SONORIX_4CC("slbs"),
  kFastThreshold = SONORIX_4CC("fllt"),
  kFastRate = SONORIX_4CC("flsr"),
  kFastTime = SONORIX_4CC("flbs"),
  kSilenceThreshold = SONORIX_4CC("sdth"),
  kSilenceTime = SONORIX_4CC("sdbs"),
  kSoftClipEnable = SONORIX_4CC("scen"),
  kExternalVoiceDetector = SONORIX_4CC("evad"),
  kSpeechProbability = SONORIX_4CC("evpb"),
  kSpeechThreshold = SONORIX_4CC("evpt"),
  kLeakTime = SONORIX_4CC("lktc"),
  kLeakEnable = SONORIX_4CC("lken")
};

// "SLD" and "FLD" are the slow and the fast level detector.
constexpr AUParameterRow kAGCPresetParameters[] = {
    {kSlowLowerCut, "SLD lower cut threshold dB", kParameterUnit_Decibels, -100, 0, -30},
    {kSlowUpperCut, "SLD upper cut threshold dB", kParameterUnit_Decibels, -100, 0, -24},
};
constexpr AUParameterRow kAGCParameters[] = {
    {kAGCBlockSize, "Block Size samples", kParameterUnit_Generic, 1, 4096, 64},
    {kPreGain, "Pre gain dB", kParameterUnit_Decibels, -30, 30, 0},
    {kMaximumLoudness, "Max loudness threshold dB", kParameterUnit_Decibels, -10, 10, 0},
    {kAGCNoiseThreshold, "Noise threshold dB", kParameterUnit_Decibels, -100, 0, -45},  // kept for its callers
    {kSlowRiseRate, "SLD bring up slew rate dB/sec", kParameterUnit_Generic, 0, 100, 10},
    {kSlowFallRate, "SLD bring down slew rate dB/sec", kParameterUnit_Generic, 0, 100, 65},
    {kSlowTime, "SLD time const sec", kParameterUnit_Generic, 0.01f, 6, 5},
    {kFastThreshold, "FLD bring down threshold dB", kParameterUnit_Decibels, -100, 0, -12},
    {kFastRate, "FLD slew rate dB/sec", kParameterUnit_Decibels, 50, 500, 350},
    {kFastTime, "FLD time const sec", kParameterUnit_Generic, 0.01f, 6, 0.125f},
    {kSilenceThreshold, "Silence Detector threshold dB", kParameterUnit_Decibels, -100, 0, -45},
    {kSilenceTime, "Silence Detector time const sec", kParameterUnit_Generic, 0.01f, 1, 0.0625f},
    {kSoftClipEnable, "Toggle Soft clipping", kParameterUnit_Boolean, 0, 1, 1},
    {kExternalVoiceDetector, "Toggle external VAD", kParameterUnit_Boolean, 0, 1, 0},
    {kSpeechProbability, "Speech probability estimate", kParameterUnit_Generic, 0, 1, 1},
    {kSpeechThreshold, "Speech probability threshold", kParameterUnit_Generic, 0, 1, 0.5f},
    {kLeakTime, "Leak time constant", kParameterUnit_Seconds, 0.001f, 60, 5},
    {kLeakEnable, "Toggle Leak", kParameterUnit_Boolean, 0, 1, 1},
};

constexpr Float32 kNarrowband[] = {-30, -24}, kWideband[] = {-30, -18};
constexpr AUPresetRow kAGCPresets[] = {{"Vistacall", kNarrowband}, {"Brinkwell", kWideband}};

Float32 PowerInDecibels(Float64 power) { return static_cast<Float32>(10 * std::log10(power + 1e-10)); }

/// The mean power of the last blocks. What they count for may fade with time.
class AGCDetector {
 public:
  struct Level {
    Float32 decibels;
    Float32 weight;  // of all blocks together
  };

  /// Room for that many blocks.
  explicit AGCDetector(Float64 blocks)
      : mWeights(SaturateTo<UInt32>(std::clamp(std::ceil(blocks), 1.0, kMostBlocks))), mWeightedPowers(mWeights) {}

  void SetWindow(Float64 blocks) {
    mWindow = SaturateTo<UInt32>(std::clamp<Float64>(std::ceil(blocks), 1, mWeights.size()));
  }
  UInt32 Window() const { return mWindow; }

  void Fade(Float32 factor) {
    for (Float32& weight : mWeights) weight *= factor;
    for (Float32& power : mWeightedPowers) power *= factor;
  }
  void Add(Float32 power, Float32 weight) {
    mWeights[mNext] = weight;
    mWeightedPowers[mNext] = weight > 0 ? power * weight : 0;  // the power may be infinite
    mNext = (mNext + 1) % mWeights.size();
  }
  Level Measure() const {
    const Float32 weight = SumOf(mWeights);
    return {PowerInDecibels(weight > 0 ? SumOf(mWeightedPowers) / weight : 0), weight};
  }

 private:
  static constexpr Float64 kMostBlocks = 1 << 16;

  Float32 SumOf(const std::vector<Float32>& ring) const {
    const size_t newest = std::min<size_t>(mWindow, mNext), older = mWindow - newest;
    Float32 sum, olderSum;
    Zarn_sve(&ring[mNext - newest], 1, &sum, newest);
    Zarn_sve(ring.data() + ring.size() - older, 1, &olderSum, older);
    return sum + olderSum;
  }

  std::vector<Float32> mWeights, mWeightedPowers;  // rings
  size_t mNext = 0;
  UInt32 mWindow = 1;
};

/// Levels speech. A slow gain brings it between two cuts, and a fast one takes away what is too loud for a moment.
/// Silence changes neither: in it the slow gain may leak away.
class AGCKernel : public AUKernelBase {
 public:
  explicit AGCKernel(AUEffectBase& unit)
      : AUKernelBase(unit),
        mBlocksPerSecond(GetSampleRate() / std::floor(unit.GetInRange(kAGCBlockSize))),
        mSilenceDetector(mBlocksPerSecond),
        mSlowDetector(6 * mBlocksPerSecond),
        mFastDetector(6 * mBlocksPerSecond) {}

  void Reset() override {
    mSlowGain = mReduction = 0;
    mLeakRate = 0;
  }

  void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32, bool&) override {
    if (frames == 0 || mUnit.ShouldBypassEffect()) {
      if (source != destination) std::copy_n(source, frames, destination);
      return;
    }
    if (ParametersChanged()) ReadParameters();
    const auto seconds = static_cast<Float32>(frames / GetSampleRate());
    Zarn_vsmul(source, 1, &mPreGain, destination, 1, frames);
    Float32 power;
    Zarn_dotpr(destination, 1, destination, 1, &power, frames);
    power /= static_cast<Float32>(frames);

    mSlowDetector.Fade(1 - mSlowPart);
    mFastDetector.Fade(1 - mFastPart);
    mSilenceDetector.Add(power, static_cast<Float32>(frames));
    const Float32 loudness = mSilenceDetector.Measure().decibels;
    const bool isSilent = mHasExternalDetector ? mIsExternallySilent : loudness < mSilenceThreshold;
    Float32 gain = mSlowGain, reduction = 0;
    if (isSilent) {
      gain = Leak(seconds);
    } else {
      mLeakRate = 0;
      mSlowDetector.Add(power, loudness < mMaximumLoudness ? mSlowPart : 0);
      mFastDetector.Add(power, mFastPart);
      gain = FollowSlowly(seconds);
      reduction = FollowFast(gain, seconds);
    }
    ApplyGain(destination, frames, mSlowGain - mReduction, gain - reduction);
    mSlowGain = gain;
    mReduction = reduction;
  }

 private:
  static constexpr Float64 kCovered = 0.99;  // of a step, by the end of a detector's time
  static constexpr Float32 kFull = 0.95f;    // as good as all of a detector's weight
  static constexpr Float32 kMaximumGain = 12;

  /// What a new block counts for, so that all within that time cover the most of a step.
  Float32 PartForTime(Float64 seconds) const {
    return static_cast<Float32>(1 - std::pow(1 - kCovered, 1 / std::max(seconds * mBlocksPerSecond, 1.0)));
  }
  /// The weight of that many blocks in a row.
  static Float32 Coverage(Float32 part, Float64 blocks) { return static_cast<Float32>(1 - std::pow(1 - part, blocks)); }

  void ReadParameters() {
    const auto get = [this](UInt32 id) { return mUnit.GetInRange(id); };
    mPreGain = std::pow(10.0f, get(kPreGain) / 20);
    mMaximumLoudness = get(kMaximumLoudness);
    mSlowUpperCut = get(kSlowUpperCut);
    mSlowLowerCut = std::min(get(kSlowLowerCut), mSlowUpperCut);
    mSlowRiseRate = get(kSlowRiseRate);
    mSlowFallRate = get(kSlowFallRate);
    mFastThreshold = get(kFastThreshold);
    mFastRate = get(kFastRate);
    mSilenceThreshold = get(kSilenceThreshold);
    mClips = get(kSoftClipEnable) != 0;
    mHasExternalDetector = get(kExternalVoiceDetector) != 0;
    mIsExternallySilent = get(kSpeechProbability) < get(kSpeechThreshold);
    mLeakTime = get(kLeakTime);
    mLeaks = get(kLeakEnable) != 0;

    const Float32 slowTime = get(kSlowTime), fastTime = get(kFastTime);
    mSilenceDetector.SetWindow(get(kSilenceTime) * mBlocksPerSecond);
    mSlowDetector.SetWindow(slowTime * mBlocksPerSecond);
    mFastDetector.SetWindow(std::min(slowTime, fastTime) * mBlocksPerSecond);
    mSlowPart = PartForTime(slowTime);
    mFastPart = PartForTime(fastTime);
    mSlowFull = Coverage(mSlowPart, mSlowDetector.Window());
    mFastFull = Coverage(mFastPart, mFastDetector.Window());
    // The slow gain waits for a second of speech, and moves at full speed after two. Less must do for a short detector.
    mSlowStart = std::min(Coverage(mSlowPart, std::floor(mBlocksPerSecond)) / mSlowFull, kFull);
    mSlowSpeed = std::min(Coverage(mSlowPart, std::floor(2 * mBlocksPerSecond)) / mSlowFull, kFull);
  }

  /// In silence the slow gain goes back to nothing, evenly.
  Float32 Leak(Float32 seconds) {
    if (!mLeaks) return mSlowGain;
    if (mLeakRate == 0) mLeakRate = std::abs(mSlowGain) / mLeakTime;
    return std::copysign(std::max(std::abs(mSlowGain) - mLeakRate * seconds, 0.0f), mSlowGain);
  }

  Float32 FollowSlowly(Float32 seconds) const {
    const auto [level, weight] = mSlowDetector.Measure();
    const Float32 predicted = mSlowGain + level;
    Float32 step = 0;
    if (predicted < mSlowLowerCut) {
      step = mSlowRiseRate * seconds;
    } else if (predicted > mSlowUpperCut) {
      step = -mSlowFallRate * seconds;
    } else {
      return mSlowGain;
    }
    const Float32 fill = weight / mSlowFull;
    const Float32 speed = fill >= mSlowSpeed   ? 1
                          : fill <= mSlowStart ? 0
                                               : (fill - mSlowStart) / (mSlowSpeed - mSlowStart);
    return std::min(mSlowGain + speed * step, kMaximumGain);
  }

  Float32 FollowFast(Float32 slowGain, Float32 seconds) const {
    const auto [level, weight] = mFastDetector.Measure();
    if (weight < kFull * mFastFull) return 0;
    const Float32 wanted = std::max(0.0f, level + slowGain - mFastThreshold);
    const Float32 step = mFastRate * seconds;
    return mReduction + std::clamp(wanted - mReduction, -step, step);
  }

  void ApplyGain(Float32* samples, UInt32 frames, Float32 fromDecibels, Float32 toDecibels) const {
    const Float32 start = std::pow(10.0f, fromDecibels / 20), end = std::pow(10.0f, toDecibels / 20);
    const Float32 step = (end - start) / static_cast<Float32>(frames);
    for (UInt32 i = 0; i < frames; ++i) samples[i] *= start + static_cast<Float32>(i) * step;
    if (!mClips) return;
    constexpr Float32 kKnee = 0.95f, kSlope = 0.0123f, kEnd = 5, kCeiling = 0.9999f;
    for (UInt32 i = 0; i < frames; ++i) {
      const Float32 size = std::abs(samples[i]);
      const Float32 bent = size <= kKnee ? size : kKnee + (size - kKnee) * kSlope;
      samples[i] = std::copysign(size < kEnd ? bent : kCeiling, samples[i]);
    }
  }

  const Float64 mBlocksPerSecond;  // when each call has one
  AGCDetector mSilenceDetector, mSlowDetector, mFastDetector;

  // From the parameters. Levels and gains are in dB, rates in dB a second.
  Float32 mPreGain = 1;  // linear
  Float32 mMaximumLoudness = 0;
  Float32 mSlowLowerCut = 0, mSlowUpperCut = 0, mSlowRiseRate = 0, mSlowFallRate = 0;
  Float32 mFastThreshold = 0, mFastRate = 0;
  Float32 mSilenceThreshold = 0, mLeakTime = 1;
  bool mClips = true, mHasExternalDetector = false, mIsExternallySilent = false, mLeaks = true;
  Float32 mSlowPart = 0, mFastPart = 0;    // that a new block counts for
  Float32 mSlowFull = 1, mFastFull = 1;    // weight of a detector that has heard speech for all its time
  Float32 mSlowStart = 0, mSlowSpeed = 1;  // parts of it at which the slow gain starts, and reaches its speed

  Float32 mSlowGain = 0, mReduction = 0;
  Float32 mLeakRate = 0;  // 0 until there is silence
};

class AUAGC : public AUEffectBase {
 public:
  explicit AUAGC(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseFormat({44100, HvStreamBasicDescription::kFloat32, 1, false});
    UseParameters(kAGCPresetParameters);
    UseParameters(kAGCParameters);
    UsePresets(kAGCPresets);
  }

  bool SupportsTail() override { return true; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMono[] = {{1, 1}};
    return kMono;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    return SamplesOf(format) == HvStreamBasicDescription::kFloat32 && format.channelsPerFrame == 1;
  }

 private:
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<AGCKernel>(*this); }
};

}  // namespace

extern constexpr BuiltInUnit kGainControlUnit{kComponentType_EffectUnit, kUnitSubtype_GainControl, "Quorvel: AUAGC",
                                              APFactory<AUBaseProcessLookup, AUAGC>::Factory,
                                              kComponentFlag_MediaServerOnly};
