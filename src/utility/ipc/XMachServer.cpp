/*
 * Runs a named service: it obtains the port, serves requests and client deaths on one run loop,
 * and keeps the client records. A server enters the process-wide list when it is first attached to
 * a loop and leaves it in Stop. mLock guards the records and the change of loop; it is released
 * before ClientDied is called, and removed records are destroyed without it. Stop must run before
 * a derived class's members go, since handlers may still be using them.
 */
#include "utility/ipc/XMachServer.h"

#include <algorithm>
#include <cstring>

#include "platform/memory/SharedMemory.h"
#include "utility/XLog.h"
#include "utility/ipc/LongRequests.h"

namespace {

/// The servers of this process that serve.
class OwnServers {
 public:
  void Add(const XMachServer& server, const char* name, const MIGSubsystem& protocol) {
    const std::lock_guard lock(mMutex);
    mServers.push_back({&server, name, &protocol});
  }
  /// Another one of that name may serve already.
  void Remove(const XMachServer& ended) {
    const std::lock_guard lock(mMutex);
    // Matched by address, so a server of the same name keeps its entry.
    std::erase_if(mServers, [&](const Server& server) { return server.server == &ended; });
  }
  const MIGSubsystem* Find(const char* name) {
    const std::lock_guard lock(mMutex);
    for (const Server& server : mServers) {
      if (std::strcmp(server.name, name) == 0) return server.protocol;
    }
    return nullptr;
  }

 private:
  struct Server {
    const XMachServer* server;
    const char* name;
    const MIGSubsystem* protocol;
  };

  std::mutex mMutex;
  std::vector<Server> mServers;
};

OwnServers& GetOwnServers() {
  static auto* const servers = new OwnServers;  // outlives every static server
  return *servers;
}

}  // namespace

XMachServer::XMachServer(const char* name, UInt32 flags, const MIGSubsystem& protocol, OSStatus& status)
    : mName(name), mProtocol(protocol) {
  // A failure shows in status, not as an exception. Without a port, AttachToRunLoop returns false.
  SetMachPort(CreateServerPort(name, flags, status));
}

mach_port_t XMachServer::CreateServerPort(const char* name, UInt32 flags, OSStatus& status) {
  status = kNoError;
  mach_port_t port = kNoPort;
  if (flags & kFlag_CheckIn) {
    status = bootstrap_check_in(name, &port);
    if (status == kNoError) {
      RemoveAbandonedSharedMemory();
      // Checking in gives only the right to receive, but XMachReceivePort gives up a send
      // reference too, so one is added.
      status = mach_port_insert_right(port);
    } else {
      XLog::Log(3, "bootstrap_check_in(%s) failed: 0x%x; %s", name, status, PortStatusText(status));
    }
  }
  // With both flags set, a failed check-in falls back to a port without a name, and status then
  // tells how that went.
  if (port == kNoPort && (flags & kFlag_PrivatePort)) {
    XMachReceivePort made;
    status = made.CreateMachPort();
    // Release keeps the destructor of made from giving the port up.
    port = made.Release();
  }
  return port;
}

bool XMachServer::AttachToRunLoop(const std::shared_ptr<RunLoop>& loop) {
  if (GetMachPort() == kNoPort) return false;
  const HvMutex::Locker lock(mLock);
  const std::shared_ptr<RunLoopSource> sources[] = {GetMIGSource(GetMachPort(), mProtocol),
                                                    GetDeathNotificationRunLoopSource()};
  // Checked before anything is moved, so that requests and deaths change loops together or not at
  // all.
  if (!sources[0] || !sources[1]) return false;
  if (loop == mLoop) return true;
  for (const auto& source : sources) {
    if (mLoop) mLoop->Remove(*source, RunLoop::kDefaultMode);
    loop->Add(source, RunLoop::kDefaultMode);
  }
  // Only the first loop adds an entry; later moves keep it.
  if (!mLoop) GetOwnServers().Add(*this, mName, mProtocol);
  mLoop = loop;
  return true;
}

void XMachServer::Stop() {
  // First off the list, so that FindOwn stops returning it, then no new messages, and last the
  // wait for long requests. Call this without mLock, which a running handler may need in order to
  // finish.
  GetOwnServers().Remove(*this);
  StopServing();
  StopListening();
  LongRequests::Get().AwaitEnd();
}

const MIGSubsystem* XMachServer::FindOwn(const char* name) { return GetOwnServers().Find(name); }

OSStatus XMachServer::AddMachClient(std::shared_ptr<Client> client) {
  // Read now, because client is moved from below.
  const mach_port_t port = client->GetPort();
  if (!IsPortAlive(port) || ReceiverOfPort(port) != client->GetProcessID()) return kParameterError;
  // A notice that comes at once waits for the lock and then finds the client.
  const HvMutex::Locker lock(mLock);
  mClients.push_back(std::move(client));
  RequestPortDeathNotification(port);
  return kNoError;
}

void XMachServer::RemoveMachClient(const Client& client) {
  // Declared before the lock and so destroyed after it is released; the record's destructor may
  // run here.
  std::shared_ptr<Client> removed;  // destroyed without the lock
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mClients, &client, &std::shared_ptr<Client>::get);
  if (found == mClients.end()) return;
  removed = std::move(*found);
  mClients.erase(found);
}

std::shared_ptr<XMachServer::Client> XMachServer::FindClient(UInt32 serialNumber) const {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mClients, serialNumber, &Client::SerialNumber);
  // The caller gets a share of the record, which stays valid even if the client is removed right
  // after.
  return found == mClients.end() ? nullptr : *found;
}

void XMachServer::PortDied(mach_port_t port) {
  // More than one record may have the port.
  const auto takeOne = [&]() -> std::shared_ptr<Client> {
    const HvMutex::Locker lock(mLock);
    const auto found = std::ranges::find(mClients, port, &Client::GetPort);
    if (found == mClients.end()) return nullptr;
    const auto client = std::move(*found);
    mClients.erase(found);
    return client;
  };
  while (const auto client = takeOne()) ClientDied(client);
}
