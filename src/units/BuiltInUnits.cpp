#include "units/framework/BuiltInUnits.h"

extern const BuiltInUnit kConverterUnit, kGenericOutputUnit, kMultiChannelMixerUnit;
extern const BuiltInUnit kLowPassUnit, kHighPassUnit, kBandPassUnit, kLowShelfUnit, kHighShelfUnit, kParametricUnit,
    kNBandEQUnit, kBiquadUnit, kVolumeUnit, kBoostClipUnit, kSoftClipUnit;

std::span<const BuiltInUnit* const> BuiltInUnits() {
  static constexpr const BuiltInUnit* kUnits[] = {
      &kConverterUnit,
      &kGenericOutputUnit,
      &kMultiChannelMixerUnit,

      // Effects.
      &kLowPassUnit,
      &kHighPassUnit,
      &kBandPassUnit,
      &kLowShelfUnit,
      &kHighShelfUnit,
      &kParametricUnit,
      &kNBandEQUnit,
      &kBiquadUnit,
      &kVolumeUnit,
      &kBoostClipUnit,
      &kSoftClipUnit,
  };
  return kUnits;
}
