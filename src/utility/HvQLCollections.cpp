/*
 * Moves values between C types and the objects held in dictionaries, arrays and strings. The typed
 * adds wrap their value in a new object, held by a temporary QLRef, and pass it through AddQLType
 * or AppendQLType, where the checks are made. The gets look an object up and leave it to Read,
 * QLAs or the wrapper's Show to turn down one of another type.
 */
#include "utility/HvQLCollections.h"

namespace {

QLRef NewNumber(SInt32 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &value)); }

template <class Value>
bool Read(QLTypeRef object, QLNumberType type, Value& value) {
  // A missing value or one of another type comes out of QLAs as null; the typed gets rely on this
  // call to answer false for it.
  return QLNumberGetValue(QLAs<QLNumberRef>(object), type, &value);
}

}  // namespace

UInt32 HvQLString::GetStringByteLength(QLStringRef string, QLStringEncoding encoding) {
  size_t length;
  // Without a buffer the call only measures.
  QLStringGetBytes(string, encoding, 0, nullptr, 0, &length);
  return static_cast<UInt32>(length);
}

void HvQLString::GetCString(QLStringRef string, char* buffer, UInt32& size, QLStringEncoding encoding) {
  // There is no room even for the 0, and size - 1 below would wrap around to the largest UInt32.
  if (size == 0) return;
  size_t length;
  // One byte is kept back for the 0: a buffer of 8 takes up to 7 bytes of text, and a text of 5
  // bytes comes out with a size of 6.
  QLStringGetBytes(string, encoding, 0, buffer, size - 1, &length);
  buffer[length] = 0;
  size = static_cast<UInt32>(length + 1);
}

std::string HvQLString::GetText(QLStringRef string, QLStringEncoding encoding) {
  // Measured first, so that the second call has room for the whole text.
  std::string text(GetStringByteLength(string, encoding), 0);
  size_t length;
  QLStringGetBytes(string, encoding, 0, text.data(), text.size(), &length);
  return text;
}

bool HvQLDictionary::AddQLType(const HvQLKey& key, QLTypeRef value) {
  // Tested from left to right, so the set call is reached only with a dictionary that may change,
  // a value and a key.
  return CanChange() && value && key && QLDictionarySetValue(Get(), key, value);
}

bool HvQLDictionary::AddCString(const HvQLKey& key, const char* text) {
  const size_t length = text ? std::char_traits<char>::length(text) : 0;
  return text && AddQLType(key, QLRef::Adopt(QLStringCreateWithBytes(text, length, kQLEncoding_ASCII)));
}

bool HvQLDictionary::AddSInt32(const HvQLKey& key, SInt32 value) { return AddQLType(key, NewNumber(value)); }

bool HvQLDictionary::AddUInt64(const HvQLKey& key, UInt64 value) {
  // The 64 bits are stored as a signed number: the largest UInt64 goes in as -1, and GetUInt64
  // reads the same bits back.
  return AddQLType(key, QLRef::Adopt(QLNumberCreate(kQLNumber_SInt64, &value)));
}

bool HvQLDictionary::AddFloat32(const HvQLKey& key, Float32 value) {
  return AddQLType(key, QLRef::Adopt(QLNumberCreate(kQLNumber_Float32, &value)));
}

bool HvQLDictionary::AddFloat64(const HvQLKey& key, Float64 value) {
  return AddQLType(key, QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &value)));
}

bool HvQLDictionary::GetSInt32(const HvQLKey& key, SInt32& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt32, value);
}
bool HvQLDictionary::GetUInt32(const HvQLKey& key, UInt32& value) const {
  // Undoes the cast in AddUInt32: 4294967295 was stored as -1 and comes out whole.
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt32, value);
}
bool HvQLDictionary::GetUInt64(const HvQLKey& key, UInt64& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_SInt64, value);
}
bool HvQLDictionary::GetFloat32(const HvQLKey& key, Float32& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_Float32, value);
}
bool HvQLDictionary::GetFloat64(const HvQLKey& key, Float64& value) const {
  return Read(QLDictionaryGetValue(Get(), key), kQLNumber_Float64, value);
}

bool HvQLDictionary::GetBool(const HvQLKey& key, bool& value) const {
  const QLTypeRef found = QLDictionaryGetValue(Get(), key);
  // The comma expression stores the boolean and then answers true, also when the stored value is
  // false.
  if (const auto boolean = QLAs<QLBooleanRef>(found)) return value = QLBooleanGetValue(boolean), true;
  SInt32 number;
  if (!Read(found, kQLNumber_SInt32, number)) return false;
  value = number != 0;
  return true;
}

bool HvQLDictionary::GetHvQLDictionary(const HvQLKey& key, HvQLDictionary& value) const {
  // When nothing suitable is found, the wrapper ends up empty and read-only.
  return value.Show(QLDictionaryGetValue(Get(), key));
}

bool HvQLDictionary::GetHvQLArray(const HvQLKey& key, HvQLArray& value) const {
  return value.Show(QLDictionaryGetValue(Get(), key));
}

bool HvQLArray::AppendUInt32(UInt32 value) { return AppendQLType(NewNumber(static_cast<SInt32>(value))); }

bool HvQLArray::GetUInt32(UInt32 index, UInt32& value) const {
  return Read(QLArrayGetValueAtIndex(Get(), index), kQLNumber_SInt32, value);
}

bool HvQLArray::GetDictionary(UInt32 index, QLDictionaryRef& value) const {
  const auto found = QLAs<QLDictionaryRef>(QLArrayGetValueAtIndex(Get(), index));
  if (found) value = found;
  return found != nullptr;
}

bool HvQLArray::GetHvQLDictionary(UInt32 index, HvQLDictionary& value) const {
  return value.Show(QLArrayGetValueAtIndex(Get(), index));
}

namespace {

QLStringRef DescribePointer(const void* pointer) {
  // The address in capital hexadecimal digits: 0x1f40 becomes <1F40>.
  return QLStringCreateWithFormat("<%lX>", reinterpret_cast<unsigned long>(pointer));
}

}  // namespace

const QLCallbacks kCPtrKeyCallbacks = {nullptr, nullptr, DescribePointer, nullptr, nullptr};
const QLCallbacks kCPtrValueCallbacks = {nullptr, nullptr, DescribePointer, nullptr, nullptr};
