/*
 * Keeps the items of one sampler layer, and lets control threads change them while renders read
 * them. Zones, envelopes, LFOs and connections lie together in one LayerItems, which Items() reads
 * and which changes only through mItems, by Set for a whole new one or Edit for a single change.
 * Zones stay sorted by their keys and connections in the order in which voices run them, so
 * whatever adds either sorts within the same change. Only then are views and the host told,
 * through Notify and ListChanged. The free functions serve the property table, the presets and the
 * packed element IDs.
 */
#include "units/sampler/state/LayerState.h"

#include <tuple>

#include "units/sampler/state/InstrumentState.h"
#include "units/sampler/state/StateProperties.h"

namespace {

// Connections.

constexpr UInt32 KindOf(UInt32 id) { return id & 0xF0000000; }
// An ID holds its kind in the top four bits, what is moved in the next eight, the layer in twelve
// and the number in the last eight. With a kind of 0x4, 0x40000203 is number 3 of layer 2.
constexpr UInt32 NumberOf(UInt32 id) { return id & 0xFF; }
/// Without what is moved there.
constexpr UInt32 ItemOf(UInt32 destination) { return destination & 0xF00FFFFF; }

// Connections count too, since the destination of one connection can be another connection.
bool IsModulator(UInt32 kind) {
  return kind == kSamplerItem_LFO || kind == kSamplerItem_Envelope || kind == kSamplerItem_Connection;
}

/// Whether voices run one connection before another one. This is no strict order.
bool GoesFirst(const ConnectionState& a, const ConnectionState& b) {
  // Each is read once here, so that all the tests below judge the same values.
  const UInt32 aSource = a.source, aDestination = a.destination, bSource = b.source, bDestination = b.destination;
  // A connection that feeds the source of the other has to run before it, or the other would work
  // with a value not yet moved. This outweighs every rule below.
  if (KindOf(aDestination) == KindOf(bSource)) {
    if (NumberOf(aDestination) == NumberOf(bSource)) return true;
  } else if (KindOf(bDestination) == KindOf(aSource) && NumberOf(bDestination) == NumberOf(aSource)) {
    // The same case the other way round: b feeds a.
    return false;
  }
  // Neither feeds the other from here on, so broader rules decide. What moves a modulator comes
  // before what moves the sound itself.
  const bool aMovesModulator = IsModulator(KindOf(aDestination)), bMovesModulator = IsModulator(KindOf(bDestination));
  if (aMovesModulator != bMovesModulator) return aMovesModulator;
  // A source of kind 0, such as the plain 7, is no item of the layer and goes before sources that
  // are.
  const bool aIsPlain = KindOf(aSource) == 0, bIsPlain = KindOf(bSource) == 0;
  if (aIsPlain != bIsPlain) return aIsPlain;
  // Among those that move modulators, the higher kind goes first.
  if (aMovesModulator) return KindOf(aDestination) > KindOf(bDestination);
  // Two plain sources return false whichever way they are asked, so Sort leaves them in the order
  // they had. Sources that are items go by ascending ID.
  return !aIsPlain && aSource < bSource;
}

/// By insertion, which ends for any rule.
void Sort(StateList<ConnectionState>& connections) {
  // std::sort needs a strict weak order, which GoesFirst is not, and its behavior would be
  // undefined. Here each element only moves left until it meets one that it does not go before, so
  // the loops end whatever the rule answers.
  for (auto next = connections.begin(); next != connections.end(); ++next) {
    auto place = next;
    while (place != connections.begin() && GoesFirst(**next, **(place - 1))) --place;
    // Puts the element at its place and shifts those between one to the right. Nothing is
    // reallocated, so next stays valid, and when place equals next nothing moves.
    std::rotate(place, next, next + 1);
  }
}

// Destinations and item sources are written with layer 0 and number 0. AddOwnConnection puts in
// the real layer, and number 0 fits because AddDefaults makes its envelope and LFO with that
// number.
constexpr AUSamplerConnectionData kDefaultConnections[] = {
    {kSamplerSource_Key, kSamplerItem_Oscillator | kSamplerDestination_Pitch, 12800, kSamplerTransform_Linear, 0, 0, 0},
    {kSamplerSource_Velocity, kSamplerItem_Amplifier | kSamplerDestination_Gain, -96, kSamplerTransform_Concave, 1, 0,
     0},
    {7, kSamplerItem_Amplifier | kSamplerDestination_Gain, -96, kSamplerTransform_Concave, 1, 0, 0},
    {11, kSamplerItem_Amplifier | kSamplerDestination_Gain, -96, kSamplerTransform_Concave, 1, 0, 0},
    {10, kSamplerItem_Amplifier | kSamplerDestination_Pan, 0.508f, kSamplerTransform_Linear, 0, 1, 0},
    {kSamplerItem_Envelope, kSamplerItem_Amplifier | kSamplerDestination_Gain, -96, kSamplerTransform_Linear, 1, 0, 0},
    {kSamplerItem_LFO, kSamplerItem_Oscillator | kSamplerDestination_Pitch, 50, kSamplerTransform_Linear, 0, 1, 1},
    {kSamplerSource_PitchWheel, kSamplerItem_Oscillator | kSamplerDestination_Pitch, 12800, kSamplerTransform_Linear, 0,
     1, kSamplerSource_BendRange},
    {kSamplerSource_FineTuning, kSamplerItem_Oscillator | kSamplerDestination_Pitch, 100, kSamplerTransform_Linear, 0,
     1, 0},
};

// Lists.

auto KeysOf(const Held<ZoneState>& zone) {
  // Tuples compare from left to right: the low key decides first, then the high key, then
  // velocities, then the root key. Keys 36 to 40 come before 36 to 48, and both before 60 to 72.
  const AUSamplerRange keys = zone->keyRange, velocities = zone->velocityRange;
  return std::tuple(keys.low, keys.high, velocities.low, velocities.high, zone->rootKey.Get());
}

// Stable, so zones with equal ranges and root keys keep the order in which they were added.
// FindMatching goes through the list in this order, and so it also settles which zone a turn
// picks.
void Sort(StateList<ZoneState>& zones) { std::ranges::stable_sort(zones, {}, KeysOf); }

/// Above all numbers in use.
template <class State>
UInt32 NextNumber(const StateList<State>& list) {
  // An empty list gives 0. Numbers 0 and 2 start at 2 and end at 3, so the gap at 1 is not filled
  // and no number in the list is given twice.
  auto next = static_cast<UInt32>(list.size());
  for (const Held<State>& state : list) next = std::max(next, state->Number() + 1);
  return next;
}

template <class State>
State* Find(const StateList<State>& list, UInt32 elementID) {
  // Compares whole IDs, so the number alone is not enough: the layer's bits must match as well.
  const auto found = std::ranges::find(list, elementID, [](const auto& state) { return state->GetElementID(); });
  return found == list.end() ? nullptr : found->Get();
}

// The list is a template argument, which makes one plain function for each list, as the property
// rows need.
template <auto list>
std::vector<UInt32> GetIDs(const LayerState& layer) {
  std::vector<UInt32> ids;
  for (const auto& state : layer.Items().*list) ids.push_back(state->GetElementID());
  return ids;
}

template <class State>
void SaveList(HvQLDictionary& preset, const char* key, const StateList<State>& list) {
  HvQLArray array;
  // Items are written in the order of the list. AddArray is called for an empty list too, and
  // Restore relies on the key to tell newer presets from older ones.
  for (const Held<State>& state : list) {
    HvQLDictionary item;
    state->Save(item);
    array.AppendDictionary(item.Get());
  }
  preset.AddArray(key, array.Get());
}

/// The arguments are those that a new state takes.
template <class State, class... Arguments>
void RestoreList(const HvQLDictionary& preset, const char* key, StateList<State>& list, Arguments&... arguments) {
  HvQLArray array(nullptr, true, false);
  // A preset without the key is valid and adds nothing.
  if (!preset.GetHvQLArray(key, array)) return;
  HvQLDictionary item(nullptr, true, false);
  for (UInt32 i = 0; i < array.Size(); ++i) {
    // An entry that is no dictionary ends the whole restore instead of being skipped.
    if (!array.GetHvQLDictionary(i, item)) Throw(kUnitError_InvalidPropertyValue);
    Held<State> state = MakeHeld<State>(0, arguments...);
    // The state joins the list only after it has been restored. It is added to what the list holds
    // already, which lets two keys fill one list.
    state->Restore(item);
    list.push_back(std::move(state));
  }
}

void SaveItem(HvQLDictionary& preset, const char* key, const ComponentState& state) {
  HvQLDictionary item;
  state.Save(item);
  preset.AddDictionary(key, item.Get());
}

void RestoreItem(const HvQLDictionary& preset, const char* key, ComponentState& state) {
  HvQLDictionary item(nullptr, true, false);
  // Without the key the component keeps the values it has.
  if (preset.GetHvQLDictionary(key, item)) state.Restore(item);
}

// What the rows of the properties call.

UInt32 GetLFOLimit(const LayerState&) { return 4; }
UInt32 GetFilterID(const LayerState& layer) { return layer.Filter().GetElementID(); }
UInt32 GetOscillatorID(const LayerState& layer) { return layer.Oscillator().GetElementID(); }
UInt32 GetAmplifierID(const LayerState& layer) { return layer.Amplifier().GetElementID(); }
UInt32 AddNewEnvelope(LayerState& layer, const AUSamplerNewElement&) { return layer.AddEnvelope().GetElementID(); }
UInt32 AddNewLFO(LayerState& layer, const AUSamplerNewElement&) { return layer.AddLFO().GetElementID(); }
UInt32 AddNewZone(LayerState& layer, const AUSamplerNewElement& element) {
  return layer.AddZone(element.from.sample).GetElementID();
}
UInt32 AddNewConnection(LayerState& layer, const AUSamplerNewElement& element) {
  const AUSamplerConnectionData* const data = element.from.connection;
  // AddConnection does not check its data, so both the pointer and what it joins are tested here,
  // before anything changes.
  if (!data || !layer.VerifyConnection(*data)) Throw(kUnitError_InvalidPropertyValue);
  return layer.AddConnection(*data).GetElementID();
}

}  // namespace

LayerState::LayerState(UInt32 index, InstrumentState& instrument)
    : SamplerState(kSamplerScope_Layer, index, &instrument),
      mOscillator(MakeHeld<OscillatorState>(*this)),
      mFilter(MakeHeld<LPFilterState>(*this)),
      mAmplifier(MakeHeld<AmplifierState>(*this)) {
  // Items() dereferences what is published, so there must be a set, if an empty one, before anyone
  // asks.
  mItems.Set(Gate(), std::make_shared<LayerItems>());
  mRandom.Seed(index);
}

// The cast holds because the constructor takes nothing but an InstrumentState as the parent.
InstrumentState& LayerState::Instrument() const { return static_cast<InstrumentState&>(*Parent()); }

// The table must be static: FindProperty returns a pointer to a row that outlives the span.
// SaveSettings, RestoreSettings and ResetSettings go through the rows in this order.
std::span<const SamplerState::PropertyRow> LayerState::Properties() const {
  using Self = LayerState;
  static constexpr PropertyRow kProperties[] = {
      kNameRow,
      kEnabledRow,
      SettingRow<&Self::output>(),
      SettingRow<&Self::coarseTune>(),
      SettingRow<&Self::fineTune>(),
      SettingRow<&Self::gain>(),
      SettingRow<&Self::pan>(),
      SettingRow<&Self::keyOffset>(),
      SettingRow<&Self::keyRange>(),
      SettingRow<&Self::velocityRange>(),
      SettingRow<&Self::selfExclusive>(),
      SettingRow<&Self::voiceCount>(),
      SettingRow<&Self::voiceAllocation>(),
      SettingRow<&Self::gateMode>(),
      SettingRow<&Self::zoneSelection>(),
      Property<nullptr, &Self::RemoveItem>(kSamplerProperty_Remove),
      Property<&GetIDs<&LayerItems::envelopes>>(kSamplerProperty_Envelopes),
      AddingRow<&AddNewEnvelope>(kSamplerProperty_AddEnvelope),
      Property<&GetIDs<&LayerItems::lfos>>(kSamplerProperty_LFOs),
      AddingRow<&AddNewLFO>(kSamplerProperty_AddLFO),
      Property<&GetLFOLimit>(kSamplerProperty_LFOLimit),
      Property<&GetFilterID>(kSamplerProperty_Filter),
      Property<&GetOscillatorID>(kSamplerProperty_Oscillator),
      Property<&GetAmplifierID>(kSamplerProperty_Amplifier),
      Property<&GetIDs<&LayerItems::connections>>(kSamplerProperty_Connections),
      AddingRow<&AddNewConnection>(kSamplerProperty_AddConnection),
      Property<&GetIDs<&LayerItems::zones>>(kSamplerProperty_Zones),
      AddingRow<&AddNewZone>(kSamplerProperty_AddZone),
  };
  return kProperties;
}

// Views of the zones hear of a change to their layer as well, before the layer's own views do.
void LayerState::Notify(UInt32 property) {
  for (const Held<ZoneState>& zone : Items().zones) zone->Notify(property);
  SamplerState::Notify(property);
}

void LayerState::ListChanged(UInt32 property) {
  Notify(property);
  TellHost(property);
}

// Fills outZones with the matches and, unless all are to sound, moves the chosen one to the front
// and reports one. The choice is among those that found room.
UInt32 LayerState::GetMatchingZones(UInt32 key, UInt32 velocity, std::span<ZoneState*> outZones) {
  const UInt32 count = FindMatching(Items().zones, key, velocity, outZones);
  // Returning here for 0 keeps the remainder below from dividing by zero, and a single match does
  // not use up a turn.
  if (count < 2 || zoneSelection == kSamplerZones_All) return count;
  // With three matches and mTurn at 4, 4 % 3 picks outZones[1] and the next note gets outZones[2].
  // The turn belongs to the layer, not to a key.
  outZones[0] = outZones[(zoneSelection == kSamplerZones_InTurn ? mTurn++ : mRandom.Next()) % count];
  return 1;
}

void LayerState::AddDefaults() {
  // Everything is put together aside and published once, so a render finds either the former items
  // or the complete defaults. Whatever items the layer had are replaced.
  LayerItems items;
  items.zones.push_back(MakeHeld<ZoneState>(0, *this));
  items.zones[0]->LoadSample(kSampler_DefaultSample);
  items.envelopes.push_back(MakeHeld<EnvelopeState>(0, *this, true));
  items.lfos.push_back(MakeHeld<LFOState>(0, *this));
  for (const AUSamplerConnectionData& data : kDefaultConnections) AddOwnConnection(items, data);
  Publish(std::move(items));
}

void LayerState::AddOwnConnection(LayerItems& items, AUSamplerConnectionData data) {
  // For an element ID of 2 this is 0x200, which lands in the layer's bits of the destination.
  const UInt32 layer = GetElementID() << 8;
  data.destination |= layer;
  // Plain sources must stay as they are: 7 with these bits would be 0x207, or 519, which HasSource
  // would no longer take for a plain source.
  if (KindOf(data.source) != 0) data.source |= layer;
  // The size serves as the number because this list only grows while it is built, so the defaults
  // get 0 to 8.
  items.connections.push_back(MakeHeld<ConnectionState>(static_cast<UInt32>(items.connections.size()), *this, data));
}

// Sorts before it publishes, as renders take the order for granted and never sort themselves.
void LayerState::Publish(LayerItems items) {
  Sort(items.zones);
  Sort(items.connections);
  mItems.Set(Gate(), std::make_shared<LayerItems>(std::move(items)));
}

ZoneState& LayerState::AddZone(UInt32 sampleID) {
  const auto zone = MakeHeld<ZoneState>(NextNumber(Items().zones), *this);
  // Loaded before the zone enters the list, so a failure that throws here leaves the layer as it
  // was.
  zone->LoadSample(sampleID);
  mItems.Edit(Gate(), [&](LayerItems& items) {
    items.zones.push_back(zone);
    Sort(items.zones);
  });
  ListChanged(kSamplerProperty_Zones);
  return *zone;
}

// Envelopes need no sorting, as connections name them by ID and not by their place.
EnvelopeState& LayerState::AddEnvelope() {
  const auto envelope = MakeHeld<EnvelopeState>(NextNumber(Items().envelopes), *this);
  mItems.Edit(Gate(), [&](LayerItems& items) { items.envelopes.push_back(envelope); });
  // Views are told of both properties, while the host hears only of the changed list, through
  // ListChanged.
  Notify(kSamplerProperty_AddEnvelope);
  ListChanged(kSamplerProperty_Envelopes);
  return *envelope;
}

LFOState& LayerState::AddLFO() {
  const auto lfo = MakeHeld<LFOState>(NextNumber(Items().lfos), *this);
  mItems.Edit(Gate(), [&](LayerItems& items) { items.lfos.push_back(lfo); });
  Notify(kSamplerProperty_AddLFO);
  ListChanged(kSamplerProperty_LFOs);
  return *lfo;
}

// Takes the data as it is, with the layer's bits already in its IDs, unlike AddOwnConnection.
// Callers check it with VerifyConnection first.
ConnectionState& LayerState::AddConnection(const AUSamplerConnectionData& data) {
  const auto connection = MakeHeld<ConnectionState>(NextNumber(Items().connections), *this, data);
  mItems.Edit(Gate(), [&](LayerItems& items) {
    items.connections.push_back(connection);
    // Sorted within the edit, so that the new connection is not published out of order.
    Sort(items.connections);
  });
  Notify(kSamplerProperty_AddConnection);
  ListChanged(kSamplerProperty_Connections);
  return *connection;
}

void LayerState::RemoveItem(UInt32 elementID) {
  // Holds the item itself, because the lists below let go of it while it is still compared.
  const Held<ComponentState> item = FindState(elementID);
  const auto remove = [&](LayerItems& items, auto list) {
    std::erase_if(items.*list, [&](const auto& state) { return state.Get() == item.Get(); });
  };
  const UInt32 kind = KindOf(elementID);
  // The oscillator, the filter and the amplifier are fixed parts of the layer and cannot be
  // removed. The test comes before any change.
  const bool canGo = kind == kSamplerItem_Zone || IsModulator(kind);
  if (!item || !canGo) Throw(kUnitError_InvalidPropertyValue);

  item->SetEnabled(false);  // voices that play it learn that it is gone
  bool hadConnections = kind == kSamplerItem_Connection;
  mItems.Edit(Gate(), [&](LayerItems& items) {
    // The item is in one of the lists, and the other calls find nothing to erase.
    remove(items, &LayerItems::zones);
    remove(items, &LayerItems::envelopes);
    remove(items, &LayerItems::lfos);
    remove(items, &LayerItems::connections);
    // A connection that names the item as its source, its control or its destination would be left
    // pointing at nothing. ItemOf drops what is moved, so one to any destination of an envelope
    // matches that envelope's ID.
    const auto needsIt = [&](const Held<ConnectionState>& connection) {
      return connection->source == elementID || connection->control == elementID ||
             ItemOf(connection->destination) == elementID;
    };
    hadConnections |= std::erase_if(items.connections, needsIt) != 0;
  });
  // Told once, and only if a connection really went, be it the item itself or one that needed it.
  if (hadConnections) ListChanged(kSamplerProperty_Connections);
  if (kind == kSamplerItem_Zone) ListChanged(kSamplerProperty_Zones);
  if (kind == kSamplerItem_Envelope) ListChanged(kSamplerProperty_Envelopes);
  if (kind == kSamplerItem_LFO) ListChanged(kSamplerProperty_LFOs);
}

void LayerState::SortConnections() {
  // Fewer than two are in order already, so no edit is made.
  if (Items().connections.size() < 2) return;
  mItems.Edit(Gate(), [](LayerItems& items) { Sort(items.connections); });
}

ComponentState* LayerState::FindState(UInt32 elementID) const {
  // Compares the whole ID, so the oscillator of another layer gives null although its kind fits.
  const auto ifItself = [&](ComponentState& state) { return state.GetElementID() == elementID ? &state : nullptr; };
  switch (KindOf(elementID)) {
    case kSamplerItem_LFO:
      return Find(Items().lfos, elementID);
    case kSamplerItem_Envelope:
      return Find(Items().envelopes, elementID);
    case kSamplerItem_Oscillator:
      return ifItself(*mOscillator);
    case kSamplerItem_Filter:
      return ifItself(*mFilter);
    case kSamplerItem_Amplifier:
      return ifItself(*mAmplifier);
    case kSamplerItem_Connection:
      return Find(Items().connections, elementID);
    case kSamplerItem_Zone:
      return Find(Items().zones, elementID);
    default:
      return nullptr;
  }
}

ConnectionState* LayerState::FindConnectionWithSource(UInt32 source) const {
  // Several connections may share a source. The first in running order is returned.
  for (const Held<ConnectionState>& connection : Items().connections) {
    if (connection->source == source) return connection.Get();
  }
  return nullptr;
}

bool LayerState::HasSource(UInt32 source) const {
  constexpr UInt32 kPlainSources = 303;
  const UInt32 kind = KindOf(source);
  // An LFO or envelope counts only if this layer has it. Other sources are judged by their value
  // alone: 302 passes, and so does a control of 0.
  if (kind == kSamplerItem_LFO || kind == kSamplerItem_Envelope) return FindState(source);
  return source < kPlainSources ||
         (source >= kSamplerSource_FirstPerformanceParameter && source <= kSamplerSource_LastPerformanceParameter);
}

bool LayerState::VerifyConnection(const AUSamplerConnectionData& data) const {
  if (!HasSource(data.source) || !HasSource(data.control)) return false;
  const UInt32 kind = KindOf(data.destination);
  // What is moved is cleared first, since FindState compares with plain element IDs.
  if (IsModulator(kind)) return FindState(ItemOf(data.destination));
  const bool isOnlyOne =
      kind == kSamplerItem_Oscillator || kind == kSamplerItem_Filter || kind == kSamplerItem_Amplifier;
  // A layer has just one of each of these, and its number is 0.
  return !isOnlyOne || NumberOf(data.destination) == 0;
}

void LayerState::Save(HvQLDictionary& preset) const {
  preset.AddUInt32("ID", GetElementID());
  preset.AddString("name", CopyName());
  // Written only when off, so a preset without the key leaves the layer as it is.
  if (!IsEnabledItself()) preset.AddBool("enabled", false);
  SaveSettings(preset);
  SaveItem(preset, "Oscillator", *mOscillator);
  SaveItem(preset, "Filters", *mFilter);
  SaveItem(preset, "Amplifier", *mAmplifier);
  SaveList(preset, "LFOs", Items().lfos);
  SaveList(preset, "Envelopes", Items().envelopes);
  SaveList(preset, "Zones", Items().zones);
  SaveList(preset, "Connections", Items().connections);
}

void LayerState::Restore(const HvQLDictionary& preset) {
  UInt32 id;
  if (!preset.GetUInt32("ID", id)) Throw(kUnitError_InvalidPropertyValue);
  // Keeps the twelve bits that element IDs have for a layer: 0x1002 becomes 2.
  SetIndex(id & 0xFFF);
  QLStringRef name;
  if (preset.GetString("name", name)) SetName(name);
  bool isEnabled;
  if (preset.GetBool("enabled", isEnabled)) SetEnabled(isEnabled);
  RestoreSettings(preset);
  RestoreItem(preset, "Oscillator", *mOscillator);
  RestoreItem(preset, "Filters", *mFilter);
  RestoreItem(preset, "Amplifier", *mAmplifier);

  // Filled aside, so an entry that throws below leaves the published lists untouched.
  LayerItems items;
  RestoreList(preset, "LFOs", items.lfos, *this);
  RestoreList(preset, "Envelopes", items.envelopes, *this);
  RestoreList(preset, "Zones", items.zones, *this);
  if (preset.HasKey("Connections")) {
    RestoreList(preset, "Connections", items.connections, *this);
  } else {  // as older presets have them
    // Both go into one list, and Publish later puts them in running order together.
    RestoreList(preset, "Static Conns", items.connections, *this);
    RestoreList(preset, "Dynamic Conns", items.connections, *this);
  }
  constexpr size_t kMostConnections = 4096;  // a note that starts goes through all of them, in a render
  if (items.connections.size() > kMostConnections) Throw(kUnitError_InvalidPropertyValue);
  std::vector<UInt32> numbers;
  for (const Held<ConnectionState>& connection : items.connections) numbers.push_back(connection->Number());
  // Sorting brings equal numbers side by side: 3, 0, 3 becomes 0, 3, 3 and is refused. Two
  // connections with one number would share an element ID, and Find would reach only the first.
  std::ranges::sort(numbers);
  if (std::ranges::adjacent_find(numbers) != numbers.end()) Throw(kUnitError_InvalidPropertyValue);
  Publish(std::move(items));
}
