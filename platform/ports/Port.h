#pragma once

#include <optional>

#include "platform/ports/Message.h"
#include "platform/threads/Descriptor.h"

/// Ports are the ends of message queues between processes. One process holds the right to receive from a
/// port; others hold counted rights to send to it, under a name that is the same however often the port
/// arrives. When the receiver goes, the names of the senders turn into dead names with the same count.

enum PortStatus : int32_t {
  kPort_OK = 0,
  kPort_UnknownName = 1,
  kPort_NoSuchReference = 2,
  kPort_NoResources = 3,
  kService_AlreadyServed = 4,
  kService_Unknown = 5,
  kService_NoDirectory = 6,
  kService_BadName = 7,

  kSend_InvalidData = 0x10000002,
  kSend_InvalidDestination = 0x10000003,
  kSend_TimedOut = 0x10000004,
  kSend_InvalidReplyPort = 0x10000009,
  kSend_InvalidHeader = 0x10000010,
  kReceive_InvalidName = 0x10004002,
  kReceive_TimedOut = 0x10004003,
  kReceive_PortDied = 0x10004009,
};
const char* PortStatusText(int32_t status);

/// A new port to receive from.
PortStatus mach_port_allocate(mach_port_t* outPort);
/// Adds a reference to send to a port that this process receives from.
PortStatus mach_port_insert_right(mach_port_t port);

enum class PortRight { kReceive, kSend };
/// Takes or gives up references. One that is not there cannot be given up. Dead names count as rights to send.
PortStatus mach_port_mod_refs(mach_port_t port, PortRight right, int change);

/// A number to remember: a queue holds what its socket buffers hold.
PortStatus mach_port_set_attributes(mach_port_t port, uint32_t queueLimit);
PortStatus mach_port_get_attributes(mach_port_t port, uint32_t* outQueueLimit);

/// Whether somebody receives from the port.
bool IsPortAlive(mach_port_t port);
/// The process that made the port, and receives from it. 0 when there is none.
int32_t ReceiverOfPort(mach_port_t port);
/// Has a DeadNameNotice delivered to notifyPort, once, when the port dies; at once when it is dead. Asking again for
/// the same notifyPort changes nothing.
PortStatus RequestDeadNameNotice(mach_port_t port, mach_port_t notifyPort);

/// The port on which the calling thread waits for answers. After a deallocation the next one is new.
mach_port_t mig_get_reply_port();
void mig_put_reply_port(mach_port_t port);
void mig_dealloc_reply_port(mach_port_t port);

inline constexpr int32_t kNoTimeout = -1;

struct MessageTransfer {
  bool send = false;
  mach_port_t receiveFrom = kNoPort;  // with kNoPort nothing is received
  size_t receiveSize = 0;             // of the buffer: the message and its trailer
  bool withSender = false;            // asks for the long trailer
  int32_t sendTimeout = kNoTimeout;   // milliseconds
  int32_t receiveTimeout = kNoTimeout;
};
/// Sends the message, receives one into its place, or both. A failed send changes nothing. To receive the
/// answer to the request that it sends, the caller names its reply port in both places. Takes no memory from
/// the heap unless memory travels.
PortStatus mach_msg(void* message, const MessageTransfer& transfer);

/// The answer to a request, for a thread that does something else before it waits. The right to answer is one end of a
/// pair made for this request alone: no answer to an earlier one can come, and when the end is dropped this side learns
/// it.
class PendingAnswer {
 public:
  /// Sends a request for an answer.
  PortStatus Ask(MessageHeader* request, const MessageTransfer& transfer);
  bool IsAwaited() const { return mSocket.has_value(); }
  /// Waits until the host time, to the microsecond. An answer that has come is taken however late it is. The answer is
  /// awaited on after kReceive_TimedOut only.
  PortStatus Await(void* buffer, const MessageTransfer& transfer, uint64_t end);

 private:
  std::optional<Descriptor> mSocket;
};

/// Releases the rights and the memory that a message holds.
void mach_msg_destroy(void* message);

/// Serves a name that other processes of this user can look up, until the right to receive is given up.
PortStatus bootstrap_check_in(const char* service, mach_port_t* outPort);
/// A right to send to the service. Never waits for its server.
PortStatus bootstrap_look_up(const char* service, mach_port_t* outPort);
