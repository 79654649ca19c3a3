#include "utility/ipc/XMachServer.h"

#include <algorithm>

#include "platform/memory/SharedMemory.h"
#include "utility/XLog.h"

XMachServer::XMachServer(const char* name, UInt32 flags, OSStatus& status) {
  SetMachPort(CreateServerPort(name, flags, status));
}

mach_port_t XMachServer::CreateServerPort(const char* name, UInt32 flags, OSStatus& status) {
  status = kNoError;
  mach_port_t port = kNoPort;
  if (flags & kFlag_CheckIn) {
    status = bootstrap_check_in(name, &port);
    if (status == kNoError) {
      RemoveAbandonedSharedMemory();
      status = mach_port_insert_right(port);
    } else {
      XLog::Log(3, "bootstrap_check_in(%s) failed: 0x%x; %s", name, status, PortStatusText(status));
    }
  }
  if (port == kNoPort && (flags & kFlag_PrivatePort)) {
    XMachReceivePort made;
    status = made.CreateMachPort();
    port = made.Release();
  }
  return port;
}

OSStatus XMachServer::AddMachClient(Client* client) {
  if (!IsPortAlive(client->GetPort())) return kParameterError;
  // A notice that comes at once waits for the lock and then finds the client.
  const HvMutex::Locker lock(mLock);
  mClients.push_back(client);
  RequestPortDeathNotification(client->GetPort());
  return kNoError;
}

void XMachServer::RemoveMachClient(Client* client) {
  const HvMutex::Locker lock(mLock);
  const auto found = std::find(mClients.begin(), mClients.end(), client);
  if (found != mClients.end()) mClients.erase(found);
}

void XMachServer::PortDied(mach_port_t port) {
  Client* dead = nullptr;
  {
    const HvMutex::Locker lock(mLock);
    const auto found =
        std::find_if(mClients.begin(), mClients.end(), [&](const Client* client) { return client->GetPort() == port; });
    if (found == mClients.end()) return;
    dead = *found;
    mClients.erase(found);
  }
  ClientDied(dead);
}
