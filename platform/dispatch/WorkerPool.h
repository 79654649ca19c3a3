#pragma once

#include <atomic>
#include <mutex>

#include "platform/dispatch/Dispatch.h"
#include "platform/dispatch/Semaphore.h"
#include "platform/dispatch/WorkList.h"

/// The threads behind the global queues. One of them is always free to take new work, up to a limit.
class WorkerPool {
 public:
  WorkerPool();

  void Push(WorkItem* item, DispatchPriority priority);

 private:
  void AddWorker();
  void Work();
  void GiveOthersAChance(std::unique_lock<std::mutex>& lock);
  WorkItem* TakeNext();

  WorkList mWork[2];  // by priority
  const dispatch_semaphore_t mItems;
  std::atomic<unsigned> mWorkers = 0;

  std::mutex mMutex;  // of the workers; nobody who pushes waits for it
  unsigned mFree = 0;
  unsigned mFinished = 0;
};
