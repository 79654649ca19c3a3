#pragma once

#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "platform/ports/Port.h"
#include "platform/ports/ReceiveRight.h"
#include "platform/threads/PriorityMutex.h"

/// Runs the body of a port function: what the system refuses becomes a status.
template <class Body>
PortStatus CatchPortStatus(Body&& body) noexcept {
  try {
    return body();
  } catch (const std::exception&) {
    return kPort_NoResources;
  }
}

/// The sending end of a connection. Whoever else holds the same end knows it as the same port.
class SendRight {
 public:
  explicit SendRight(int socket) : mSocket(socket), mIdentity(IdentityOf(socket)) {}

  int Socket() const { return mSocket.Get(); }
  uint64_t Identity() const { return mIdentity; }
  bool IsAlive() const { return IsConnected(mSocket.Get()); }
  /// Does nothing when the watcher watches already.
  void AddWatch(const std::shared_ptr<ReceiveRight>& watcher, mach_port_t name);

  /// A number that the kernel gives to one socket only.
  static uint64_t IdentityOf(int socket);

 private:
  const Descriptor mSocket;
  const uint64_t mIdentity;
  std::mutex mWatchMutex;
  std::vector<std::unique_ptr<DeathWatch>> mWatches;
};

/// The names of this process and the rights behind them.
class PortSpace {
 public:
  static PortSpace& Get();
  PortSpace();

  mach_port_t NewName();

  mach_port_t AddReceive(std::shared_ptr<ReceiveRight> right);
  /// Takes the socket over. The name is an old one when the port is known.
  mach_port_t AddSend(int socket);
  /// A right to answer once.
  mach_port_t AddReply(int socket);

  std::shared_ptr<ReceiveRight> FindReceive(mach_port_t port);
  std::shared_ptr<SendRight> FindSend(mach_port_t port);
  /// Adds a reference when the port is still alive.
  bool RetainAlive(mach_port_t port);

  PortStatus MakeSend(mach_port_t port);
  PortStatus ChangeSendReferences(mach_port_t port, int change);
  PortStatus GiveUpReceive(mach_port_t port);
  PortStatus RequestNotice(mach_port_t port, mach_port_t notifyPort);
  /// The port's receiver has gone. False when nobody holds the name any more.
  bool TurnIntoDeadName(mach_port_t port);

  /// Where a message goes: the end to send into, which stays open meanwhile.
  class Destination;

 private:
  struct Entry {
    std::shared_ptr<ReceiveRight> receive;
    std::shared_ptr<SendRight> send;  // none once the port is a dead name
    std::optional<Descriptor> reply;
    uint32_t references = 0;
  };
  using Entries = std::unordered_map<mach_port_t, Entry>;

  Entry* Find(mach_port_t port);
  mach_port_t NewNameLocked();
  void ForgetIdentity(const Entry& entry);

  PriorityMutex mLock;
  mach_port_t mLastName;
  Entries mEntries;
  std::unordered_map<uint64_t, mach_port_t> mNamesByIdentity;
  std::vector<Entries::node_type> mSpare;  // so that a request with an answer takes no memory
};

class PortSpace::Destination {
 public:
  explicit Destination(mach_port_t port);
  /// A right to answer that was not used goes back.
  ~Destination();

  /// -1 when there is no such port.
  int Socket() const;
  void SetUsed() { mUsed = true; }

 private:
  std::shared_ptr<SendRight> mSend;
  Entries::node_type mReply;
  bool mUsed = false;
};
