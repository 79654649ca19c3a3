#pragma once

#include <functional>

#include "units/sampler/state/InstrumentState.h"
#include "units/sampler/state/ParameterMapManager.h"

/// All that a sampler unit plays, and the settings of the unit itself. The unit holds it.
class GlobalState final : public SamplerState {
 public:
  /// For its listeners, with the arguments of AudioUnitPropertyListener.
  using HostListener = std::function<void(UInt32 property, UInt32 scope, UInt32 element)>;

  /// The gate is that of the unit's renders.
  GlobalState(RenderGate& gate, HostListener tellHost);
  std::span<const PropertyRow> Properties() const override;

  InstrumentState& Instrument() const { return *mInstrument; }
  /// Where voices find the performance parameters that are mapped, and hosts all of them.
  ParameterMapManager& ParameterMaps() { return mParameterMaps; }

  Setting<kMIDIMode> midiMode;
  Setting<kOutput> output{0};
  Setting<kCoarseTune> coarseTune;
  Setting<kFineTune> fineTune;
  Setting<kGain> gain;
  Setting<kPan> pan;
  Setting<kVoiceCount> voiceCount{32};

  // For control threads. They throw a status for what cannot be done.

  /// Adds the whole instrument to a unit's saved state.
  void Save(HvQLDictionary& preset) const;
  /// Replaces the instrument by a saved one, or leaves it as it was. The unit's own settings stay.
  void Restore(const HvQLDictionary& preset);

  void AddParameterMapping(const AUSamplerParameterMapping& mapping);
  void RemoveParameterMapping(UInt32 parameter);
  /// How a host shows a performance parameter, mapped or not.
  AudioUnitParameterInfo GetPerformanceParameterInfo(UInt32 parameter) const;

  void Notify(UInt32 property) override;

 private:
  /// Above it there is nothing that could name one instead.
  void SetOutput(UInt32 bus) { Set(output, bus == kSampler_Unset ? 0 : bus); }
  std::vector<UInt32> GetMappedParameters() const { return mParameterMaps.GetAllMappedParameterIDs(); }
  AUSamplerParameterMapping GetParameterMapping(UInt32 scope, UInt32 parameter) const;
  /// Null when there is none.
  LayerState* FindLayer(UInt32 destination) const { return mInstrument->GetLayer(destination >> 8 & 0xFFF); }
  /// That of a mapped parameter, or null.
  ConnectionState* FindConnection(UInt32 parameter) const;
  QLRef CopyMappedName(UInt32 parameter) const;
  void RestoreParameterMappings();

  RenderGate& Gate() override { return mGate; }
  void TellListeners(UInt32 property, UInt32 scope, UInt32 element) override { mTellHost(property, scope, element); }

  RenderGate& mGate;
  const HostListener mTellHost;
  ParameterMapManager mParameterMaps;
  const Held<InstrumentState> mInstrument;
};
