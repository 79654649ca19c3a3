#include "units/effects/CompressorKernel.h"
#include "units/effects/LinkedEffect.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr UInt32 kMeterFlags = kParameterFlag_Readable | kParameterFlag_ReadOnlyMeter;

constexpr AUParameterRow kDynamicsParameters[] = {
    {kDynamicsParameter_CompressionThreshold, "compression threshold", kParameterUnit_Decibels, -100, 20, -15},
    {kDynamicsParameter_Headroom, "headroom", kParameterUnit_Decibels, 0.1, 40, 5.6},
    {kDynamicsParameter_ExpansionRatio, "expansion ratio", kParameterUnit_Rate, 1, 50, 1, kParameterFlags_Logarithmic},
    {kDynamicsParameter_ExpansionThreshold, "expansion threshold", kParameterUnit_Decibels, -120, 0, -100},
    {kDynamicsParameter_AttackTime, "attack time", kParameterUnit_Seconds, 0.001, 0.3, 0.05,
     kParameterFlags_Logarithmic},
    {kDynamicsParameter_ReleaseTime, "release time", kParameterUnit_Seconds, 0.01, 3, 0.03,
     kParameterFlags_Logarithmic},
    {kDynamicsParameter_MasterGain, "master gain", kParameterUnit_Decibels, -40, 40, 0},
};

constexpr Float32 kPresetValues[][std::size(kDynamicsParameters)] = {
    {-35, 30, 1, -100, 0.03, 0.03, 0}, {-25, 5, 1, -100, 0.02, 0.02, 0}, {-35, 40, 1, -100, 0.05, 0.2, 0},
    {20, 40, 2, -50, 0.05, 0.05, 0},   {20, 40, 4, -50, 0.05, 0.05, 0},  {20, 40, 50, -50, 0.05, 0.05, 0},
};
constexpr AUPresetRow kDynamicsPresets[] = {
    {"Fast and Smooth", kPresetValues[0]}, {"Hard", kPresetValues[1]},        {"Light", kPresetValues[2]},
    {"Light Gate", kPresetValues[3]},      {"Medium Gate", kPresetValues[4]}, {"Hard Gate", kPresetValues[5]},
};

/// In a state since the thresholds were given the scale that they have.
constexpr const char* kThresholdKey = "ThresholdOK";

class AUDynamicsProcessor : public LinkedEffect<AUDynamicsProcessor, CompressorKernel> {
 public:
  static constexpr MeterRow<CompressorKernel> kMeters[] = {
      {{kDynamicsParameter_CompressionAmount, "comp amount", kParameterUnit_Decibels, 0, 20, 0, kMeterFlags},
       &CompressorKernel::GetCompressionAmount,
       0},
      {{kDynamicsParameter_InputLevel, "input amp", kParameterUnit_Decibels, -120, 20, 0, kMeterFlags},
       &CompressorKernel::GetInputLevel,
       -120},
      {{kDynamicsParameter_OutputLevel, "output amp", kParameterUnit_Decibels, -120, 20, 0, kMeterFlags},
       &CompressorKernel::GetOutputLevel,
       -120}};

  explicit AUDynamicsProcessor(AudioComponentInstance instance) : LinkedEffect(instance) {
    UseParameters(kDynamicsParameters);
    UsePresets(kDynamicsPresets);
  }

  CompressorKernel::Settings ReadSettings() {
    return {GetInRange(kDynamicsParameter_CompressionThreshold),
            GetInRange(kDynamicsParameter_Headroom),
            GetInRange(kDynamicsParameter_ExpansionRatio),
            GetInRange(kDynamicsParameter_ExpansionThreshold),
            GetInRange(kDynamicsParameter_AttackTime),
            GetInRange(kDynamicsParameter_ReleaseTime),
            GetInRange(kDynamicsParameter_MasterGain)};
  }

  Float64 GetLatency() override { return CompressorKernel::kDelayFrames / GetSampleRate(); }
  Float64 GetTailTime() override { return 0.2; }

  QLPropertyListRef SaveState() override {
    const auto state = QLRef::Adopt(LinkedEffect::SaveState());
    HvQLDictionary(QLAs<QLDictionaryRef>(state), false, true).AddSInt32(kThresholdKey, 1);
    return QLRetain(state);
  }
  void RestoreState(QLPropertyListRef state) override {
    LinkedEffect::RestoreState(state);
    if (HvDictionary(QLAs<QLDictionaryRef>(state)).HasKey(kThresholdKey)) return;
    for (const UInt32 id : {kDynamicsParameter_CompressionThreshold, kDynamicsParameter_ExpansionThreshold}) {
      Globals().SetParameter(id, Globals().GetParameter(id) / 2);
    }
  }
};

}  // namespace

extern constexpr BuiltInUnit kDynamicsProcessorUnit{kComponentType_EffectUnit, kUnitSubtype_DynamicsProcessor,
                                                    "Quorvel: AUDynamicsProcessor",
                                                    APFactory<AUBaseLookup, AUDynamicsProcessor>::Factory};
