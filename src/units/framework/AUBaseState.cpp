#include <algorithm>
#include <charconv>
#include <map>

#include "Quillon/Quillon.h"
#include "platform/threads/PerProcess.h"
#include "units/framework/AUBase.h"
#include "utility/HvQLCollections.h"

namespace {

// What a preset may name at most; a number from outside must not decide how much memory is taken.
constexpr UInt32 kMaximumNamedElement = AUScope::kMaximumElements - 1;

/// The value of a property that the unit may have.
template <class T>
std::optional<T> Ask(AUBase& unit, UInt32 property) {
  T value{};
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    if (unit.DispatchGetPropertyInfo(property, kUnitScope_Global, 0).size != sizeof value) return -1;
    unit.DispatchGetProperty(property, kUnitScope_Global, 0, &value, sizeof value);
    return kNoError;
  });
  return status == kNoError ? std::optional(value) : std::nullopt;
}

/// A unit without the property stays as it is.
template <class T>
void Tell(AUBase& unit, UInt32 property, T value) {
  CatchStatus(kMemoryFullError, -1, [&] {
    unit.DispatchSetProperty(property, kUnitScope_Global, 0, &value, sizeof value);
    return kNoError;
  });
}

/// The parameters of all elements: scope, element, count, then pairs of ID and value.
QLRef SaveParameters(AUBase& unit) {
  ByteWriter data;
  for (const UInt32 scope : {kUnitScope_Global, kUnitScope_Input, kUnitScope_Output}) {
    UInt32 number = 0;
    for (const AUElement& element : unit.GetScope(scope).Elements()) {
      if (element.HasParameters()) {
        data.Be32(scope);
        data.Be32(number);
        element.SaveState(data);
      }
      ++number;
    }
  }
  return QLRef::Adopt(QLDataCreate(data.Data(), data.Size()));
}

void RestoreParameters(AUBase& unit, QLDataRef state) {
  ByteReader data(QLDataGetBytePtr(state), QLDataGetLength(state), kUnitError_InvalidPropertyValue);
  while (!data.AtEnd()) {
    const UInt32 scope = data.Be32();
    AUElement* element = unit.GetScope(scope).GetElement(data.Be32());
    if (!element) break;
    element->RestoreState(data);
  }
}

/// The names of a scope's elements by their numbers.
void SaveElementNames(const AUScope& scope, const char* key, HvQLDictionary& names) {
  HvQLDictionary named;
  UInt32 number = 0;
  for (const AUElement& element : scope.Elements()) {
    if (const QLRef name = element.GetName()) named.AddString(std::to_string(number).c_str(), name);
    ++number;
  }
  if (named.Size() > 0) names.AddDictionary(key, named.Get());
}

/// Numbers that the scope cannot have are ignored. Returns whether elements were added.
bool RestoreElementNames(AUBase& unit, UInt32 scopeNumber, QLDictionaryRef names) {
  std::vector<const void*> keys(QLDictionaryGetCount(names)), values(keys.size());
  QLDictionaryGetKeysAndValues(names, keys.data(), values.data());

  AUScope& scope = unit.GetScope(scopeNumber);
  const bool mayGrow = unit.BusCountWritable(scopeNumber) && (scope.IsDynamic() || !unit.IsInitialized());
  const UInt32 before = scope.GetNumberOfElements();
  for (size_t i = 0; i < keys.size(); ++i) {
    char text[32];
    UInt32 number = 0;
    if (!QLStringGetCString(QLAs<QLStringRef>(keys[i]), text, sizeof text, kQLEncoding_ASCII)) continue;
    const char* end = text + std::strlen(text);
    const auto [rest, error] = std::from_chars(text, end, number);
    if (error != std::errc() || rest != end || number > kMaximumNamedElement) continue;
    const auto name = QLAs<QLStringRef>(values[i]);
    if (!name) continue;
    if (mayGrow && number >= scope.GetNumberOfElements()) scope.SetNumberOfElements(number + 1);
    if (AUElement* element = scope.GetElement(number)) element->SetName(name);
  }
  return scope.GetNumberOfElements() > before;
}

constexpr const char* kScopeKeys[] = {"0", "1", "2", "3"};

}  // namespace

QLPropertyListRef AUBase::SaveState() {
  const AudioComponentDescription description = GetComponentDescription();
  HvQLDictionary state;
  state.AddSInt32("version", 0);
  state.AddUInt32("type", description.type);
  state.AddUInt32("subtype", description.subtype);
  state.AddUInt32("manufacturer", description.manufacturer);
  state.AddData("data", SaveParameters(*this));
  state.AddString("name", mPreset.Get().name);
  if (const auto quality = Ask<SInt32>(*this, kUnitProperty_RenderQuality)) state.AddSInt32("render-quality", *quality);
  if (const auto load = Ask<Float32>(*this, kUnitProperty_CPULoad)) state.AddFloat32("cpu-load", *load);

  HvQLDictionary names;
  for (UInt32 scope = 0; scope < std::size(mScopes); ++scope) {
    SaveElementNames(mScopes[scope], kScopeKeys[scope], names);
  }
  if (names.Size() > 0) state.AddDictionary("element-name", names.Get());
  return QLRetain(state.Get());
}

void AUBase::RestoreState(QLPropertyListRef propertyList) {
  const HvDictionary state(QLAs<QLDictionaryRef>(propertyList));
  const AudioComponentDescription description = GetComponentDescription();
  SInt32 version;
  UInt32 subtype, manufacturer;
  const bool isForThisUnit = !state.HasKey("part") && state.GetSInt32("version", version) && version == 0 &&
                             state.GetUInt32("subtype", subtype) && subtype == description.subtype &&
                             state.GetUInt32("manufacturer", manufacturer) && manufacturer == description.manufacturer;
  if (!isForThisUnit) Throw(kUnitError_InvalidPropertyValue);

  RestoreParameters(*this, QLAs<QLDataRef>(QLDictionaryGetValue(state.Get(), HvQLKey("data"))));

  QLStringRef name = nullptr;
  state.GetString("name", name);
  SetPreset(-1, name);
  PropertyChanged(kUnitProperty_PresentPreset, kUnitScope_Global, 0);

  UInt32 quality;
  if (state.GetUInt32("render-quality", quality)) Tell(*this, kUnitProperty_RenderQuality, quality);
  Float32 load;
  if (state.GetFloat32("cpu-load", load)) Tell(*this, kUnitProperty_CPULoad, load);

  QLDictionaryRef names;
  if (!state.GetDictionary("element-name", names)) return;
  for (UInt32 scope = 0; scope < std::size(mScopes); ++scope) {
    QLDictionaryRef namesOfScope;
    if (HvDictionary(names).GetDictionary(kScopeKeys[scope], namesOfScope) &&
        RestoreElementNames(*this, scope, namesOfScope)) {
      PropertyChanged(kUnitProperty_ElementCount, scope, 0);
    }
  }
}

/// Without a name the preset is "Untitled".
void AUBase::SetPreset(SInt32 number, QLStringRef name) {
  mPreset.Set({number, name ? QLRef::Retain(name) : QLRef::Adopt(QLStringCreateWithUTF8("Untitled"))});
}

bool AUBase::SetAFactoryPresetAsCurrent(const AUPreset& preset) {
  if (preset.presetNumber < 0 || !preset.presetName) return false;
  SetPreset(preset.presetNumber, preset.presetName);
  return true;
}

namespace {

/// The records of each table of presets, which stay for the life of the process.
struct PresetRecords {
  std::mutex lock;
  std::map<const AUPresetRow*, std::vector<AUPreset>> tables;
};

}  // namespace

QLArrayRef AUBase::CopyPresets() {
  if (mPresets.empty()) Throw(kUnitError_InvalidProperty);
  auto& [mutex, tables] = PerProcess<PresetRecords>();
  const std::lock_guard lock(mutex);
  std::vector<AUPreset>& records = tables[mPresets.data()];
  for (auto number = static_cast<SInt32>(records.size()); records.size() < mPresets.size(); ++number) {
    records.push_back({number, NameInUserLanguage(mPresets[number].name)});
  }
  std::vector<const void*> pointers(records.size());
  std::transform(records.begin(), records.end(), pointers.begin(), [](const AUPreset& preset) { return &preset; });
  return QLArrayCreate(pointers.data(), pointers.size(), nullptr);
}

void AUBase::NewFactoryPresetSet(const AUPreset& preset) {
  if (mPresets.empty()) Throw(kUnitError_InvalidProperty);
  const auto number = static_cast<UInt32>(preset.presetNumber);
  if (number >= mPresets.size()) Throw(kUnitError_InvalidPropertyValue);
  const AUPresetRow& row = mPresets[number];
  for (size_t i = 0; i < row.values.size(); ++i) Globals().SetParameter(mParameterTables[0][i].id, row.values[i]);
  ParametersChanged();
  SetPreset(preset.presetNumber, NameInUserLanguage(row.name));
}
