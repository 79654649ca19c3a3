#include "server/queues/AudioQueueOwner.h"

#include "server/common/SessionCallbacks.h"
#include "server/engine/HvListenerProxy.h"
#include "server/queues/AQServer.h"
#include "server/queues/PlaybackQueue.h"
#include "server/queues/RecordingQueue.h"

namespace {

constexpr Float64 kNotifyAgainSeconds = 0.1;
constexpr size_t kMostDisposalListeners = 4096;

}  // namespace

void AudioQueueOwner::MakeQueue(bool isInput, const AudioStreamBasicDescription& format, UInt32 flags) {
  if (isInput) {
    mQueue = std::make_shared<RecordingQueue>(shared_from_this(), format, flags);
  } else {
    mQueue = std::make_shared<PlaybackQueue>(shared_from_this(), format, flags);
  }
}

void AudioQueueOwner::EndQueue() {
  if (const auto queue = std::exchange(mQueue, nullptr)) queue->Dispose();
}

void AudioQueueOwner::AddDisposalListener(mach_port_t port, UInt32 token) {
  if (mDisposalListeners.size() >= kMostDisposalListeners) Throw(kMemoryFullError);
  mDisposalListeners.push_back({PortReference(port), token});
}

void AudioQueueOwner::Disposed() {
  using AudioQueueCallbacks::QueueDisposed;
  std::erase_if(mDisposalListeners, [](const DisposalListener& listener) {
    return SendCallback<QueueDisposed>(listener.port, {.token = listener.token}) != kSend_TimedOut;
  });
  const auto server = AQServer::Instance();
  if (mDisposalListeners.empty() || !server) return;
  server->RunAfter(kNotifyAgainSeconds, [self = shared_from_this()] {
    const HvMutex::Locker lock(self->mMutex);
    self->Disposed();
  });
}

bool AudioQueueOwner::StopNow(AudioQueueObject& queue) {
  const HvMutex::Tryer tryer(mMutex);
  if (!tryer.HasLock()) return false;
  ReportStopLater(queue.Stop(true) == AudioQueueObject::kStopped);
  return true;
}

bool AudioQueueOwner::DisposeNow(AudioQueueObject&) {
  const auto self = shared_from_this();
  const HvMutex::Tryer tryer(mMutex);
  if (!tryer.HasLock()) return false;
  ReportStopLater(false);
  EndQueue();
  if (const auto server = AQServer::Instance()) server->QueueEnded(*this);
  return true;
}

void AudioQueueOwner::ReportStopLater(bool tellClient) {
  const SInt32 process = mQueue->EffectiveProcess();
  const UInt32 kind = mQueue->isInput ? kPlayStateReporter_RecordingQueue : kPlayStateReporter_PlaybackQueue;
  const bool tellHost = process != getpid() && playState != kClientPlayState_Stopped;
  playState = kClientPlayState_Stopped;
  dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [=, self = shared_from_this(), queue = mQueue] {
    if (tellHost && self->IsStoppedForHost()) {
      SessionCallbacks::SetClientPlayState(process, self.get(), kind, kClientPlayState_Stopped);
    }
    if (tellClient) queue->PropertyChanged(kQueueProperty_IsRunning);
  });
}

/// The client may have started the queue again since it stopped.
bool AudioQueueOwner::IsStoppedForHost() {
  const HvMutex::Locker lock(mMutex);
  return playState == kClientPlayState_Stopped;
}

void AudioQueueOwner::RunLater(Float64 seconds, Work work) {
  auto run = [weak = weak_from_this(), work = std::move(work)] {
    const auto owner = weak.lock();
    if (!owner) return;
    const HvMutex::Locker lock(owner->mMutex);
    if (const auto queue = owner->mQueue) work(*queue);
  };
  if (seconds == 0) {
    dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), std::move(run));
  } else if (const auto server = AQServer::Instance()) {
    // The queue may be busy for long, which the server's thread does not wait for.
    server->RunAfter(seconds, [run = std::move(run)] {
      dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), run);
    });
  }
}

void AudioQueueOwner::SeeDelivered(bool isDelivered) {
  if (isDelivered || mNotifiesLater.exchange(true)) return;
  const auto server = AQServer::Instance();
  if (!server) return;
  server->RunAfter(kNotifyAgainSeconds, [weak = weak_from_this()] {
    const auto owner = weak.lock();
    if (!owner) return;
    owner->mNotifiesLater = false;
    owner->SeeDelivered(owner->mOutbox.Notify());
  });
}

void AudioQueueOwner::PrintObject(FILE* file) {
  const HvMutex::Locker lock(mMutex);
  if (mQueue) mQueue->PrintObject(file);
}
