#pragma once

#include <mutex>
#include <vector>

#include "utility/ipc/XRemoteMachServer.h"

class AURemoteIO;

/// This process's way to the part of the media server that serves I/O units, and the units that it serves.
class RIOServer final : public XRemoteMachServer {
 public:
  static RIOServer& Get();

  RIOServer();
  ~RIOServer() override { StopListening(); }

  void AddAU(AURemoteIO& unit);
  void RemoveAU(AURemoteIO& unit);
  /// The unit with that port for notices, which stays while it serves them; or null.
  AURemoteIO* FindAU(mach_port_t callbackPort);

  /// Also when this process's own server ends.
  void ServerPortDied(SInt32 processID) override;

 private:
  SInt32 Introduce(const MessageTarget& server) override;

  std::mutex mUnitsLock;
  std::vector<AURemoteIO*> mUnits;
};
