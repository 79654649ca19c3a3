/*
 * Turns a pointer to a setting, and if wanted a function that sets it, into a table row by which
 * the unit reads and sets it and presets keep it. SettingRow takes the row's functions from
 * Access, which casts the state to its own class and works on the member there. Values from the
 * host and from presets both go through Access::Set, so they meet the same limits. The other rows
 * are for the name, the enabled flag and the adding of elements.
 */
#pragma once

#include "units/sampler/state/SamplerState.h"

// Rows for the settings of states. With them a setting is read, set, saved and restored:
//
//   SettingRow<&LFOState::delay>(), SettingRow<&ZoneState::loopEnd, &ZoneState::SetLoopEnd>()

/// Whether presets hold a setting that has its first value.
enum class Saved { kWhenChanged, kAlways };

namespace state_properties {

// Save and Restore choose the overload by the setting's number type: a setting of a new type needs
// both a Write and a Read.
inline void Write(HvQLDictionary& preset, const char* key, bool value) { preset.AddBool(key, value); }
inline void Write(HvQLDictionary& preset, const char* key, SInt32 value) { preset.AddSInt32(key, value); }
inline void Write(HvQLDictionary& preset, const char* key, UInt32 value) { preset.AddUInt32(key, value); }
inline void Write(HvQLDictionary& preset, const char* key, UInt64 value) { preset.AddUInt64(key, value); }
inline void Write(HvQLDictionary& preset, const char* key, Float32 value) { preset.AddFloat32(key, value); }
void Write(HvQLDictionary& preset, const char* key, AUSamplerRange value);

inline bool Read(const HvQLDictionary& preset, const char* key, bool& value) { return preset.GetBool(key, value); }
inline bool Read(const HvQLDictionary& preset, const char* key, SInt32& value) { return preset.GetSInt32(key, value); }
inline bool Read(const HvQLDictionary& preset, const char* key, UInt32& value) { return preset.GetUInt32(key, value); }
inline bool Read(const HvQLDictionary& preset, const char* key, UInt64& value) { return preset.GetUInt64(key, value); }
inline bool Read(const HvQLDictionary& preset, const char* key, Float32& value) {
  return preset.GetFloat32(key, value);
}
bool Read(const HvQLDictionary& preset, const char* key, AUSamplerRange& value);

template <auto setting, auto setter>
struct Access;
// Matches pointers to Setting members and takes the class and the kind from them. The casts to
// State are unchecked, so a row belongs only in the table of that class or of one derived from it.
template <class State, const auto& kind, Setting<kind> State::*setting, auto setter>
struct Access<setting, setter> {
  using Number = typename Setting<kind>::Number;
  using Word = std::conditional_t<std::is_same_v<Number, bool>, UInt32, Number>;  // properties have whole words
  static constexpr const auto& kKind = kind;

  static Word Get(State& state) { return (state.*setting).Get(); }
  static void Set(State& state, Word word) {
    if constexpr (property_table::kIsThere<setter>) {
      (state.*setter)(static_cast<Number>(word));
    } else {
      // This limits the number and tells the views. A setter has to end in SamplerState::Set too,
      // since nothing else may write a Setting.
      state.Set(state.*setting, static_cast<Number>(word));
    }
  }

  template <Saved saved>
  static void Save(const SamplerState& state, HvQLDictionary& preset) {
    const Number number = static_cast<const State&>(state).*setting;
    // Restore leaves a setting as it is when its key is missing. A pan of 0 that is left out here
    // thus comes back as 0 only if the pan is 0 by then.
    if (kind.IsUnset(number) || (saved == Saved::kWhenChanged && number == kind.initial)) return;
    Write(preset, kind.key, number);
  }
  static void Restore(SamplerState& state, const HvQLDictionary& preset) {
    Number number = static_cast<State&>(state).*setting;
    if (Read(preset, kind.key, number)) Set(static_cast<State&>(state), number);
  }
  static void Reset(SamplerState& state) { Set(static_cast<State&>(state), kind.initial); }
};

}  // namespace state_properties

/// Where setting something has consequences, a function of the state does it.
template <auto setting, auto setter = nullptr, Saved saved = Saved::kWhenChanged>
constexpr SamplerState::PropertyRow SettingRow() {
  using Access = state_properties::Access<setting, setter>;
  SamplerState::PropertyRules rules;
  // Without a key, as for kMIDIMode, the three functions stay null and presets do not keep the
  // setting.
  if (Access::kKind.key) {
    rules.save = &Access::template Save<saved>;
    rules.restore = &Access::Restore;
    rules.reset = &Access::Reset;
  }
  return MakePropertyRow<SamplerState::PropertyRow, &Access::Get, &Access::Set>(Access::kKind.property, rules);
}

inline constexpr SamplerState::PropertyRow kNameRow =
    Property<&SamplerState::CopyName, &SamplerState::SetName>(kSamplerProperty_Name);

namespace state_properties {

// This is the state's own flag: it reads 1 even while a parent is off and IsEnabled() is false.
inline UInt32 GetEnabled(const SamplerState& state) { return state.IsEnabledItself(); }
inline void SetEnabled(SamplerState& state, UInt32 isEnabled) { state.SetEnabled(isEnabled != 0); }

}  // namespace state_properties

inline constexpr SamplerState::PropertyRow kEnabledRow =
    Property<&state_properties::GetEnabled, &state_properties::SetEnabled>(kSamplerProperty_Enabled);

/// Sets something by adding it. The identifier goes into the record that the host gave.
template <auto add>
constexpr SamplerState::PropertyRow AddingRow(UInt32 id) {
  SamplerState::PropertyRow row = {};
  row.id = id;
  row.info = [](SamplerState&, PropertyPlace) { return PropertyInfo{sizeof(AUSamplerNewElement), true}; };
  row.set = [](SamplerState& state, PropertyPlace, const SamplerState::PropertyRules& rules, ByteSpan value) {
    auto element = property_table::Take<AUSamplerNewElement>(value, rules);
    const UInt32 identifier = property_table::Call<add>(state, {}, element);
    auto* const record = const_cast<UInt8*>(value.data());
    // Copied as bytes, since the span promises no alignment. If adding throws, the host's record
    // stays as it was.
    std::memcpy(record + offsetof(AUSamplerNewElement, identifier), &identifier, sizeof identifier);
  };
  return row;
}
