#include <algorithm>
#include <cmath>

#include "units/effects/LookAheadGainKernel.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

// The gain stages of the media server's own paths: one that only turns the volume, and one that also raises quiet
// sound and lowers noise.

namespace {

enum : UInt32 {
  kBoost = SONORIX_4CC("boof"),
  kCut = SONORIX_4CC("cutf"),
  kPreclipGain = SONORIX_4CC("pcgn"),
  kUserGain = SONORIX_4CC("_swv"),
  kMaximumGain = SONORIX_4CC("maxg"),
  kVolumeTime = SONORIX_4CC("volt"),
  kNoiseAttackTime = SONORIX_4CC("natk"),
  kNoiseReleaseTime = SONORIX_4CC("nrel"),
  kBoostAttackTime = SONORIX_4CC("atkt"),
  kBoostReleaseTime = SONORIX_4CC("relt"),
  kCeiling = SONORIX_4CC("ceil"),
  kClipLevel = SONORIX_4CC("clip"),
  kBoostThreshold = SONORIX_4CC("thrs"),
  kBoostNoiseThreshold = SONORIX_4CC("nois"),
  kLookAhead = SONORIX_4CC("mode"),
  kClipEnable = SONORIX_4CC("scen")
};

constexpr AUParameterRow kVolumeParameters[] = {
    {kPreclipGain, "preclip gain dB", kParameterUnit_Decibels, -12, 36, 0},
    {kUserGain, "user gain dB", kParameterUnit_Decibels, -96, 12, 0},
    {kVolumeTime, "volume smooth time", kParameterUnit_Seconds, 0.0001, 60, 0.05, kParameterFlags_Logarithmic},
    {kCeiling, "ceiling dB", kParameterUnit_Decibels, -12, 12, 0},
    {kClipLevel, "softclip level dB", kParameterUnit_Decibels, -6, 0, 0},
    {kLookAhead, "look ahead", kParameterUnit_Boolean, 0, 1, 1},
};
constexpr AUParameterRow kBoostParameters[] = {
    {kBoost, "boost", kParameterUnit_Generic, 0, 1, 0.2},
    {kCut, "cut", kParameterUnit_Generic, 0, 1, 0},
    {kMaximumGain, "max gain dB", kParameterUnit_Decibels, 0, 48, 12},
    {kNoiseAttackTime, "noise attack time", kParameterUnit_Seconds, 0.0001, 60, 0.05, kParameterFlags_Logarithmic},
    {kNoiseReleaseTime, "noise release time", kParameterUnit_Seconds, 0.0001, 60, 0.05, kParameterFlags_Logarithmic},
    {kBoostAttackTime, "attack time", kParameterUnit_Seconds, 0.0001, 60, 0.5, kParameterFlags_Logarithmic},
    {kBoostReleaseTime, "release time", kParameterUnit_Seconds, 0.0001, 60, 0.5, kParameterFlags_Logarithmic},
    {kBoostThreshold, "boost threshold dB", kParameterUnit_Decibels, -12, 12, 0},
    {kBoostNoiseThreshold, "noise threshold dB", kParameterUnit_Decibels, -160, -10, -100},
    {kClipEnable, "clip enable", kParameterUnit_Boolean, 0, 1, 1},
};

constexpr Float32 kLongest = 1e6;   // seconds
constexpr Float32 kMostGain = 300;  // dB, either way: products of such gains are finite
constexpr Float32 kLowestPeak = 1e-8f;

Float32 LinearGain(Float32 decibels) {
  return static_cast<Float32>(std::pow(10, std::min(decibels, kMostGain) * 0.05));
}

/// What both units do alike.
class GainKernel : public LookAheadGainKernel {
 public:
  using LookAheadGainKernel::LookAheadGainKernel;

 protected:
  void CalculateCoeffs(Float64 blocksPerSecond) override {
    const Float32 userGain = GetLimited(kUserGain, -kMostGain, kMostGain);
    mUserGain = std::min(LinearGain(userGain), 100.0f);
    // The ceiling comes down with the volume.
    mCeiling = std::max(LinearGain(std::min(userGain, GetLimited(kCeiling, -kMostGain, kMostGain))), 0.001f);
    mVolumeTime.Set(GetLimited(kVolumeTime, 0.0001f, kLongest), blocksPerSecond);
    SetLookAhead(GetParameter(kLookAhead) != 0);
  }

  Float32 mUserGain = 1;
  Float32 mCeiling = 1;
  SmoothingTime mVolumeTime;
};

class AUVolumeKernel : public GainKernel {
 public:
  using GainKernel::GainKernel;

  void Reset() override {
    GainKernel::Reset();
    mGain = 0;
  }

 private:
  void CalculateCoeffs(Float64 blocksPerSecond) override {
    GainKernel::CalculateCoeffs(blocksPerSecond);
    mUserGain *= std::min(LinearGain(GetLimited(kPreclipGain, -kMostGain, kMostGain)), 100.0f);
    SetClipLevel(true, GetLimited(kClipLevel, -kMostGain, kMostGain));
  }

  Float32 CalcGain(Float32 level) override {
    mGain = std::min(mVolumeTime.Follow(mGain, mUserGain), mCeiling / std::max(level, kLowestPeak));
    return mGain;
  }

  Float32 mGain = 0;  // rises from silence after a reset
};

class BoostClipKernel : public GainKernel {
 public:
  using GainKernel::GainKernel;

 private:
  void CalculateCoeffs(Float64 blocksPerSecond) override {
    GainKernel::CalculateCoeffs(blocksPerSecond);
    const auto gain = [&](UInt32 id) { return GetLimited(id, -kMostGain, kMostGain); };
    const auto time = [&](UInt32 id, Float32 shortest) { return GetLimited(id, shortest, kLongest); };
    mBoost = gain(kBoost);
    mCut = gain(kCut) * 10;
    mPreclipGain = gain(kPreclipGain);
    mMaximumGain = gain(kMaximumGain);
    mBoostThreshold = gain(kBoostThreshold);
    mNoiseThreshold = gain(kBoostNoiseThreshold);
    mAttackTime.Set(time(kBoostAttackTime, 0.0001f), blocksPerSecond);
    mReleaseTime.Set(time(kBoostReleaseTime, 0.001f), blocksPerSecond);
    mNoiseAttackTime.Set(time(kNoiseAttackTime, 0.0001f), blocksPerSecond);
    mNoiseReleaseTime.Set(time(kNoiseReleaseTime, 0.001f), blocksPerSecond);
    SetClipLevel(GetParameter(kClipEnable) != 0, gain(kClipLevel));
  }

  Float32 CalcGain(Float32 level) override {
    level = std::max(level, kLowestPeak);
    const Float32 decibels = 20 * std::log10(level);
    const Float32 boost = decibels < mBoostThreshold ? mBoost * (mBoostThreshold - decibels) : 0;
    const Float32 noise = decibels < mNoiseThreshold ? mCut * (decibels - mNoiseThreshold) : 0;
    const Float32 boostTarget = LinearGain(std::min(mPreclipGain + boost, mMaximumGain - noise));
    const Float32 noiseTarget = LinearGain(noise);
    if (IsFirstBlock()) {
      mBoostGain = boostTarget;
      mNoiseGain = noiseTarget;
      mVolume = mUserGain;
    }

    mVolume = mVolumeTime.Follow(mVolume, mUserGain);
    mBoostGain = (mBoostGain > boostTarget ? mAttackTime : mReleaseTime).Follow(mBoostGain, boostTarget);
    mNoiseGain = (mNoiseGain > noiseTarget ? mNoiseAttackTime : mNoiseReleaseTime).Follow(mNoiseGain, noiseTarget);
    const Float32 peak = mVolume * level * mNoiseGain;
    if (mBoostGain * peak > mCeiling) mBoostGain = mCeiling / peak;
    return mVolume * mBoostGain * mNoiseGain;
  }

  Float32 mBoost = 0, mCut = 0;                      // parts of the distance to the thresholds
  Float32 mPreclipGain = 0, mMaximumGain = 0;        // dB
  Float32 mBoostThreshold = 0, mNoiseThreshold = 0;  // dB
  SmoothingTime mAttackTime, mReleaseTime, mNoiseAttackTime, mNoiseReleaseTime;
  Float32 mBoostGain = 0, mNoiseGain = 0, mVolume = 0;
};

template <class Kernel>
class GainUnit : public AUEffectBase {
 public:
  explicit GainUnit(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFixed824) {
    UseFormat({44100, HvStreamBasicDescription::kFixed824, 2, true});
    UseParameters(kVolumeParameters);
    if constexpr (kBoosts) UseParameters(kBoostParameters);
  }

  void Initialize() override {
    // Channels that lie side by side are turned together.
    UseOnlyOneKernel(Input(0).GetStreamFormat().ChannelsPerBuffer() == 2);
    AUEffectBase::Initialize();
  }

  bool SupportsTail() override { return true; }
  Float64 GetLatency() override {
    if (!IsInitialized() || Kernels().empty() || Globals().GetParameter(kLookAhead) == 0) return 0;
    return static_cast<const Kernel&>(*Kernels()[0]).GetDelayFrames() / GetSampleRate();
  }

  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{2, 2}, {1, 1}};
    return kMonoOrStereo;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    const auto samples = SamplesOf(format);
    return (samples == HvStreamBasicDescription::kFixed824 || samples == HvStreamBasicDescription::kInt16) &&
           format.channelsPerFrame <= 2 && (!kBoosts || format.ChannelsPerBuffer() == format.channelsPerFrame);
  }

 private:
  static constexpr bool kBoosts = std::is_same_v<Kernel, BoostClipKernel>;

  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

}  // namespace

extern constexpr BuiltInUnit kVolumeUnit{kComponentType_EffectUnit, kUnitSubtype_Volume, "Quorvel: AUVolume",
                                         APFactory<AUBaseProcessLookup, GainUnit<AUVolumeKernel>>::Factory,
                                         kComponentFlag_MediaServerOnly};
extern constexpr BuiltInUnit kBoostClipUnit{kComponentType_EffectUnit, kUnitSubtype_BoostClip, "Quorvel: AUBoostClip",
                                            APFactory<AUBaseProcessLookup, GainUnit<BoostClipKernel>>::Factory,
                                            kComponentFlag_MediaServerOnly};
