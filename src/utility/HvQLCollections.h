#pragma once

#include <string>
#include <utility>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"

class HvQLArray;

/// Strings as C text.
struct HvQLString {
  /// How many bytes the whole string takes, without a 0 at its end.
  static UInt32 GetStringByteLength(QLStringRef string, QLStringEncoding encoding);
  /// Fills what fits and ends it with a 0. The size goes in as the buffer's and comes out with the 0 counted.
  static void GetCString(QLStringRef string, char* buffer, UInt32& size, QLStringEncoding encoding);
  /// The whole string.
  static std::string GetText(QLStringRef string, QLStringEncoding encoding);
};

/// A dictionary key: a string object, or a text that becomes one.
class HvQLKey {
 public:
  HvQLKey(QLStringRef string) : mString(QLRef::Retain(string)) {}
  HvQLKey(const QLRef& string) : mString(string) {}
  HvQLKey(const char* text) : mString(QLRef::Adopt(QLStringCreateWithUTF8(text))) {}
  operator QLStringRef() const { return mString; }

 private:
  QLRef mString;
};

/// What the wrappers of dictionaries and arrays share: an object that they may own and may change.
template <QLReference Reference>
class HvQLWrapper {
 public:
  HvQLWrapper(const HvQLWrapper&) = delete;
  HvQLWrapper& operator=(const HvQLWrapper&) = delete;

  /// Not retained for the caller.
  Reference Get() const { return mObject; }

 protected:
  HvQLWrapper(Reference object, bool releaseAtEnd, bool isMutable)
      : mObject(object), mRelease(releaseAtEnd), mMutable(isMutable) {}
  ~HvQLWrapper() { Clear(); }

  bool CanChange() const { return mMutable && mObject; }
  void Clear() {
    const Reference object = std::exchange(mObject, nullptr);
    if (mRelease) QLRelease(object);
  }
  /// Shows another object in place of its own, and leaves it unchanged. False for an object of another type.
  bool Show(QLTypeRef object) {
    const QLRef found = QLRef::Retain(object);  // its own may hold this one
    Clear();
    mObject = QLAs<Reference>(found);
    if (mRelease) QLRetain(mObject);
    mMutable = false;
    return mObject != nullptr;
  }

 private:
  Reference mObject;
  const bool mRelease;
  bool mMutable;
};

/// Reads and writes a dictionary by type. A get answers false, and leaves its output, for a missing key and
/// for a value of another type; an add for a dictionary that is missing or not to be changed.
class HvQLDictionary : public HvQLWrapper<QLDictionaryRef> {
 public:
  /// A new dictionary.
  HvQLDictionary() : HvQLDictionary(QLDictionaryCreateMutable(&kQLObjectCallbacks, &kQLObjectCallbacks), true, true) {}
  HvQLDictionary(QLDictionaryRef dictionary, bool releaseAtEnd, bool isMutable)
      : HvQLWrapper(dictionary, releaseAtEnd, isMutable) {}

  bool HasKey(const HvQLKey& key) const { return QLDictionaryContainsKey(Get(), key); }
  UInt32 Size() const { return static_cast<UInt32>(QLDictionaryGetCount(Get())); }
  /// The array has room for Size() keys.
  void GetKeys(const void** keys) const { QLDictionaryGetKeysAndValues(Get(), keys, nullptr); }

  bool AddQLType(const HvQLKey& key, QLTypeRef value);
  bool AddString(const HvQLKey& key, QLStringRef value) { return AddQLType(key, value); }
  bool AddArray(const HvQLKey& key, QLArrayRef value) { return AddQLType(key, value); }
  bool AddDictionary(const HvQLKey& key, QLDictionaryRef value) { return AddQLType(key, value); }
  bool AddData(const HvQLKey& key, QLDataRef value) { return AddQLType(key, value); }
  bool AddURL(const HvQLKey& key, QLURLRef value) { return AddQLType(key, value); }
  /// ASCII.
  bool AddCString(const HvQLKey& key, const char* text);
  bool AddBool(const HvQLKey& key, bool value) { return AddQLType(key, QLBooleanGet(value)); }
  bool AddSInt32(const HvQLKey& key, SInt32 value);
  bool AddUInt32(const HvQLKey& key, UInt32 value) { return AddSInt32(key, static_cast<SInt32>(value)); }
  bool AddUInt64(const HvQLKey& key, UInt64 value);
  bool AddFloat32(const HvQLKey& key, Float32 value);
  bool AddFloat64(const HvQLKey& key, Float64 value);

  /// Objects that are got are not retained.
  bool GetString(const HvQLKey& key, QLStringRef& value) const { return GetObject(key, value); }
  bool GetArray(const HvQLKey& key, QLArrayRef& value) const { return GetObject(key, value); }
  bool GetDictionary(const HvQLKey& key, QLDictionaryRef& value) const { return GetObject(key, value); }
  bool GetSInt32(const HvQLKey& key, SInt32& value) const;
  bool GetUInt32(const HvQLKey& key, UInt32& value) const;
  bool GetUInt64(const HvQLKey& key, UInt64& value) const;
  bool GetFloat32(const HvQLKey& key, Float32& value) const;
  bool GetFloat64(const HvQLKey& key, Float64& value) const;
  /// Also a number, which is true unless it is 0.
  bool GetBool(const HvQLKey& key, bool& value) const;
  /// The wrapper lets go of what it has in any case.
  bool GetHvQLDictionary(const HvQLKey& key, HvQLDictionary& value) const;
  bool GetHvQLArray(const HvQLKey& key, HvQLArray& value) const;

 private:
  friend class HvQLArray;
  template <QLReference Object>
  bool GetObject(const HvQLKey& key, Object& value) const {
    const auto found = QLAs<Object>(QLDictionaryGetValue(Get(), key));
    if (!found) return false;
    value = found;
    return true;
  }
};

/// A dictionary of somebody else's, to read.
class HvDictionary : public HvQLDictionary {
 public:
  explicit HvDictionary(QLDictionaryRef dictionary) : HvQLDictionary(dictionary, false, false) {}
};

/// The same for arrays; a bad index is answered like a missing key.
class HvQLArray : public HvQLWrapper<QLArrayRef> {
 public:
  /// A new array.
  HvQLArray() : HvQLArray(QLArrayCreateMutable(&kQLObjectCallbacks), true, true) {}
  HvQLArray(QLArrayRef array, bool releaseAtEnd, bool isMutable) : HvQLWrapper(array, releaseAtEnd, isMutable) {}

  UInt32 Size() const { return static_cast<UInt32>(QLArrayGetCount(Get())); }

  bool AppendQLType(QLTypeRef value) { return CanChange() && value && QLArrayAppendValue(Get(), value); }
  bool AppendDictionary(QLDictionaryRef value) { return AppendQLType(value); }
  bool AppendUInt32(UInt32 value);

  bool GetUInt32(UInt32 index, UInt32& value) const;
  bool GetDictionary(UInt32 index, QLDictionaryRef& value) const;
  bool GetHvQLDictionary(UInt32 index, HvQLDictionary& value) const;

 private:
  friend class HvQLDictionary;
};

/// For dictionaries of plain pointers that should print as such.
extern const QLCallbacks kCPtrKeyCallbacks;
extern const QLCallbacks kCPtrValueCallbacks;
