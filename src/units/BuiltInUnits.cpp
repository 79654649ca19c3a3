#include "units/framework/BuiltInUnits.h"

extern const BuiltInUnit kConverterUnit, kGenericOutputUnit, kRemoteIOUnit, kVoiceIOUnit, kMultiChannelMixerUnit,
    k3DMixerUnit, kSamplerUnit;
extern const BuiltInUnit kScheduledSoundPlayerUnit, kAudioFilePlayerUnit, kSimpleTimeUnit, kOverlapAddTimeUnit,
    kVarispeedUnit;
extern const BuiltInUnit kLowPassUnit, kHighPassUnit, kBandPassUnit, kLowShelfUnit, kHighShelfUnit, kParametricUnit,
    kNBandEQUnit, kBiquadUnit, kVolumeUnit, kBoostClipUnit, kSoftClipUnit, kLyrraEQUnit, kDistortionUnit,
    kPeakLimiterUnit, kDynamicsProcessorUnit, kMatrixReverbUnit, kGainControlUnit, kEchoControllerUnit,
    kVolumeCompressorUnit, kSpeakerProtectionUnit;

std::span<const BuiltInUnit* const> BuiltInUnits() {
  static constexpr const BuiltInUnit* kUnits[] = {
      &kConverterUnit,
      &kGenericOutputUnit,
      &kRemoteIOUnit,
      &kVoiceIOUnit,
      &kMultiChannelMixerUnit,
      &k3DMixerUnit,
      &kSamplerUnit,

      // Players.
      &kScheduledSoundPlayerUnit,
      &kAudioFilePlayerUnit,
      &kSimpleTimeUnit,
      &kOverlapAddTimeUnit,
      &kVarispeedUnit,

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
      &kLyrraEQUnit,
      &kDistortionUnit,
      &kPeakLimiterUnit,
      &kDynamicsProcessorUnit,
      &kMatrixReverbUnit,
      &kGainControlUnit,
      &kEchoControllerUnit,
      &kVolumeCompressorUnit,
      &kSpeakerProtectionUnit,
  };
  return kUnits;
}
