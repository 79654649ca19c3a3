#pragma once

#include <memory>
#include <vector>

#include "units/sampler/state/ParameterMapManager.h"
#include "units/sampler/voice/MIDIControlDelegate.h"
#include "units/sampler/voice/VoiceZone.h"

/// The voices of a unit, made before they are needed, and what they share. It is there while the unit is initialized.
class VoicePool {
 public:
  static constexpr UInt32 kZones = 128;

  VoicePool(const MIDIControlDelegate& controls, const ParameterMapManager& parameterMaps, Float64 sampleRate);

  /// While no voice is being rendered. The voices learn of it by a change of what they play.
  void SetSampleRate(Float64 rate) { mSampleRate = static_cast<Float32>(rate); }

  // For renders.

  /// Null when all voices sound, or when there is nothing to hear.
  VoiceZone* Start(ZoneState& zone, const VoiceStart& start);
  void End(VoiceZone& voice);
  UInt32 Sounding() const { return kZones - static_cast<UInt32>(mFree.size()); }

  /// The unit's parameters, from kSamplerParameter_Gain on, each from 0 to 1.
  static constexpr UInt32 kUnitParameters = 4;
  void SetUnitParameter(UInt32 place, Float32 value) { mUnitParameters[place] = value; }

  // For the voices.

  /// Those outside the voice. Null for what is no source.
  const ControlSource* GetControlSource(UInt32 id, UInt8 key) const;
  Float32 SampleRate() const { return mSampleRate; }
  SampleStreams& Streams() const { return *mStreams; }

 private:
  const MIDIControlDelegate& mControls;
  const ParameterMapManager& mParameterMaps;
  std::array<ControlSource, kUnitParameters> mUnitParameters;
  Float32 mSampleRate;
  const Held<SampleStreams> mStreams;
  const std::unique_ptr<VoiceZone[]> mVoices;
  std::vector<VoiceZone*> mFree;
};
