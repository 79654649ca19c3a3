#include "utility/ipc/MSHRunLoopSource.h"

namespace {

/// The rights that go with a source.
struct SourcePort {
  const mach_port_t port;
  const UInt32 flags;

  ~SourcePort() {
    if (flags & kMSHSource_PortStays) return;
    if (!(flags & kMSHSource_NoSendRight)) mach_port_mod_refs(port, PortRight::kSend, -1);
    mach_port_mod_refs(port, PortRight::kReceive, -1);
  }
};

mach_port_t NewPort(UInt32 flags) {
  mach_port_t port;
  if (mach_port_allocate(&port) != kPort_OK) return kNoPort;
  if ((flags & kMSHSource_NoSendRight) || mach_port_insert_right(port) == kPort_OK) return port;
  mach_port_mod_refs(port, PortRight::kReceive, -1);
  return kNoPort;
}

}  // namespace

std::shared_ptr<PortSource> MSHCreateMachServerSource(int order, PortSource::Perform callback, UInt32 flags,
                                                      mach_port_t port) {
  if (port == kNoPort) {
    port = NewPort(flags);
    flags &= ~kMSHSource_PortStays;
    if (port == kNoPort) return nullptr;
  }
  const auto owned = std::make_shared<SourcePort>(port, flags);
  return std::make_shared<PortSource>(
      port, order, [owned, callback = std::move(callback)](MessageHeader* message) { callback(message); });
}

std::shared_ptr<PortSource> MSHCreateMIGServerSource(int order, const MIGSubsystem& subsystem, UInt32 flags,
                                                     mach_port_t port, mach_port_t context) {
  const auto answer = [&subsystem, flags, context](MessageHeader* request) {
    if (flags & kMSHSource_ContextAsPort) request->local = context;
    MSHMIGDispatchMessage(request, subsystem);
  };
  return MSHCreateMachServerSource(order, answer, flags, port);
}

mach_port_t MSHGetMachPortFromSource(const RunLoopSource& source) {
  const auto* portSource = dynamic_cast<const PortSource*>(&source);
  return portSource ? portSource->Port() : kNoPort;
}
