/*
 * Gathers all that can reach a port in one epoll set: the connections of senders, the listening
 * socket of a named port, sockets watched for their death, and a bell that is always readable.
 * Each is registered under a number; Receive waits for one event and ServeEvent finds out by the
 * number what to do. The wait runs without mLock, so another thread may have removed the source by
 * then, and its number finds nothing. Close leaves the bell in the set to wake every waiting
 * thread.
 */
#include "platform/ports/ReceiveRight.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <system_error>

#include "platform/ports/Port.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PerProcess.h"

namespace {

// mLastNumber starts at 1 and is raised before use, so connections and watches have numbers from 2
// on.
constexpr uint64_t kCalled = 0;
constexpr uint64_t kListener = 1;

// In nanoseconds: 100 ms, the same as the longest wait in Receive during a pause.
constexpr uint64_t kAcceptPause = 100'000'000;
/// One sender of useless packets cannot hold up a thread that does not want to wait.
constexpr int kMostEventsWithoutWaiting = 64;

[[noreturn]] void ThrowError(const char* operation) {
  throw std::system_error(errno, std::generic_category(), operation);
}

/// Always readable. In a set, it calls the threads that wait for it.
struct Bell {
  // The counter starts at 1 and is not read here, so one bell can serve all ports of the process.
  const Descriptor descriptor{eventfd(1, EFD_CLOEXEC)};

  Bell() {
    if (descriptor.Get() < 0) ThrowError("bell");
  }
};

void LearnSenders(int socket) {
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, SO_PASSCRED, &on, sizeof on);
}

}  // namespace

DeathWatch::~DeathWatch() {
  // When the watcher has gone, its set has gone too and there is nothing to take back.
  if (const auto watcher = Watcher()) watcher->Unwatch(mNumber);
}

ReceiveRight::ReceiveRight() : mEvents(epoll_create1(EPOLL_CLOEXEC)) {
  if (mEvents.Get() < 0) ThrowError("port");
  PerProcess<Bell>();  // now, because closing a port must not fail
}

bool ReceiveRight::Add(int socket, uint64_t number, uint32_t events) {
  epoll_event event = {events, {.u64 = number}};
  return epoll_ctl(mEvents.Get(), EPOLL_CTL_ADD, socket, &event) == 0;
}

// Always before the descriptor is closed: a socket that another process holds too would go on reporting.
void ReceiveRight::Remove(int socket) { epoll_ctl(mEvents.Get(), EPOLL_CTL_DEL, socket, nullptr); }

// Fails when the bell is in the set already, which is just as good, so the result is not looked
// at.
void ReceiveRight::Call() { Add(PerProcess<Bell>().descriptor.Get(), kCalled, EPOLLIN); }

// The caller owns the end that is returned; the other belongs to mConnections. Checking mClosed
// under the lock keeps a connection from slipping in after Close.
int ReceiveRight::Connect() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return -1;
  LearnSenders(ends[0]);
  const std::lock_guard lock(mLock);
  const auto connection = mConnections.try_emplace(++mLastNumber, ends[0]).first;
  if (!mClosed && Add(ends[0], connection->first, EPOLLIN)) return ends[1];
  mConnections.erase(connection);
  close(ends[1]);
  return -1;
}

void ReceiveRight::Serve(std::unique_ptr<ServiceName> name) {
  const std::lock_guard lock(mLock);
  mName = std::move(name);
  LearnSenders(mName->ListeningSocket());
  Add(mName->ListeningSocket(), kListener, EPOLLIN);
}

std::unique_ptr<DeathWatch> ReceiveRight::Watch(int socket, mach_port_t name) {
  uint64_t number;
  {
    const std::lock_guard lock(mLock);
    number = ++mLastNumber;
    // No events are asked for, since epoll reports a hang-up regardless. Messages on the socket do
    // not wake this port.
    if (!Add(socket, number, 0)) ThrowError("watch");
    mWatched.emplace(number, Watched{socket, name});
  }
  return std::make_unique<DeathWatch>(weak_from_this(), number);
}

// A SendRight destroys its watches before its socket, so the descriptor is still open here. The
// number is missing when the death has been reported or the port closed.
void ReceiveRight::Unwatch(uint64_t number) {
  const std::lock_guard lock(mLock);
  const auto found = mWatched.find(number);
  if (found == mWatched.end()) return;
  // A copy, because the values are needed after the erase.
  const auto [socket, name] = found->second;
  Remove(socket);
  mWatched.erase(found);
  // The right ends with the first watcher that sees the death: the others have yet to hear of it.
  if (!IsConnected(socket)) PostNoticeLocked(name);
}

void ReceiveRight::PostNotice(mach_port_t deadName) {
  const std::lock_guard lock(mLock);
  PostNoticeLocked(deadName);
}

void ReceiveRight::PostNoticeLocked(mach_port_t deadName) {
  mNotices.push_back(deadName);
  Call();
}

PortStatus ReceiveRight::Receive(Packet& packet, mach_port_t& outDeadName, int32_t timeout) {
  const Countdown countdown(timeout);
  for (int events = 0;; ++events) {
    int left = countdown.Left();
    // The retry has to happen even if nothing comes in, so an endless wait of -1 becomes 100 ms
    // during a pause.
    if (mAcceptAgain != UINT64_MAX && (left < 0 || left > 100)) left = 100;
    epoll_event event;
    const int ready = epoll_wait(mEvents.Get(), &event, 1, left);

    const std::lock_guard lock(mLock);
    if (mClosed) return kReceive_PortDied;
    if (mAcceptAgain <= mach_absolute_time()) AcceptAgain();
    if (ready > 0 && ServeEvent(event.data.u64, packet, outDeadName)) return kPort_OK;
    // A capped wait can end early, so the countdown decides. With a timeout of 0, the 65th useless
    // event in a row is the last.
    if ((ready == 0 || events >= kMostEventsWithoutWaiting) && countdown.Left() == 0) return kReceive_TimedOut;
  }
}

// True when there is a packet or a dead name to hand over. The caller holds mLock and passes
// outDeadName as kNoPort.
bool ReceiveRight::ServeEvent(uint64_t number, Packet& packet, mach_port_t& outDeadName) {
  if (number == kListener) {
    Accept();
    return false;
  }
  if (number == kCalled) {
    if (!mNotices.empty()) {
      outDeadName = mNotices.front();
      mNotices.erase(mNotices.begin());
    }
    // With two notices the first call leaves the bell in the set, so that the second is announced
    // as well.
    if (mNotices.empty()) Remove(PerProcess<Bell>().descriptor.Get());
    return outDeadName != kNoPort;
  }
  if (const auto watched = mWatched.find(number); watched != mWatched.end()) {
    // A hang-up does not go away and would be reported on every wait.
    Remove(watched->second.socket);
    outDeadName = watched->second.name;
    mWatched.erase(watched);
    return true;
  }
  const auto connection = mConnections.find(number);
  if (connection == mConnections.end()) return false;
  const auto result = packet.ReceiveFrom(connection->second.Get());
  if (result == Packet::Result::kEnd) {
    Remove(connection->second.Get());
    mConnections.erase(connection);
  }
  return result == Packet::Result::kReceived;
}

void ReceiveRight::Accept() {
  const int accepted = accept4(mName->ListeningSocket(), nullptr, nullptr, SOCK_CLOEXEC);
  if (accepted >= 0) {
    LearnSenders(accepted);
    const auto connection = mConnections.try_emplace(++mLastNumber, accepted).first;
    // When the set refuses the socket, erasing the entry closes it, and the client sees the
    // connection end.
    if (!Add(accepted, connection->first, EPOLLIN)) mConnections.erase(connection);
  } else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
    // The client stays in the queue. Listening on would only call this thread again and again.
    Remove(mName->ListeningSocket());
    mAcceptAgain = HostTimeAfter(kAcceptPause);
  }
}

void ReceiveRight::AcceptAgain() {
  // UINT64_MAX stands for no pause. Close sets it as well, because mName is gone afterwards.
  mAcceptAgain = UINT64_MAX;
  Add(mName->ListeningSocket(), kListener, EPOLLIN);
}

void ReceiveRight::Close() {
  const std::lock_guard lock(mLock);
  mClosed = true;
  mAcceptAgain = UINT64_MAX;
  mNotices.clear();
  for (const auto& [number, watched] : mWatched) Remove(watched.socket);
  mWatched.clear();
  if (mName) Remove(mName->ListeningSocket());
  mName.reset();
  for (const auto& [number, connection] : mConnections) {
    Remove(connection.Get());
    shutdown(connection.Get(), SHUT_RDWR);  // a forked child may hold it for another moment
  }
  mConnections.clear();
  // Receive returns kReceive_PortDied before it would serve this event, so the bell is not removed
  // again and later callers return at once too.
  Call();
}
