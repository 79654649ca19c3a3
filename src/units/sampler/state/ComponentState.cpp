/*
 * Gives the items of a layer their element identifiers, properties and preset entries.
 * ComponentState handles what they share, the number, the name and whether they are enabled, and
 * leaves the rest to the settings that each item lists in Properties. The filter and the LFO can
 * also take their values from a bank's articulations, whose fixed-point numbers are turned into
 * hertz, decibels and seconds first.
 */
#include "units/sampler/state/ComponentState.h"

#include <cmath>

#include "units/sampler/state/LayerState.h"
#include "units/sampler/state/StateProperties.h"

namespace {

Float32 HertzOf(SInt32 absolutePitch) {
  // Pitch comes in 65536ths of a cent, with 6900 cents at 440 Hz; 8100 * 65536 is an octave higher
  // and gives 880.
  return static_cast<Float32>(440 * std::exp2((absolutePitch / 65536.0 - 6900) / 1200));
}
// There are 655360 units to a decibel, so 1966080 gives 3.
Float32 DecibelsOf(SInt32 centibels) { return static_cast<Float32>(centibels / 655360.0); }

}  // namespace

ComponentState::ComponentState(UInt32 kind, UInt32 number, LayerState& layer)
    : SamplerState(kSamplerScope_LayerItem, number, &layer), mKind(kind) {}

// Numbers beyond 255 repeat: they must not change what stands beside them.
UInt32 ComponentState::GetElementID() const { return mKind | Layer().GetElementID() << 8 | (Index() & 0xFF); }

LayerState& ComponentState::Layer() const { return static_cast<LayerState&>(*Parent()); }

const SamplerState::PropertyRow* ComponentState::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {kNameRow, kEnabledRow};
  const PropertyRow* const own = SamplerState::FindProperty(id);
  return own ? own : ::FindProperty(kProperties, id);
}

void ComponentState::Save(HvQLDictionary& preset) const {
  preset.AddUInt32("ID", Index());
  preset.AddString("name", SamplerState::CopyName());  // not that of a sample
  preset.AddBool("enabled", IsEnabledItself());
  SaveSettings(preset);
}

void ComponentState::Restore(const HvQLDictionary& preset) {
  UInt32 id = 0;
  // The number is required and checked before anything changes; a missing name or enabled flag is
  // not an error.
  if (!preset.GetUInt32("ID", id)) Throw(kUnitError_InvalidPropertyValue);
  SetIndex(id);
  QLStringRef name = nullptr;
  if (preset.GetString("name", name)) SetName(name);
  bool isEnabled = true;
  if (preset.GetBool("enabled", isEnabled)) SetEnabled(isEnabled);
  RestoreSettings(preset);
}

std::span<const SamplerState::PropertyRow> AmplifierState::Properties() const {
  static constexpr PropertyRow kProperties[] = {SettingRow<&AmplifierState::gain>(),
                                                SettingRow<&AmplifierState::pan>()};
  return kProperties;
}

LPFilterState::LPFilterState(LayerState& layer) : ComponentState(kSamplerItem_Filter, 0, layer) { SetEnabled(false); }

std::span<const SamplerState::PropertyRow> LPFilterState::Properties() const {
  static constexpr PropertyRow kProperties[] = {SettingRow<&LPFilterState::type>(),
                                                SettingRow<&LPFilterState::cutoff>(),
                                                SettingRow<&LPFilterState::resonance>()};
  return kProperties;
}

void LPFilterState::LoadFromArticulations(const Articulations& articulations) {
  constexpr SInt32 kOpen = 0x7FFFFFFF;  // no filter
  const SInt32 pitch = articulations.GetParameterValue(kSlot_FilterCutoff);
  // 0 stands for no value and leaves the switch and the cutoff as they were. kOpen turns the
  // filter off and sets the highest cutoff, 10000 Hz; any other pitch turns it on.
  if (pitch != 0) {
    SetEnabled(pitch != kOpen);
    Set(cutoff, pitch == kOpen ? kCutoff.most : HertzOf(pitch));
  }
  Set(resonance, DecibelsOf(articulations.GetParameterValue(kSlot_FilterQ)));
}

std::span<const SamplerState::PropertyRow> LFOState::Properties() const {
  static constexpr PropertyRow kProperties[] = {SettingRow<&LFOState::waveform>(), SettingRow<&LFOState::delay>(),
                                                SettingRow<&LFOState::rate>()};
  return kProperties;
}

void LFOState::LoadFromArticulations(const Articulations& articulations) {
  const bool isForVibrato = Number() != 0;
  const SInt32 pitch = articulations.GetParameterValue(isForVibrato ? kSlot_VibratoFrequency : kSlot_LFOFrequency);
  // Taken as a pitch, 0 would give about 8.18 Hz; here it means that the bank names no rate, and
  // the present one stays.
  if (pitch != 0) Set(rate, HertzOf(pitch));
  Set(delay, SecondsOfTimeCents(articulations.GetParameterValue(isForVibrato ? kSlot_VibratoDelay : kSlot_LFODelay)));
}
