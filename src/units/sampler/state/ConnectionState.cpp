/*
 * Holds one modulation connection of a layer and knows the range that each kind of connection
 * usually covers. A change of source, destination or control goes through a setter that makes the
 * layer sort its connections again, while scale, transform and the two flags are stored without
 * that. The ranges come from a table that is searched by destination and source and also answers
 * the read-only scale maximum.
 */
#include "units/sampler/state/ConnectionState.h"

#include "units/sampler/state/LayerState.h"
#include "units/sampler/state/StateProperties.h"

ConnectionState::ConnectionState(UInt32 number, LayerState& layer, const AUSamplerConnectionData& data)
    : ComponentState(kSamplerItem_Connection, number, layer) {
  // Set directly and not through SetSource and the others, so building a connection does not make
  // the layer sort.
  Set(source, data.source);
  Set(destination, data.destination);
  Set(control, data.control);
  Set(scale, data.scale);
  Set(transform, data.transform);
  Set(inverse, data.inverse != 0);
  Set(bipolar, data.bipolar != 0);
}

std::span<const SamplerState::PropertyRow> ConnectionState::Properties() const {
  using Self = ConnectionState;
  static constexpr PropertyRow kProperties[] = {
      SettingRow<&Self::source, &Self::SetSource, Saved::kAlways>(),
      SettingRow<&Self::destination, &Self::SetDestination, Saved::kAlways>(),
      SettingRow<&Self::control, &Self::SetControl, Saved::kAlways>(),
      Property<&Self::GetScaleMaximum>(kSamplerProperty_ScaleMaximum),
      SettingRow<&Self::scale, nullptr, Saved::kAlways>(),
      SettingRow<&Self::transform, nullptr, Saved::kAlways>(),
      SettingRow<&Self::inverse, nullptr, Saved::kAlways>(),
      SettingRow<&Self::bipolar, nullptr, Saved::kAlways>(),
  };
  return kProperties;
}

void ConnectionState::SetSource(UInt32 id) {
  Set(source, id);
  Layer().SortConnections();
}
void ConnectionState::SetDestination(UInt32 id) {
  Set(destination, id);
  Layer().SortConnections();
}
void ConnectionState::SetControl(UInt32 id) {
  Set(control, id);
  Layer().SortConnections();
}

// Worked out anew from the present source and destination, so it follows when either changes.
Float32 ConnectionState::GetScaleMaximum() const { return AUSamplerGetConnectionInfo(source, destination).maximum; }

void ConnectionState::Restore(const HvQLDictionary& preset) {
  // Checked before the base class restores anything, so a preset without one of these leaves the
  // connection untouched.
  for (const char* key : {kConnectionSource.key, kConnectionDestination.key, kScale.key}) {
    if (!preset.HasKey(key)) Throw(kUnitError_InvalidPropertyValue);
  }
  ComponentState::Restore(preset);
}

ConnectionRange AUSamplerGetConnectionInfo(UInt32 source, UInt32 destination) {
  constexpr UInt32 kAnySource = ~UInt32{0};
  static constexpr struct {
    UInt32 destination;
    UInt32 source;
    ConnectionRange range;
  } kRanges[] = {
      {kSamplerDestination_Gain, kSamplerSource_PitchWheel, {-12, 12, 12}},
      {kSamplerDestination_Gain, kSamplerItem_LFO, {-12, 12, 12}},
      {kSamplerDestination_Gain, kAnySource, {-96, 0, -96}},
      {kSamplerDestination_Pan, kAnySource, {-0.5f, 0.5f, 0.5f}},
      {kSamplerDestination_Pitch, kSamplerSource_Key, {0, 12800, 12800}},
      {kSamplerDestination_Pitch, kSamplerSource_FineTuning, {-100, 100, 100}},
      {kSamplerDestination_Pitch, kSamplerSource_PitchWheel, {-12800, 12800, 12800}},
      {kSamplerDestination_Pitch, kAnySource, {-12800, 12800, 4800}},
      {kSamplerDestination_SampleStart, kAnySource, {-1000, 1000, 0}},
      {kSamplerDestination_Cutoff, kSamplerSource_Key, {-12800, 12800, 12800}},
      {kSamplerDestination_Cutoff, kAnySource, {-12800, 12800, 4800}},
      {kSamplerDestination_Resonance, kAnySource, {-20, 20, 20}},
      {kSamplerDestination_DelayTime, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_AttackTime, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_HoldTime, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_DecayTime, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_ReleaseTime, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_SustainLevel, kAnySource, {0, 1, 1}},
      {kSamplerDestination_Delay, kAnySource, {-10, 10, 10}},
      {kSamplerDestination_Rate, kAnySource, {-7, 7, 7}},
  };
  // An identifier with any of its top four bits set keeps only those: 0x30000105 becomes
  // 0x30000000 and can match a row for the whole kind. Smaller ones are compared as they are.
  if (source >> 28 != 0) source &= 0xF0000000;  // which item it is makes no difference
  for (const auto& row : kRanges) {
    // The first match wins, so a row for a certain source must stand above the kAnySource row of
    // its destination: gain gets -12 to 12 from an LFO but -96 to 0 from a key.
    if (row.destination == (destination & 0x0FF00000) && (row.source == source || row.source == kAnySource)) {
      return row.range;
    }
  }
  return {-1, 1, 1};
}
