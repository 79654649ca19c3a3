/*
 * Asks for a notice when a port dies and turns each notice into a call of PortDied. One
 * notification port, made on demand, collects the notices for all watched ports; a run loop source
 * or a dispatch source then feeds them to HandleNotification. Both sources capture this object, so
 * they must be stopped before it goes.
 */
#include "utility/ipc/XMachPortDeathListener.h"

#include <cstring>

#include "utility/XLog.h"

namespace {

/// After requests, so that what a client sent before it died is served.
constexpr int kNoticeOrder = 1;

}  // namespace

mach_port_t XMachPortDeathListener::NotificationPort() {
  // Keeps two threads from each making a port. If creation fails, the next call tries again.
  // XMachServer comes here with its mLock held, so nothing under this mutex may take that one.
  const std::lock_guard lock(mPortMutex);
  if (mPort.GetMachPort() == kNoPort) mPort.CreateMachPort();
  return mPort.GetMachPort();
}

void XMachPortDeathListener::RequestPortDeathNotification(mach_port_t port) {
  const mach_port_t notificationPort = NotificationPort();
  if (notificationPort == kNoPort) return;
  if (const PortStatus status = RequestDeadNameNotice(port, notificationPort)) {
    XLog::Log(4, "XMachServer couldn't request port-death notification (0x%x)", status);
  }
}

std::shared_ptr<PortSource> XMachPortDeathListener::GetDeathNotificationRunLoopSource() {
  if (!mServicer.GetRunLoopSource()) {
    const mach_port_t port = NotificationPort();
    if (port == kNoPort) return nullptr;
    mServicer.SetRunLoopSource(std::make_shared<PortSource>(
        port, kNoticeOrder, [this](MessageHeader* message) { HandleNotification(message); }));
  }
  return mServicer.GetRunLoopSource();
}

void XMachPortDeathListener::SetDeathNotificationDispatchQueue(const dispatch_queue_t& queue) {
  const mach_port_t port = NotificationPort();
  if (port == kNoPort) return;
  // Replaces a run loop source if there is one. kNoticeOrder has no effect on this path.
  mServicer.SetDispatchSource(dispatch_source_create(port, queue, [this, port] {
    dispatch_mig_server(port, sizeof(DeadNameNotice), [this](MessageHeader* message) { HandleNotification(message); });
  }));
}

void XMachPortDeathListener::HandleNotification(const MessageHeader* message) {
  DeadNameNotice notice;
  // Other messages, and those too short to hold a notice, are dropped before anything is copied
  // from them.
  if (message->identifier != kNotice_DeadName || message->size < sizeof notice) return;
  std::memcpy(&notice, message, sizeof notice);
  // One reference is left of the right, one came with the notice.
  for (int i = 0; i < 2; ++i) mach_port_mod_refs(notice.port, PortRight::kSend, -1);
  PortDied(notice.port);
}
