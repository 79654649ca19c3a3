#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <tuple>
#include <type_traits>

#include "platform/ports/MessageMemory.h"
#include "utility/ByteReader.h"
#include "utility/ipc/MIGSubsystem.h"
#include "utility/ipc/RPCTimeout.h"

/// A message is described once. The client's call, the server's table and all checks come from the description:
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
///   OSStatus HandleSetValue(const MessageSender&, const SetValue::In&, ByteSpan value, SetValue::Out&);
///   constexpr auto kValueProtocol = MessageProtocol<Serves<SetValue, HandleSetValue>>::kSubsystem;
///
///   status = SendRequest<SetValue>(server, {.object = 3, .property = 5}, bytes, out);
///
/// The fields lie in the message as they lie in the records. Outputs without fields are left out of the calls.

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
  static void EndView(const void* descriptor) { mach_port_mod_refs(Receive(descriptor), PortRight::kSend, -1); }
};

/// Memory, with its number of elements in a field. Servers too have what they receive as long as the handler runs.
template <auto CountField, size_t ElementSize = 1>
struct MemoryArgument {
  using InRequest = ByteSpan;
  using InReply = MessageMemory;

  template <class Body>
  static void Write(void* descriptor, Body& fields, const MessageMemory& memory, bool givenAway) {
    // A size that no message can have is refused when the message is sent.
    const auto size = static_cast<UInt32>(std::min<size_t>(memory.size(), UINT32_MAX));
    fields.*CountField = size / ElementSize;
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

/// Where a request goes, and how long each of sending and answering may take, in milliseconds.
struct MessageTarget {
  MessageTarget(mach_port_t port, SInt32 timeout = gMediaServerTimeout) : port(port), timeout(timeout) {}

  mach_port_t port;
  SInt32 timeout;
};

/// Sends the request and, when it wants one, waits for the answer in its place. 0 when an answer with outputs or a
/// return code of 0 has come, else what went wrong; then nothing is left of the answer.
OSStatus ExchangeMIGMessage(MessageHeader* message, size_t bufferSize, const MessageTarget& target, SInt32 identifier,
                            bool wantsReply);

/// Sends a message and fetches its outputs. See the top of the file for the arguments.
template <class Message>
class MessageCall {
  using In = typename Message::In;
  using Out = typename Message::Out;
  using Request = MessageLayout<In, false>;
  using Reply = MessageLayout<Out, true>;

 public:
  template <class... Arguments>
  static OSStatus Send(const MessageTarget& target, In in, Arguments&&... arguments) {
    return SendTuple(target, in, std::forward_as_tuple(arguments...), typename Request::Carried{},
                     typename Reply::Carried{});
  }

 private:
  template <class Tuple, class... Sent, class... Received>
  static OSStatus SendTuple(const MessageTarget& target, In& in, Tuple arguments, Carries<Sent...> sent,
                            Carries<Received...> received) {
    constexpr size_t kOut = sizeof...(Sent), kReceived = kOut + Reply::kHasFields;
    static_assert(std::tuple_size_v<Tuple> == kReceived + sizeof...(Received), "not the arguments of this message");
    alignas(8) UInt8 buffer[TrailerOffset(std::max(Request::kMostBytes, Reply::kMostBytes)) + kShortTrailerSize];
    auto* message = new (buffer) MessageHeader{};

    std::array<MessageMemory, kOut> borrowed;
    WithIndices(sent, [&](auto... index) {
      (WriteSent<Sent>(Request::DescriptorAt(message, index), in, std::get<index>(arguments), borrowed[index]), ...);
    });
    if (!Request::Write(message, in)) return kMIG_ArrayTooLarge;
    const OSStatus status =
        ExchangeMIGMessage(message, sizeof buffer, target, Message::kIdentifier, Message::kWantsReply);
    if (status != kNoError || !Message::kWantsReply) return status;

    Out out{};
    const bool isSound = Reply::Read(message, out) && WithIndices(received, [&](auto... index) {
                           return (Received::IsSound(Reply::DescriptorAt(message, index), out) && ...);
                         });
    if (!isSound) {
      mach_msg_destroy(message);
      return kMIG_TypeError;
    }
    if constexpr (Reply::kHasFields) std::get<kOut>(arguments) = out;
    WithIndices(received, [&](auto... index) {
      ((std::get<kReceived + index>(arguments) = Received::Receive(Reply::DescriptorAt(message, index))), ...);
    });
    return kNoError;
  }

  template <class Kind, class Argument>
  static void WriteSent(void* descriptor, In& in, const Argument& argument, MessageMemory& borrowed) {
    if constexpr (std::is_same_v<typename Kind::InRequest, ByteSpan>) {
      const ByteSpan bytes = argument;
      if (!bytes.empty()) borrowed = MessageMemory::Borrow(bytes);
      Kind::Write(descriptor, in, borrowed, false);
    } else {
      Kind::Write(descriptor, in, argument);
    }
  }
};

template <class Message, class... Arguments>
OSStatus SendRequest(const MessageTarget& target, const typename Message::In& in, Arguments&&... arguments) {
  return MessageCall<Message>::Send(target, in, arguments...);
}

/// Tells a client something, from a server: never waits for him. kSend_TimedOut when he has not read for long.
template <class Message, class... Arguments>
OSStatus SendCallback(mach_port_t client, const typename Message::In& in, Arguments&&... arguments) {
  static_assert(!Message::kWantsReply, "a server does not wait for its clients");
  return MessageCall<Message>::Send({client, 0}, in, arguments...);
}

template <class Function>
inline constexpr bool kTakesSender = false;
template <class... Others>
inline constexpr bool kTakesSender<OSStatus (*)(const MessageSender&, Others...)> = true;

/// From the trailer. False when it is missing or too short.
bool ReadMessageSender(const MessageHeader* request, MessageSender& sender);

/// A message with the function that serves it. Its parameters are those of SendRequest, with the sender in place
/// of the target.
template <class Message, auto Handler>
class Serves {
  using In = typename Message::In;
  using Out = typename Message::Out;
  using Request = MessageLayout<In, false>;
  using Reply = MessageLayout<Out, true>;

  static void Stub(MessageHeader* request, MIGErrorReply* reply) {
    const OSStatus status = Serve(request, &reply->header, typename Request::Carried{}, typename Reply::Carried{});
    if (reply->header.bits & kMessage_Complex) return;  // has no return code
    reply->format = NDR_record;
    reply->returnCode = status;
  }

  template <class... Taken, class... Given>
  static OSStatus Serve(MessageHeader* request, MessageHeader* reply, Carries<Taken...> taken,
                        Carries<Given...> given) {
    In in{};
    if (!Request::Read(request, in)) return kMIG_BadArguments;
    const bool isSound = WithIndices(
        taken, [&](auto... index) { return (Taken::IsSound(Request::DescriptorAt(request, index), in) && ...); });
    if (!isSound) return kMIG_TypeError;
    MessageSender sender;
    if (kTakesSender<decltype(Handler)> && !ReadMessageSender(request, sender)) return kMIG_TrailerError;

    const auto views = WithIndices(
        taken, [&](auto... index) { return std::tuple(Taken::View(Request::DescriptorAt(request, index))...); });
    Out out{};
    std::tuple<typename Given::InReply...> results;
    const auto arguments = std::tuple_cat(Only<kTakesSender<decltype(Handler)>>(sender), std::tie(std::as_const(in)),
                                          views, Only<Reply::kHasFields>(out),
                                          std::apply([](auto&... each) { return std::tie(each...); }, results));
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] { return std::apply(Handler, arguments); });
    if (status != kNoError) return status;
    if (!Message::kWantsReply) return kMIG_NoReply;

    WithIndices(given, [&](auto... index) {
      (WriteGiven<Given>(Reply::DescriptorAt(reply, index), out, std::get<index>(results)), ...);
    });
    if (!Reply::Write(reply, out)) return kMIG_ArrayTooLarge;
    WithIndices(given, [&](auto... index) { (GiveAway(std::get<index>(results)), ...); });
    WithIndices(taken, [&](auto... index) { (Taken::EndView(Request::DescriptorAt(request, index)), ...); });
    return kNoError;
  }

  template <bool Present, class Argument>
  static auto Only(Argument& argument) {
    if constexpr (Present) {
      return std::tuple<Argument&>(argument);
    } else {
      return std::tuple<>();
    }
  }

  template <class Kind, class Argument>
  static void WriteGiven(void* descriptor, Out& out, Argument& argument) {
    if constexpr (std::is_same_v<Argument, MessageMemory>) {
      Kind::Write(descriptor, out, argument, true);
    } else {
      Kind::Write(descriptor, out, argument);
    }
  }
  static void GiveAway(MessageMemory& memory) { memory.Release(); }
  static void GiveAway(mach_port_t) {}

 public:
  static constexpr SInt32 kIdentifier = Message::kIdentifier;
  static constexpr size_t kRequestSize = Request::kMostBytes;
  static constexpr MIGRoutine kRoutine = {Stub, Reply::kMostBytes};
};

/// All messages of a server.
template <class... Rows>
class MessageProtocol {
  static constexpr SInt32 kFirst = std::min({Rows::kIdentifier...});
  static constexpr SInt32 kEnd = std::max({Rows::kIdentifier...}) + 1;
  static constexpr auto kRoutines = [] {
    std::array<MIGRoutine, kEnd - kFirst> routines;
    ((routines[Rows::kIdentifier - kFirst] = Rows::kRoutine), ...);
    return routines;
  }();

 public:
  static constexpr MIGSubsystem kSubsystem = {kFirst, kEnd, std::max({Rows::kRequestSize...}), kRoutines.data()};
};
