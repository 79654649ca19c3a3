#include "utility/ipc/MIGSubsystem.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "utility/ipc/LongRequests.h"
#include "utility/ipc/MessageProtocol.h"

namespace {

constexpr size_t kReplyBytesOnStack = 8192;

/// The client made the right to answer, so the answer waits for nobody.
void SendReply(MIGErrorReply* reply, mach_port_t port) {
  const PortStatus status = mach_msg(reply, {.send = true, .sendTimeout = 0});
  if (status == kPort_OK) return;
  if (status != kSend_InvalidDestination && status != kSend_TimedOut) {
    std::fprintf(stderr, "%d: badly generated MIG reply for port %x\n", getpid(), port);
  }
  mach_msg_destroy(reply);
}

/// Whether another thread goes on with the request.
bool IsTakenOver(const MessageHeader* request, const MIGSubsystem& subsystem, MIGErrorReply* reply) {
  if (reply->returnCode != kMIG_TakesTime) return false;
  reply->returnCode = CatchStatus(kMemoryFullError, kMemoryFullError, [&]() -> OSStatus {
    MessageSender sender;
    const bool isTaken =
        ReadMessageSender(request, sender) && LongRequests::Get().Add(request, sender.ProcessID(), subsystem);
    return isTaken ? kNoError : kMemoryFullError;
  });
  return reply->returnCode == kNoError;
}

void Dispatch(MessageHeader* request, const MIGSubsystem& subsystem, const MIGRoutine& routine, MIGErrorReply* reply) {
  const mach_port_t port = request->local;
  const SInt32 identifier = request->identifier;
  reply->header = {request->bits & 0xFF, sizeof *reply, request->remote, kNoPort, 0, identifier + kMIGReplyOffset};
  if (routine.stub) {
    routine.stub(request, reply);
  } else if (identifier == kNotice_LostReply || identifier == kNotice_NoSenders) {
    return;
  } else {
    reply->format = NDR_record;
    reply->returnCode = kMIG_BadIdentifier;
  }

  if (!(reply->header.bits & kMessage_Complex) && reply->returnCode != kNoError) {
    if (IsTakenOver(request, subsystem, reply)) return;
    if (reply->returnCode != kMIG_NoReply) request->remote = kNoPort;  // stays for the answer
    mach_msg_destroy(request);
    if (reply->returnCode == kMIG_NoReply) return;
  }
  if (reply->header.remote != kNoPort) {
    SendReply(reply, port);
  } else {
    mach_msg_destroy(reply);  // of a client who sent a request without a port for the answer
  }
}

}  // namespace

void MSHMIGDispatchMessage(MessageHeader* request, const MIGSubsystem& subsystem) {
  const MIGRoutine routine = subsystem.Find(request->identifier);
  if (routine.replySize <= kReplyBytesOnStack) {
    alignas(8) UInt8 reply[kReplyBytesOnStack];
    Dispatch(request, subsystem, routine, new (reply) MIGErrorReply);
  } else {
    const auto reply = std::make_unique<UInt8[]>(routine.replySize);
    Dispatch(request, subsystem, routine, new (reply.get()) MIGErrorReply);
  }
}

bool ReadMessageSender(const MessageHeader* request, MessageSender& sender) {
  const UInt8* bytes = reinterpret_cast<const UInt8*>(request) + TrailerOffset(request->size);
  MessageTrailer trailer;
  std::memcpy(&trailer, bytes, kShortTrailerSize);
  if (trailer.format != 0 || trailer.size < sizeof trailer) return false;
  std::memcpy(&trailer, bytes, sizeof trailer);
  sender = {request->local, trailer.sender, LongRequests::IsInside()};
  return true;
}

OSStatus ExchangeMIGMessage(MessageHeader* message, size_t bufferSize, const MessageTarget& target, SInt32 identifier,
                            bool wantsReply) {
  const mach_port_t replyPort = wantsReply ? mig_get_reply_port() : kNoPort;
  message->bits |= wantsReply ? kMessage_TwoWay : kMessage_OneWay;
  message->remote = target.port;
  message->local = replyPort;
  message->identifier = identifier;
  const PortStatus status = mach_msg(message, {.send = true,
                                               .receiveFrom = replyPort,
                                               .receiveSize = bufferSize,
                                               .sendTimeout = target.timeout,
                                               .receiveTimeout = target.timeout});
  if (!wantsReply) return status;
  if (status == kPort_OK || status == kSend_InvalidData || status == kSend_InvalidDestination ||
      status == kSend_InvalidHeader) {
    mig_put_reply_port(replyPort);
  } else {
    mig_dealloc_reply_port(replyPort);
  }
  return status == kPort_OK ? CheckMIGReply(message, identifier) : OSStatus{status};
}

OSStatus CheckMIGReply(MessageHeader* reply, SInt32 identifier) {
  OSStatus returnCode = kNoError;
  if (reply->identifier != identifier + kMIGReplyOffset) {
    returnCode = reply->identifier == kNotice_LostReply ? kMIG_ServerDied : kMIG_ReplyMismatch;
  } else if (!(reply->bits & kMessage_Complex) && reply->size >= sizeof(MIGErrorReply)) {
    returnCode = reinterpret_cast<const MIGErrorReply*>(reply)->returnCode;
  }
  if (returnCode != kNoError) mach_msg_destroy(reply);
  return returnCode;
}
