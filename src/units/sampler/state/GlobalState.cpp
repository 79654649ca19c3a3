/*
 * Ties the settings of a whole unit to the one instrument below it, and lets a host move parts of
 * that instrument through performance parameters. A mapped parameter lives in two places, as a
 * range in mParameterMaps and as a connection in the layer that it moves, and the two must change
 * together. Only the connection side is saved, so restoring an instrument builds the maps anew
 * from its connections. Changes are passed down to the layers through Notify, and up to the host
 * through TellHost.
 */
#include "units/sampler/state/GlobalState.h"

#include <cmath>

#include "Quillon/Quillon.h"
#include "units/sampler/state/StateProperties.h"
#include "utility/XLog.h"

namespace {

/// How a range that a host names becomes a connection, and back.
struct Range {
  // What is added at the far end of the range. It may be negative when the range has an end at
  // zero.
  Float32 scale;
  bool inverse;
  bool bipolar;

  // A connection can start at zero or lie evenly around it, and other ranges throw. So 0 to 12
  // gives scale 12, 12 to 0 gives the same but inverse, and -5 to 5 gives scale 5, bipolar. A
  // range of -3 to 5 is refused.
  static Range Of(Float32 minimum, Float32 maximum) {
    // Comes first, because minus and plus infinity would otherwise pass as a bipolar range.
    if (!std::isfinite(minimum) || !std::isfinite(maximum)) Throw(kUnitError_InvalidPropertyValue);
    if (minimum == 0 || maximum == 0) return {maximum == 0 ? minimum : maximum, maximum == 0, false};
    if (minimum != -maximum) Throw(kUnitError_InvalidPropertyValue);
    return {std::abs(maximum), maximum < minimum, true};
  }
  static Range Of(const ConnectionState& connection) {
    return {connection.scale, connection.inverse, connection.bipolar};
  }
  // Undoes Of: scale 12 and inverse gives a map from 12 down to 0, while scale 5 and bipolar gives
  // one from -5 to 5.
  ParameterMap MapTo(UInt32 destination) const {
    const Float32 other = bipolar ? -scale : 0;
    return inverse ? ParameterMap{destination, scale, other} : ParameterMap{destination, other, scale};
  }
};

constexpr UInt32 kPerformanceClump = 2;

bool IsPerformanceParameter(UInt32 source) {
  return source >= kSamplerSource_FirstPerformanceParameter && source <= kSamplerSource_LastPerformanceParameter;
}

}  // namespace

// Members are made in the order of their declaration, so the gate and the listener are already in
// place when the instrument, declared last, is built on a reference to this state.
GlobalState::GlobalState(RenderGate& gate, HostListener tellHost)
    : SamplerState(kUnitScope_Global, 0, nullptr),
      mGate(gate),
      mTellHost(std::move(tellHost)),
      mInstrument(MakeHeld<InstrumentState>(*this)) {
  // Renders leave there what they let go of. Its first thread must not be theirs to start.
  dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), [] {});
}

std::span<const SamplerState::PropertyRow> GlobalState::Properties() const {
  using Self = GlobalState;
  // Static, because the returned span points into it after the call. A null getter makes a
  // property that can only be set, as for adding and removing a map.
  static constexpr PropertyRow kProperties[] = {
      SettingRow<&Self::midiMode>(),
      SettingRow<&Self::output, &Self::SetOutput, Saved::kAlways>(),
      SettingRow<&Self::coarseTune, nullptr, Saved::kAlways>(),
      SettingRow<&Self::fineTune, nullptr, Saved::kAlways>(),
      SettingRow<&Self::gain, nullptr, Saved::kAlways>(),
      SettingRow<&Self::pan, nullptr, Saved::kAlways>(),
      SettingRow<&Self::voiceCount, nullptr, Saved::kAlways>(),
      Property<&Self::GetMappedParameters>(kSamplerProperty_MappedParameters),
      Property<nullptr, &Self::AddParameterMapping>(kSamplerProperty_AddParameterMap),
      Property<nullptr, &Self::RemoveParameterMapping>(kSamplerProperty_RemoveParameterMap),
      Property<&Self::GetParameterMapping>(kSamplerProperty_ParameterMap),
  };
  return kProperties;
}

void GlobalState::Notify(UInt32 property) {
  // The instrument hands this on to its layers, so that a change to the unit's own tuning or gain
  // reaches them too.
  mInstrument->Notify(property);
  SamplerState::Notify(property);
}

void GlobalState::Save(HvQLDictionary& preset) const {
  preset.AddFloat32("AU version", 1);
  SaveSettings(preset);
  HvQLDictionary instrument, files;
  mInstrument->Save(instrument);
  preset.AddDictionary("Instrument", instrument.Get());
  // The files are kept outside the instrument's dictionary, at the top level of the preset, where
  // Restore looks for them.
  mInstrument->SaveFiles(files);
  preset.AddDictionary("file-references", files.Get());
}

void GlobalState::Restore(const HvQLDictionary& preset) {
  Float32 version = 1;
  preset.GetFloat32("AU version", version);
  // Written as a negation so that a version that is not a number fails too. A missing version
  // counts as 1, 1.5 is still read, and 2 is refused.
  if (!(version < 2)) {
    if (XLog::LogEnabled(3, FourCC("ksmp"))) XLog::Log(3, "Cannot read an instrument of version %g", version);
    Throw(kUnitError_InvalidFile);
  }
  HvQLDictionary instrument(nullptr, true, false), files(nullptr, true, false);
  // A preset without an instrument is no error: layers and mappings stay as they are.
  if (!preset.GetHvQLDictionary("Instrument", instrument)) return;
  preset.GetHvQLDictionary("file-references", files);
  mInstrument->Restore(instrument, files);
  // Must follow the instrument, whose new connections it reads. If restoring throws, the old
  // mappings are still there to match the old layers.
  RestoreParameterMappings();
}

void GlobalState::RestoreParameterMappings() {
  for (const UInt32 parameter : mParameterMaps.GetAllMappedParameterIDs()) mParameterMaps.RemoveMapping(parameter);
  for (const Held<LayerState>& layer : mInstrument->Layers()) {
    for (const Held<ConnectionState>& connection : layer->Items().connections) {
      // Connections from envelopes, keys or controllers are internal to the layer and are no
      // parameters of the host.
      if (!IsPerformanceParameter(connection->source)) continue;
      mParameterMaps.AddMapping(connection->source, Range::Of(*connection).MapTo(connection->destination));
    }
  }
}

ConnectionState* GlobalState::FindConnection(UInt32 parameter) const {
  const ParameterMap* const map = mParameterMaps.GetMap(parameter);
  // The layer's number sits in bits 8 to 19 of the destination: 0x12345 lies in layer 0x123. The
  // layer may have been removed since the mapping was made, which gives null.
  const LayerState* const layer = map ? FindLayer(map->destination) : nullptr;
  return layer ? layer->FindConnectionWithSource(parameter) : nullptr;
}

void GlobalState::AddParameterMapping(const AUSamplerParameterMapping& mapping) {
  const UInt32 parameter = mapping.parameter;
  const Range range = Range::Of(mapping.minimum, mapping.maximum);
  const AUSamplerConnectionData data = {
      parameter, mapping.destination, range.scale, kSamplerTransform_Linear, range.inverse, range.bipolar, 0};
  // All that can be refused is checked before the first change, so a bad mapping leaves an earlier
  // one for the same parameter intact.
  LayerState* const layer = FindLayer(mapping.destination);
  if (!IsPerformanceParameter(parameter) || !layer || !layer->VerifyConnection(data)) {
    Throw(kUnitError_InvalidProperty);
  }

  ConnectionState* connection = FindConnection(parameter);
  // With the same destination the connection is kept and only its range changes. It also keeps its
  // name if the host passes none.
  if (connection && connection->destination == mapping.destination) {
    mParameterMaps.SetMappingRange(parameter, mapping.minimum, mapping.maximum);
    connection->Set(connection->scale, range.scale);
    connection->Set(connection->inverse, range.inverse);
    connection->Set(connection->bipolar, range.bipolar);
    layer->Notify(kSamplerProperty_Connections);  // to the voices, which do not watch the connection itself
    // The list of parameters is the same, but the default that GetPerformanceParameterInfo reports
    // depends on inverse and bipolar.
    TellHost(kUnitProperty_ParameterInfo);
  } else {
    // A parameter has one mapping at a time. The old one must go while its map still leads to its
    // connection, which may be in another layer. If there was none, this does nothing.
    RemoveParameterMapping(parameter);
    mParameterMaps.AddMapping(parameter, {mapping.destination, mapping.minimum, mapping.maximum});
    connection = &layer->AddConnection(data);
    TellHost(kUnitProperty_ParameterList);
  }
  if (mapping.name) connection->SetName(mapping.name);
  TellHost(kSamplerProperty_MappedParameters);
}

void GlobalState::RemoveParameterMapping(UInt32 parameter) {
  // The connection goes first, since FindConnection needs the map to reach it. If its layer is
  // already gone, the map alone is removed.
  if (const ConnectionState* const connection = FindConnection(parameter)) {
    connection->Layer().RemoveItem(connection->GetElementID());
  }
  if (!mParameterMaps.RemoveMapping(parameter)) return;
  TellHost(kUnitProperty_ParameterList);
  TellHost(kSamplerProperty_MappedParameters);
}

AUSamplerParameterMapping GlobalState::GetParameterMapping(UInt32, UInt32 parameter) const {
  const ParameterMap* const map = mParameterMaps.GetMap(parameter);
  if (!map) Throw(kUnitError_InvalidProperty);
  // Release passes the ownership of the name to the caller. The name is null when the connection
  // no longer exists.
  return {parameter, map->destination, map->minimum, map->maximum, CopyMappedName(parameter).Release<QLStringRef>()};
}

/// The name that the host gave, or else what the parameter moves.
QLRef GlobalState::CopyMappedName(UInt32 parameter) const {
  const ConnectionState* const connection = FindConnection(parameter);
  if (!connection) return {};
  if (QLRef name = connection->CopyName()) return name;
  const UInt32 destination = connection->destination;
  const MappedPropertyInfo* const info = ParameterMapManager::GetMappedPropertyInfo(destination);
  return info ? ParameterMapManager::CopyName(*info, destination) : QLRef();
}

AudioUnitParameterInfo GlobalState::GetPerformanceParameterInfo(UInt32 parameter) const {
  AudioUnitParameterInfo info = {};
  info.clumpID = kPerformanceClump;
  info.maximum = 1;
  // ReleaseName makes the host release nameString, so both paths below must give it a string of
  // its own.
  info.flags = kParameterFlag_Readable | kParameterFlag_Writable | kParameterFlag_HasNameString |
               kParameterFlag_HasClump | kParameterFlag_ReleaseName;
  const ConnectionState* const connection = FindConnection(parameter);
  const auto* const moved = connection ? ParameterMapManager::GetMappedPropertyInfo(connection->destination) : nullptr;
  if (!moved) {
    // Counted from one: the first performance parameter that moves nothing is called "Performance
    // Parameter 01".
    info.nameString = QLStringCreateWithFormat("Performance Parameter %.2d",
                                               parameter - kSamplerSource_FirstPerformanceParameter + 1);
    return info;
  }

  info.flags |= kParameterFlag_ValuesHaveStrings;
  info.nameString = CopyMappedName(parameter).Release<QLStringRef>();
  info.unit = moved->unit;
  if (moved->unitName) {
    static const QLStringRef kUnitName = QLStringCreateWithUTF8(moved->unitName);  // there is one only
    info.unitName = kUnitName;
  }
  // The place between 0 and 1 where the sound is as without the mapping. For a bipolar one it is
  // the property's own default, so 0 in a property from -100 to 100 gives 0.5. Otherwise it is the
  // end that adds nothing: 0 for a range of 0 to 12, and 1 for 12 to 0.
  info.defaultValue = connection->bipolar ? (moved->defaultValue - moved->minimum) / (moved->maximum - moved->minimum)
                                          : connection->inverse;
  return info;
}
