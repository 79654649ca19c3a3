#pragma once

#include <condition_variable>
#include <map>

#include "server/common/OwnServer.h"
#include "server/queues/AudioQueueOwner.h"

/// The queue server: the queues and mixers of all clients, and who they belong to.
class AQServer final : public XMachServer, public OwnServer<AQServer> {
 public:
  /// The status says when another process is the media server.
  explicit AQServer(OSStatus& status);
  ~AQServer() override { Stop(); }

  bool Enter(const std::shared_ptr<RunLoop>& loop);
  /// Ends all queues and mixers.
  void Leave();

  /// Throws when there can be no such queue; then nothing is left of it.
  std::shared_ptr<AudioQueueOwner> NewQueue(const MessageSender& sender, mach_port_t callbackPort, bool isInput,
                                            const AudioStreamBasicDescription& format, UInt32 flags);
  /// Throws -66671 when there is no queue of that number, and -50 when it is another process's.
  std::shared_ptr<AudioQueueOwner> GetQueue(const MessageSender& sender, UInt32 queueID) const;
  void QueueEnded(const AudioQueueOwner& owner);

  /// Calls function(owner, queue) with the lock of each queue that plays or records for the process.
  template <class Function>
  void ForEachQueueOf(SInt32 process, Function&& function) const {
    for (const auto& owner : QueuesFrom(process)) {
      const HvMutex::Locker lock(owner->GetMutex());
      const auto queue = owner->GetQueue();
      if (queue && queue->EffectiveProcess() == process) function(*owner, *queue);
    }
  }

  std::shared_ptr<ClientLimits> GetLimits(const MessageSender& sender);

  /// On the server's run loop.
  void RunAfter(Float64 seconds, std::function<void()> work);

 private:
  std::shared_ptr<AQRemoteClient> FindOrCreateRemoteClient(const MessageSender& sender, mach_port_t port);
  void ReleaseRemoteClient(const std::shared_ptr<AQRemoteClient>& client);
  void ClientDied(const std::shared_ptr<Client>& client) override;
  std::vector<std::shared_ptr<AudioQueueOwner>> QueuesOf(const Client* client) const;
  void EndQueues(const std::vector<std::shared_ptr<AudioQueueOwner>>& owners);
  std::vector<std::shared_ptr<AudioQueueOwner>> QueuesFrom(SInt32 process) const;
  void RunDueWork();

  mutable HvMutex mServerLock{"AQServer.mServerLock"};  // taken after a queue's lock
  std::map<UInt32, std::shared_ptr<AudioQueueOwner>> mQueues;
  std::map<SInt32, std::weak_ptr<ClientLimits>> mLimits;  // by process

  std::mutex mDeadClientsLock;
  std::condition_variable mHasEndedQueues;
  UInt32 mDeadClients = 0;  // whose queues are being ended

  std::mutex mWorkLock;
  std::multimap<UInt64, std::function<void()>> mWork;  // by host time
  const std::shared_ptr<RunLoopTimer> mWorkTimer;
};
