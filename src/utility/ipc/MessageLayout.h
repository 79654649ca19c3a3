#pragma once

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

#include "platform/ports/MessageMemory.h"
#include "platform/ports/Port.h"
#include "utility/ByteReader.h"
#include "utility/ipc/MIGSubsystem.h"

/// The records that describe messages. The fields lie in a message as they lie in the record:
///
///   #pragma pack(push, 4)
///   struct SetValue : TwoWay<700> {
///     struct In {
///       UInt32 object, property, size;
///       using Carried = Carries<MemoryArgument<&In::size>>;
///     };
///     struct Out {
///       UInt32 changes;
///     };
///   };
///   #pragma pack(pop)
///
///   status = SendRequest<SetValue>(server, {.object = 3, .property = 5}, bytes, out);
///   OSStatus HandleSetValue(OpenObject, const SetValue::In&, ByteSpan value, SetValue::Out&);
///
/// After the fields come what travels beside them, the answer's fields if it has any, and what travels beside those.
/// Requests carry mach_port_t and ByteSpan, answers mach_port_t and MessageMemory.

template <SInt32 Identifier>
struct OneWay {
  static constexpr SInt32 kIdentifier = Identifier;
  static constexpr bool kWantsReply = false;
  struct In {};
  struct Out {};
};

template <SInt32 Identifier>
struct TwoWay : OneWay<Identifier> {
  static constexpr bool kWantsReply = true;
};

/// An array that travels with its count and the elements in use. Named in the record: using Arrays = Variable<&In::x>.
template <class Element, UInt32 Most>
struct VariableArray {
  UInt32 count;
  Element items[Most];
};
template <auto... Members>
struct Variable {};

/// What travels beside the fields, in order.
template <class... Kinds>
struct Carries {};

template <class Function, size_t... Index>
decltype(auto) CallWithIndices(Function&& function, std::index_sequence<Index...>) {
  return function(std::integral_constant<size_t, Index>{}...);
}
/// Calls the function with the positions in the list, as constants.
template <class... Kinds, class Function>
decltype(auto) WithIndices(Carries<Kinds...>, Function&& function) {
  return CallWithIndices(function, std::index_sequence_for<Kinds...>{});
}

/// A right to send. A client owns the one that it receives. A handler has the port as long as it runs, and adds a
/// reference to keep it.
template <PortDisposition Disposition = kPort_CopySend>
struct PortArgument {
  using InRequest = mach_port_t;
  using InReply = mach_port_t;

  template <class Body>
  static void Count(Body&, mach_port_t) {}
  template <class Body>
  static void Write(void* descriptor, Body&, mach_port_t port) {
    const PortDescriptor right = {port, 0, 0, Disposition, kDescriptor_Port};
    std::memcpy(descriptor, &right, sizeof right);
  }
  template <class Body>
  static bool IsSound(const void* descriptor, const Body&) {
    PortDescriptor right;
    std::memcpy(&right, descriptor, sizeof right);
    return right.type == kDescriptor_Port && right.disposition == kPort_MoveSend;
  }
  static mach_port_t Receive(const void* descriptor) { return LoadNative<mach_port_t>(descriptor); }
  static mach_port_t View(const void* descriptor) { return Receive(descriptor); }
  /// What sending does, for an answer within the process.
  static void Hand(mach_port_t port) {
    if (Disposition == kPort_MakeSend) mach_port_insert_right(port);
    if (Disposition == kPort_CopySend) mach_port_mod_refs(port, PortRight::kSend, 1);
  }
  static void EndView(const void* descriptor) { mach_port_mod_refs(Receive(descriptor), PortRight::kSend, -1); }
};

/// Memory, with its number of elements in a field. Servers too have what they receive as long as the handler runs.
template <auto CountField, size_t ElementSize = 1>
struct MemoryArgument {
  using InRequest = ByteSpan;
  using InReply = MessageMemory;

  template <class Body, class Bytes>
  static void Count(Body& fields, const Bytes& bytes) {
    fields.*CountField = static_cast<UInt32>(std::min<size_t>(bytes.size() / ElementSize, UINT32_MAX));
  }
  template <class Body>
  static void Write(void* descriptor, Body& fields, const MessageMemory& memory, bool givenAway) {
    Count(fields, memory);
    // A size that no message can have is refused when the message is sent.
    const auto size = static_cast<UInt32>(std::min<size_t>(memory.size(), UINT32_MAX));
    const MemoryDescriptor region = {memory.Handle(), size, givenAway, 1, 0, kDescriptor_Memory};
    std::memcpy(descriptor, &region, sizeof region);
  }
  template <class Body>
  static bool IsSound(const void* descriptor, const Body& fields) {
    const auto region = Load(descriptor);
    return region.type == kDescriptor_Memory && region.size == UInt64{fields.*CountField} * ElementSize;
  }
  static MessageMemory Receive(const void* descriptor) { return MessageMemory::Adopt(Load(descriptor).handle); }
  static ByteSpan View(const void* descriptor) { return MessageMemory::Find(Load(descriptor).handle); }
  static void Hand(const MessageMemory&) {}
  static void EndView(const void* descriptor) { MessageMemory::Free(Load(descriptor).handle); }

 private:
  static MemoryDescriptor Load(const void* descriptor) {
    MemoryDescriptor region;
    std::memcpy(&region, descriptor, sizeof region);
    return region;
  }
};

/// One direction of a message: a record of fields and what it carries.
template <class Body, bool IsReply>
class MessageLayout {
  template <class Record>
  static auto FindCarried(int) -> typename Record::Carried;
  template <class Record>
  static Carries<> FindCarried(...);
  template <class Record>
  static auto FindArrays(int) -> typename Record::Arrays;
  template <class Record>
  static Variable<> FindArrays(...);

  template <class... Kinds>
  static constexpr size_t Count(Carries<Kinds...>) {
    return sizeof...(Kinds);
  }

 public:
  using Carried = decltype(FindCarried<Body>(0));
  static constexpr size_t kCarried = Count(Carried{});
  static constexpr bool kHasFields = !std::is_empty_v<Body>;
  static constexpr size_t kHeadSize = kCarried  ? kFirstDescriptorOffset + kCarried * kDescriptorSize
                                      : IsReply ? sizeof(MIGErrorReply)
                                                : sizeof(MessageHeader);
  /// A simple reply has its NDR record before the return code.
  static constexpr size_t kFieldsOffset = kHeadSize + (IsReply && !kCarried ? 0 : sizeof(NDRRecord));
  static constexpr size_t kMostBytes = kHasFields ? kFieldsOffset + sizeof(Body) : kHeadSize;
  static_assert(kMostBytes <= kMostMessageBytes);
  static_assert(alignof(Body) <= 4, "put the records between #pragma pack(push, 4) and pack(pop)");

  /// Fills in everything but the descriptors and the rest of the header. False when an array is too long.
  static bool Write(MessageHeader* message, Body& fields) {
    auto* bytes = reinterpret_cast<UInt8*>(message);
    message->size = kHeadSize;
    if constexpr (kCarried > 0) {
      const UInt32 count = kCarried;
      std::memcpy(bytes + kDescriptorCountOffset, &count, sizeof count);
    }
    if constexpr (kHasFields) {
      std::memcpy(bytes + (IsReply && !kCarried ? sizeof(MessageHeader) : kHeadSize), &NDR_record, sizeof NDR_record);
      Cursor cursor{bytes + kFieldsOffset, sizeof(Body)};
      if (!Transfer<true>(fields, cursor, decltype(FindArrays<Body>(0)){})) return false;
      message->size = static_cast<UInt32>(cursor.wire - bytes);
    }
    if constexpr (kCarried > 0) message->bits |= kMessage_Complex;
    return true;
  }

  /// False when the message has another size or shape.
  static bool Read(const MessageHeader* message, Body& fields) {
    auto* bytes = reinterpret_cast<UInt8*>(const_cast<MessageHeader*>(message));
    const bool isComplex = message->bits & kMessage_Complex;
    if (isComplex != (kCarried > 0) || message->size < kHeadSize || message->size > kMostBytes) return false;
    if constexpr (kCarried > 0) {
      if (LoadNative<UInt32>(bytes + kDescriptorCountOffset) != kCarried) return false;
    }
    if constexpr (!kHasFields) {
      return message->size == kHeadSize;
    } else {
      if (message->size < kFieldsOffset) return false;
      Cursor cursor{bytes + kFieldsOffset, message->size - kFieldsOffset};
      return Transfer<false>(fields, cursor, decltype(FindArrays<Body>(0)){}) && cursor.left == 0;
    }
  }

  /// Whether the counts of all arrays are possible.
  static bool ArraysFit(const Body& fields) { return ArraysFit(fields, decltype(FindArrays<Body>(0)){}); }

  static void* DescriptorAt(MessageHeader* message, size_t index) {
    return reinterpret_cast<UInt8*>(message) + kFirstDescriptorOffset + index * kDescriptorSize;
  }

 private:
  struct Cursor {
    UInt8* wire;
    size_t left;

    template <bool ToWire>
    bool Move(UInt8* record, size_t size) {
      if (size > left) return false;
      ToWire ? std::memcpy(wire, record, size) : std::memcpy(record, wire, size);
      wire += size;
      left -= size;
      return true;
    }
  };

  template <auto... Members>
  static bool ArraysFit(const Body& fields, Variable<Members...>) {
    return (((fields.*Members).count <= std::extent_v<decltype((fields.*Members).items)>)&&...);
  }

  /// Copies the record without the unused ends of its arrays.
  template <bool ToWire, auto... Members>
  static bool Transfer(Body& fields, Cursor& cursor, Variable<Members...>) {
    auto* record = reinterpret_cast<UInt8*>(&fields);
    size_t done = 0;
    [[maybe_unused]] const auto array = [&](auto& variable) {
      constexpr size_t kMost = std::extent_v<decltype(variable.items)>;
      auto* items = reinterpret_cast<UInt8*>(variable.items);
      if (!cursor.template Move<ToWire>(record + done, static_cast<size_t>(items - record) - done)) return false;
      done = static_cast<size_t>(reinterpret_cast<UInt8*>(&variable + 1) - record);
      if (variable.count > kMost) return false;
      const size_t used = variable.count * sizeof variable.items[0], padding = -used % 4;
      if (ToWire) std::memset(items + used, 0, padding);
      return cursor.template Move<ToWire>(items, used + padding);
    };
    return (array(fields.*Members) && ...) && cursor.template Move<ToWire>(record + done, sizeof(Body) - done);
  }
};
