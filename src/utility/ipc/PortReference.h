#pragma once

#include <utility>

#include "platform/ports/Port.h"

/// Keeps the right to send to a port that somebody else gave.
class PortReference {
 public:
  PortReference() = default;
  explicit PortReference(mach_port_t port) : mPort(port) { mach_port_mod_refs(mPort, PortRight::kSend, 1); }
  PortReference(PortReference&& other) noexcept : mPort(std::exchange(other.mPort, kNoPort)) {}
  PortReference& operator=(PortReference other) noexcept {
    std::swap(mPort, other.mPort);
    return *this;
  }
  ~PortReference() {
    if (mPort != kNoPort) mach_port_mod_refs(mPort, PortRight::kSend, -1);
  }

  operator mach_port_t() const { return mPort; }

 private:
  mach_port_t mPort = kNoPort;
};
