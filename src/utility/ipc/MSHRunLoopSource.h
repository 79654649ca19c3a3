#pragma once

#include "platform/ports/PortSource.h"
#include "utility/ipc/MIGSubsystem.h"

enum MSHSourceFlags : UInt32 {
  kMSHSource_PortStays = 1,      // the port is somebody else's; otherwise it goes with the source
  kMSHSource_ContextAsPort = 2,  // handlers see the context as the port that the request came to
  kMSHSource_NoSendRight = 4,    // the source neither makes nor gives up a reference to send
};

/// A run-loop source that answers the messages of a protocol. Without a port it makes one. Null when it cannot.
std::shared_ptr<PortSource> MSHCreateMIGServerSource(int order, const MIGSubsystem& subsystem, UInt32 flags = 0,
                                                     mach_port_t port = kNoPort, mach_port_t context = kNoPort);
/// The same for a function that is handed each message as it came.
std::shared_ptr<PortSource> MSHCreateMachServerSource(int order, PortSource::Perform callback, UInt32 flags = 0,
                                                      mach_port_t port = kNoPort);
/// None for a source of another kind.
mach_port_t MSHGetMachPortFromSource(const RunLoopSource& source);
