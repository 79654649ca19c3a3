#pragma once

#include "server/common/MediaServerServices.h"
#include "server/units/RemoteIOClient.h"

/// The part of the media server that has applications' I/O units play and record.
class RemoteIOServer final : public XMachServer {
 public:
  /// Null while there is none.
  static std::shared_ptr<RemoteIOServer> Instance();
  /// Makes one if there is none, and has it serve on the loop. Throws.
  static void Start(const std::shared_ptr<RunLoop>& loop);
  /// Ends all units' sound.
  static void End();

  explicit RemoteIOServer(OSStatus& status);
  ~RemoteIOServer() override { Stop(); }

  /// Also makes the host forget the client.
  static void EndClient(RemoteIOClient& client);

 private:
  void ClientDied(const std::shared_ptr<Client>& client) override;
};

/// What the queue server tells this one.
extern const MediaServerService kRemoteIOService;
