#include "Quillon/Quillon.h"
#include "units/framework/AUBase.h"

/// The properties that every unit has. Their setters pause the render themselves where it must be.
struct AUBase::CommonProperties {
  static const AUPropertyRow* Find(UInt32 id);

 private:
  template <auto getter, auto setter = nullptr, auto describer = nullptr>
  static constexpr AUPropertyRow Row(UInt32 id, const AUPropertyRules& rules) {
    return MakePropertyRow<AUPropertyRow, getter, setter, describer>(id, rules);
  }

  static void RequireGlobalScope(UInt32 scope) {
    if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
  }

  static void RestoreState(AUBase& unit, UInt32 scope, UInt32, QLPropertyListRef state) {
    RequireGlobalScope(scope);
    unit.RestoreState(state);
  }

  static Float64 GetSampleRate(AUBase& unit, UInt32 scope, UInt32 element) {
    return unit.GetStreamFormat(scope, element).sampleRate;
  }
  static void SetSampleRate(AUBase& unit, UInt32 scope, UInt32 element, Float64 rate) {
    HvStreamBasicDescription format = unit.GetStreamFormat(scope, element);
    format.sampleRate = rate;
    unit.SetFormat(scope, element, format);
  }
  static PropertyInfo DescribeSampleRate(AUBase& unit, UInt32 scope, UInt32 element) {
    return {sizeof(Float64), unit.IsStreamFormatWritable(scope, element)};
  }
  static void SetStreamFormat(AUBase& unit, UInt32 scope, UInt32 element, HvStreamBasicDescription format) {
    format.reserved = 0;
    unit.SetFormat(scope, element, format);
  }
  static PropertyInfo DescribeStreamFormat(AUBase& unit, UInt32 scope, UInt32 element) {
    return {sizeof(AudioStreamBasicDescription), unit.IsStreamFormatWritable(scope, element)};
  }

  static std::vector<UInt32> ListParameters(AUBase& unit, UInt32 scope, UInt32) { return unit.GetParameterList(scope); }
  static PropertyInfo DescribeValueStrings(AUBase& unit, UInt32 scope, UInt32 id) {
    QLRelease(unit.CopyParameterValueStrings(scope, id));  // throws when there are none
    return {sizeof(QLArrayRef), false};
  }

  static UInt32 CountElements(AUBase& unit, UInt32 scope, UInt32) { return unit.GetScope(scope).GetNumberOfElements(); }
  static void SetElementCount(AUBase& unit, UInt32 scope, UInt32 element, UInt32 count) {
    if (!unit.BusCountWritable(scope)) Throw(kUnitError_PropertyNotWritable);
    unit.SetBusCount(scope, count);
    unit.PropertyChanged(kUnitProperty_ElementCount, scope, element);
  }
  static PropertyInfo DescribeElementCount(AUBase& unit, UInt32 scope, UInt32) {
    return {sizeof(UInt32), unit.BusCountWritable(scope)};
  }

  static std::span<const AUChannelInfo> ListChannelConfigurations(AUBase& unit) {
    const auto configurations = unit.SupportedNumChannels();
    if (configurations.empty()) Throw(kUnitError_InvalidProperty);
    return configurations;
  }
  static void SetMaximumFrames(AUBase& unit, UInt32 frames) {
    unit.CanSetMaxFrames();
    unit.SetMaxFramesPerSlice(frames);
  }

  static HvAudioChannelLayout GetChannelLayout(AUBase& unit, UInt32 scope, UInt32 element) {
    bool isWritable;
    return unit.GetAudioChannelLayout(scope, element, isWritable);
  }
  static void SetChannelLayout(AUBase& unit, UInt32 scope, UInt32 element, const HvAudioChannelLayout& layout) {
    unit.SetAudioChannelLayout(scope, element, layout.Layout());
    unit.PropertyChanged(kUnitProperty_ChannelLayout, scope, element);
  }
  static PropertyInfo DescribeChannelLayout(AUBase& unit, UInt32 scope, UInt32 element) {
    bool isWritable = false;
    const HvAudioChannelLayout layout = unit.GetAudioChannelLayout(scope, element, isWritable);
    if (layout.NumberChannels() != 0) return {layout.Size(), isWritable};
    const bool isMissing = !unit.GetChannelLayoutTags(scope, element).empty();
    Throw(isMissing ? kUnitError_InvalidPropertyValue : kUnitError_InvalidProperty);
  }
  static std::vector<UInt32> ListChannelLayoutTags(AUBase& unit, UInt32 scope, UInt32 element) {
    std::vector<UInt32> tags = unit.GetChannelLayoutTags(scope, element);
    if (tags.empty()) Throw(kUnitError_InvalidProperty);
    return tags;
  }

  static PropertyInfo DescribeTailTime(AUBase& unit) {
    if (!unit.SupportsTail()) Throw(kUnitError_InvalidProperty);
    return {sizeof(Float64), false};
  }
  static OSStatus TakeLastRenderError(AUBase& unit) { return unit.mLastRenderError.exchange(kNoError); }
  static Float64 GetLastRenderSampleTime(AUBase& unit) { return unit.mRenderSampleTime.load(); }
  static void SetRenderCallback(AUBase& unit, UInt32, UInt32 element, AURenderCallbackRecord callback) {
    unit.SetInputCallback(kUnitProperty_RenderCallback, element, callback.procedure, callback.clientData);
  }

  static PropertyInfo DescribePresets(AUBase& unit) {
    QLRelease(unit.CopyPresets());  // throws when there are none
    return {sizeof(QLArrayRef), false};
  }
  static AUPreset CopyPresentPreset(AUBase& unit) {
    PresentPreset preset = unit.mPreset.Get();
    return {preset.number, preset.name.Release<QLStringRef>()};
  }
  static void SetPresentPreset(AUBase& unit, UInt32 scope, UInt32 element, AUPreset preset) {
    RequireGlobalScope(scope);
    if (preset.presetNumber >= 0) {
      unit.NewFactoryPresetSet(preset);
    } else if (preset.presetName) {
      unit.SetPreset(preset.presetNumber, preset.presetName);
    } else {
      Throw(kUnitError_InvalidPropertyValue);
    }
    unit.PropertyChanged(kUnitProperty_PresentPreset, scope, element);
  }

  static QLStringRef CopyElementName(AUBase& unit, UInt32 scope, UInt32 element) {
    QLRef name = unit.SafeGetElement(scope, element).GetName();
    if (!name) Throw(kUnitError_InvalidPropertyValue);
    return name.Release<QLStringRef>();
  }
  static void SetElementName(AUBase& unit, UInt32 scope, UInt32 element, QLStringRef name) {
    unit.SafeGetElement(scope, element).SetName(name);
    unit.PropertyChanged(kUnitProperty_ElementName, scope, element);
  }

  static UInt32 GetShouldAllocate(AUBase& unit, UInt32 scope, UInt32 element) {
    return unit.GetIOElement(scope, element).WillAllocate();
  }
  static void SetShouldAllocate(AUBase& unit, UInt32 scope, UInt32 element, UInt32 shouldAllocate) {
    if (scope != kUnitScope_Input && scope != kUnitScope_Output) Throw(kUnitError_InvalidScope);
    AUIOElement& bus = unit.GetIOElement(scope, element);
    if (unit.IsInitialized()) Throw(kUnitError_Initialized);
    bus.SetWillAllocate(shouldAllocate != 0);
  }
};

const AUPropertyRow* AUBase::CommonProperties::Find(UInt32 id) {
  constexpr auto kExact = PropertyRoom::kExact;
  constexpr auto kItems = PropertyRoom::kWholeItems;  // a list may have grown since the caller asked for its size
  constexpr AUPropertyRules kOfUnit{.scopes = kGlobalScope, .room = kExact};
  constexpr AUPropertyRules kOfElement{.scopes = kAllScopes, .room = kExact};
  constexpr AUPropertyRules kName{.scopes = kAllScopes, .setWhileRendering = true, .room = kExact};
  constexpr AUPropertyRules kOfParameter{.scopes = kAllScopes, .room = kExact, .isOfElement = false};
  constexpr AUPropertyRules kOfSource{.scopes = kGlobalScope | kInputScope};
  constexpr AUPropertyRules kOfBuses{.scopes = kInputScope | kOutputScope, .room = kExact};
  constexpr AUPropertyRules kList{.scopes = kAllScopes, .room = kItems, .isOfElement = false};

  static constexpr AUPropertyRow kProperties[] = {
      Row<&AUBase::SaveState, &RestoreState>(kUnitProperty_ClassInfo, kOfUnit),
      Row<nullptr, &AUBase::SetConnection>(kUnitProperty_Connection, kOfSource),
      Row<&GetSampleRate, &SetSampleRate, &DescribeSampleRate>(kUnitProperty_SampleRate, kOfElement),
      Row<&ListParameters>(kUnitProperty_ParameterList, kList),
      Row<&AUBase::GetParameterInfo>(kUnitProperty_ParameterInfo, kOfParameter),
      Row<&AUBase::GetStreamFormat, &SetStreamFormat, &DescribeStreamFormat>(kUnitProperty_StreamFormat,
                                                                             {.scopes = kAllScopes}),
      Row<&CountElements, &SetElementCount, &DescribeElementCount>(kUnitProperty_ElementCount, kOfParameter),
      Row<&AUBase::GetLatency>(kUnitProperty_Latency, kOfUnit),
      Row<&ListChannelConfigurations>(kUnitProperty_ChannelConfigurations, {.scopes = kGlobalScope, .room = kItems}),
      Row<&AUBase::GetMaxFramesPerSlice, &SetMaximumFrames>(kUnitProperty_MaximumFramesPerSlice, kOfUnit),
      Row<&AUBase::CopyParameterValueStrings, nullptr, &DescribeValueStrings>(kUnitProperty_ParameterValueStrings,
                                                                              kOfParameter),
      Row<&GetChannelLayout, &SetChannelLayout, &DescribeChannelLayout>(kUnitProperty_ChannelLayout, kList),
      Row<&AUBase::GetTailTime, nullptr, &DescribeTailTime>(kUnitProperty_TailTime, kOfUnit),
      Row<&TakeLastRenderError>(kUnitProperty_LastRenderError, kOfUnit),
      Row<nullptr, &SetRenderCallback>(kUnitProperty_RenderCallback, kOfSource),
      Row<&AUBase::CopyPresets, nullptr, &DescribePresets>(kUnitProperty_FactoryPresets, kOfUnit),
      Row<&CopyElementName, &SetElementName>(kUnitProperty_ElementName, kName),
      Row<&ListChannelLayoutTags>(kUnitProperty_ChannelLayoutTags, kList),
      Row<&CopyPresentPreset, &SetPresentPreset>(kUnitProperty_PresentPreset, kOfUnit),
      Row<&GetShouldAllocate, &SetShouldAllocate>(kUnitProperty_ShouldAllocateBuffer, kOfBuses),
      Row<&AUBase::GetParameterHistoryInfo>(kUnitProperty_ParameterHistoryInfo, kOfParameter),
      Row<&GetLastRenderSampleTime>(kUnitProperty_LastRenderSampleTime, kOfElement),
  };
  return FindProperty(kProperties, id);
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
  const AUPropertyRow* property = CommonProperties::Find(id);
  if (!property) return GetPropertyInfo(id, scope, element);
  if (!IsInScopes(property->rules.scopes, scope)) Throw(kUnitError_InvalidScope);
  if (property->rules.isOfElement) SafeGetElement(scope, element);
  return property->Info(*this, {scope, element});
}

void AUBase::DispatchGetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue, UInt32 size) {
  const AUPropertyRow* property = CommonProperties::Find(id);
  if (!property || !property->get) return GetProperty(id, scope, element, outValue);
  property->Get(*this, size, outValue, {scope, element});
}

void AUBase::DispatchSetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  const AUPropertyRow* property = CommonProperties::Find(id);
  if (property && property->set) {
    std::optional<RenderGate::Turn> turn;  // the call has none inside the unit's render, and others read what it sets
    if (!property->rules.setWhileRendering) turn.emplace(mGate, RenderGate::kAMoment);
    return property->Set(*this, {static_cast<const UInt8*>(value), size}, {scope, element});
  }
  SetProperty(id, scope, element, value, size);
  PropertyChanged(id, scope, element);
}

void AUBase::DispatchRemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element) {
  const RenderGate::Turn turn(mGate, RenderGate::kAMoment);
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
  return row.Info(*this, {scope, element});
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
