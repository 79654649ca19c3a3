#pragma once

#include <array>
#include <tuple>

#include "utility/ipc/MessageLayout.h"
#include "utility/ipc/RPCTimeout.h"

/// A message is described once. The client's call, the server's dispatch and all checks come from the description:
///
///   struct Pause : TwoWay<9811> { struct In { UInt32 queue; }; };                       // both sides
///   OSStatus HandlePause(OpenQueue queue, const Pause::In&) { return queue->Pause(); }  // the server
///   constexpr auto kQueueProtocol = MessageProtocol<Serves<Pause, HandlePause>, ...>::kSubsystem;
///   status = SendRequest<Pause>(server, {.queue = id});                                 // the client
///
/// The handler's first parameter says what it wants: a class like OpenQueue, made from (sender, fields), that finds the
/// object, checks whose it is and locks it, or throws. It may also be the MessageSender, or missing. A client in the
/// server's own process reaches the same handler without a message. MessageLayout.h has the records.

/// Where a request goes: to a port, or to the handlers themselves when the server is in this process.
struct MessageTarget {
  /// The time-out, in milliseconds, is for the request and once more for the answer.
  MessageTarget(mach_port_t port, SInt32 timeout = gMediaServerTimeout) : port(port), timeout(timeout) {}
  MessageTarget(const MIGSubsystem& handlers) : processID(getpid()), handlers(&handlers) {}

  mach_port_t port = kNoPort;
  SInt32 timeout = kNoTimeout;
  SInt32 processID = 0;  // the server's, where it is known
  const MIGSubsystem* handlers = nullptr;
};

/// Sends the request and, when it wants one, waits for the answer in its place. 0 when an answer with outputs or a
/// return code of 0 has come, else what went wrong; then nothing is left of the answer.
OSStatus ExchangeMIGMessage(MessageHeader* message, size_t bufferSize, const MessageTarget& target, SInt32 identifier,
                            bool wantsReply);
/// What the answer to that message says. Nothing is left of it unless that is 0.
OSStatus CheckMIGReply(MessageHeader* reply, SInt32 identifier);

template <bool Present, class Argument>
auto OnlyIf(Argument& argument) {
  if constexpr (Present) {
    return std::tuple<Argument&>(argument);
  } else {
    return std::tuple<>();
  }
}

/// What a handler takes after its object. Messages and direct calls make the same of it.
template <class Message, class Taken, class Given>
auto PackArguments(const typename Message::In& in, const Taken& taken, typename Message::Out& out, Given& given) {
  return std::tuple_cat(std::tie(in), taken, OnlyIf<!std::is_empty_v<typename Message::Out>>(out),
                        std::apply([](auto&... each) { return std::tie(each...); }, given));
}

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
    constexpr auto kWanted = Request::kCarried + Reply::kHasFields + Reply::kCarried;
    static_assert(sizeof...(Arguments) == kWanted, "not the arguments of this message");
    const auto all = std::forward_as_tuple(arguments...);
    constexpr typename Request::Carried kSent;
    constexpr typename Reply::Carried kReceived;
    return target.handlers ? Call(*target.handlers, in, all, kSent, kReceived)
                           : Exchange(target, in, all, kSent, kReceived);
  }

 private:
  /// Positions of the outputs among the arguments.
  static constexpr size_t kOut = Request::kCarried, kReceived = kOut + Reply::kHasFields;

  template <class Tuple, class... Sent, class... Received>
  static OSStatus Exchange(const MessageTarget& target, In& in, const Tuple& arguments, Carries<Sent...> sent,
                           Carries<Received...> received) {
    alignas(8) UInt8 buffer[TrailerOffset(std::max(Request::kMostBytes, Reply::kMostBytes)) + kShortTrailerSize];
    auto* message = new (buffer) MessageHeader{};

    std::array<MessageMemory, sizeof...(Sent)> borrowed;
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

  template <class Tuple, class... Sent, class... Received>
  static OSStatus Call(const MIGSubsystem& handlers, In& in, const Tuple& arguments, Carries<Sent...> sent,
                       Carries<Received...> received) {
    const MIGRoutine routine = handlers.Find(Message::kIdentifier);
    if (!routine.call) return kMIG_BadIdentifier;
    if (!Request::ArraysFit(in)) return kMIG_ArrayTooLarge;
    const auto taken = WithIndices(
        sent, [&](auto... index) { return std::tuple<typename Sent::InRequest...>(std::get<index>(arguments)...); });
    WithIndices(sent, [&](auto... index) { (Sent::Count(in, std::get<index>(taken)), ...); });
    Out out{};
    std::tuple<typename Received::InReply...> given;
    const auto packed = PackArguments<Message>(in, taken, out, given);
    if (const OSStatus status = routine.call(&packed)) return status;
    WithIndices(received, [&](auto... index) {
      (Received::Count(out, std::get<index>(given)), ...);
      (Received::Hand(std::get<index>(given)), ...);
    });
    if constexpr (Reply::kHasFields) std::get<kOut>(arguments) = out;
    WithIndices(received, [&](auto... index) {
      ((std::get<kReceived + index>(arguments) = std::move(std::get<index>(given))), ...);
    });
    return kNoError;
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

/// From the trailer. False when it is missing or too short.
bool ReadMessageSender(const MessageHeader* request, MessageSender& sender);

template <class Handler>
struct HandlerTraits;
template <class First, class... Others>
struct HandlerTraits<OSStatus (*)(First, Others...)> {
  using Object = std::remove_cvref_t<First>;
};

/// A message with the function that serves it.
template <class Message, auto Handler>
class Serves {
  using In = typename Message::In;
  using Out = typename Message::Out;
  using Request = MessageLayout<In, false>;
  using Reply = MessageLayout<Out, true>;
  using Object = typename HandlerTraits<decltype(Handler)>::Object;
  static constexpr bool kWantsObject = !std::is_same_v<Object, In>;

  template <class Arguments>
  static OSStatus Invoke([[maybe_unused]] const MessageSender& sender, const Arguments& arguments) {
    return CatchStatus(kMemoryFullError, -1, [&] {
      return std::apply(
          [&](const In& in, auto&... others) {
            if constexpr (std::is_same_v<Object, MessageSender>) {
              return Handler(sender, in, others...);
            } else if constexpr (kWantsObject) {
              return Handler(Object(sender, in), in, others...);
            } else {
              return Handler(in, others...);
            }
          },
          arguments);
    });
  }

  template <class... Taken, class... Given>
  static auto PackedType(Carries<Taken...>, Carries<Given...>)
      -> decltype(PackArguments<Message>(std::declval<const In&>(), std::tuple<typename Taken::InRequest...>(),
                                         std::declval<Out&>(),
                                         std::declval<std::tuple<typename Given::InReply...>&>()));
  static OSStatus Call(const void* arguments) {
    using Packed = decltype(PackedType(typename Request::Carried{}, typename Reply::Carried{}));
    return Invoke({}, *static_cast<const Packed*>(arguments));
  }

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
    if (kWantsObject && !ReadMessageSender(request, sender)) return kMIG_TrailerError;

    const auto views = WithIndices(
        taken, [&](auto... index) { return std::tuple(Taken::View(Request::DescriptorAt(request, index))...); });
    Out out{};
    std::tuple<typename Given::InReply...> results;
    const OSStatus status = Invoke(sender, PackArguments<Message>(in, views, out, results));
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
  static constexpr MIGRoutine kRoutine = {Stub, Reply::kMostBytes, Call};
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

  static constexpr bool kNumbersDiffer = [] {
    std::array<SInt32, sizeof...(Rows)> numbers{Rows::kIdentifier...};
    std::ranges::sort(numbers);
    return std::ranges::adjacent_find(numbers) == numbers.end();
  }();
  static_assert(kNumbersDiffer);

 public:
  static constexpr MIGSubsystem kSubsystem = {kFirst, kEnd, std::max({Rows::kRequestSize...}), kRoutines.data()};
};
