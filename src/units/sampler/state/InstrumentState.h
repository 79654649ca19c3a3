#pragma once

#include <map>

#include "units/sampler/banks/DlsCollection.h"
#include "units/sampler/state/LayerState.h"

class GlobalState;

/// The instrument of a unit: its layers and samples.
class InstrumentState final : public SamplerState {
 public:
  explicit InstrumentState(GlobalState& global);
  std::span<const PropertyRow> Properties() const override;
  GlobalState& Global() const;

  // For renders.

  using Layers = std::vector<Held<LayerState>>;
  const Layers& GetLayers() const { return *mLayers.ForRender(); }
  /// The layers that a key and velocity make sound, as many as there is room for.
  UInt32 GetMatchingLayers(UInt32 key, UInt32 velocity, std::span<LayerState*> outLayers) const;

  Setting<kOutput> output;
  Setting<kCoarseTune> coarseTune;
  Setting<kFineTune> fineTune;
  Setting<kGain> gain;
  Setting<kPan> pan;
  Setting<kKeyOffset> keyOffset;
  Setting<kVoiceCount> voiceCount;
  Setting<kSelfExclusive> selfExclusive;

  // For control threads. They throw a status for what cannot be done, and leave the instrument as it was.

  /// A sine, unless there are layers.
  void Initialize();
  /// Replaces layers, samples and name by those of a bank's instrument.
  void LoadDlsInstrument(QLURLRef bank, UInt32 bankNumber, UInt32 program);

  LayerState& AddLayer();
  void RemoveLayer(UInt32 elementID);
  /// Null when there is none, as below.
  LayerState* GetLayer(UInt32 elementID) const;
  ComponentState* FindState(UInt32 elementID) const;

  /// Returns the identifier by which zones name it.
  UInt32 AddSample(QLURLRef url);
  void RemoveSample(UInt32 sampleID);
  std::vector<UInt32> GetSampleIDs() const;
  /// Silence when there is none.
  Held<const Sample> GetSample(UInt32 sampleID) const;

 private:
  Published<Layers> mLayers;
};
