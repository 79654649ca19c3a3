/*
 * Manages a receive port's rights and the one source that serves it, on a run loop or a dispatch
 * queue. Setting either kind of source stops the other first, so the two do not compete for
 * messages.
 */
#include "utility/ipc/XMachPort.h"

#include "utility/XLog.h"
#include "utility/ipc/MSHRunLoopSource.h"

OSStatus XMachReceivePort::CreateMachPort(UInt32 queueLimit) {
  SetMachPort(kNoPort);
  mach_port_t port;
  PortStatus status = mach_port_allocate(&port);
  if (status != kPort_OK) return status;
  status = mach_port_insert_right(port);
  if (status != kPort_OK) {
    mach_port_mod_refs(port, PortRight::kReceive, -1);
    return status;
  }
  // Stored only once it has both rights, because SetMachPort gives up one of each. After a failure
  // the object has no port.
  mPort = port;
  if (queueLimit >= 1) {
    status = mach_port_set_attributes(port, queueLimit);
    // A port without the limit still works, so this is not returned as an error.
    if (status != kPort_OK) XLog::Log(3, "couldn't set mach port limits info (%s)", PortStatusText(status));
  }
  return kNoError;
}

void XMachReceivePort::SetMachPort(mach_port_t port) {
  if (mPort != kNoPort) {
    mach_port_mod_refs(mPort, PortRight::kSend, -1);
    mach_port_mod_refs(mPort, PortRight::kReceive, -1);
  }
  mPort = port;
}

void XMachPortServicer::StopServing() {
  // The member is emptied first, so a repeated call finds nothing to stop.
  if (const auto source = std::exchange(mRunLoopSource, nullptr)) source->Invalidate();
  if (const auto source = std::exchange(mDispatchSource, nullptr)) dispatch_source_cancel(source);
}

void XMachPortServicer::SetRunLoopSource(std::shared_ptr<PortSource> source) {
  StopServing();
  mRunLoopSource = std::move(source);
}

void XMachPortServicer::SetDispatchSource(dispatch_source_t source) {
  StopServing();
  mDispatchSource = std::move(source);
  // Dispatch sources are created suspended and deliver nothing until resumed.
  dispatch_resume(mDispatchSource);
}

const std::shared_ptr<PortSource>& XMIGServicer::GetMIGSource(mach_port_t port, const MIGSubsystem& subsystem) {
  // An existing source is returned whatever the arguments are. If a dispatch queue serves the
  // port, this replaces it.
  if (!GetRunLoopSource()) {
    SetRunLoopSource(MSHCreateMIGServerSource(0, subsystem, kMSHSource_PortStays, port));
  }
  return GetRunLoopSource();
}

void XMIGServicer::AttachToQueueAndSource(mach_port_t port, const MIGSubsystem& subsystem,
                                          const dispatch_queue_t& queue) {
  // The protocol is captured by reference and must outlive the source.
  SetDispatchSource(dispatch_source_create(port, queue, [port, &subsystem] {
    dispatch_mig_server(port, subsystem.requestSize,
                        [&](MessageHeader* request) { MSHMIGDispatchMessage(request, subsystem); });
  }));
}
