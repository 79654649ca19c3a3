/*
 * Implements the port calls on top of Unix sockets. mach_msg sends through Send, where a
 * PortSpace::Destination keeps the target's socket open, and receives through Receive, which takes
 * packets or port deaths from a ReceiveRight until one yields a message. A request with an answer
 * goes past the receive right: PendingAnswer makes a socket pair, sends one end along and reads
 * the answer from the other, so Ask has to succeed before Await. Rights are looked up by name in
 * the PortSpace of the process.
 */
#include "platform/ports/Port.h"

#include <poll.h>

#include <cstring>

#include "platform/ports/MessageMemory.h"
#include "platform/ports/MessagePacking.h"
#include "platform/threads/HostClock.h"

namespace {

// A bare name without an entry in the port space. mach_msg compares it with the header's local
// port and nothing more.
constinit thread_local mach_port_t tReplyPort = kNoPort;

// answerSocket is -1 when no answer is expected. A message must be at least as long as its header,
// since size counts the header too.
PortStatus Send(MessageHeader* message, int answerSocket, int32_t timeout) {
  if (message->size < sizeof *message || message->size > kMostMessageBytes) return kSend_InvalidData;
  PortSpace::Destination destination(message->remote);
  if (destination.Socket() < 0) return kSend_InvalidDestination;
  const PortStatus status = OutgoingMessage(message, answerSocket).Send(destination.Socket(), timeout);
  // Without this the destructor puts a right to answer back under its name, so that a failed send
  // can be repeated.
  if (status == kPort_OK) destination.SetUsed();
  return status;
}

// Copies only the first size bytes: a lost reply is a bare header, while a dead name notice goes
// on with the NDR record and the name. The trailer follows directly after them.
void WriteNotice(void* buffer, mach_port_t local, int32_t identifier, mach_port_t deadName) {
  const uint32_t size = identifier == kNotice_DeadName ? sizeof(DeadNameNotice) : sizeof(MessageHeader);
  const DeadNameNotice notice = {{0, size, kNoPort, local, 0, identifier}, NDR_record, deadName};
  std::memcpy(buffer, &notice, size);
  const uint32_t trailer[2] = {0, kShortTrailerSize};
  std::memcpy(static_cast<uint8_t*>(buffer) + size, trailer, sizeof trailer);
}

PortStatus Call(MessageHeader* message, const MessageTransfer& transfer) {
  PendingAnswer answer;
  const PortStatus status = answer.Ask(message, transfer);
  if (status != kPort_OK) return status;
  const int32_t timeout = transfer.receiveTimeout;
  // The receive timeout starts once the request is out: 250 ms becomes HostTimeAfter(250'000'000).
  // A negative one is sorted out first, because the unsigned product would turn it into a huge
  // number.
  return answer.Await(message, transfer, timeout < 0 ? UINT64_MAX : HostTimeAfter(uint64_t{1'000'000} * timeout));
}

PortStatus Receive(void* buffer, const MessageTransfer& transfer) {
  const auto right = PortSpace::Get().FindReceive(transfer.receiveFrom);
  // A notice may come in place of a message, so the buffer must have room for the larger notice
  // and its trailer.
  if (!right || transfer.receiveSize < sizeof(DeadNameNotice) + kShortTrailerSize) return kReceive_InvalidName;
  const Countdown countdown(transfer.receiveTimeout);
  Packet packet;
  do {
    // Fresh in each round: Receive leaves it alone when a packet comes, and that is how the two
    // outcomes are told apart.
    mach_port_t deadName = kNoPort;
    const PortStatus status = right->Receive(packet, deadName, countdown.Left());
    if (status != kPort_OK) return status;
    if (deadName == kNoPort) {
      if (UnpackMessage(packet, Awaited::kRequest, transfer, buffer)) return kPort_OK;
    } else if (PortSpace::Get().TurnIntoDeadName(deadName)) {
      // TurnIntoDeadName has added a reference, which passes to the caller with this notice.
      WriteNotice(buffer, transfer.receiveFrom, kNotice_DeadName, deadName);
      return kPort_OK;
    }
    // Whoever does not want to wait is not held up by useless packets either: the port stays readable.
  } while (countdown.Left() != 0);
  return kReceive_TimedOut;
}

}  // namespace

PortStatus PendingAnswer::Ask(MessageHeader* request, const MessageTransfer& transfer) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return kSend_InvalidReplyPort;
  // Replaces the socket of an earlier request, whose answer is given up with it.
  mSocket.emplace(ends[0]);
  if (transfer.withSender) {
    const int on = 1;
    setsockopt(ends[0], SOL_SOCKET, SO_PASSCRED, &on, sizeof on);
  }
  // This copy closes on return. From then on the server's copy alone keeps the connection up, so
  // dropping it shows here as the end.
  const Descriptor theirs(ends[1]);
  const PortStatus status = Send(request, theirs.Get(), transfer.sendTimeout);
  if (status != kPort_OK) mSocket.reset();
  return status;
}

PortStatus PendingAnswer::Await(void* buffer, const MessageTransfer& transfer, uint64_t end) {
  Packet packet;
  while (true) {
    const uint64_t now = end == UINT64_MAX ? 0 : mach_absolute_time();
    // Once the end has passed, the wait is zero instead of a wrapped difference, and ppoll still
    // looks once for an answer that is there.
    const timespec left = TimespecOfHostTime(end > now ? end - now : 0);
    pollfd waiting = {mSocket->Get(), POLLIN, 0};
    if (ppoll(&waiting, 1, end == UINT64_MAX ? nullptr : &left, nullptr) == 0) return kReceive_TimedOut;
    const Packet::Result result = packet.ReceiveFrom(mSocket->Get());
    if (result == Packet::Result::kEnd) {
      // The right to answer went without an answer. The caller gets kPort_OK and has to tell this
      // notice from an answer by its identifier.
      WriteNotice(buffer, transfer.receiveFrom, kNotice_LostReply, kNoPort);
    } else if (result != Packet::Result::kReceived || !UnpackMessage(packet, Awaited::kAnswer, transfer, buffer)) {
      continue;
    }
    // One request has one answer: IsAwaited is false from here on, and Await needs another Ask
    // first.
    mSocket.reset();
    return kPort_OK;
  }
}

PortStatus mach_port_allocate(mach_port_t* outPort) {
  *outPort = kNoPort;
  return CatchPortStatus([&] {
    *outPort = PortSpace::Get().AddReceive(std::make_shared<ReceiveRight>());
    return kPort_OK;
  });
}

PortStatus mach_port_insert_right(mach_port_t port) {
  return CatchPortStatus([&] { return PortSpace::Get().MakeSend(port); });
}

PortStatus mach_port_mod_refs(mach_port_t port, PortRight right, int change) {
  if (right == PortRight::kSend) return PortSpace::Get().ChangeSendReferences(port, change);
  // The right to receive is not counted, so -1 is the one change that it knows.
  return change == -1 ? PortSpace::Get().GiveUpReceive(port) : kPort_NoSuchReference;
}

PortStatus mach_port_set_attributes(mach_port_t port, uint32_t queueLimit) {
  const auto right = PortSpace::Get().FindReceive(port);
  if (!right) return kPort_UnknownName;
  right->queueLimit = queueLimit;
  return kPort_OK;
}

PortStatus mach_port_get_attributes(mach_port_t port, uint32_t* outQueueLimit) {
  const auto right = PortSpace::Get().FindReceive(port);
  if (!right) return kPort_UnknownName;
  *outQueueLimit = right->queueLimit;
  return kPort_OK;
}

bool IsPortAlive(mach_port_t port) {
  const auto right = PortSpace::Get().FindSend(port);
  return right && right->IsAlive();
}

// The kernel notes the credentials when a socket pair is made or a listener set up, and
// ReceiveRight::Connect makes the pair in the receiving process. A dead name or a right to answer
// gives 0.
int32_t ReceiverOfPort(mach_port_t port) {
  const auto right = PortSpace::Get().FindSend(port);
  ucred receiver;
  socklen_t size = sizeof receiver;
  const bool isKnown = right && getsockopt(right->Socket(), SOL_SOCKET, SO_PEERCRED, &receiver, &size) == 0;
  return isKnown ? receiver.pid : 0;
}

PortStatus RequestDeadNameNotice(mach_port_t port, mach_port_t notifyPort) {
  return CatchPortStatus([&] { return PortSpace::Get().RequestNotice(port, notifyPort); });
}

mach_port_t mig_get_reply_port() {
  if (tReplyPort == kNoPort) tReplyPort = PortSpace::Get().NewName();
  return tReplyPort;
}

// The name is all there is to keep: every request has a connection of its own for the answer.
void mig_put_reply_port(mach_port_t) {}

// Forgetting the name is enough, as nothing is entered under it. Another thread's port is left
// alone.
void mig_dealloc_reply_port(mach_port_t port) {
  if (port == tReplyPort) tReplyPort = kNoPort;
}

PortStatus mach_msg(void* message, const MessageTransfer& transfer) {
  return CatchPortStatus([&] {
    auto* header = static_cast<MessageHeader*>(message);
    if (transfer.send) {
      // The second byte says what is sent for the local port, the lowest one how the remote port
      // is used: bits 0x1512 give 0x15 here and 0x12 for the remote port.
      const uint32_t local = header->bits >> 8 & 0xFF;
      if (local == kPort_MakeSendOnce) {
        // The test for kNoPort keeps an empty header field from matching a thread that has no
        // reply port yet.
        const bool isReplyPort = header->local != kNoPort && header->local == tReplyPort;
        if (!isReplyPort || transfer.receiveFrom != header->local) return kSend_InvalidReplyPort;
        return Call(header, transfer);
      }
      if (local != 0) return kSend_InvalidHeader;
      const PortStatus status = Send(header, -1, transfer.sendTimeout);
      if (status != kPort_OK) return status;
    }
    // Receives over the message just sent. A failed send has returned before this, with the
    // message still in place.
    return transfer.receiveFrom == kNoPort ? kPort_OK : Receive(message, transfer);
  });
}

void mach_msg_destroy(void* message) {
  MessageHeader header;
  std::memcpy(&header, message, sizeof header);
  const uint32_t remote = header.bits & 0xFF;
  // Only a moved right belongs to the message. Giving up a right to answer closes its socket, and
  // the thread that asked gets kNotice_LostReply.
  if (remote == kPort_MoveSendOnce || remote == kPort_MoveSend) {
    PortSpace::Get().ChangeSendReferences(header.remote, -1);
  }
  const MessageDescriptors descriptors(message);
  for (size_t i = 0; i < descriptors.Count(); ++i) {
    if (descriptors.Type(i) == kDescriptor_Port) {
      const auto port = descriptors.Load<PortDescriptor>(i);
      if (port.disposition == kPort_MoveSend) PortSpace::Get().ChangeSendReferences(port.port, -1);
    } else {
      // Whatever is not a port is taken for memory.
      MessageMemory::Free(descriptors.Load<MemoryDescriptor>(i).handle);
    }
  }
}

// Takes a plain number, so values outside the enum are allowed and get the default text. The texts
// are literals and need no release.
const char* PortStatusText(int32_t status) {
  switch (status) {
    case kPort_OK:
      return "no error";
    case kPort_UnknownName:
      return "no such port";
    case kPort_NoSuchReference:
      return "the port has no such right";
    case kPort_NoResources:
      return "too many open descriptors";
    case kService_AlreadyServed:
      return "another process serves the name";
    case kService_Unknown:
      return "nobody serves the name";
    case kService_NoDirectory:
      return "the runtime directory cannot be used";
    case kService_BadName:
      return "no name for a service";
    case kSend_InvalidData:
      return "(send) invalid data";
    case kSend_InvalidDestination:
      return "(send) the port is dead";
    case kSend_TimedOut:
      return "(send) timed out";
    case kSend_InvalidReplyPort:
      return "(send) invalid reply port";
    case kSend_InvalidHeader:
      return "(send) invalid header";
    case kReceive_InvalidName:
      return "(receive) no such port";
    case kReceive_TimedOut:
      return "(receive) timed out";
    case kReceive_PortDied:
      return "(receive) the port died";
    default:
      return "unknown error";
  }
}
