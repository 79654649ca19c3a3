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

  /// The objects belong to whoever has copied the value.
  void DetachQLObjects();
  /// Copies as much as there is room for, and hands the objects over with a whole value. False when it was cut.
  bool CopyTo(void* data, UInt32& ioSize);

 private:
  std::vector<UInt8> mBytes;
  std::vector<QLRef> mObjects;
};

/// How one kind of property value travels between processes.
class Marshaller {
 public:
  /// The value's bytes, as a property call has them, become data to send.
  virtual OSStatus Serialize(ByteSpan value, QLRef& outData) const = 0;
  virtual OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const = 0;

  /// Strings are their number of UTF-16 units and the units; a null string is the number 0xFFFFFFFF.
  static void writeQLString(HvSerializer& data, QLStringRef string);
  /// False when the data ends too soon.
  static bool readQLString(HvDeserializer& data, QLRef& outString);

 protected:
  ~Marshaller() = default;
};

/// A value of a fixed size.
class SingleMarshaller final : public Marshaller {
 public:
  explicit constexpr SingleMarshaller(size_t size) : mSize(size) {}
  OSStatus Serialize(ByteSpan value, QLRef& outData) const override;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const override;

 private:
  const size_t mSize;
};

/// Any number of elements of one size.
class ArrayMarshaller final : public Marshaller {
 public:
  explicit constexpr ArrayMarshaller(size_t elementSize) : mElementSize(elementSize) {}
  OSStatus Serialize(ByteSpan value, QLRef& outData) const override;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const override;

 private:
  const size_t mElementSize;
};

class ChannelLayoutMarshaller final : public Marshaller {
 public:
  OSStatus Serialize(ByteSpan value, QLRef& outData) const override;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const override;
};

/// A reference to a string.
class StringMarshaller final : public Marshaller {
 public:
  OSStatus Serialize(ByteSpan value, QLRef& outData) const override;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const override;
};

/// A reference to a property list, which travels as XML.
class PropertyListMarshaller final : public Marshaller {
 public:
  OSStatus Serialize(ByteSpan value, QLRef& outData) const override;
  OSStatus Deserialize(ByteSpan data, MarshalledValue& outValue) const override;
};

/// The kinds that all families of properties use.
inline constexpr SingleMarshaller kUInt32Marshaller{sizeof(UInt32)};
inline constexpr SingleMarshaller kFloat64Marshaller{sizeof(Float64)};
inline constexpr SingleMarshaller kStreamDescriptionMarshaller{sizeof(AudioStreamBasicDescription)};
inline constexpr ArrayMarshaller kUInt32ArrayMarshaller{sizeof(UInt32)};
inline constexpr ChannelLayoutMarshaller kChannelLayoutMarshaller;
inline constexpr StringMarshaller kStringMarshaller;
inline constexpr PropertyListMarshaller kPropertyListMarshaller;

/// The properties of one kind, in the table of a family.
struct MarshallerRow {
  const Marshaller& marshaller;
  std::initializer_list<UInt32> properties;
};
/// Null for a property that is in no row: it cannot travel.
const Marshaller* FindMarshaller(std::span<const MarshallerRow> rows, UInt32 propertyID);

/// For the properties of queues, converters and voice I/O.
const Marshaller* AQGetPropertyMarshaller(UInt32 propertyID);
