/*
 * Turns a timed-out call to the media server into a request for its restart. CheckRPCTimeout hands
 * every status back unchanged; for the two timeouts it first has _ReportRPCTimeout look up the
 * admin service, log and exchange one message with it. That exchange is bounded by
 * gMediaServerTimeout as well.
 */
#include "utility/ipc/RPCTimeout.h"

#include "platform/ports/Port.h"
#include "utility/XLog.h"

namespace {

constexpr SInt32 kDefaultTimeout = 9000;
constexpr const char* kAdminService = "quorvel.drevon.admin";
constexpr SInt32 kRestartRequest = 2022;

void RequestRestart(mach_port_t admin) {
  struct {
    MessageHeader header;
    // Only the header is sent. The reply lands in the same struct and needs this room behind it.
    UInt8 rest[20];
  } message = {{kMessage_TwoWay, sizeof(MessageHeader), admin, mig_get_reply_port(), 0, kRestartRequest}, {}};
  const SInt32 timeout = gMediaServerTimeout;
  const PortStatus status = mach_msg(&message, {.send = true,
                                                .receiveFrom = message.header.local,
                                                .receiveSize = sizeof message,
                                                .sendTimeout = timeout,
                                                .receiveTimeout = timeout});
  if (status == kPort_OK) mach_msg_destroy(&message);
}

}  // namespace

UInt32 GetMediaServerRPCTimeout() {
  SInt32 unset = -1;
  // Only -1 is replaced: -1 becomes 9000, while 5000 set by another thread stays.
  gMediaServerTimeout.compare_exchange_strong(unset, kDefaultTimeout);
  return static_cast<UInt32>(gMediaServerTimeout.load());
}

void _ReportRPCTimeout(const char* functionName, SInt32 serverProcessID) {
  mach_port_t admin;
  if (bootstrap_look_up(kAdminService, &admin) != kPort_OK) return;
  // Called for its effect: RequestRestart reads the variable directly, so the default must be in
  // place.
  GetMediaServerRPCTimeout();
  XLog::Log(3, "%s posting message to kill plenumd (%d)", functionName, serverProcessID);
  RequestRestart(admin);
  mach_port_mod_refs(admin, PortRight::kSend, -1);
}

OSStatus CheckRPCTimeout(OSStatus status, const char* functionName, SInt32 serverProcessID) {
  if (status == kSend_TimedOut || status == kReceive_TimedOut) _ReportRPCTimeout(functionName, serverProcessID);
  return status;
}
