#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>

#include "Sonorix/AudioConverter.h"
#include "platform/Saturate.h"
#include "units/effects/Audible.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

namespace {

enum Clump : UInt32 {
  kDelayClump = 1,
  kRingClump,
  kDecimationClump,
  kPolynomialClump,
  kSoftClipClump,
  kFilterClump,
  kMixClump
};
constexpr const char* kClumpNames[] = {"delay",     "ring modulation", "decimation", "cubic polynomial",
                                       "soft clip", "filter",          "mix"};

constexpr UInt32 kFine = kParameterFlags_ReadWrite | kParameterFlag_HighResolution;
constexpr UInt32 kFineSquareRoot = kFine | kParameterFlag_DisplaySquareRoot;
constexpr UInt32 kFineCubed = kFine | kParameterFlag_DisplayCubed;
constexpr UInt32 kFineLogarithmicDisplay = kFine | kParameterFlag_DisplayLogarithmic;

constexpr AUParameterRow kDistortionParameters[] = {
    {kDistortionParameter_Delay, "delay", kParameterUnit_Milliseconds, 0.1, 500, 0.1, kFineSquareRoot, kDelayClump},
    {kDistortionParameter_Decay, "decay", kParameterUnit_Rate, 0.1, 50, 1, kFineSquareRoot, kDelayClump},
    {kDistortionParameter_DelayMix, "delay mix", kParameterUnit_Percent, 0, 100, 50, kParameterFlags_ReadWrite,
     kDelayClump},
    {kDistortionParameter_Decimation, "decimation", kParameterUnit_Percent, 0, 100, 0, kFineSquareRoot,
     kDecimationClump},
    {kDistortionParameter_Rounding, "rounding", kParameterUnit_Percent, 0, 100, 0, kFineCubed, kDecimationClump},
    {kDistortionParameter_DecimationMix, "decimation mix", kParameterUnit_Percent, 0, 100, 50,
     kParameterFlags_ReadWrite, kDecimationClump},
    {kDistortionParameter_LinearTerm, "linear term", kParameterUnit_LinearGain, 0, 1, 1, kParameterFlags_ReadWrite,
     kPolynomialClump},
    {kDistortionParameter_SquaredTerm, "squared term", kParameterUnit_LinearGain, 0, 20, 0, kParameterFlags_ReadWrite,
     kPolynomialClump},
    {kDistortionParameter_CubicTerm, "cubic term", kParameterUnit_LinearGain, 0, 20, 0, kParameterFlags_ReadWrite,
     kPolynomialClump},
    {kDistortionParameter_PolynomialMix, "polynomial mix", kParameterUnit_Percent, 0, 100, 50,
     kParameterFlags_ReadWrite, kPolynomialClump},
    {kDistortionParameter_RingFrequency1, "ring mod freq 1", kParameterUnit_Hertz, 0.5, 8000, 100,
     kFineLogarithmicDisplay, kRingClump},
    {kDistortionParameter_RingFrequency2, "ring mod freq 2", kParameterUnit_Hertz, 0.5, 8000, 100,
     kFineLogarithmicDisplay, kRingClump},
    {kDistortionParameter_RingBalance, "ring mod balance", kParameterUnit_Percent, 0, 100, 50,
     kParameterFlags_ReadWrite, kRingClump},
    {kDistortionParameter_RingMix, "ring mod mix", kParameterUnit_Percent, 0, 100, 0, kParameterFlags_ReadWrite,
     kRingClump},
    {kDistortionParameter_SoftClipGain, "soft clip gain", kParameterUnit_Decibels, -80, 20, -6.0206f,
     kParameterFlags_ReadWrite, kSoftClipClump},
    {kDistortionParameter_WetDryMix, "wet/dry mix", kParameterUnit_Percent, 0, 100, 50, kParameterFlags_ReadWrite,
     kMixClump},
};

struct DistortionPreset {
  const char* name;
  Float32 values[std::size(kDistortionParameters)];
};
// clang-format off
constexpr DistortionPreset kDistortionPresets[] = {
    {"Drums - Bit Brush", {4.6, 9.73, 3.4, 0.5, 65.2, 100, 0, 18.11, 0, 100, 44, 1147, 50, 0, -0.9, 44.6}},
    {"Drums - Buffer Beats", {15.5, 35.7, 75.7, 0, 0, 0, 0, 0, 15, 82.4, 324.5, 303.9, 52, 16.9, -0.3, 100}},
    {"Drums - Lo-Fi", {1.6, 0.68, 84.5, 12, 18.7, 0, 0, 0.95, 8, 100, 4000, 5000, 50, 13.5, 20, 100}},
    {"Multi - Broken Speaker", {0.1, 0.1, 0, 0, 20, 70.9, 0, 14.73, 1, 100, 67.52, 87.41, 0, 54.1, 0.4, 100}},
    {"Multi - Cellphone Concert", {0.1, 1, 0, 1, 85.7, 100, 0.405, 4.73, 3.38, 53.4, 0.5, 0.5, 0, 0, 9.9, 100}},
    {"Multi - Decimated 1", {4.6, 11.91, 100, 5.6, 88.6, 100, 0, 2.43, 1, 58.1, 865.5, 1897, 52.7, 98.6, 4.5, 100}},
    {"Multi - Decimated 2", {15.5, 35.7, 0, 61.4, 0, 12.2, 0, 15, 1, 51.4, 0.5, 0.5, 0, 0, 6.5, 100}},
    {"Multi - Decimated 3", {15.5, 35.7, 0, 4.1, 82.8, 43.2, 0, 4.73, 1, 40.5, 0.5, 0.5, 0, 0, 13.2, 100}},
    {"Multi - Decimated 4", {4.8, 50, 0, 12, 16, 100, 0, 0, 0, 0, 3400, 300, 74.3, 0, 20, 100}},
    {"Multi - Distorted Funk", {0.1, 1, 0, 0.5, 0, 100, 0, 13.51, 1, 100, 106.7, 711.3, 50, 93.9, 7.2, 62.2}},
    {"Multi - Distorted Cubed", {0.1, 0.1, 0, 0, 0, 0, 0, 0, 20, 100, 0.5, 0.5, 0, 0, 7.2, 100}},
    {"Multi - Distorted Squared", {0.1, 0.1, 0, 0, 0, 0, 0, 20, 0, 100, 0.5, 0.5, 0, 0, 7.2, 100}},
    {"Multi - Echo 1", {356.7, 2.15, 100, 0, 0, 0, 0, 0, 0, 0, 0.5, 0.5, 0, 0, 18, 100}},
    {"Multi - Echo 2", {473.3, 6.74, 100, 0, 0, 0, 0, 0, 0, 0, 0.5, 0.5, 0, 0, 3.8, 100}},
    {"Multi - Echo Tight 1", {22, 10.02, 100, 0, 0, 0, 0, 0, 0, 0, 0.5, 0.5, 0, 0, 5.8, 100}},
    {"Multi - Echo Tight 2", {54.9, 6.5, 100, 0, 0, 0, 0, 0, 0, 0, 0.5, 0.5, 0, 0, 7.8, 100}},
    {"Multi - Everything is Broken",
     {0.5, 35.7, 100, 1, 68.7, 100, 0, 13.65, 16.081, 4.7, 0.5, 0.608, 52.7, 98.6, 2.4, 100}},
    {"Speech - Alien Chatter",
     {201.8, 7.24, 10.1, 1.5, 76.4, 16.2, 0, 12.16, 17.973, 17.6, 1504, 2159, 40.5, 98.6, 15.3, 100}},
    {"Speech - Cosmic Interference", {0.1, 1, 2.7, 0, 0, 0, 0, 0, 0, 0, 3400, 300, 93.9, 100, 14.6, 100}},
    {"Speech - Golden Pi", {15.5, 12.24, 22.3, 0, 0, 0, 0, 0, 0, 0, 1618, 3141, 50.7, 89.9, 9.9, 100}},
    {"Speech - Radio Tower", {28.1, 2.15, 58.8, 39, 20, 0, 0, 0, 0, 0, 29.56, 87.41, 89.9, 98.6, 13.9, 100}},
    {"Speech - Waves", {0.1, 0.1, 0, 0, 0, 0, 0, 0, 0, 0, 44, 48, 50, 100, 16.6, 100}},
};
// clang-format on
constexpr auto kDistortionPresetRows = [] {
  std::array<AUPresetRow, std::size(kDistortionPresets)> rows;
  for (size_t i = 0; i < rows.size(); ++i) rows[i] = {kDistortionPresets[i].name, kDistortionPresets[i].values};
  return rows;
}();

/// What the stages of the chain are set to. All of it glides from one setting to the next.
struct Settings {
  Float32 feedback = 0;
  Float32 linear = 0, squared = 0, cubic = 0;
  Float32 ringWet = 0, ringDry = 0;
  Float32 decimationWet = 0, decimationDry = 0;
  Float32 polynomialWet = 0, polynomialDry = 0;
  Float32 delayMix = 0;
  Float32 wet = 0, dry = 0;
};

/// The part of the way that a glide goes in one of its steps, which come every four frames.
Float32 GlideStep(Float64 sampleRate, Float64 seconds) {
  const Float64 steps = sampleRate * 0.25 * seconds;
  return steps < 1e-5 ? 0 : static_cast<Float32>(std::exp(std::log(0.001) / steps));
}

class SineOscillator {
 public:
  void Restart(Float64 angle) {
    mCoefficient = 2 * std::cos(angle);
    mLast = 0;
    mBeforeLast = -std::sin(angle);
  }
  Float32 Next() {
    const Float64 next = mCoefficient * mLast - mBeforeLast;
    mBeforeLast = std::exchange(mLast, next);
    return static_cast<Float32>(next);
  }

 private:
  // In single precision slow waves would grow without end.
  Float64 mCoefficient = 0, mLast = 0, mBeforeLast = 0;
};

/// One channel: ring modulator, decimator, delay line, waveshaper and soft clip, one after the other.
class AUDistortionKernel : public AUKernelBase {
 public:
  explicit AUDistortionKernel(AUEffectBase& unit) : AUKernelBase(unit) {
    const Float64 longest = kDistortionParameters[kDistortionParameter_Delay].maximum.value / 1000 * GetSampleRate();
    mDelayLine.resize(std::bit_ceil(SaturateTo<UInt32>(longest) + 1));
  }

  void Reset() override {
    std::fill(mDelayLine.begin(), mDelayLine.end(), 0);
    mNow = {};
    mDelay = 0;
    mWriteIndex = 0;
    mDecimated = mFiltered = mMixed = mOutput = 0;
    mStartsAnew = true;
  }

  void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 stride, bool& ioSilence) override {
    const bool startsAnew = std::exchange(mStartsAnew, false);
    if (ParametersChanged() || startsAnew) CalculateCoefficients();
    const UInt32 mask = static_cast<UInt32>(mDelayLine.size()) - 1;
    UInt32 sinceHeld = 1;
    Float32 loudest = 0;
    Float32 held = source[0];
    for (UInt32 frame = 0; frame < frames; ++frame, source += stride, destination += stride) {
      const Float32 x = *source;
      const Float32 first = mOscillators[0].Next(), second = mOscillators[1].Next();
      const Float32 carrier = (1 - mBalance) * first + mBalance * second;
      const Float32 ring = mNow.ringDry * x + mNow.ringWet * carrier * x;

      if (sinceHeld == mPeriod) held = ring;
      sinceHeld = sinceHeld == mPeriod ? 1 : sinceHeld + 1;
      const Float32 rounded = std::floor(held * mScale) / mScale;
      const Float32 decimated = mNow.decimationDry * ring + mNow.decimationWet * rounded;
      mFiltered = decimated - std::exchange(mDecimated, decimated) + kPole * mFiltered;

      // A delay of less than a frame would reach around the line to its oldest sound.
      const Float32 delayed = mNow.delayMix * mDelayLine[(mWriteIndex - std::max(mDelay, 1)) & mask];
      const Float32 e = mFiltered + delayed;
      const Float32 shaped = ((mNow.cubic * e + mNow.squared) * e + mNow.linear) * e;
      const Float32 amplified = mClipGain * (mNow.polynomialDry * e + mNow.polynomialWet * shaped);
      const Float32 clipped = amplified / (std::abs(amplified) + 1);
      mDelayLine[mWriteIndex] = mNow.feedback * clipped;
      mWriteIndex = (mWriteIndex + 1) & mask;

      const Float32 mixed = mNow.dry * x + mNow.wet * (clipped + delayed);
      mOutput = static_cast<Float32>(mixed - std::exchange(mMixed, mixed) + 0.995 * mOutput);
      *destination = mOutput;
      loudest = std::max(loudest, std::abs(mOutput));
      if (frame % 4 == 0) Glide();
    }
    // The echoes go on for much longer than the delay.
    if (loudest > kAudible) ioSilence = false;
    // What is no number would stay in the delay line and the filters.
    if (!std::isfinite(mOutput) || !std::isfinite(mFiltered)) Reset();
  }

 private:
  static constexpr Float32 kPole = 0.995f;  // of the filters that take out the constant part

  Float32 Get(UInt32 id) {
    const AUParameterRow& row = kDistortionParameters[id];
    return std::clamp(GetParameter(id), row.minimum, row.maximum.value);
  }

  void CalculateCoefficients() {
    const Float64 sampleRate = GetSampleRate();
    const auto part = [&](UInt32 id) { return Get(id) * 0.01f; };
    const auto wet = [&](UInt32 id) { return std::sqrt(part(id)); };
    const auto dry = [&](UInt32 id) { return std::sqrt(1 - part(id)); };
    mPeriod = static_cast<UInt32>(part(kDistortionParameter_Decimation) * 511) + 1;
    mScale = std::exp2(32 - 31 * part(kDistortionParameter_Rounding));
    mFastStep = GlideStep(sampleRate, 0.001);
    mMixStep = GlideStep(sampleRate, 0.03);
    mTargetDelay = static_cast<SInt32>(Get(kDistortionParameter_Delay) * 0.001 * sampleRate);
    for (UInt32 i = 0; i < 2; ++i) {
      mOscillators[i].Restart(2 * std::numbers::pi * Get(kDistortionParameter_RingFrequency1 + i) / sampleRate);
    }
    mBalance = part(kDistortionParameter_RingBalance);
    mClipGain = static_cast<Float32>(std::pow(10, Get(kDistortionParameter_SoftClipGain) * 0.05));
    mTarget = {
        .feedback = static_cast<Float32>(std::pow(0.001, 1 / Get(kDistortionParameter_Decay))),
        .linear = Get(kDistortionParameter_LinearTerm),
        .squared = Get(kDistortionParameter_SquaredTerm),
        .cubic = Get(kDistortionParameter_CubicTerm),
        .ringWet = wet(kDistortionParameter_RingMix),
        .ringDry = dry(kDistortionParameter_RingMix),
        .decimationWet = wet(kDistortionParameter_DecimationMix),
        .decimationDry = dry(kDistortionParameter_DecimationMix),
        .polynomialWet = wet(kDistortionParameter_PolynomialMix),
        .polynomialDry = dry(kDistortionParameter_PolynomialMix),
        .delayMix = wet(kDistortionParameter_DelayMix),
        .wet = wet(kDistortionParameter_WetDryMix),
        .dry = dry(kDistortionParameter_WetDryMix),
    };
  }

  void Glide() {
    const auto glide = [&](Float32 Settings::*member, Float32 step) {
      mNow.*member += step * (mTarget.*member - mNow.*member);
    };
    mDelay += static_cast<SInt32>(mFastStep * static_cast<Float32>(mTargetDelay - mDelay));
    for (const auto member : {&Settings::feedback, &Settings::linear, &Settings::squared, &Settings::cubic}) {
      glide(member, mFastStep);
    }
    for (const auto member :
         {&Settings::ringWet, &Settings::ringDry, &Settings::decimationWet, &Settings::decimationDry,
          &Settings::polynomialWet, &Settings::polynomialDry, &Settings::delayMix, &Settings::wet, &Settings::dry}) {
      glide(member, mMixStep);
    }
  }

  std::vector<Float32> mDelayLine;  // a power of two
  UInt32 mWriteIndex = 0;
  SInt32 mDelay = 0, mTargetDelay = 0;  // frames

  Settings mNow, mTarget;
  Float32 mFastStep = 0, mMixStep = 0;
  bool mStartsAnew = true;

  UInt32 mPeriod = 1;  // frames for which the decimator holds a sample
  Float32 mScale = 1;  // of what it rounds to whole numbers
  Float32 mBalance = 0;
  Float32 mClipGain = 1;
  SineOscillator mOscillators[2];

  Float32 mDecimated = 0, mFiltered = 0, mMixed = 0, mOutput = 0;  // of the last frame
};

class AUDistortion : public AUEffectBase {
 public:
  explicit AUDistortion(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&AUDistortion::GetRenderQuality, &AUDistortion::SetRenderQuality>(kUnitProperty_RenderQuality,
                                                                                     kGlobalScope, true),
    };
    UseParameters(kDistortionParameters);
    UseProperties(kProperties);
    UsePresets(kDistortionPresetRows);
  }

  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return Globals().GetParameter(kDistortionParameter_Delay) / 1000; }

  QLStringRef CopyClumpName(UInt32 scope, UInt32 clumpID, UInt32) override {
    if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
    if (clumpID < 1 || clumpID > std::size(kClumpNames)) Throw(kParameterError);
    return QLRetained(NameInUserLanguage(kClumpNames[clumpID - 1]));
  }

 private:
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<AUDistortionKernel>(*this); }

  UInt32 GetRenderQuality() const { return mRenderQuality; }
  /// Kept for its own sake: there is one way to distort.
  void SetRenderQuality(UInt32 quality) {
    if (quality > kSampleRateQuality_Highest) Throw(kParameterError);
    mRenderQuality = quality > 63 && Output(0).GetStreamFormat().channelsPerFrame > 2 ? 32 : quality;
  }

  std::atomic<UInt32> mRenderQuality{64};
};

}  // namespace

extern constexpr BuiltInUnit kDistortionUnit{kComponentType_EffectUnit, kUnitSubtype_Distortion,
                                             "Quorvel: AUDistortion", APFactory<AUBaseLookup, AUDistortion>::Factory};
