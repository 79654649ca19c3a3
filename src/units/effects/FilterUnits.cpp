#include <algorithm>
#include <cmath>
#include <numbers>

#include "units/dsp/Biquad.h"
#include "units/effects/Audible.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

// Six units that run every channel through one or two filter sections. Each is a row: its parameters and how they
// become sections.

namespace {

constexpr UInt32 kFineLogarithmic = kParameterFlags_Logarithmic | kParameterFlag_HighResolution;

/// A second section follows on the first.
using Sections = std::array<Biquad, 2>;

struct FilterDesign {
  std::span<const AUParameterRow> parameters;
  void (*design)(const AUElement& parameters, Float64 sampleRate, Sections& sections);
  UInt32 sections = 1;
  bool isSinglePrecision = false;
};

template <const FilterDesign& kDesign>
class FilterUnit : public AUEffectBase {
 public:
  explicit FilterUnit(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseParameters(kDesign.parameters);
  }
  QLURLRef CopyIconLocation() override { return CopySystemIconLocation(); }
  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return 0.001; }

  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override {
    const OSStatus status = AUEffectBase::ProcessBufferLists(ioActionFlags, input, output, frames);
    TakeBackSilence(ioActionFlags, output, HvStreamBasicDescription::kFloat32);
    return status;
  }

 private:
  class Kernel : public AUKernelBase {
   public:
    using AUKernelBase::AUKernelBase;

    void Reset() override {
      for (Biquad& section : mSections) section.Reset();
    }

    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 stride, bool&) override {
      if (mUnit.ShouldBypassEffect()) {
        for (size_t i = 0; i < size_t{frames} * stride; i += stride) destination[i] = source[i];
        return;
      }
      if (ParametersChanged()) kDesign.design(mUnit.Globals(), GetSampleRate(), mSections);
      for (UInt32 i = 0; i < kDesign.sections; ++i, source = destination) {
        if constexpr (kDesign.isSinglePrecision) {
          mSections[i].Process_Float32(source, destination, frames, stride, stride);
        } else {
          mSections[i].Process(source, destination, frames, stride, stride);
        }
      }
    }

   private:
    Sections mSections;
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

template <const FilterDesign& kDesign>
constexpr BuiltInUnit FilterRecord(OSType subtype, const char* name) {
  return {kComponentType_EffectUnit, subtype, name, APFactory<AUBaseProcessLookup, FilterUnit<kDesign>>::Factory};
}

/// A cutoff frequency of at least 10 Hz, as a part of half the sample rate.
Float64 CutoffOf(const AUElement& parameters, Float64 sampleRate) {
  const Float64 hertz = std::max(parameters.GetParameter(kPassFilterParameter_Cutoff), 10.0f);
  return std::min(2 * hertz / sampleRate, 0.99);
}

constexpr AUParameterRow kLowPassParameters[] = {
    {kPassFilterParameter_Cutoff, "cutoff frequency", kParameterUnit_Hertz, 10, AUParameterMaximum::OfSampleRate(0.495),
     6900, kFineLogarithmic},
    {kPassFilterParameter_Resonance, "resonance", kParameterUnit_Decibels, -20, 40, 0},
};
constexpr FilterDesign kLowPass{kLowPassParameters,
                                [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
                                  sections[0].GetLopassParams(CutoffOf(parameters, sampleRate),
                                                              parameters.GetParameter(kPassFilterParameter_Resonance));
                                }};

constexpr AUParameterRow kHighPassParameters[] = {
    {kPassFilterParameter_Cutoff, "cutoff frequency", kParameterUnit_Hertz, 10, AUParameterMaximum::OfSampleRate(0.5),
     6900, kFineLogarithmic},
    {kPassFilterParameter_Resonance, "resonance", kParameterUnit_Decibels, -20, 40, 0},
};
constexpr FilterDesign kHighPass{kHighPassParameters,
                                 [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
                                   sections[0].GetHipassParams(CutoffOf(parameters, sampleRate),
                                                               parameters.GetParameter(kPassFilterParameter_Resonance));
                                 }};

constexpr AUParameterRow kBandPassParameters[] = {
    {kBandPassParameter_Center, "center frequency", kParameterUnit_Hertz, 20, AUParameterMaximum::OfSampleRate(0.5),
     5000, kFineLogarithmic},
    {kBandPassParameter_Bandwidth, "bandwidth", kParameterUnit_Cents, 100, 12000, 600},
};
/// A low pass at the upper corner, then a high pass at the lower one.
constexpr FilterDesign kBandPass{
    kBandPassParameters,
    [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
      constexpr Float64 kLowestCorner = 20.0 / 44100;
      const Float64 center = std::clamp(2 * parameters.GetParameter(kBandPassParameter_Center) / sampleRate, 0.0, 1.0);
      const Float64 octaves =
          std::clamp(parameters.GetParameter(kBandPassParameter_Bandwidth), 100.0f, 12000.0f) / 1200;
      sections[0].GetLopassParams(std::min(std::exp2(octaves / 2) * center, 0.99), 0);
      sections[1].GetHipassParams(std::max(std::exp2(-octaves / 2) * center, kLowestCorner), 0);
    },
    2};

/// The designer keeps frequencies below half the sample rate.
Float64 ShelfCutoffOf(const AUElement& parameters, Float64 sampleRate) {
  return 2 * parameters.GetParameter(kShelfFilterParameter_Cutoff) / sampleRate;
}

constexpr AUParameterRow kLowShelfParameters[] = {
    {kShelfFilterParameter_Cutoff, "cutoff frequency", kParameterUnit_Hertz, 10, 200, 80, kParameterFlags_Logarithmic},
    {kShelfFilterParameter_Gain, "gain", kParameterUnit_Decibels, -40, 40, 0},
};
constexpr FilterDesign kLowShelf{kLowShelfParameters,
                                 [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
                                   sections[0].GetLowShelfParams(ShelfCutoffOf(parameters, sampleRate),
                                                                 parameters.GetParameter(kShelfFilterParameter_Gain));
                                 }};

constexpr AUParameterRow kHighShelfParameters[] = {
    {kShelfFilterParameter_Cutoff, "cutoff frequency", kParameterUnit_Hertz, 10000,
     AUParameterMaximum::OfSampleRate(0.5), 10000, kParameterFlags_Logarithmic},
    {kShelfFilterParameter_Gain, "gain", kParameterUnit_Decibels, -40, 40, 0},
};
constexpr FilterDesign kHighShelf{kHighShelfParameters,
                                  [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
                                    sections[0].GetHighShelfParams(ShelfCutoffOf(parameters, sampleRate),
                                                                   parameters.GetParameter(kShelfFilterParameter_Gain));
                                  }};

constexpr AUParameterRow kParametricParameters[] = {
    {kParametricEQParameter_Center, "center frequency", kParameterUnit_Hertz, 20,
     AUParameterMaximum::OfSampleRate(0.495), 2000, kParameterFlags_Logarithmic},
    {kParametricEQParameter_Q, "Q", kParameterUnit_Generic, 1, 20, 10},
    {kParametricEQParameter_Gain, "gain", kParameterUnit_Decibels, -20, 20, 0},
};
constexpr FilterDesign kParametric{
    kParametricParameters,
    [](const AUElement& parameters, Float64 sampleRate, Sections& sections) {
      const Float64 cycles = parameters.GetParameter(kParametricEQParameter_Center) / sampleRate;
      // The parameter runs from 1 to 20 as Q does, but in even ratios.
      const Float64 Q = std::pow(20, (parameters.GetParameter(kParametricEQParameter_Q) - 1) / 19.0);
      sections[0].Coefficients().SetQ(BiquadCoefficients::kParametricByBandwidth, 2 * std::numbers::pi * cycles,
                                      std::max(Q, 2.2 * cycles), parameters.GetParameter(kParametricEQParameter_Gain));
    },
    1, true};

}  // namespace

extern constexpr BuiltInUnit kLowPassUnit =
    FilterRecord<kLowPass>(kUnitSubtype_LowPassFilter, "Quorvel: AULowPassFilter");
extern constexpr BuiltInUnit kHighPassUnit =
    FilterRecord<kHighPass>(kUnitSubtype_HighPassFilter, "Quorvel: AUHighPassFilter");
extern constexpr BuiltInUnit kBandPassUnit =
    FilterRecord<kBandPass>(kUnitSubtype_BandPassFilter, "Quorvel: AUBandpassFilter");
extern constexpr BuiltInUnit kLowShelfUnit =
    FilterRecord<kLowShelf>(kUnitSubtype_LowShelfFilter, "Quorvel: AULowShelfFilter");
extern constexpr BuiltInUnit kHighShelfUnit =
    FilterRecord<kHighShelf>(kUnitSubtype_HighShelfFilter, "Quorvel: AUHighShelfFilter");
extern constexpr BuiltInUnit kParametricUnit =
    FilterRecord<kParametric>(kUnitSubtype_ParametricEQ, "Quorvel: AUParametricEQ");
