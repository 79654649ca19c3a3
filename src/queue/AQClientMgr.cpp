#include "queue/AQClientMgr.h"

#include <algorithm>

#include "platform/threads/PerProcess.h"

AQClientMgr& AQClientMgr::Get() { return PerProcess<AQClientMgr>(); }

AQClientMgr::AQClientMgr() { GetMediaServerRPCTimeout(); }

// Not on the main run loop, which many programs never run.
AQClientMgr::Server::Server(AQClientMgr& manager)
    : XRemoteMachServer(kAudioQueueServerName, "AudioQueue"), mManager(manager) {
  SetDeathNotificationDispatchQueue(dispatch_get_global_queue(DispatchPriority::kDefault));
}

SInt32 AQClientMgr::Server::Introduce(const MessageTarget& server) {
  AudioQueueIPC::QueryServer::Out out{};
  SendRequest<AudioQueueIPC::QueryServer>(server, {}, out);
  return out.processID;
}

void AQClientMgr::ServerDied(SInt32 processID) {
  const auto isItsQueue = [=](const auto& queue) { return queue->ServerProcessID() == processID; };
  LetGoOf(isItsQueue);
  const HvMutex::Locker lock(mLock);
  for (const auto& queue : mQueues) {
    if (isItsQueue(queue)) queue->Invalidate();
  }
}

std::shared_ptr<AQClient> AQClientMgr::FindClient(const std::shared_ptr<RunLoop>& loop, std::string_view mode) {
  std::vector<std::shared_ptr<AQClient>> known;  // one that ends now waits for its thread, which may want the lock
  const HvMutex::Locker lock(mLock);
  std::erase_if(mClients, [](const auto& client) { return client.expired(); });
  for (const auto& each : mClients) {
    known.push_back(each.lock());
    if (known.back() && known.back()->Matches(loop, mode)) return known.back();
  }
  auto client = std::make_shared<AQClient>(loop, mode);
  mClients.push_back(client);
  return client;
}

void AQClientMgr::AddQueue(std::shared_ptr<ClientAudioQueue> queue) {
  const HvMutex::Locker lock(mLock);
  mQueues.push_back(std::move(queue));
}

std::shared_ptr<ClientAudioQueue> AQClientMgr::FindQueue(AudioQueueRef ref) const {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mQueues, ref, &ClientAudioQueue::GetRef);
  return found == mQueues.end() ? nullptr : *found;
}

std::shared_ptr<ClientAudioQueue> AQClientMgr::FindQueueByID(UInt32 queueID) const {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find_if(
      mQueues, [queueID](const auto& queue) { return queue->QueueID() == queueID && !queue->IsGone(); });
  return found == mQueues.end() ? nullptr : *found;
}

std::shared_ptr<ClientAudioQueue> AQClientMgr::RemoveQueue(AudioQueueRef ref) {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mQueues, ref, &ClientAudioQueue::GetRef);
  if (found == mQueues.end()) return nullptr;
  auto queue = std::move(*found);
  mQueues.erase(found);
  return queue;
}

void AQClientMgr::KeepPlayingOut(std::shared_ptr<ClientAudioQueue> queue) {
  const HvMutex::Locker lock(mLock);
  mPlayingOut.push_back(std::move(queue));
}

void AQClientMgr::PlayedOut(mach_port_t port, UInt32 queueID) {
  LetGoOf([=](const auto& queue) { return queue->QueueID() == queueID && queue->CallbackPort() == port; });
}

template <class Condition>
void AQClientMgr::LetGoOf(Condition&& condition) {
  std::vector<std::shared_ptr<ClientAudioQueue>> ended;  // without the lock, for the same reason as above
  const HvMutex::Locker lock(mLock);
  const auto first = std::stable_partition(mPlayingOut.begin(), mPlayingOut.end(), std::not_fn(condition));
  ended.assign(first, mPlayingOut.end());
  mPlayingOut.erase(first, mPlayingOut.end());
}
