#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "platform/ports/Packet.h"
#include "platform/threads/Descriptor.h"
#include "platform/threads/PriorityMutex.h"

class ReceiveRight;

/// Has a notice port told when a socket's other end has gone. Ends with the object.
class DeathWatch {
 public:
  DeathWatch(std::weak_ptr<ReceiveRight> watcher, uint64_t number) : mWatcher(std::move(watcher)), mNumber(number) {}
  DeathWatch(const DeathWatch&) = delete;
  DeathWatch& operator=(const DeathWatch&) = delete;
  ~DeathWatch();

  /// Null once the notice port has gone.
  std::shared_ptr<ReceiveRight> Watcher() const { return mWatcher.lock(); }

 private:
  const std::weak_ptr<ReceiveRight> mWatcher;
  const uint64_t mNumber;
};

/// What a named port holds beside its connections.
class ServiceName {
 public:
  virtual ~ServiceName() = default;
  virtual int ListeningSocket() const = 0;
};

/// The right to receive from a port: the ends of all connections of those who may send, in one set that one
/// thread can wait for. They are served in turn, so that no sender keeps the others out.
class ReceiveRight : public std::enable_shared_from_this<ReceiveRight> {
 public:
  /// Throws std::system_error when the process has no descriptors left.
  ReceiveRight();

  /// The sending end of a new connection; -1 when the system refuses.
  int Connect();
  void Serve(std::unique_ptr<ServiceName> name);

  /// The name is what the notice will carry.
  std::unique_ptr<DeathWatch> Watch(int socket, mach_port_t name);
  void PostNotice(mach_port_t deadName);

  /// A packet, or the name of a port that has died.
  PortStatus Receive(Packet& packet, mach_port_t& outDeadName, int32_t timeout);
  /// Ends the connections, whose unread messages are lost, and wakes those who wait.
  void Close();

  /// Readable while something waits to be received.
  int PollDescriptor() const { return mEvents.Get(); }
  /// Host time at which to call Receive, whatever the descriptor says.
  uint64_t RetryTime() const { return mAcceptAgain; }
  bool IsClosed() const { return mClosed; }

  std::atomic<uint32_t> queueLimit = 0;

 private:
  friend class DeathWatch;

  bool Add(int socket, uint64_t number, uint32_t events);
  void Remove(int socket);
  void Call();
  void PostNoticeLocked(mach_port_t deadName);
  bool ServeEvent(uint64_t number, Packet& packet, mach_port_t& outDeadName);
  void Accept();
  void AcceptAgain();
  void Unwatch(uint64_t number);

  struct Watched {
    int socket;
    mach_port_t name;
  };

  const Descriptor mEvents;  // epoll
  std::atomic<uint64_t> mAcceptAgain = UINT64_MAX;
  std::atomic<bool> mClosed = false;

  PriorityMutex mLock;
  uint64_t mLastNumber = 1;
  std::map<uint64_t, Descriptor> mConnections;
  std::map<uint64_t, Watched> mWatched;
  std::vector<mach_port_t> mNotices;
  std::unique_ptr<ServiceName> mName;
};
