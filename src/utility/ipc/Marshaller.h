#pragma once

#include <initializer_list>
#include <vector>

#include "utility/ipc/HvSerializer.h"

enum MarshalStatus : OSStatus {
  kMarshal_OK = 0,
  kMarshal_BadValue = 1,  // of another size, cut short, or nothing that can travel
};

/// The value of a property as it came from another process. The objects that it refers to go with it, unless they
/// are handed over.
class MarshalledValue {
 public:
  ByteSpan Bytes() const { return mBytes; }
  void SetBytes(ByteSpan bytes) { mBytes.assign(bytes.begin(), bytes.end()); }
  /// The value is a reference to the object, or null.
  void SetObject(QLRef object);
  /// Its bytes refer to the object.
  void Keep(QLRef object) { mObjects.push_back(std::move(object)); }

  /// The objects belong to whoever has copied the value.
  void DetachQLObjects();
  /// Copies as much as there is room for, and hands the objects over with a whole value. False when it was cut.
  bool CopyTo(void* data, UInt32& ioSize);

 private:
  std::vector<UInt8> mBytes;
  std::vector<QLRef> mObjects;
};

/// How one kind of property value travels between processes: both directions, and the size that they work in.
class Marshaller {
 public:
  using Serializer = OSStatus (*)(ByteSpan value, size_t unit, QLRef& outData);
  using Deserializer = OSStatus (*)(ByteSpan data, size_t unit, MarshalledValue& outValue);
  /// Takes over the references in a value.
  using Adopter = std::vector<QLRef> (*)(ByteSpan value);

  constexpr Marshaller(Serializer serialize, Deserializer deserialize, size_t unit = 1, size_t valueSize = 0)
      : valueSize(valueSize), mSerialize(serialize), mDeserialize(deserialize), mUnit(unit) {}
  /// A value that refers to objects.
  constexpr Marshaller(Serializer serialize, Deserializer deserialize, Adopter adopt, size_t valueSize = 0)
      : valueSize(valueSize), mSerialize(serialize), mDeserialize(deserialize), mAdopt(adopt) {}

  /// A value of a fixed size.
  static constexpr Marshaller Single(size_t size) { return {SerializeSingle, DeserializeSingle, size, size}; }
  /// Any number of elements of one size.
  static constexpr Marshaller Array(size_t elementSize) { return {SerializeArray, DeserializeArray, elementSize}; }
  static constexpr Marshaller ChannelLayout() { return {SerializeLayout, DeserializeLayout}; }
  // References to objects. Property lists travel as XML.
  static constexpr Marshaller String() {
    return {SerializeString, DeserializeString, AdoptReference, sizeof(QLStringRef)};
  }
  static constexpr Marshaller PropertyList() {
    return {SerializePropertyList, DeserializePropertyList, AdoptReference, sizeof(QLTypeRef)};
  }

  /// Of every value, or 0 when it varies.
  const size_t valueSize;

  /// The value's bytes, as a property call has them, become data to send.
  OSStatus Serialize(ByteSpan value, QLRef& outData) const { return mSerialize(value, mUnit, outData); }
  /// The same for a value that a property call has just given: its objects are released. No more than the capacity
  /// travels, so that of an object's reference either all does or nothing.
  OSStatus SerializeOwned(ByteSpan value, QLRef& outData, size_t capacity = SIZE_MAX) const;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const { return mDeserialize(data, mUnit, outValue); }

  /// Strings are their number of UTF-16 units and the units; a null string is the number 0xFFFFFFFF.
  static void writeQLString(HvSerializer& data, QLStringRef string);
  /// False when the data ends too soon.
  static bool readQLString(HvDeserializer& data, QLRef& outString);

  /// For a value that is a reference.
  static std::vector<QLRef> AdoptReference(ByteSpan value);

 private:
  static OSStatus SerializeSingle(ByteSpan value, size_t size, QLRef& outData);
  static OSStatus DeserializeSingle(ByteSpan data, size_t size, MarshalledValue& outValue);
  static OSStatus SerializeArray(ByteSpan value, size_t elementSize, QLRef& outData);
  static OSStatus DeserializeArray(ByteSpan data, size_t elementSize, MarshalledValue& outValue);
  static OSStatus SerializeLayout(ByteSpan value, size_t, QLRef& outData);
  static OSStatus DeserializeLayout(ByteSpan data, size_t, MarshalledValue& outValue);
  static OSStatus SerializeString(ByteSpan value, size_t, QLRef& outData);
  static OSStatus DeserializeString(ByteSpan data, size_t, MarshalledValue& outValue);
  static OSStatus SerializePropertyList(ByteSpan value, size_t, QLRef& outData);
  static OSStatus DeserializePropertyList(ByteSpan data, size_t, MarshalledValue& outValue);

  const Serializer mSerialize;
  const Deserializer mDeserialize;
  const Adopter mAdopt = nullptr;
  const size_t mUnit = 1;
};

/// The kinds that all families of properties use.
inline constexpr Marshaller kUInt32Marshaller = Marshaller::Single(sizeof(UInt32));
inline constexpr Marshaller kFloat64Marshaller = Marshaller::Single(sizeof(Float64));
inline constexpr Marshaller kStreamDescriptionMarshaller = Marshaller::Single(sizeof(AudioStreamBasicDescription));
inline constexpr Marshaller kUInt32ArrayMarshaller = Marshaller::Array(sizeof(UInt32));
inline constexpr Marshaller kChannelLayoutMarshaller = Marshaller::ChannelLayout();
inline constexpr Marshaller kStringMarshaller = Marshaller::String();
inline constexpr Marshaller kPropertyListMarshaller = Marshaller::PropertyList();

/// The properties of one kind, in the table of a family.
struct MarshallerRow {
  const Marshaller& marshaller;
  std::initializer_list<UInt32> properties;
};
/// Null for a property that is in no row: it cannot travel.
const Marshaller* FindMarshaller(std::span<const MarshallerRow> rows, UInt32 propertyID);

/// For the properties of queues, converters and voice I/O.
const Marshaller* AQGetPropertyMarshaller(UInt32 propertyID);
