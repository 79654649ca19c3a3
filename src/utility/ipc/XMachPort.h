#pragma once

#include <memory>
#include <utility>

#include "platform/ports/DispatchSource.h"
#include "platform/ports/PortSource.h"
#include "utility/ipc/MIGSubsystem.h"

/// Owns a port to receive from, with one reference to send to it.
class XMachReceivePort {
 public:
  XMachReceivePort() = default;
  ~XMachReceivePort() { SetMachPort(kNoPort); }
  XMachReceivePort(const XMachReceivePort&) = delete;
  XMachReceivePort& operator=(const XMachReceivePort&) = delete;

  /// A new port in place of the old one. A queue limit of 0 is none.
  OSStatus CreateMachPort(UInt32 queueLimit = 0);
  /// Takes the port over and gives the old one up.
  void SetMachPort(mach_port_t port);
  mach_port_t GetMachPort() const { return mPort; }
  /// Leaves the port to the caller.
  mach_port_t Release() { return std::exchange(mPort, kNoPort); }

 private:
  mach_port_t mPort = kNoPort;
};

/// Serves a port on a run loop or on a dispatch queue, whichever was chosen last.
class XMachPortServicer {
 public:
  XMachPortServicer() = default;
  ~XMachPortServicer() { StopServing(); }
  XMachPortServicer(const XMachPortServicer&) = delete;
  XMachPortServicer& operator=(const XMachPortServicer&) = delete;

  /// For the owner to add to run loops; null when there is none.
  const std::shared_ptr<PortSource>& GetRunLoopSource() const { return mRunLoopSource; }
  void SetRunLoopSource(std::shared_ptr<PortSource> source);
  void SetDispatchSource(dispatch_source_t source);
  bool IsServing() const { return mRunLoopSource || mDispatchSource; }

  /// Afterwards no thread runs the functions that serve, unless the caller is one of them. The caller holds no
  /// lock that they take.
  void StopServing();

 private:
  std::shared_ptr<PortSource> mRunLoopSource;
  dispatch_source_t mDispatchSource;
};

/// Answers the messages of a protocol.
class XMIGServicer : public XMachPortServicer {
 public:
  /// Made on the first call.
  const std::shared_ptr<PortSource>& GetMIGSource(mach_port_t port, const MIGSubsystem& subsystem);
  void AttachToQueueAndSource(mach_port_t port, const MIGSubsystem& subsystem, const dispatch_queue_t& queue);
};

/// A port of one's own with its servicer, such as clients use for callbacks. Stops before the port goes.
class XBasicMIGServer : public XMachReceivePort, public XMIGServicer {};
