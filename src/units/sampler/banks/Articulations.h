#pragma once

#include <array>
#include <bitset>

#include "Sonorix/SonorixBase.h"

/// What a bank can say about how a sound is played. Times are in time cents, frequencies and pitches in cents,
/// gains in tenths of a decibel, all with 16 binary digits after the point. Sustain levels and sends are in tenths
/// of a percent.
enum ArticulationSlot : UInt32 {
  kSlot_LFOFrequency,
  kSlot_LFODelay,
  kSlot_VibratoFrequency,
  kSlot_VibratoDelay,
  kSlot_EG1Delay,
  kSlot_EG1Attack,
  kSlot_EG1Hold,
  kSlot_EG1Decay,
  kSlot_EG1Sustain,
  kSlot_EG1Release,
  kSlot_EG1Shutdown,
  kSlot_VelocityToEG1Attack,
  kSlot_KeyToEG1Decay,
  kSlot_KeyToEG1Hold,
  kSlot_EG2Delay,
  kSlot_EG2Attack,
  kSlot_EG2Hold,
  kSlot_EG2Decay,
  kSlot_EG2Sustain,
  kSlot_EG2Release,
  kSlot_VelocityToEG2Attack,
  kSlot_KeyToEG2Decay,
  kSlot_KeyToEG2Hold,
  kSlot_KeyToKey,
  kSlot_CoarseTuneToKey,
  kSlot_FilterCutoff,
  kSlot_FilterQ,
  kSlot_LFOToCutoff,
  kSlot_LFOToCutoffByWheel,
  kSlot_LFOToCutoffByPressure,
  kSlot_EG2ToCutoff,
  kSlot_VelocityToCutoff,
  kSlot_KeyToCutoff,
  kSlot_LFOToGain,
  kSlot_LFOToGainByWheel,
  kSlot_LFOToGainByPressure,
  kSlot_VelocityToGain,
  kSlot_VolumeToGain,
  kSlot_ExpressionToGain,
  kSlot_Pitch,
  kSlot_BendToPitch,
  kSlot_KeyToPitch,
  kSlot_FineTuneToPitch,
  kSlot_VibratoToPitch,
  kSlot_VibratoToPitchByWheel,
  kSlot_VibratoToPitchByPressure,
  kSlot_LFOToPitch,
  kSlot_LFOToPitchByWheel,
  kSlot_LFOToPitchByPressure,
  kSlot_EG2ToPitch,
  kSlot_Pan,
  kSlot_PanControlToPan,
  kSlot_ReverbControlToSend,
  kSlot_ReverbSend,
  kSlot_ChorusControlToSend,
  kSlot_ChorusSend,
  kArticulationSlots
};

/// The time of a stage that takes none.
constexpr SInt32 kNoTime = static_cast<SInt32>(0x80000000);

/// A connection as it stands in a DLS file.
struct ConnectionBlock {
  UInt16 source;
  UInt16 control;
  UInt16 destination;
  UInt16 transform;
  SInt32 scale;
};

/// How a bank wants an instrument or a region to be played. What it does not say has the standard's value.
class Articulations {
 public:
  SInt32 GetParameterValue(ArticulationSlot slot) const;
  bool IsSet(ArticulationSlot slot) const { return mIsSet[slot]; }
  void SetParameterValue(ArticulationSlot slot, SInt32 value);
  /// Sets the slot that joins the same source, control and destination. Without one, the connection is ignored.
  void AddConnection(const ConnectionBlock& block);

  /// Forgets all that was set.
  void UseDefaults() { *this = Articulations(); }
  /// Takes over what is set there and not here.
  void UseInstrumentDefaults(const Articulations& instrument);

  bool operator==(const Articulations&) const = default;

 private:
  std::array<SInt32, kArticulationSlots> mValues = {};  // 0 where not set
  std::bitset<kArticulationSlots> mIsSet;
};
