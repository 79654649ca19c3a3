#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <type_traits>

#include "platform/hardware/AudioHardware.h"
#include "platform/runtime/QLRef.h"

/// Where the value of a property goes. Without data only its size is asked for.
class PropertyReply {
 public:
  PropertyReply(UInt32& size, void* data) : mSize(size), mData(data) {}

  template <class T>
  OSStatus Give(const T& value) {
    return GiveList(std::span(&value, 1));
  }

  template <class T, size_t count>
  OSStatus GiveList(std::span<T, count> values) {
    static_assert(std::is_trivially_copyable_v<T>);
    const auto size = static_cast<UInt32>(values.size_bytes());
    mSize = mData ? std::min(mSize, size) : size;
    if (mData && mSize) std::memcpy(mData, values.data(), mSize);
    return 0;
  }

  /// Hands over what the function makes; a caller without room for a reference gets none.
  template <class Make>
  OSStatus GiveObject(Make make) {
    if (!mData) return Give(QLTypeRef());
    return mSize < sizeof(QLTypeRef) ? kHardwareError_PropertySize : Give(make());
  }

  /// The caller's data hold a translation: the function tells the object that belongs to the string. 0 is none.
  template <class Find>
  OSStatus Translate(Find find) {
    if (!mData) return Give(ValueTranslation());
    ValueTranslation translation;
    if (mSize < sizeof translation) return kHardwareError_PropertySize;
    std::memcpy(&translation, mData, sizeof translation);
    QLStringRef text;
    if (!translation.input || translation.inputSize != sizeof text) return kHardwareError_PropertySize;
    if (!translation.output || translation.outputSize < sizeof(HardwareObject)) return kHardwareError_PropertySize;
    std::memcpy(&text, translation.input, sizeof text);
    const HardwareObject object = find(text);
    if (!object) return kHardwareError_UnknownObject;
    std::memcpy(translation.output, &object, sizeof object);
    translation.outputSize = sizeof object;
    return Give(translation);
  }

 private:
  UInt32& mSize;
  void* const mData;
};

/// A new value. Its size is the row's, where that has one.
class PropertyValue {
 public:
  PropertyValue(UInt32 size, const void* data) : mBytes(static_cast<const std::byte*>(data), data ? size : 0) {}

  std::span<const std::byte> Bytes() const { return mBytes; }
  template <class T>
  T As() const {
    T value;
    std::memcpy(&value, mBytes.data(), sizeof value);
    return value;
  }

 private:
  const std::span<const std::byte> mBytes;
};

/// Scopes in which a property exists, to be combined.
enum PropertyScopes : UInt32 { kInGlobal = 1, kInInput = 2, kInOutput = 4 };

/// One property of a class of objects.
template <class Object>
struct HardwarePropertyRow {
  UInt32 selector;
  UInt32 scopes;
  OSStatus (Object::*get)(UInt32 scope, PropertyReply& reply) const;  // null: write only
  OSStatus (Object::*set)(const PropertyValue& value) = nullptr;      // null: read only
  UInt32 setSize = 0;                                                 // of every new value; 0 when it varies
};

template <class Object, size_t kRows>
const HardwarePropertyRow<Object>* FindProperty(const HardwarePropertyRow<Object> (&rows)[kRows],
                                                const AudioObjectPropertyAddress& address) {
  UInt32 scope = 0;
  if (address.scope == kHardwareScope_Global) scope = kInGlobal;
  if (address.scope == kHardwareScope_Input) scope = kInInput;
  if (address.scope == kHardwareScope_Output) scope = kInOutput;
  const auto row = std::ranges::find_if(
      rows, [&](const auto& each) { return each.selector == address.selector && (each.scopes & scope); });
  return row == std::end(rows) || address.element != kHardwareElement_Whole ? nullptr : row;
}

template <class Object, size_t kRows>
OSStatus GetProperty(const HardwarePropertyRow<Object> (&rows)[kRows], const Object& object,
                     const AudioObjectPropertyAddress& address, PropertyReply& reply) {
  const auto* row = FindProperty(rows, address);
  return row && row->get ? (object.*row->get)(address.scope, reply) : kHardwareError_UnknownProperty;
}

template <class Object, size_t kRows>
OSStatus SetProperty(const HardwarePropertyRow<Object> (&rows)[kRows], Object& object,
                     const AudioObjectPropertyAddress& address, const PropertyValue& value) {
  const auto* row = FindProperty(rows, address);
  if (!row) return kHardwareError_UnknownProperty;
  if (!row->set) return kHardwareError_NotSettable;
  if (row->setSize && value.Bytes().size() != row->setSize) return kHardwareError_PropertySize;
  return (object.*row->set)(value);
}
