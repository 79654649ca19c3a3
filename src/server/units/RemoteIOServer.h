#pragma once

#include "server/common/MediaServerServices.h"
#include "server/common/OwnServer.h"
#include "server/units/RemoteIOClient.h"

/// The part of the media server that has applications' I/O units play and record.
class RemoteIOServer final : public XMachServer, public OwnServer<RemoteIOServer> {
 public:
  explicit RemoteIOServer(OSStatus& status);
  ~RemoteIOServer() override { Stop(); }

  bool Enter(const std::shared_ptr<RunLoop>& loop) { return AttachToRunLoop(loop); }
  /// Ends all units' sound.
  void Leave();

  /// Also makes the host forget the client.
  static void EndClient(RemoteIOClient& client);

 private:
  void ClientDied(const std::shared_ptr<Client>& client) override;
};

/// What the queue server tells this one.
extern const MediaServerService kRemoteIOService;
