#pragma once

#include <unistd.h>

#include "platform/ports/Port.h"
#include "utility/Status.h"

/// Statuses of the message layer, in the answers to requests and from the functions that send them.
enum MIGStatus : OSStatus {
  kMIG_TypeError = -300,      // not the expected content
  kMIG_ReplyMismatch = -301,  // the answer to something else
  kMIG_BadIdentifier = -303,
  kMIG_BadArguments = -304,  // not the expected size or shape
  kMIG_NoReply = -305,       // the server's function wants none sent: a client who waits sees kMIG_ServerDied
  kMIG_ArrayTooLarge = -307,
  kMIG_ServerDied = -308,
  kMIG_TrailerError = -309,
  kMIG_TakesTime = -310,  // see LongRequests.h; no client gets it
};

/// The answer to a request has its identifier and this.
inline constexpr SInt32 kMIGReplyOffset = 100;

/// An answer that only tells how it went.
struct MIGErrorReply {
  MessageHeader header;
  NDRRecord format;
  OSStatus returnCode;
};
static_assert(sizeof(MIGErrorReply) == 36);

/// Who asks.
struct MessageSender {
  mach_port_t port = kNoPort;  // that the request came to; none for a call within the process
  audit_token_t token = gBogusAuditToken;
  bool mayWait = true;  // nobody else's requests are held up

  /// For handlers that have to wait. Before they change anything.
  const MessageSender& WhereItMayWait() const {
    if (!mayWait) Throw(kMIG_TakesTime);
    return *this;
  }

  bool IsThisProcess() const { return audit_token_to_au32(token) < 0; }
  SInt32 ProcessID() const { return IsThisProcess() ? getpid() : audit_token_to_au32(token); }
  uid_t UserID() const { return IsThisProcess() ? geteuid() : token.user; }
  /// Everyone may ask for what belongs to his process; calls within the server's process may ask for all.
  bool MayUse(SInt32 ownerProcessID) const { return IsThisProcess() || ProcessID() == ownerProcessID; }
};

/// Serves one message.
struct MIGRoutine {
  /// Reads the request and completes the answer, whose header is ready. A return code other than 0 leaves the
  /// request's rights and memory to the caller.
  void (*stub)(MessageHeader* request, MIGErrorReply* reply) = nullptr;
  size_t replySize = 0;  // the largest
  /// The same without a message. The arguments are the handler's, as MessageProtocol.h packs them.
  OSStatus (*call)(const void* arguments) = nullptr;
};

/// The messages that a server answers. MessageProtocol.h makes them.
struct MIGSubsystem {
  SInt32 firstIdentifier;
  SInt32 endIdentifier;
  size_t requestSize;  // the largest
  const MIGRoutine* routines;

  /// An empty routine for a message that is not served.
  MIGRoutine Find(SInt32 identifier) const {
    const bool isListed = identifier >= firstIdentifier && identifier < endIdentifier;
    return isListed ? routines[identifier - firstIdentifier] : MIGRoutine{};
  }
};

/// Answers a received request, which the trailer follows. Its rights and memory are used up afterwards.
void MSHMIGDispatchMessage(MessageHeader* request, const MIGSubsystem& subsystem);
