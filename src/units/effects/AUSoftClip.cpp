/*
 * Limits the peaks of mono or stereo Float32 audio sample by sample, with a parabola that leads
 * from the unchanged signal to a flat ceiling. The unit sets formats and parameters and makes the
 * kernels. At the start of a Process call, a kernel turns the two decibel levels into coefficients
 * if parameters have changed, and the loop then works on local copies of them.
 */
#include <algorithm>
#include <cmath>

#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 { kSoftLevel = SONORIX_4CC("soft"), kHardLevel = SONORIX_4CC("hard") };

constexpr AUParameterRow kSoftClipParameters[] = {
    {kSoftLevel, "soft clip level dB", kParameterUnit_Decibels, -48, 0, 0},
    {kHardLevel, "hard clip level dB", kParameterUnit_Decibels, -24, 0, 0},
};

/// Bends what is louder than the soft level so that it reaches, and never passes, the hard level.
class AUSoftClip : public AUEffectBase {
 public:
  explicit AUSoftClip(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseFormat({44100, HvStreamBasicDescription::kFloat32, 2, true});
    UseParameters(kSoftClipParameters);
  }

  bool SupportsTail() override { return true; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{2, 2}, {1, 1}};
    return kMonoOrStereo;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    return SamplesOf(format) == HvStreamBasicDescription::kFloat32 && format.channelsPerFrame <= 2;
  }

 private:
  class Kernel : public AUKernelBase {
   public:
    using AUKernelBase::AUKernelBase;

    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 stride, bool&) override {
      if (ParametersChanged()) CalculateCoeffs();
      const Float32 hard = mHard, perHard = 1 / mHard, start = mKneeStart, end = 2 - mKneeStart, bend = mBend;
      const bool bypass = mUnit.ShouldBypassEffect();
      for (size_t i = 0; i < size_t{frames} * stride; i += stride) {
        const Float32 x = source[i];
        const Float32 size = std::abs(x) * perHard;
        // Counted back from the end of the knee, so it is negative inside. With soft 0.5 and hard
        // 1 the knee runs from 0.5 to 1.5 and the bend is -0.5: an input of 1 has distance -0.5
        // and leaves as 1 - 0.5 * 0.25 = 0.875.
        const Float32 distance = size - end;
        const Float32 bent = size <= start ? std::abs(x) : size >= end ? hard : hard + bend * distance * distance;
        destination[i] = bypass ? x : std::copysign(bent, x);
      }
    }

   private:
    void CalculateCoeffs() {
      const auto level = [&](UInt32 id) {
        // The clamp keeps levels between 1e-15 and 1e15, so the hard level is never 0 when Process
        // takes its reciprocal.
        return static_cast<Float32>(std::pow(10, std::clamp(GetParameter(id), -300.0f, 300.0f) * 0.05));
      };
      const Float32 soft = level(kSoftLevel);
      mHard = level(kHardLevel);
      // Levels that lie side by side leave no room for a knee.
      mKneeStart = 0.98f * mHard > soft ? soft / mHard : 1;
      // Chosen so that the parabola meets the straight part at the soft level with slope 1 and the
      // ceiling with slope 0. Without a knee both borders are 1, and what is left is a plain clip.
      mBend = mKneeStart < 1 ? static_cast<Float32>(mHard / ((mKneeStart - 1.0) * 4)) : 0;
    }

    Float32 mHard = 1;
    Float32 mKneeStart = 1;  // as a part of the hard level; the knee ends as far above it
    Float32 mBend = 0;
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

}  // namespace

extern constexpr BuiltInUnit kSoftClipUnit{kComponentType_EffectUnit, kUnitSubtype_SoftClip, "Quorvel: AUSoftClip",
                                           APFactory<AUBaseProcessLookup, AUSoftClip>::Factory,
                                           kComponentFlag_MediaServerOnly};
