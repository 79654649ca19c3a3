#include "server/queues/AQServer.h"

#include "Quillon/QLTime.h"
#include "queue/AQClientMgr.h"
#include "server/queues/AQOfflineMixer.h"
#include "server/queues/QueueHandlers.h"
#include "utility/HvHostTimeBase.h"

namespace {

constexpr Float64 kNever = 4e9;  // seconds since 1970

}  // namespace

AQServer::AQServer(OSStatus& status)
    : XMachServer(kAudioQueueServerName, kFlag_CheckIn, kAudioQueueProtocol, status),
      mWorkTimer(std::make_shared<RunLoopTimer>(kNever, 0, [this] { RunDueWork(); })) {}

bool AQServer::Enter(const std::shared_ptr<RunLoop>& loop) {
  if (!AttachToRunLoop(loop)) return false;
  loop->Add(mWorkTimer, RunLoop::kDefaultMode);
  return true;
}

void AQServer::Leave() {
  Stop();
  mWorkTimer->Invalidate();
  {
    std::unique_lock lock(mDeadClientsLock);
    mHasEndedQueues.wait(lock, [this] { return mDeadClients == 0; });
  }
  EndQueues(QueuesOf(nullptr));
  for (const auto& client : GetClients()) RemoveMachClient(*client);
  AQClientMgr::Get().ServerDied(getpid());
}

std::shared_ptr<ClientLimits> AQServer::GetLimits(const MessageSender& sender) {
  const HvMutex::Locker lock(mServerLock);
  std::erase_if(mLimits, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<ClientLimits>& known = mLimits[sender.ProcessID()];
  auto limits = known.lock();
  if (!limits) known = limits = std::make_shared<ClientLimits>(sender.IsThisProcess());
  return limits;
}

std::shared_ptr<AQRemoteClient> AQServer::FindOrCreateRemoteClient(const MessageSender& sender, mach_port_t port) {
  const HvMutex::Locker lock(mServerLock);
  for (const auto& client : GetClients<AQRemoteClient>()) {
    if (client->GetPort() == port && client->GetProcessID() == sender.ProcessID()) {
      ++client->queues;
      return client;
    }
  }
  auto client = std::make_shared<AQRemoteClient>(port, sender, GetLimits(sender));
  client->queues = 1;
  if (AddMachClient(client) != kNoError) Throw(kQueueError_NoClient);
  return client;
}

void AQServer::ReleaseRemoteClient(const std::shared_ptr<AQRemoteClient>& client) {
  const HvMutex::Locker lock(mServerLock);
  if (--client->queues == 0) RemoveMachClient(*client);
}

std::shared_ptr<AudioQueueOwner> AQServer::NewQueue(const MessageSender& sender, mach_port_t callbackPort, bool isInput,
                                                    const AudioStreamBasicDescription& format, UInt32 flags) {
  const auto client = FindOrCreateRemoteClient(sender, callbackPort);
  std::shared_ptr<AudioQueueOwner> owner;
  try {
    owner = std::make_shared<AudioQueueOwner>(client);
    owner->MakeQueue(isInput, format, flags);
    const HvMutex::Locker lock(mServerLock);
    if (client->isDead) Throw(kQueueError_NoClient);
    mQueues[owner->SerialNumber()] = owner;
  } catch (...) {
    if (owner) owner->EndQueue();
    ReleaseRemoteClient(client);
    throw;
  }
  return owner;
}

std::shared_ptr<AudioQueueOwner> AQServer::GetQueue(const MessageSender& sender, UInt32 queueID) const {
  const HvMutex::Locker lock(mServerLock);
  const auto found = mQueues.find(queueID);
  if (found == mQueues.end()) Throw(kQueueError_Gone);
  if (!sender.MayUse(found->second->ClientProcess())) Throw(kParameterError);
  return found->second;
}

void AQServer::QueueEnded(const AudioQueueOwner& owner) {
  std::shared_ptr<AudioQueueOwner> removed;  // destroyed without the lock
  {
    const HvMutex::Locker lock(mServerLock);
    const auto found = mQueues.find(owner.SerialNumber());
    if (found == mQueues.end()) return;
    removed = std::move(found->second);
    mQueues.erase(found);
  }
  ReleaseRemoteClient(removed->GetClient());
}

void AQServer::ClientDied(const std::shared_ptr<Client>& client) {
  {
    const HvMutex::Locker lock(mServerLock);
    if (const auto record = std::dynamic_pointer_cast<AQRemoteClient>(client)) record->isDead = true;
  }
  auto owners = QueuesOf(client.get());
  if (owners.empty()) return;
  {
    const std::lock_guard lock(mDeadClientsLock);
    ++mDeadClients;
  }
  dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), [this, owners = std::move(owners)]() mutable {
    EndQueues(std::exchange(owners, {}));
    const std::lock_guard lock(mDeadClientsLock);
    --mDeadClients;
    mHasEndedQueues.notify_all();  // the server may be gone after the lock
  });
}

/// Of everybody for null.
std::vector<std::shared_ptr<AudioQueueOwner>> AQServer::QueuesOf(const Client* client) const {
  const HvMutex::Locker lock(mServerLock);
  std::vector<std::shared_ptr<AudioQueueOwner>> owners;
  for (const auto& [id, owner] : mQueues) {
    if (!client || owner->GetClient().get() == client) owners.push_back(owner);
  }
  return owners;
}

void AQServer::EndQueues(const std::vector<std::shared_ptr<AudioQueueOwner>>& owners) {
  for (const auto& owner : owners) {
    const HvMutex::Tryer lock(owner->GetMutex());  // one that is busy fades out by itself
    if (lock.HasLock() && owner->GetQueue()) owner->GetQueue()->BeginFadeOut();
  }
  for (const auto& owner : owners) {
    {
      const HvMutex::Locker lock(owner->GetMutex());
      owner->EndQueue();
    }
    QueueEnded(*owner);
  }
}

std::vector<std::shared_ptr<AudioQueueOwner>> AQServer::QueuesFrom(SInt32 process) const {
  const HvMutex::Locker lock(mServerLock);
  std::vector<std::shared_ptr<AudioQueueOwner>> queues;
  for (const auto& [id, owner] : mQueues) {
    // The server's own queues may play for others.
    const SInt32 client = owner->ClientProcess();
    if (client == process || client == getpid()) queues.push_back(owner);
  }
  return queues;
}

void AQServer::RunAfter(Float64 seconds, std::function<void()> work) {
  const std::lock_guard lock(mWorkLock);
  const UInt64 due = HvHostTimeBase::GetCurrentTime() + HvHostTimeBase::FromSeconds(seconds);
  const auto added = mWork.emplace(due, std::move(work));
  if (added == mWork.begin()) mWorkTimer->SetNextFireDate(QLAbsoluteTimeGetCurrent() + seconds);
}

void AQServer::RunDueWork() {
  std::vector<std::function<void()>> due;
  {
    const std::lock_guard lock(mWorkLock);
    const UInt64 now = HvHostTimeBase::GetCurrentTime();
    const auto later = mWork.upper_bound(now);
    for (auto work = mWork.begin(); work != later; ++work) due.push_back(std::move(work->second));
    mWork.erase(mWork.begin(), later);
    if (!mWork.empty()) {
      const Float64 seconds = HvHostTimeBase::ToSeconds(mWork.begin()->first - now);
      mWorkTimer->SetNextFireDate(QLAbsoluteTimeGetCurrent() + seconds);
    }
  }
  for (const auto& work : due) work();
}
