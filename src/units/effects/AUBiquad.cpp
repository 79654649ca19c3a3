#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "platform/Saturate.h"
#include "units/dsp/IIRFilter.h"
#include "units/effects/Audible.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 {
  kBiquadType = SONORIX_4CC("bqtp"),
  kFrequency = SONORIX_4CC("freq"),
  kGain = SONORIX_4CC("gain"),
  kBandwidth = SONORIX_4CC("bdwt")
};
enum { kBiquad_LowPass, kBiquad_HighPass, kBiquad_Parametric };

constexpr const char* kBiquadTypeNames[] = {"Low Pass", "High Pass", "Parametric"};
constexpr AUParameterRow kBiquadParameters[] = {
    {.id = kBiquadType,
     .name = "type",
     .unit = kParameterUnit_Indexed,
     .minimum = kBiquad_LowPass,
     .maximum = kBiquad_Parametric,
     .defaultValue = kBiquad_Parametric,
     .valueNames = kBiquadTypeNames},
    {kFrequency, "frequency", kParameterUnit_Hertz, 5, AUParameterMaximum::OfSampleRate(0.49), 1000},
    {kGain, "gain", kParameterUnit_Decibels, -96, 24, 0},            // of the parametric type
    {kBandwidth, "bandwidth", kParameterUnit_Octaves, 0.001, 7, 1},  // likewise
};

/// One fixed-point filter section, for the media server's own paths.
class AUBiquad : public AUEffectBase {
 public:
  explicit AUBiquad(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFixed824) {
    UseFormat({44100, HvStreamBasicDescription::kFixed824, 2, true});
    UseParameters(kBiquadParameters);
  }

  void Initialize() override {
    AUEffectBase::Initialize();
    mFilter = NewIIRFilter(Input(0).GetStreamFormat(), Output(0).GetStreamFormat(), 1);
    if (!mFilter) Throw(kUnitError_FormatNotSupported);
    mSeenChanges = ParameterChanges() - 1;
  }

  void Reset(UInt32 scope, UInt32 element) override {
    if (mFilter) mFilter->Reset();
    AUEffectBase::Reset(scope, element);
  }

  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override {
    if (!IsInputSilent(ioActionFlags, frames)) ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
    const AudioBuffer& source = input.buffers[0];
    AudioBuffer& destination = output.buffers[0];
    if (ShouldBypassEffect() || !mFilter) {
      if (source.data != destination.data) {
        std::memcpy(destination.data, source.data, std::min(source.dataByteSize, destination.dataByteSize));
      }
      return kNoError;
    }
    const UInt32 changes = ParameterChanges();
    if (std::exchange(mSeenChanges, changes) != changes) CalculateCoefficients();
    const OSStatus status = mFilter->Process(frames, input, output);
    TakeBackSilence(ioActionFlags, output, SamplesOf(Output(0).GetStreamFormat()));
    return status;
  }

  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return 0.02; }

  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{2, 2}, {1, 1}};
    return kMonoOrStereo;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    const auto samples = SamplesOf(format);
    return (samples == HvStreamBasicDescription::kFixed824 || samples == HvStreamBasicDescription::kInt16) &&
           (format.channelsPerFrame == 1 || (format.channelsPerFrame == 2 && format.IsInterleaved()));
  }

 private:
  /// What is out of range lets everything pass.
  void CalculateCoefficients() {
    const Float64 sampleRate = GetSampleRate();
    const Float64 frequency = Globals().GetParameter(kFrequency);
    const Float64 gain = Globals().GetParameter(kGain);
    BiquadCoefficients section;
    if (sampleRate > 0 && frequency <= 0.49 * sampleRate) {
      const Float64 w = 2 * std::numbers::pi * frequency / sampleRate;
      switch (SaturateTo<UInt32>(Globals().GetParameter(kBiquadType))) {
        case kBiquad_LowPass:
          section.Set(BiquadCoefficients::kLowPass, w, 0);
          break;
        case kBiquad_HighPass:
          section.Set(BiquadCoefficients::kHighPass, w, 0);
          break;
        case kBiquad_Parametric: {
          // Boost and cut by the same amount cancel each other.
          const Float64 octaves = Globals().GetParameter(kBandwidth);
          const Float64 Q = 1 / (2 * std::sinh(std::numbers::ln2 / 2 * octaves * w / std::sin(w)));
          section.SetQ(BiquadCoefficients::kParametric, w, Q * std::pow(10, gain / 40), gain);
        }
      }
    }
    mFilter->Set({&section, 1});
  }

  std::unique_ptr<IIRFilter> mFilter;
  UInt32 mSeenChanges = 0;
};

}  // namespace

extern constexpr BuiltInUnit kBiquadUnit{kComponentType_EffectUnit, kUnitSubtype_Biquad, "Quorvel: AUBiquad",
                                         APFactory<AUBaseProcessLookup, AUBiquad>::Factory,
                                         kComponentFlag_MediaServerOnly};
