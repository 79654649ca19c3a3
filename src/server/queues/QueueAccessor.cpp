#include "server/queues/QueueAccessor.h"

#include "server/common/SessionCallbacks.h"
#include "utility/XLog.h"

namespace {

std::shared_ptr<AudioQueueOwner> FindOwner(const MessageSender& sender, UInt32 queueID) {
  const auto server = AQServer::Instance();
  if (!server) Throw(kQueueError_Gone);
  auto owner = server->FindQueue(queueID);
  if (!sender.MayUse(owner->ClientProcess())) Throw(kParameterError);
  return owner;
}

}  // namespace

QueueAccessor::QueueAccessor(const MessageSender& sender, UInt32 queueID)
    : mOwner(FindOwner(sender, queueID)), mIsForThisProcess(sender.IsThisProcess()) {
  Open(sender.mayWait);
}

void QueueAccessor::Open(bool mayWait) {
  if (mayWait) {
    mTookLock = mOwner->GetMutex().Lock();
  } else if (!mOwner->GetMutex().Try(mTookLock)) {
    Throw(kMIG_TakesTime);  // as what the queue is doing
  }
  mQueue = mOwner->GetQueue();
  const bool isOpen = mQueue && !mQueue->IsDisposing();
  if (isOpen && (mayWait || !mQueue->HasBusyDevice())) return;
  Close();
  Throw(isOpen ? OSStatus{kMIG_TakesTime} : OSStatus{kQueueError_Gone});
}

void QueueAccessor::Close() {
  mQueue.reset();
  if (std::exchange(mTookLock, false)) mOwner->GetMutex().Unlock();
}

void QueueAccessor::SetSessionPlayState(UInt32 state) {
  const SInt32 process = mQueue->EffectiveProcess();
  const UInt32 known = mOwner->playState;
  if (process == getpid() || state == known ||
      (known == kClientPlayState_Stopped && state == kClientPlayState_Paused) ||
      (known == kClientPlayState_Running && state == kClientPlayState_Primed)) {
    return;
  }
  const UInt32 kind = mQueue->isInput ? kPlayStateReporter_RecordingQueue : kPlayStateReporter_PlaybackQueue;
  const auto report = [&](UInt32 changed) {
    return SessionCallbacks::SetClientPlayState(process, mOwner.get(), kind, changed);
  };
  Close();
  const OSStatus status = report(state);
  try {
    Open();
  } catch (...) {
    if (state == kClientPlayState_Stopped) return;
    if (status == kNoError) report(kClientPlayState_Stopped);
    throw;
  }
  if (status != kNoError && state != kClientPlayState_Stopped) {
    XLog::Log(3, "AudioQueue: Error %s from AudioSessionSetClientPlayState(%d)", HvX4CCString(status).get(), process);
    Throw(status);
  }
  mOwner->playState = state;
}
