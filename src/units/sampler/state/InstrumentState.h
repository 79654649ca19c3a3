#pragma once

#include "units/sampler/samples/SampleTable.h"
#include "units/sampler/state/LayerState.h"

class GlobalState;

/// The instrument of a unit: its layers and samples.
class InstrumentState final : public SamplerState {
 public:
  explicit InstrumentState(GlobalState& global);
  std::span<const PropertyRow> Properties() const override;
  GlobalState& Global() const;

  // For renders.

  /// As long as the items of a layer.
  const StateList<LayerState>& Layers() const { return *mLayers.ForRender(); }
  /// The layers that a key and velocity make sound, as many as there is room for.
  UInt32 GetMatchingLayers(UInt32 key, UInt32 velocity, std::span<LayerState*> outLayers) const {
    return FindMatching(Layers(), key, velocity, outLayers);
  }

  Setting<kMIDIMode> midiMode{0};
  Setting<kOutput> output;
  Setting<kCoarseTune> coarseTune;
  Setting<kFineTune> fineTune;
  Setting<kGain> gain;
  Setting<kPan> pan;
  Setting<kKeyOffset> keyOffset;
  Setting<kVoiceCount> voiceCount;
  Setting<kSelfExclusive> selfExclusive;

  // For control threads. They throw a status for what cannot be done, and leave the instrument as it was.

  void Notify(UInt32 property) override;

  /// A sine, unless there are layers.
  void Initialize();
  /// Replaces layers, samples and name by those of a bank's instrument.
  void LoadDlsInstrument(QLURLRef bankURL, UInt32 bankNumber, UInt32 program);
  void Save(HvQLDictionary& preset) const;
  /// The files that the instrument needs stand beside it in a preset.
  void SaveFiles(HvQLDictionary& files) const { mSamples.SaveFiles(files); }
  void Restore(const HvQLDictionary& preset, const HvQLDictionary& files);

  LayerState& AddLayer();
  void RemoveLayer(UInt32 elementID);
  /// Null when there is none, as below.
  LayerState* GetLayer(UInt32 elementID) const;
  ComponentState* FindState(UInt32 elementID) const;

  /// Returns the identifier by which zones name it.
  UInt32 AddSample(QLURLRef url);
  void RemoveSample(UInt32 sampleID);
  std::vector<UInt32> GetSampleIDs() const { return mSamples.IDs(); }
  /// Silence when there is none.
  Held<const Sample> GetSample(UInt32 sampleID) const;

 private:
  /// Makes layers that play other samples. When that succeeds, both take the place of those that there are.
  template <class MakeLayers>
  void Replace(SampleTable samples, MakeLayers&& makeLayers);

  void Remove(UInt32 id);
  AUSamplerSampleInfo GetSampleInfo(UInt32 scope, UInt32 sampleID) const;
  QLTypeRef GetAttachedObject() const { return mAttachedObject; }
  void SetAttachedObject(QLTypeRef object) { mAttachedObject = QLRef::Retain(object); }

  Published<StateList<LayerState>> mLayers;
  SampleTable mSamples;
  QLRef mAttachedObject;
};
