#include "utility/ipc/XRemoteMachServer.h"

#include <algorithm>

#include "utility/XLog.h"

XRemoteMachServer::~XRemoteMachServer() {
  StopListening();
  for (const Incarnation& server : mIncarnations) mach_port_mod_refs(server.port, PortRight::kSend, -1);
}

mach_port_t XRemoteMachServer::GetServerPort() {
  ForgetDeadServer();
  mach_port_t port;
  {
    const HvMutex::Locker lock(mLock);
    if (mCurrent.port != kNoPort) return mCurrent.port;
    if (bootstrap_look_up(mName, &port) != kPort_OK) {
      XLog::Log(3, "Couldn't connect to %s; %s will not be usable", mName, mDependents);
      return kNoPort;
    }
    SetServerPort(port, 0);
  }
  const SInt32 processID = Introduce(port);
  const HvMutex::Locker lock(mLock);
  if (mCurrent.port == port) mCurrent.processID = processID;
  return port;
}

void XRemoteMachServer::ForgetDeadServer() {
  mach_port_t port;
  {
    const HvMutex::Locker lock(mLock);
    port = mCurrent.port;
  }
  if (port != kNoPort && !IsPortAlive(port)) PortDied(port);
}

void XRemoteMachServer::SetServerPort(mach_port_t port, SInt32 processID) {
  const HvMutex::Locker lock(mLock);
  mCurrent = {port, processID};
  if (port == kNoPort) return;
  mIncarnations.push_back(mCurrent);
  RequestPortDeathNotification(port);
}

SInt32 XRemoteMachServer::GetServerProcessID() const {
  const HvMutex::Locker lock(mLock);
  return mCurrent.processID;
}

void XRemoteMachServer::PortDied(mach_port_t port) {
  SInt32 processID;
  {
    const HvMutex::Locker lock(mLock);
    const auto found = std::find_if(mIncarnations.begin(), mIncarnations.end(),
                                    [&](const Incarnation& server) { return server.port == port; });
    if (found == mIncarnations.end()) return;  // seen before the notice came
    processID = found->processID;
    mIncarnations.erase(found);
    mCurrent = {};
  }
  ServerPortDied(processID);
}
