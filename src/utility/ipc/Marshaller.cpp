#include "utility/ipc/Marshaller.h"

#include <algorithm>
#include <new>

#include "Quillon/QLPropertyList.h"
#include "Quillon/QLString.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

constexpr UInt32 kNullString = 0xFFFFFFFF;

OSStatus CopyData(ByteSpan bytes, QLRef& outData) {
  outData = QLRef::Adopt(QLDataCreate(bytes.data(), bytes.size()));
  if (!outData) throw std::bad_alloc();
  return kMarshal_OK;
}

/// The reference that is the whole value.
template <class Reference>
bool ReadReference(ByteSpan value, Reference& outObject) {
  if (value.size() != sizeof outObject) return false;
  std::memcpy(&outObject, value.data(), sizeof outObject);
  return true;
}

}  // namespace

// The record has no gaps, so it travels as it is, without what may follow it.
OSStatus Marshaller::DeserializeLayout(ByteSpan data, size_t, MarshalledValue& outValue) {
  if (!IsWholeChannelLayout(data.data(), data.size())) return kMarshal_BadValue;
  const auto descriptions = LoadNative<UInt32>(data.data() + offsetof(AudioChannelLayout, numberChannelDescriptions));
  outValue.SetBytes(data.first(AudioChannelLayoutSize(descriptions)));
  return kMarshal_OK;
}

OSStatus Marshaller::SerializeLayout(ByteSpan value, size_t, QLRef& outData) {
  MarshalledValue layout;
  const OSStatus status = DeserializeLayout(value, 0, layout);
  return status == kMarshal_OK ? CopyData(layout.Bytes(), outData) : status;
}

OSStatus Marshaller::SerializeString(ByteSpan value, size_t, QLRef& outData) {
  QLStringRef string;
  if (!ReadReference(value, string)) return kMarshal_BadValue;
  HvSerializer data;
  writeQLString(data, string);
  outData = data.GetData();
  return kMarshal_OK;
}

OSStatus Marshaller::DeserializeString(ByteSpan data, size_t, MarshalledValue& outValue) {
  HvDeserializer fields(data.data(), data.size());
  QLRef string;
  if (!readQLString(fields, string)) return kMarshal_BadValue;
  outValue.SetObject(std::move(string));
  return kMarshal_OK;
}

OSStatus Marshaller::SerializePropertyList(ByteSpan value, size_t, QLRef& outData) {
  QLTypeRef object;
  if (!ReadReference(value, object)) return kMarshal_BadValue;
  if (!object) return CopyData({}, outData);
  outData = QLRef::Adopt(QLPropertyListCreateData(object, kQLPropertyList_XML, 0));
  return outData ? kMarshal_OK : kMarshal_BadValue;
}

OSStatus Marshaller::DeserializePropertyList(ByteSpan data, size_t, MarshalledValue& outValue) {
  const QLRef bytes = QLRef::Adopt(QLDataCreateWithBytesNoCopy(data.data(), data.size()));
  outValue.SetObject(QLRef::Adopt(QLPropertyListCreateWithData(bytes, 0, nullptr)));
  return kMarshal_OK;
}

OSStatus Marshaller::SerializeOwned(ByteSpan value, QLRef& outData, size_t capacity) const {
  const std::vector<QLRef> owned = mAdopt ? mAdopt(value) : std::vector<QLRef>{};
  return Serialize(value.first(std::min(value.size(), capacity)), outData);
}

std::vector<QLRef> Marshaller::AdoptReference(ByteSpan value) {
  QLTypeRef object;
  if (!ReadReference(value, object)) return {};
  return {QLRef::Adopt(object)};
}

void MarshalledValue::SetObject(QLRef object) {
  const QLTypeRef reference = object;
  mObjects.push_back(std::move(object));
  SetBytes({reinterpret_cast<const UInt8*>(&reference), sizeof reference});
}

void MarshalledValue::DetachQLObjects() {
  for (QLRef& object : mObjects) (void)object.Release();
  mObjects.clear();
}

bool MarshalledValue::CopyTo(void* data, UInt32& ioSize) {
  ioSize = static_cast<UInt32>(std::min<size_t>(ioSize, mBytes.size()));
  if (ioSize > 0) std::memcpy(data, mBytes.data(), ioSize);
  if (ioSize < mBytes.size()) return false;
  DetachQLObjects();
  return true;
}

void Marshaller::writeQLString(HvSerializer& data, QLStringRef string) {
  std::vector<UInt16> units(QLStringGetLength(string));
  const UInt32 count = string ? static_cast<UInt32>(units.size()) : kNullString;
  data.write(&count, sizeof count, sizeof count);
  QLStringGetCharacters(string, 0, units.size(), units.data());
  data.write(units.data(), units.size() * sizeof units[0], 0);
}

bool Marshaller::readQLString(HvDeserializer& data, QLRef& outString) {
  outString = {};
  UInt32 count;
  if (!data.read(&count, sizeof count, sizeof count)) return false;
  if (static_cast<SInt32>(count) < 0) return true;
  const void* units = data.getAndAdvanceReadPtr(size_t{count} * sizeof(UInt16), 0);
  if (!units) return false;
  outString = QLRef::Adopt(QLStringCreateWithCharacters(static_cast<const UInt16*>(units), count));
  return true;
}

OSStatus Marshaller::SerializeSingle(ByteSpan value, size_t size, QLRef& outData) {
  return value.size() == size ? CopyData(value, outData) : kMarshal_BadValue;
}

OSStatus Marshaller::DeserializeSingle(ByteSpan data, size_t size, MarshalledValue& outValue) {
  if (data.size() < size) return kMarshal_BadValue;
  outValue.SetBytes(data.first(size));
  return kMarshal_OK;
}

OSStatus Marshaller::SerializeArray(ByteSpan value, size_t, QLRef& outData) { return CopyData(value, outData); }

OSStatus Marshaller::DeserializeArray(ByteSpan data, size_t elementSize, MarshalledValue& outValue) {
  outValue.SetBytes(data.first(data.size() - data.size() % elementSize));
  return kMarshal_OK;
}

const Marshaller* FindMarshaller(std::span<const MarshallerRow> rows, UInt32 propertyID) {
  for (const MarshallerRow& row : rows) {
    if (std::ranges::find(row.properties, propertyID) != row.properties.end()) return &row.marshaller;
  }
  return nullptr;
}
