/*
 * Builds, edits, saves and restores the list of layers and the table of samples that make up an
 * instrument. A bank or a preset is first read into a separate sample table, then Replace builds
 * the layers against it and swaps both in, or puts the old table back if something throws. Single
 * edits publish a changed layer list through the gate, since renders read that list. Layers are
 * found by the identifier they carry, not by their place in the list.
 */
#include "units/sampler/state/InstrumentState.h"

#include "Quillon/Quillon.h"
#include "units/sampler/samples/SampleManager.h"
#include "units/sampler/state/GlobalState.h"
#include "units/sampler/state/StateProperties.h"
#include "utility/XLog.h"

namespace {

std::vector<UInt32> GetLayerIDs(const InstrumentState& instrument) {
  std::vector<UInt32> ids;
  for (const Held<LayerState>& layer : instrument.Layers()) ids.push_back(layer->GetElementID());
  return ids;
}

UInt32 AddNewLayer(InstrumentState& instrument, const AUSamplerNewElement&) {
  return instrument.AddLayer().GetElementID();
}

UInt32 AddNewSample(InstrumentState& instrument, const AUSamplerNewElement& element) {
  if (!element.from.sampleURL) Throw(kUnitError_InvalidPropertyValue);
  return instrument.AddSample(element.from.sampleURL);
}

/// Regions that differ in their zones only, in the order of the first of each kind.
std::vector<std::vector<const DlsRegion*>> GroupBySound(std::span<const DlsRegion* const> regions) {
  // Layer numbers have twelve bits, 0 to 0xFFF, which makes 4096 of them.
  constexpr size_t kMostLayers = 0x1000;  // identifiers have no room for more
  std::vector<std::vector<const DlsRegion*>> groups;
  for (const DlsRegion* region : regions) {
    // Comparing with the first member is enough, as the others joined by matching that same one.
    const auto same = [region](const auto& group) { return group.front()->HasSameArticulations(*region); };
    const auto found = std::ranges::find_if(groups, same);
    // Only a further kind of sound is refused. Regions that fit one of the 4096 groups are still
    // taken.
    if (found == groups.end() && groups.size() == kMostLayers) Throw(kUnitError_InvalidFile);
    (found == groups.end() ? groups.emplace_back() : *found).push_back(region);
  }
  return groups;
}

}  // namespace

InstrumentState::InstrumentState(GlobalState& global) : SamplerState(kSamplerScope_Instrument, 0, &global) {
  SetName(QLRef::Adopt(QLStringCreateWithUTF8("Default Instrument")));
  // Layers() dereferences what is published, so there must be a list, though an empty one, from
  // the start.
  mLayers.Set(Gate(), std::make_shared<StateList<LayerState>>());
}

// The cast holds because the constructor takes a GlobalState and passes it on as the parent.
GlobalState& InstrumentState::Global() const { return static_cast<GlobalState&>(*Parent()); }

std::span<const SamplerState::PropertyRow> InstrumentState::Properties() const {
  using Self = InstrumentState;
  static constexpr PropertyRow kProperties[] = {
      kNameRow,
      SettingRow<&Self::midiMode>(),
      SettingRow<&Self::output>(),
      SettingRow<&Self::coarseTune>(),
      SettingRow<&Self::fineTune>(),
      SettingRow<&Self::gain>(),
      SettingRow<&Self::pan>(),
      SettingRow<&Self::keyOffset>(),
      SettingRow<&Self::selfExclusive>(),
      SettingRow<&Self::voiceCount>(),
      Property<&Self::GetAttachedObject, &Self::SetAttachedObject>(kSamplerProperty_AttachedObject),
      Property<nullptr, &Self::Remove>(kSamplerProperty_Remove),
      Property<&GetLayerIDs>(kSamplerProperty_Layers),
      AddingRow<&AddNewLayer>(kSamplerProperty_AddLayer),
      Property<&Self::GetSampleIDs>(kSamplerProperty_Samples),
      AddingRow<&AddNewSample>(kSamplerProperty_AddSample),
      Property<&Self::GetSampleInfo>(kSamplerProperty_SampleInfo),
  };
  return kProperties;
}

void InstrumentState::Notify(UInt32 property) {
  // Layers hear of a change before the instrument's own part of the work is done.
  for (const Held<LayerState>& layer : Layers()) layer->Notify(property);
  SamplerState::Notify(property);
}

template <class MakeLayers>
void InstrumentState::Replace(SampleTable samples, MakeLayers&& makeLayers) {
  // The new samples go in first, so that GetSample answers from them while makeLayers runs. The
  // old ones wait in the parameter and are let go of on return.
  std::swap(mSamples, samples);
  try {
    // makeLayers finishes the whole list before Set is called, so if it throws, the old layers are
    // still the published ones.
    mLayers.Set(Gate(), std::make_shared<StateList<LayerState>>(makeLayers()));
  } catch (...) {
    // The old layers name samples by identifiers of the old table, so that table has to come back
    // with them.
    std::swap(mSamples, samples);
    throw;
  }
}

void InstrumentState::Initialize() {
  if (Layers().empty()) AddLayer();
}

void InstrumentState::LoadDlsInstrument(QLURLRef bankURL, UInt32 bankNumber, UInt32 program) {
  SampleTable samples;
  // Holding the bank here keeps the instrument and regions that are pointed to below alive until
  // the end, even after the table has been moved away.
  const std::shared_ptr<Bank> bank = samples.AddBank(bankURL);
  const DlsInstrument* const found = bank->collection.GetInstrument(program, bankNumber);
  if (!found) {
    if (XLog::LogEnabled(3, FourCC("ksmp"))) {
      // The bank number is shown as its two bytes: 0x7905 is logged as 0x79/5.
      XLog::Log(3, "The bank has no program %u in bank 0x%x/%u", program, bankNumber >> 8, bankNumber & 0xFF);
    }
    Throw(kUnitError_InvalidPropertyValue);
  }

  std::vector<const DlsRegion*> regions;  // that have a wave, which some banks leave out
  for (const DlsRegion& region : found->regions) {
    // Regions are dropped when they name no wave or when the wave cannot be added, so zones are
    // made only for regions with a sample.
    if (region.waveID != kNoWaveID && samples.AddWave(bank, region.waveID)) regions.push_back(&region);
  }
  Replace(std::move(samples), [&] {
    StateList<LayerState> layers;
    for (const auto& group : GroupBySound(regions)) {
      // Numbers run from 0 in the order of the groups, since the size is taken before the layer is
      // added.
      layers.push_back(MakeHeld<LayerState>(static_cast<UInt32>(layers.size()), *this));
      layers.back()->LoadFromRegions(group);
    }
    return layers;
  });
  // An instrument without a name leaves the earlier name in place. Latin-1 gives a character to
  // every byte, so odd bytes in the name do not make the conversion fail.
  if (!found->name.empty()) {
    SetName(QLRef::Adopt(QLStringCreateWithBytes(found->name.data(), found->name.size(), kQLEncoding_Latin1)));
  }
}

void InstrumentState::Save(HvQLDictionary& preset) const {
  preset.AddString("name", CopyName());
  SaveSettings(preset);
  HvQLArray layers;
  for (const Held<LayerState>& layer : Layers()) {
    HvQLDictionary item;
    layer->Save(item);
    layers.AppendDictionary(item.Get());
  }
  preset.AddArray("Layers", layers.Get());
  HvQLDictionary waves;
  mSamples.SaveWaves(waves);
  // Left out when no sample comes from a bank, and Restore accepts that it is missing.
  if (waves.Size() != 0) preset.AddDictionary("Banks", waves.Get());
}

void InstrumentState::Restore(const HvQLDictionary& preset, const HvQLDictionary& files) {
  SampleTable samples;
  samples.RestoreFiles(files);
  HvQLDictionary waves(nullptr, true, false);
  if (preset.GetHvQLDictionary("Banks", waves)) samples.RestoreWaves(waves);

  HvQLArray items(nullptr, true, false);
  preset.GetHvQLArray("Layers", items);
  // Without layers in the preset, the present layers and samples stay and the table just read is
  // dropped. Name and settings below are still taken over.
  if (items.Size() != 0) {
    Replace(std::move(samples), [&] {
      StateList<LayerState> layers;
      HvQLDictionary item(nullptr, true, false);
      for (UInt32 i = 0; i < items.Size(); ++i) {
        // Throwing inside the function makes Replace put the old samples back, so one bad layer
        // rejects the whole list.
        if (!items.GetHvQLDictionary(i, item)) Throw(kUnitError_InvalidPropertyValue);
        layers.push_back(MakeHeld<LayerState>(i, *this));
        layers.back()->Restore(item);
      }
      return layers;
    });
  }
  QLStringRef name;
  if (preset.GetString("name", name)) SetName(name);
  // Settings that the preset does not mention must not keep the values of the previous instrument.
  // This comes after Replace, which may throw.
  ResetSettings();
  RestoreSettings(preset);
}

LayerState& InstrumentState::AddLayer() {
  // Starts at the count and goes up past numbers in use. With layers 0 and 2 left after a removal,
  // 2 is taken and the new layer becomes 3.
  auto index = static_cast<UInt32>(Layers().size());
  while (GetLayer(index)) ++index;
  const auto layer = MakeHeld<LayerState>(index, *this);
  // Done before the layer joins the list, so that a render never meets it half made.
  layer->AddDefaults();
  mLayers.Edit(Gate(), [&](StateList<LayerState>& list) { list.push_back(layer); });
  Notify(kSamplerProperty_Layers);
  TellHost(kSamplerProperty_Layers);
  return *layer;
}

void InstrumentState::RemoveLayer(UInt32 elementID) {
  // Held keeps the layer alive while it is disabled and erased from the list.
  const Held<LayerState> layer = GetLayer(elementID);
  if (!layer) Throw(kUnitError_InvalidPropertyValue);
  layer->SetEnabled(false);  // voices that play it learn that it is gone
  mLayers.Edit(Gate(), [&](StateList<LayerState>& layers) { std::erase(layers, layer); });
  Notify(kSamplerProperty_Layers);
  TellHost(kSamplerProperty_Layers);
}

LayerState* InstrumentState::GetLayer(UInt32 elementID) const {
  for (const Held<LayerState>& layer : Layers()) {
    if (layer->GetElementID() == elementID) return layer.Get();
  }
  return nullptr;
}

ComponentState* InstrumentState::FindState(UInt32 elementID) const {
  // Bits 8 to 19 choose the layer, as 0x123 in 0x12345. The layer gets the whole identifier to
  // find the item.
  const LayerState* const layer = GetLayer(elementID >> 8 & 0xFFF);
  return layer ? layer->FindState(elementID) : nullptr;
}

UInt32 InstrumentState::AddSample(QLURLRef url) { return mSamples.AddFile(url); }
void InstrumentState::RemoveSample(UInt32 sampleID) { mSamples.Remove(sampleID); }

Held<const Sample> InstrumentState::GetSample(UInt32 sampleID) const {
  // An unknown sample becomes silence here, so callers need no check for null. GetSampleInfo asks
  // the table itself, because there an unknown one is an error.
  const Held<const Sample> sample = mSamples.Find(sampleID);
  return sample ? sample : SampleManager::GetSilence();
}

void InstrumentState::Remove(UInt32 id) {
  // One property removes both kinds. Samples are looked up first, so an identifier that fits both
  // removes the sample. One that fits neither ends in RemoveLayer, which throws.
  if (mSamples.Has(id)) {
    RemoveSample(id);
  } else {
    RemoveLayer(id);
  }
}

AUSamplerSampleInfo InstrumentState::GetSampleInfo(UInt32, UInt32 sampleID) const {
  const Held<const Sample> sample = mSamples.Find(sampleID);
  if (!sample) Throw(kUnitError_InvalidPropertyValue);
  const HvStreamBasicDescription& format = sample->GetFormat();
  // The URL and name are retained for the caller, as the sample may go away later. The last value
  // is the size in bytes: 1000 frames of 4 bytes give 4000.
  return {sampleID,
          0,
          QLRetained(sample->GetURL()),
          QLRetained(sample->GetName()),
          sample->GetCopyright(),
          format,
          sample->FrameCount() * format.bytesPerFrame};
}
