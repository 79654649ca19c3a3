#include "units/io/RIOServer.h"

#include <algorithm>

#include "platform/threads/PerProcess.h"
#include "units/io/AURemoteIO.h"

RIOServer& RIOServer::Get() { return PerProcess<RIOServer>(); }

// Not on the main run loop, which many programs never run.
RIOServer::RIOServer() : XRemoteMachServer(kRemoteIOServerName, "AURemoteIO") {
  GetMediaServerRPCTimeout();
  SetDeathNotificationDispatchQueue(dispatch_get_global_queue(DispatchPriority::kDefault));
}

SInt32 RIOServer::Introduce(const MessageTarget& server) {
  RemoteIO::GetServerPID::Out out{};
  SendRequest<RemoteIO::GetServerPID>(server, {}, out);
  return out.processID;
}

void RIOServer::AddAU(AURemoteIO& unit) {
  const std::lock_guard lock(mUnitsLock);
  mUnits.push_back(&unit);
}

void RIOServer::RemoveAU(AURemoteIO& unit) {
  const std::lock_guard lock(mUnitsLock);
  std::erase(mUnits, &unit);
}

AURemoteIO* RIOServer::FindAU(mach_port_t callbackPort) {
  const std::lock_guard lock(mUnitsLock);
  const auto found = std::ranges::find(mUnits, callbackPort, &AURemoteIO::CallbackPort);
  return found == mUnits.end() ? nullptr : *found;
}

/// The notice may come inside a unit's own call.
void RIOServer::ServerPortDied(SInt32 processID) {
  const std::lock_guard lock(mUnitsLock);
  for (AURemoteIO* unit : mUnits) unit->ServerDied(processID);
}
