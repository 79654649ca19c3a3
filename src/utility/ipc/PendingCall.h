#pragma once

#include "utility/ipc/MessageProtocol.h"

/// A message whose answer is fetched later, so that one thread can have many others at work. For messages that carry
/// nothing beside their fields. Takes no memory from the heap.
template <class Message>
class PendingCall {
  using Request = MessageLayout<typename Message::In, false>;
  using Reply = MessageLayout<typename Message::Out, true>;
  static_assert(Message::kWantsReply && Request::kCarried == 0 && Reply::kCarried == 0);

 public:
  /// From the call until its end was fetched.
  bool IsPending() const { return mAnswer.IsAwaited(); }

  /// Never waits.
  OSStatus Begin(mach_port_t port, typename Message::In in) {
    alignas(8) UInt8 buffer[Request::kMostBytes];
    auto* const message = new (buffer) MessageHeader{};
    if (!Request::Write(message, in)) return kMIG_ArrayTooLarge;
    message->bits |= kMessage_TwoWay;
    message->remote = port;
    message->identifier = Message::kIdentifier;
    return mAnswer.Ask(message, {.sendTimeout = 0});
  }

  /// Waits for the answer until that host time. The call is pending on after kReceive_TimedOut only.
  OSStatus End(UInt64 latest, typename Message::Out& out) {
    alignas(8) UInt8 buffer[TrailerOffset(std::max(Reply::kMostBytes, sizeof(DeadNameNotice))) + kShortTrailerSize];
    auto* const message = reinterpret_cast<MessageHeader*>(buffer);
    if (const PortStatus status = mAnswer.Await(message, {.receiveSize = sizeof buffer}, latest)) return status;
    if (const OSStatus status = CheckMIGReply(message, Message::kIdentifier)) return status;
    if (Reply::Read(message, out)) return kNoError;
    mach_msg_destroy(message);
    return kMIG_TypeError;
  }

 private:
  PendingAnswer mAnswer;
};
