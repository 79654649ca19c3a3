#include <algorithm>
#include <cstring>

#include "Quillon/Quillon.h"
#include "units/framework/AUBase.h"

namespace {

/// Which property value a call is about.
struct Place {
  AUBase& unit;
  UInt32 scope;
  UInt32 element;   // the parameter's ID in questions about parameters
  size_t room = 0;  // bytes that a value to get may have
};

template <class T>
void Put(void* destination, const T& value) {
  std::memcpy(destination, &value, sizeof value);
}

/// A list may have grown since the caller asked for its size.
void PutList(const Place& at, void* destination, const std::vector<UInt32>& list) {
  std::memcpy(destination, list.data(), std::min(at.room, list.size() * sizeof(UInt32)));
}

template <class T>
T Take(const void* source) {
  T value;
  std::memcpy(&value, source, sizeof value);
  return value;
}

UInt32 SizeOf(const HvAudioChannelLayout& layout) { return layout.NumberChannels() == 0 ? 0 : layout.Size(); }

void RequireGlobalScope(UInt32 scope) {
  if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
}

}  // namespace

/// A property that every unit has.
struct AUBase::CommonProperty {
  using Info = PropertyInfo (*)(const Place&);

  UInt32 id;
  UInt32 scopes = kAllScopes;
  UInt32 size = 0;
  UInt32 sizeToSet = 0;     // the least that a caller may give; 0: exactly the size
  bool isOfElement = true;  // the element must exist
  Info info = nullptr;      // when the size or the permission to write depends on the unit
  void (*get)(const Place&, void* outValue) = nullptr;
  void (*set)(const Place&, const void* value, UInt32 size) = nullptr;

  static const CommonProperty* Find(UInt32 id);
};

const AUBase::CommonProperty* AUBase::CommonProperty::Find(UInt32 id) {
  static constexpr CommonProperty kProperties[] = {
      {.id = kUnitProperty_ClassInfo,
       .scopes = kGlobalScope,
       .size = sizeof(QLPropertyListRef),
       .get = [](const Place& at, void* value) { Put(value, at.unit.SaveState()); },
       .set =
           [](const Place& at, const void* value, UInt32) {
             RequireGlobalScope(at.scope);
             at.unit.RestoreState(Take<QLPropertyListRef>(value));
           }},
      {.id = kUnitProperty_Connection,
       .scopes = kGlobalScope | kInputScope,
       .size = sizeof(AudioUnitConnection),
       .sizeToSet = sizeof(AudioUnitConnection),
       .set = [](const Place& at, const void* value,
                 UInt32) { at.unit.SetConnection(Take<AudioUnitConnection>(value)); }},
      {.id = kUnitProperty_SampleRate,
       .size = sizeof(Float64),
       .info = [](const Place& at) -> PropertyInfo {
         return {sizeof(Float64), at.unit.IsStreamFormatWritable(at.scope, at.element)};
       },
       .get = [](const Place& at,
                 void* value) { Put(value, at.unit.GetStreamFormat(at.scope, at.element).sampleRate); },
       .set =
           [](const Place& at, const void* value, UInt32) {
             HvStreamBasicDescription format = at.unit.GetStreamFormat(at.scope, at.element);
             format.sampleRate = Take<Float64>(value);
             at.unit.SetFormat(at.scope, at.element, format);
           }},
      {.id = kUnitProperty_ParameterList,
       .isOfElement = false,
       .info = [](const Place& at) -> PropertyInfo {
         return {static_cast<UInt32>(at.unit.GetParameterList(at.scope).size() * sizeof(UInt32)), false};
       },
       .get = [](const Place& at, void* value) { PutList(at, value, at.unit.GetParameterList(at.scope)); }},
      {.id = kUnitProperty_ParameterInfo,
       .size = sizeof(AudioUnitParameterInfo),
       .isOfElement = false,
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetParameterInfo(at.scope, at.element)); }},
      {.id = kUnitProperty_StreamFormat,
       .size = sizeof(AudioStreamBasicDescription),
       .sizeToSet = offsetof(AudioStreamBasicDescription, reserved),
       .info = [](const Place& at) -> PropertyInfo {
         return {sizeof(AudioStreamBasicDescription), at.unit.IsStreamFormatWritable(at.scope, at.element)};
       },
       .get =
           [](const Place& at, void* value) {
             Put<AudioStreamBasicDescription>(value, at.unit.GetStreamFormat(at.scope, at.element));
           },
       .set =
           [](const Place& at, const void* value, UInt32) {
             AudioStreamBasicDescription format{};
             std::memcpy(&format, value, offsetof(AudioStreamBasicDescription, reserved));
             at.unit.SetFormat(at.scope, at.element, format);
           }},
      {.id = kUnitProperty_ElementCount,
       .size = sizeof(UInt32),
       .isOfElement = false,
       .info = [](const Place& at) -> PropertyInfo {
         return {sizeof(UInt32), at.unit.BusCountWritable(at.scope)};
       },
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetScope(at.scope).GetNumberOfElements()); },
       .set =
           [](const Place& at, const void* value, UInt32) {
             if (!at.unit.BusCountWritable(at.scope)) Throw(kUnitError_PropertyNotWritable);
             at.unit.SetBusCount(at.scope, Take<UInt32>(value));
             at.unit.PropertyChanged(kUnitProperty_ElementCount, at.scope, at.element);
           }},
      {.id = kUnitProperty_Latency,
       .scopes = kGlobalScope,
       .size = sizeof(Float64),
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetLatency()); }},
      {.id = kUnitProperty_ChannelConfigurations,
       .scopes = kGlobalScope,
       .info = [](const Place& at) -> PropertyInfo {
         const auto configurations = at.unit.SupportedNumChannels();
         if (configurations.empty()) Throw(kUnitError_InvalidProperty);
         return {static_cast<UInt32>(configurations.size_bytes()), false};
       },
       .get =
           [](const Place& at, void* value) {
             const auto configurations = at.unit.SupportedNumChannels();
             std::copy(configurations.begin(), configurations.end(), static_cast<AUChannelInfo*>(value));
           }},
      {.id = kUnitProperty_MaximumFramesPerSlice,
       .scopes = kGlobalScope,
       .size = sizeof(UInt32),
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetMaxFramesPerSlice()); },
       .set =
           [](const Place& at, const void* value, UInt32) {
             at.unit.CanSetMaxFrames();
             at.unit.SetMaxFramesPerSlice(Take<UInt32>(value));
           }},
      {.id = kUnitProperty_ParameterValueStrings,
       .size = sizeof(QLArrayRef),
       .isOfElement = false,
       .info = [](const Place& at) -> PropertyInfo {
         QLRelease(at.unit.CopyParameterValueStrings(at.scope, at.element));
         return {sizeof(QLArrayRef), false};
       },
       .get = [](const Place& at,
                 void* value) { Put(value, at.unit.CopyParameterValueStrings(at.scope, at.element)); }},
      {.id = kUnitProperty_ChannelLayout,
       .sizeToSet = offsetof(AudioChannelLayout, channelDescriptions),
       .isOfElement = false,
       .info = [](const Place& at) -> PropertyInfo {
         PropertyInfo info{0, false};
         info.size = SizeOf(at.unit.GetAudioChannelLayout(at.scope, at.element, info.writable));
         if (info.size != 0) return info;
         const bool isMissing = !at.unit.GetChannelLayoutTags(at.scope, at.element).empty();
         Throw(isMissing ? kUnitError_InvalidPropertyValue : kUnitError_InvalidProperty);
       },
       .get =
           [](const Place& at, void* value) {
             bool isWritable;
             const HvAudioChannelLayout layout = at.unit.GetAudioChannelLayout(at.scope, at.element, isWritable);
             std::memcpy(value, &layout.Layout(), std::min<size_t>(at.room, SizeOf(layout)));
           },
       .set =
           [](const Place& at, const void* value, UInt32 size) {
             if (!IsWholeChannelLayout(value, size)) Throw(kUnitError_InvalidPropertyValue);
             at.unit.SetAudioChannelLayout(at.scope, at.element, *static_cast<const AudioChannelLayout*>(value));
             at.unit.PropertyChanged(kUnitProperty_ChannelLayout, at.scope, at.element);
           }},
      {.id = kUnitProperty_TailTime,
       .scopes = kGlobalScope,
       .info = [](const Place& at) -> PropertyInfo {
         if (!at.unit.SupportsTail()) Throw(kUnitError_InvalidProperty);
         return {sizeof(Float64), false};
       },
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetTailTime()); }},
      {.id = kUnitProperty_LastRenderError,
       .scopes = kGlobalScope,
       .size = sizeof(OSStatus),
       .get = [](const Place& at, void* value) { Put(value, at.unit.mLastRenderError.exchange(kNoError)); }},
      {.id = kUnitProperty_RenderCallback,
       .scopes = kGlobalScope | kInputScope,
       .size = sizeof(AURenderCallbackRecord),
       .sizeToSet = sizeof(AURenderCallbackRecord),
       .set =
           [](const Place& at, const void* value, UInt32) {
             const auto callback = Take<AURenderCallbackRecord>(value);
             at.unit.SetInputCallback(kUnitProperty_RenderCallback, at.element, callback.procedure,
                                      callback.clientData);
           }},
      {.id = kUnitProperty_FactoryPresets,
       .scopes = kGlobalScope,
       .info = [](const Place& at) -> PropertyInfo {
         QLRelease(at.unit.CopyPresets());
         return {sizeof(QLArrayRef), false};
       },
       .get = [](const Place& at, void* value) { Put(value, at.unit.CopyPresets()); }},
      {.id = kUnitProperty_ElementName,
       .size = sizeof(QLStringRef),
       .get =
           [](const Place& at, void* value) {
             const QLStringRef name = at.unit.SafeGetElement(at.scope, at.element).GetName();
             if (!name) Throw(kUnitError_InvalidPropertyValue);
             Put(value, QLRetain(name));
           },
       .set =
           [](const Place& at, const void* value, UInt32) {
             at.unit.SafeGetElement(at.scope, at.element).SetName(Take<QLStringRef>(value));
             at.unit.PropertyChanged(kUnitProperty_ElementName, at.scope, at.element);
           }},
      {.id = kUnitProperty_ChannelLayoutTags,
       .isOfElement = false,
       .info = [](const Place& at) -> PropertyInfo {
         const size_t tags = at.unit.GetChannelLayoutTags(at.scope, at.element).size();
         if (tags == 0) Throw(kUnitError_InvalidProperty);
         return {static_cast<UInt32>(tags * sizeof(UInt32)), false};
       },
       .get = [](const Place& at,
                 void* value) { PutList(at, value, at.unit.GetChannelLayoutTags(at.scope, at.element)); }},
      {.id = kUnitProperty_PresentPreset,
       .scopes = kGlobalScope,
       .size = sizeof(AUPreset),
       .get =
           [](const Place& at, void* value) {
             Put(value, AUPreset{at.unit.mPresetNumber, QLRetained<QLStringRef>(at.unit.mPresetName)});
           },
       .set =
           [](const Place& at, const void* value, UInt32) {
             RequireGlobalScope(at.scope);
             const auto preset = Take<AUPreset>(value);
             if (preset.presetNumber >= 0) {
               at.unit.NewFactoryPresetSet(preset);
             } else if (preset.presetName) {
               at.unit.SetPreset(preset.presetNumber, preset.presetName);
             } else {
               Throw(kUnitError_InvalidPropertyValue);
             }
             at.unit.PropertyChanged(kUnitProperty_PresentPreset, at.scope, at.element);
           }},
      {.id = kUnitProperty_ShouldAllocateBuffer,
       .scopes = kInputScope | kOutputScope,
       .size = sizeof(UInt32),
       .get = [](const Place& at,
                 void* value) { Put(value, UInt32{at.unit.GetIOElement(at.scope, at.element).WillAllocate()}); },
       .set =
           [](const Place& at, const void* value, UInt32) {
             if (at.scope != kUnitScope_Input && at.scope != kUnitScope_Output) {
               Throw(kUnitError_InvalidScope);
             }
             AUIOElement& bus = at.unit.GetIOElement(at.scope, at.element);
             if (at.unit.IsInitialized()) Throw(kUnitError_Initialized);
             bus.SetWillAllocate(Take<UInt32>(value) != 0);
           }},
      {.id = kUnitProperty_ParameterHistoryInfo,
       .size = sizeof(AudioUnitParameterHistoryInfo),
       .isOfElement = false,
       .get = [](const Place& at, void* value) { Put(value, at.unit.GetParameterHistoryInfo(at.scope, at.element)); }},
      {.id = kUnitProperty_LastRenderSampleTime,
       .size = sizeof(Float64),
       .get = [](const Place& at, void* value) { Put(value, at.unit.mRenderSampleTime.load()); }},
  };
  const auto* found = std::find_if(std::begin(kProperties), std::end(kProperties),
                                   [id](const CommonProperty& property) { return property.id == id; });
  return found == std::end(kProperties) ? nullptr : found;
}

/// How a format change goes, whichever property asks for it.
void AUBase::SetFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) {
  const HvStreamBasicDescription current = GetStreamFormat(scope, element);
  if (!ValidFormat(scope, element, format)) Throw(kUnitError_FormatNotSupported);
  if (format.IsEqual(current, false)) return;
  if (!IsStreamFormatWritable(scope, element)) Throw(kUnitError_PropertyNotWritable);
  const RenderGate::Pause pause(BusOf(scope, element).Gate());
  ChangeStreamFormat(scope, element, current, format);
}

bool AUBase::IsStreamFormatWritable(UInt32 scope, UInt32 element) {
  switch (scope) {
    case kUnitScope_Global:
      return StreamFormatWritable(kUnitScope_Output, 0);
    case kUnitScope_Input:
      // A unit that feeds the bus decides about its format.
      return !Input(element).IsConnected() && StreamFormatWritable(scope, element);
    case kUnitScope_Output:
      return StreamFormatWritable(scope, element);
    default:
      return false;
  }
}

AUBase::PropertyInfo AUBase::DispatchGetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  const CommonProperty* property = CommonProperty::Find(id);
  if (!property) return GetPropertyInfo(id, scope, element);
  if (!IsInScopes(property->scopes, scope)) Throw(kUnitError_InvalidScope);
  if (property->isOfElement) SafeGetElement(scope, element);
  return property->info ? property->info({*this, scope, element})
                        : PropertyInfo{property->size, property->set != nullptr};
}

void AUBase::DispatchGetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue, UInt32 size) {
  const CommonProperty* property = CommonProperty::Find(id);
  if (!property || !property->get) return GetProperty(id, scope, element, outValue);
  property->get({*this, scope, element, size}, outValue);
}

void AUBase::DispatchSetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  const CommonProperty* property = CommonProperty::Find(id);
  if (!property || !property->set) {
    SetProperty(id, scope, element, value, size);
    PropertyChanged(id, scope, element);
    return;
  }
  const bool fits = property->sizeToSet ? size >= property->sizeToSet : size == property->size;
  if (!fits) Throw(kUnitError_InvalidPropertyValue);
  property->set({*this, scope, element}, value, size);
}

void AUBase::DispatchRemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element) {
  if (id != kUnitProperty_ChannelLayout) return RemovePropertyValue(id, scope, element);
  RemoveAudioChannelLayout(scope, element);
  PropertyChanged(id, scope, element);
}

// The unit's own properties

const AUPropertyRow& AUBase::FindPropertyRow(UInt32 id, UInt32 scope) const {
  for (const auto& table : mPropertyTables) {
    for (const AUPropertyRow& row : table) {
      if (row.id != id) continue;
      if (!IsInScopes(row.rules.scopes, scope)) Throw(kUnitError_InvalidScope);
      return row;
    }
  }
  Throw(kUnitError_InvalidProperty);
}

AUBase::PropertyInfo AUBase::GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  const AUPropertyRow& row = FindPropertyRow(id, scope);
  SafeGetElement(scope, element);
  const auto info = row.Info(*this, {scope, element});
  return {info.size, info.writable};
}

void AUBase::GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) {
  UInt32 room = UINT32_MAX;  // the caller has made it from the size that the information tells
  FindPropertyRow(id, scope).Get(*this, room, outValue, {scope, element});
}

void AUBase::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  const AUPropertyRow& row = FindPropertyRow(id, scope);
  std::optional<RenderGate::Pause> pause;
  if (row.set && !row.rules.setWhileRendering) pause.emplace(mGate);
  row.Set(*this, {static_cast<const UInt8*>(value), size}, {scope, element});
}

void AUBase::RemovePropertyValue(UInt32, UInt32, UInt32) { Throw(kUnitError_InvalidPropertyValue); }
