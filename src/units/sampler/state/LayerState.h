#pragma once

#include <vector>

#include "units/sampler/state/ConnectionState.h"
#include "units/sampler/state/EnvelopeState.h"
#include "units/sampler/state/ZoneState.h"
#include "utility/TRandom.h"

class InstrumentState;

inline constexpr SettingKind<UInt32> kVoiceAllocation{kSamplerProperty_VoiceAllocation, "voice alloc method", 5, 5, 5,
                                                      SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<UInt32> kGateMode{kSamplerProperty_GateMode, "trigger mode",
                                               kSamplerGate_UntilRelease, kSamplerGate_UntilRelease,
                                               kSamplerGate_FromRelease,  SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<UInt32> kZoneSelection{
    kSamplerProperty_ZoneSelection, "zone select", kSamplerZones_All, kSamplerZones_All, kSamplerZones_AtRandom,
    SettingKind<UInt32>::kRefuse};

template <class State>
using StateList = std::vector<Held<State>>;

/// Those of a list that a key and velocity make sound, as many as there is room for.
template <class State>
UInt32 FindMatching(const StateList<State>& list, UInt32 key, UInt32 velocity, std::span<State*> outStates) {
  UInt32 count = 0;
  for (const Held<State>& state : list) {
    if (count == outStates.size()) break;
    if (IsInRange(state->keyRange, key) && IsInRange(state->velocityRange, velocity) && state->IsEnabled()) {
      outStates[count++] = state.Get();
    }
  }
  return count;
}

/// The items of a layer of which there can be many.
struct LayerItems {
  StateList<ZoneState> zones;  // by their keys
  StateList<EnvelopeState> envelopes;
  StateList<LFOState> lfos;
  /// Those that move a modulator come before those that it moves.
  StateList<ConnectionState> connections;
};

/// One sound of the instrument: zones that share everything else.
class LayerState final : public SamplerState {
 public:
  /// Without any items but the oscillator, the filter and the amplifier.
  LayerState(UInt32 index, InstrumentState& instrument);

  std::span<const PropertyRow> Properties() const override;
  InstrumentState& Instrument() const;

  // For renders.

  /// Until the end of the render's pass. Control threads have them until they change them.
  const LayerItems& Items() const { return *mItems.ForRender(); }
  OscillatorState& Oscillator() const { return *mOscillator; }
  LPFilterState& Filter() const { return *mFilter; }
  AmplifierState& Amplifier() const { return *mAmplifier; }

  /// The zones that a key and velocity make sound, as many as there is room for.
  UInt32 GetMatchingZones(UInt32 key, UInt32 velocity, std::span<ZoneState*> outZones);

  Setting<kKeyRange> keyRange;
  Setting<kVelocityRange> velocityRange;
  Setting<kCoarseTune> coarseTune;
  Setting<kFineTune> fineTune;
  Setting<kGain> gain;
  Setting<kPan> pan;
  Setting<kZoneSelection> zoneSelection;
  Setting<kGateMode> gateMode;
  Setting<kVoiceAllocation> voiceAllocation;
  Setting<kVoiceCount> voiceCount;
  Setting<kKeyOffset> keyOffset;
  Setting<kSelfExclusive> selfExclusive;
  Setting<kOutput> output;

  // For control threads. They throw a status for what cannot be done.

  void Notify(UInt32 property) override;

  /// A zone with the default sample, an envelope, an LFO and the usual connections.
  void AddDefaults();
  /// The first region gives the sound, and each a zone.
  void LoadFromRegions(std::span<const DlsRegion* const> regions);
  void Save(HvQLDictionary& preset) const;
  /// To a new layer.
  void Restore(const HvQLDictionary& preset);

  ZoneState& AddZone(UInt32 sampleID);
  EnvelopeState& AddEnvelope();
  LFOState& AddLFO();
  ConnectionState& AddConnection(const AUSamplerConnectionData& data);
  /// With the connections that need it.
  void RemoveItem(UInt32 elementID);

  /// Null when there is none.
  ComponentState* FindState(UInt32 elementID) const;
  ConnectionState* FindConnectionWithSource(UInt32 source) const;
  /// Whether the layer has what the connection joins.
  bool VerifyConnection(const AUSamplerConnectionData& data) const;
  void SortConnections();

 private:
  void ListChanged(UInt32 property);
  void Publish(LayerItems items);
  /// Of the layer's own items, named as those of layer 0.
  void AddOwnConnection(LayerItems& items, AUSamplerConnectionData data);
  bool HasSource(UInt32 source) const;

  Published<LayerItems> mItems;
  const Held<OscillatorState> mOscillator;
  const Held<LPFilterState> mFilter;
  const Held<AmplifierState> mAmplifier;

  UInt16 mTurn = 0;  // these two are the renders'
  TRandom mRandom;
};
