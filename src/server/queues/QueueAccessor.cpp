#include "server/queues/QueueAccessor.h"

#include "server/common/SessionCallbacks.h"
#include "utility/XLog.h"

QueueAccessor::QueueAccessor(const MessageSender& sender, UInt32 queueID)
    : mOwner(sender, AQServer::Require(kQueueError_Gone)->GetQueue(sender, queueID)),
      mIsForThisProcess(sender.IsThisProcess()) {
  Open();
  if (!sender.mayWait && mQueue->HasBusyDevice()) Throw(kMIG_TakesTime);
}

void QueueAccessor::Open() {
  mOwner.Lock();
  mQueue = mOwner->GetQueue();
  if (mQueue && !mQueue->IsDisposing()) return;
  Close();
  Throw(kQueueError_Gone);
}

void QueueAccessor::Close() {
  mQueue.reset();
  mOwner.Unlock();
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
    return SessionCallbacks::SetClientPlayState(process, &*mOwner, kind, changed);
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
