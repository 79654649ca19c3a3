#pragma once

#include <mutex>

#include "utility/ipc/XMachPort.h"

/// Learns when the other side of a port has gone.
class XMachPortDeathListener {
 public:
  XMachPortDeathListener() = default;
  virtual ~XMachPortDeathListener() = default;
  XMachPortDeathListener(const XMachPortDeathListener&) = delete;
  XMachPortDeathListener& operator=(const XMachPortDeathListener&) = delete;

  /// Once for each port; asking again changes nothing. A failure is logged.
  void RequestPortDeathNotification(mach_port_t port);

  /// Notices are served on a run loop that the caller adds the source to, or on a queue. Null when no port can be had.
  std::shared_ptr<PortSource> GetDeathNotificationRunLoopSource();
  void SetDeathNotificationDispatchQueue(const dispatch_queue_t& queue);

  /// Called on the thread that serves the notices. The port is only a name any more.
  virtual void PortDied(mach_port_t port) = 0;

 protected:
  /// Whether anybody serves the notices.
  bool IsListening() const { return mServicer.IsServing(); }
  /// Classes that override PortDied call this first in their destructors: afterwards it is not called.
  void StopListening() { mServicer.StopServing(); }

 private:
  mach_port_t NotificationPort();
  void HandleNotification(const MessageHeader* message);

  std::mutex mPortMutex;
  XMachReceivePort mPort;  // made on demand
  XMachPortServicer mServicer;
};
