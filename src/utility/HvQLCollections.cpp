#include "utility/HvQLCollections.h"

#include <utility>

namespace {

QLRef NewNumber(SInt32 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &value)); }

template <class Value>
bool Read(QLTypeRef object, QLNumberType type, Value& value) {
  return QLNumberGetValue(object, type, &value);
}

}  // namespace

UInt32 HvQLString::GetStringByteLength(QLStringRef string, QLStringEncoding encoding) {
  size_t length;
  QLStringGetBytes(string, encoding, 0, nullptr, 0, &length);
  return static_cast<UInt32>(length);
}

void HvQLString::GetCString(QLStringRef string, char* buffer, UInt32& size, QLStringEncoding encoding) {
  if (size == 0) return;
  size_t length;
  QLStringGetBytes(string, encoding, 0, buffer, size - 1, &length);
  buffer[length] = 0;
  size = static_cast<UInt32>(length + 1);
}

std::string HvQLString::GetText(QLStringRef string, QLStringEncoding encoding) {
  std::string text(GetStringByteLength(string, encoding), 0);
  size_t length;
  QLStringGetBytes(string, encoding, 0, text.data(), text.size(), &length);
  return text;
}

void HvQLWrapper::Clear() {
  const QLTypeRef object = std::exchange(mObject, nullptr);
  if (mRelease) QLRelease(object);
}

void HvQLWrapper::Show(QLTypeRef object) {
  mObject = mRelease ? QLRetain(object) : object;
  mMutable = false;
}

bool HvQLDictionary::AddQLType(const HvQLKey& key, QLTypeRef value) {
  return CanChange() && value && key && QLDictionarySetValue(Get(), key, value);
}

bool HvQLDictionary::AddCString(const HvQLKey& key, const char* text) {
  const size_t length = text ? std::char_traits<char>::length(text) : 0;
  return text && AddQLType(key, QLRef::Adopt(QLStringCreateWithBytes(text, length, kQLEncoding_ASCII)));
}

bool HvQLDictionary::AddSInt32(const HvQLKey& key, SInt32 value) { return AddQLType(key, NewNumber(value)); }

bool HvQLDictionary::AddUInt64(const HvQLKey& key, UInt64 value) {
  return AddQLType(key, QLRef::Adopt(QLNumberCreate(kQLNumber_SInt64, &value)));
}

bool HvQLDictionary::AddFloat32(const HvQLKey& key, Float32 value) {
  return AddQLType(key, QLRef::Adopt(QLNumberCreate(kQLNumber_Float32, &value)));
}

bool HvQLDictionary::GetObject(const HvQLKey& key, QLTypeID type, QLTypeRef& value) const {
  const QLTypeRef found = QLDictionaryGetValue(Get(), key);
  if (QLGetTypeID(found) != type) return false;
  value = found;
  return true;
}

bool HvQLDictionary::GetSInt32(const HvQLKey& key, SInt32& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt32, value);
}
bool HvQLDictionary::GetUInt32(const HvQLKey& key, UInt32& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt32, value);
}
bool HvQLDictionary::GetUInt64(const HvQLKey& key, UInt64& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt64, value);
}
bool HvQLDictionary::GetFloat32(const HvQLKey& key, Float32& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_Float32, value);
}

bool HvQLDictionary::GetBool(const HvQLKey& key, bool& value) const {
  const QLTypeRef found = QLDictionaryGetValue(Get(), key);
  if (QLGetTypeID(found) == kQLType_Boolean) return value = QLBooleanGetValue(found), true;
  SInt32 number;
  if (!Read(found, kQLNumber_SInt32, number)) return false;
  value = number != 0;
  return true;
}

bool HvQLDictionary::GetHvQLDictionary(const HvQLKey& key, HvQLDictionary& value) const {
  const QLRef found = QLRef::Retain(QLDictionaryGetValue(Get(), key));  // the wrapper may hold this dictionary
  value.Clear();
  if (QLGetTypeID(found) != kQLType_Dictionary) return false;
  value.Show(found);
  return true;
}

bool HvQLDictionary::GetHvQLArray(const HvQLKey& key, HvQLArray& value) const {
  const QLRef found = QLRef::Retain(QLDictionaryGetValue(Get(), key));
  value.Clear();
  if (QLGetTypeID(found) != kQLType_Array) return false;
  value.Show(found);
  return true;
}

bool HvQLArray::AppendUInt32(UInt32 value) { return AppendQLType(NewNumber(static_cast<SInt32>(value))); }

bool HvQLArray::GetUInt32(UInt32 index, UInt32& value) const {
  return Read(QLArrayGetValueAtIndex(Get(), index), kQLNumber_SInt32, value);
}

bool HvQLArray::GetDictionary(UInt32 index, QLDictionaryRef& value) const {
  const QLTypeRef found = QLArrayGetValueAtIndex(Get(), index);
  if (QLGetTypeID(found) != kQLType_Dictionary) return false;
  value = found;
  return true;
}

bool HvQLArray::GetHvQLDictionary(UInt32 index, HvQLDictionary& value) const {
  const QLRef found = QLRef::Retain(QLArrayGetValueAtIndex(Get(), index));
  value.Clear();
  if (QLGetTypeID(found) != kQLType_Dictionary) return false;
  value.Show(found);
  return true;
}

namespace {

QLStringRef DescribePointer(const void* pointer) {
  return QLStringCreateWithFormat("<%lX>", reinterpret_cast<unsigned long>(pointer));
}

}  // namespace

const QLCallbacks kCPtrKeyCallbacks = {nullptr, nullptr, DescribePointer, nullptr, nullptr};
const QLCallbacks kCPtrValueCallbacks = {nullptr, nullptr, DescribePointer, nullptr, nullptr};
