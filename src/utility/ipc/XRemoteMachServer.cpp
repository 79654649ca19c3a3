/*
 * Finds a service by name, hands out its port with the server's process id, and starts over when
 * the port dies. GetServer takes the known server from mServer, or looks it up and introduces
 * itself while it holds mConnecting; PortDied empties mServer, so the next GetServer looks again.
 * mLock guards just the short reads and writes of mServer. PortDied also restarts the wait that
 * callers of AwaitMediaServer share.
 */
#include "utility/ipc/XRemoteMachServer.h"

#include <unistd.h>

#include <atomic>

#include "platform/threads/HostClock.h"
#include "utility/XLog.h"
#include "utility/ipc/XMachServer.h"

namespace {

std::atomic<UInt64> gMissingSince{0};  // the host time at which the first call began to wait; 0 before
std::atomic<bool> gWasThere{false};

}  // namespace

bool XRemoteMachServer::AwaitMediaServer(UInt32 mostSeconds) {
  constexpr UInt32 kRestMicroseconds = 20'000;
  constexpr UInt64 kNanoseconds = 1'000'000'000;
  if (mostSeconds == 0) return false;
  const UInt64 now = mach_absolute_time();
  UInt64 since = 0;
  if (gMissingSince.compare_exchange_strong(since, now)) since = now;
  // Once the limit has passed it stays passed: later calls return false at once, until PortDied
  // sets gMissingSince back to 0.
  if (now - since >= (gWasThere ? mostSeconds : 1) * kNanoseconds) return false;
  usleep(kRestMicroseconds);
  return true;
}

XRemoteMachServer::~XRemoteMachServer() {
  StopListening();
  if (mServer.port != kNoPort) mach_port_mod_refs(mServer.port, PortRight::kSend, -1);
}

MessageTarget XRemoteMachServer::GetServer() {
  if (InMediaServer()) {
    if (const MIGSubsystem* own = XMachServer::FindOwn(mName)) return *own;
  }
  const mach_port_t last = Current().port;
  if (last != kNoPort && !IsPortAlive(last)) PortDied(last);

  const std::lock_guard connecting(mConnecting);
  Server server = Current();
  if (server.processID == 0) {
    if (server.port == kNoPort && LookUp(mName, &server.port) != kNoError) {
      if (!std::exchange(mIsMissing, true)) {
        XLog::Log(3, "Couldn't connect to %s; %s will not be usable: start plenumd", mName, mDependents);
      }
      return kNoPort;
    }
    mIsMissing = false;
    // mConnecting is held here and is not recursive, so Introduce must not call GetServer.
    server.processID = Introduce(server.port);
    const bool isNew = !server.isWatched;
    server.isWatched = IsListening();
    {
      const HvMutex::Locker lock(mLock);
      mServer = server;
    }
    // Requested after mServer holds the port, because PortDied ignores a port that it does not
    // find there.
    if (isNew && server.isWatched) RequestPortDeathNotification(server.port);
  }
  MessageTarget target = server.port;
  target.processID = server.processID;
  return target;
}

XRemoteMachServer::Server XRemoteMachServer::Current() const {
  const HvMutex::Locker lock(mLock);
  return mServer;
}

void XRemoteMachServer::PortDied(mach_port_t port) {
  Server dead;
  {
    const HvMutex::Locker lock(mLock);
    if (port == kNoPort || mServer.port != port) return;  // seen before the notice came
    dead = std::exchange(mServer, {});
  }
  gWasThere = true;
  gMissingSince = 0;
  if (!dead.isWatched) mach_port_mod_refs(port, PortRight::kSend, -1);
  ServerPortDied(dead.processID);
}
