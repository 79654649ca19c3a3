#include "units/processingblocks/AUPropertyMarshallers.h"

#include <memory>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioUnit.h"

namespace {

template <class Record>
bool ReadRecord(ByteSpan value, Record& outRecord) {
  if (value.size() != sizeof outRecord) return false;
  std::memcpy(&outRecord, value.data(), sizeof outRecord);
  return true;
}

template <class Record>
void SetRecord(MarshalledValue& value, const Record& record) {
  value.SetBytes({reinterpret_cast<const UInt8*>(&record), sizeof record});
}

template <class... Fields>
void WriteFields(HvSerializer& data, const Fields&... fields) {
  (data.write(&fields, sizeof fields, sizeof fields), ...);
}

template <class... Fields>
bool ReadFields(HvDeserializer& data, Fields&... fields) {
  return (data.read(&fields, sizeof fields, sizeof fields) && ...);
}

/// The string, which the value keeps.
bool ReadString(HvDeserializer& data, MarshalledValue& value, QLStringRef& outString) {
  QLRef string;
  if (!Marshaller::readQLString(data, string)) return false;
  outString = string;
  value.Keep(std::move(string));
  return true;
}

OSStatus SerializeParameterInfo(ByteSpan value, size_t, QLRef& outData) {
  AudioUnitParameterInfo info;
  if (!ReadRecord(value, info)) return kMarshal_BadValue;
  HvSerializer data;
  data.write(info.name, sizeof info.name, 0);
  Marshaller::writeQLString(data, info.unitName);
  WriteFields(data, info.clumpID);
  Marshaller::writeQLString(data, info.nameString);
  WriteFields(data, info.unit, info.minimum, info.maximum, info.defaultValue, info.flags);
  outData = data.GetData();
  return kMarshal_OK;
}

OSStatus DeserializeParameterInfo(ByteSpan bytes, size_t, MarshalledValue& outValue) {
  HvDeserializer data(bytes.data(), bytes.size());
  AudioUnitParameterInfo info{};
  const bool isWhole = data.read(info.name, sizeof info.name, 0) && ReadString(data, outValue, info.unitName) &&
                       ReadFields(data, info.clumpID) && ReadString(data, outValue, info.nameString) &&
                       ReadFields(data, info.unit, info.minimum, info.maximum, info.defaultValue, info.flags);
  if (!isWhole) return kMarshal_BadValue;
  info.name[sizeof info.name - 1] = 0;
  SetRecord(outValue, info);
  return kMarshal_OK;
}

std::vector<QLRef> AdoptParameterInfo(ByteSpan value) {
  AudioUnitParameterInfo info;
  if (!ReadRecord(value, info) || !(info.flags & kParameterFlag_ReleaseName)) return {};
  return {QLRef::Adopt(info.nameString)};
}

void WritePreset(HvSerializer& data, const AUPreset& preset) {
  WriteFields(data, preset.presetNumber);
  Marshaller::writeQLString(data, preset.presetName);
}

OSStatus SerializePreset(ByteSpan value, size_t, QLRef& outData) {
  AUPreset preset;
  if (!ReadRecord(value, preset)) return kMarshal_BadValue;
  HvSerializer data;
  WritePreset(data, preset);
  outData = data.GetData();
  return kMarshal_OK;
}

OSStatus DeserializePreset(ByteSpan bytes, size_t, MarshalledValue& outValue) {
  HvDeserializer data(bytes.data(), bytes.size());
  AUPreset preset{};
  if (!ReadFields(data, preset.presetNumber) || !ReadString(data, outValue, preset.presetName)) {
    return kMarshal_BadValue;
  }
  SetRecord(outValue, preset);
  return kMarshal_OK;
}

std::vector<QLRef> AdoptPreset(ByteSpan value) {
  AUPreset preset;
  if (!ReadRecord(value, preset)) return {};
  return {QLRef::Adopt(preset.presetName)};
}

OSStatus SerializePresets(ByteSpan value, size_t, QLRef& outData) {
  QLArrayRef presets;
  if (!ReadRecord(value, presets)) return kMarshal_BadValue;
  HvSerializer data(QLRef::Adopt(QLDataCreateMutable()));
  for (size_t i = 0; i < QLArrayGetCount(presets); ++i) {
    WritePreset(data, *static_cast<const AUPreset*>(QLArrayGetValueAtIndex(presets, i)));
  }
  outData = data.GetData();
  return kMarshal_OK;
}

/// An array of presets that owns them.
constexpr QLCallbacks kOwnedPresets = {.release = [](const void* value) {
  const std::unique_ptr<const AUPreset> preset(static_cast<const AUPreset*>(value));
  QLRelease(preset->presetName);
}};

OSStatus DeserializePresets(ByteSpan bytes, size_t, MarshalledValue& outValue) {
  QLRef presets = QLRef::Adopt(QLArrayCreateMutable(&kOwnedPresets));
  HvDeserializer data(bytes.data(), bytes.size());
  while (!data.IsAtEnd()) {
    SInt32 number;
    QLRef name;
    if (!ReadFields(data, number) || !Marshaller::readQLString(data, name)) return kMarshal_BadValue;
    auto record = std::make_unique<AUPreset>(AUPreset{number, name});
    if (!QLArrayAppendValue(presets, record.get())) throw std::bad_alloc();
    (void)record.release();
    (void)name.Release();
  }
  outValue.SetObject(std::move(presets));
  return kMarshal_OK;
}

constexpr Marshaller kParameterInfo{SerializeParameterInfo, DeserializeParameterInfo, AdoptParameterInfo};
constexpr Marshaller kPreset{SerializePreset, DeserializePreset, AdoptPreset};
constexpr Marshaller kPresets{SerializePresets, DeserializePresets, Marshaller::AdoptReference};
constexpr Marshaller kHistoryInfo = Marshaller::Single(sizeof(AudioUnitParameterHistoryInfo));
constexpr Marshaller kChannelConfigurations = Marshaller::Array(sizeof(AUChannelInfo));
constexpr Marshaller kFrequencyResponse = Marshaller::Array(sizeof(AudioUnitFrequencyResponseBin));

constexpr MarshallerRow kRows[] = {
    {kPropertyListMarshaller, {kUnitProperty_ClassInfo, kUnitProperty_ParameterValueStrings}},
    {kFloat64Marshaller, {kUnitProperty_SampleRate, kUnitProperty_Latency, kUnitProperty_TailTime}},
    {kUInt32ArrayMarshaller, {kUnitProperty_ParameterList, kUnitProperty_ChannelLayoutTags}},
    {kParameterInfo, {kUnitProperty_ParameterInfo}},
    {kStreamDescriptionMarshaller, {kUnitProperty_StreamFormat}},
    {kUInt32Marshaller,
     {kUnitProperty_ElementCount, kUnitProperty_MaximumFramesPerSlice, kUnitProperty_Bypass,
      kUnitProperty_LastRenderError, kUnitProperty_RenderQuality, kUnitProperty_InPlaceProcessing,
      kUnitProperty_ShouldAllocateBuffer, kUnitProperty_NumberOfBands, kUnitProperty_MaximumNumberOfBands}},
    {kChannelConfigurations, {kUnitProperty_ChannelConfigurations}},
    {kChannelLayoutMarshaller, {kUnitProperty_ChannelLayout}},
    {kPresets, {kUnitProperty_FactoryPresets}},
    {kStringMarshaller, {kUnitProperty_ElementName}},
    {kPreset, {kUnitProperty_PresentPreset}},
    {kHistoryInfo, {kUnitProperty_ParameterHistoryInfo}},
    {kFrequencyResponse, {kUnitProperty_FrequencyResponse}},
};

}  // namespace

const Marshaller* AUPropertyMarshaller(UInt32 propertyID) { return FindMarshaller(kRows, propertyID); }
