#pragma once

#include <vector>

#include "queue/ClientAudioQueue.h"
#include "utility/ipc/XRemoteMachServer.h"

/// All queues of this process, and the way to their server.
class AQClientMgr {
 public:
  static AQClientMgr& Get();

  AQClientMgr();

  /// See XRemoteMachServer::GetServer.
  MessageTarget GetServer() { return mServer.GetServer(); }

  /// The receiver for that run loop and mode, which is made when no queue uses one. Throws when that fails.
  std::shared_ptr<AQClient> FindClient(const std::shared_ptr<RunLoop>& loop, std::string_view mode);

  /// All queues that the process served have ended.
  void ServerDied(SInt32 processID);

  void AddQueue(std::shared_ptr<ClientAudioQueue> queue);
  /// Null for a queue that is disposed.
  std::shared_ptr<ClientAudioQueue> FindQueue(AudioQueueRef ref) const;
  std::shared_ptr<ClientAudioQueue> FindQueueByID(UInt32 queueID) const;
  /// The same queue for the last time.
  std::shared_ptr<ClientAudioQueue> RemoveQueue(AudioQueueRef ref);

  /// A queue that plays to its end without its application. The server would take the end of its port for that of this
  /// process, so that the port stays until the server says that the queue has ended, or until the server dies.
  void KeepPlayingOut(std::shared_ptr<ClientAudioQueue> queue);
  /// From the server. Does nothing unless such a queue has that port.
  void PlayedOut(mach_port_t port, UInt32 queueID);

 private:
  class Server final : public XRemoteMachServer {
   public:
    explicit Server(AQClientMgr& manager);
    ~Server() override { StopListening(); }

   private:
    SInt32 Introduce(const MessageTarget& server) override;
    void ServerPortDied(SInt32 processID) override { mManager.ServerDied(processID); }

    AQClientMgr& mManager;
  };

  /// Ends those of the queues that play out for which the function is true.
  template <class Condition>
  void LetGoOf(Condition&& condition);

  mutable HvMutex mLock{"mGlobalLock"};
  std::vector<std::weak_ptr<AQClient>> mClients;
  std::vector<std::shared_ptr<ClientAudioQueue>> mQueues;
  std::vector<std::shared_ptr<ClientAudioQueue>> mPlayingOut;
  Server mServer{*this};
};
