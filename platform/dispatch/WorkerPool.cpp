#include "platform/dispatch/WorkerPool.h"

#include <chrono>
#include <system_error>

#include "platform/threads/StartThread.h"

namespace {

constexpr unsigned kMostWorkers = 256;
constexpr uint64_t kIdleNanoseconds = 5'000'000'000;

}  // namespace

WorkerPool::WorkerPool() : mItems(dispatch_semaphore_create(0)) {}

void WorkerPool::Push(WorkItem* item, DispatchPriority priority) {
  mWork[static_cast<int>(priority)].Push(item);
  dispatch_semaphore_signal(mItems);
  if (mWorkers.load() == 0) {
    const std::lock_guard lock(mMutex);
    if (mWorkers.load() == 0) AddWorker();
  }
}

void WorkerPool::AddWorker() {
  if (mWorkers >= kMostWorkers) return;
  try {
    StartThread("dispatch worker", [this] { Work(); }).detach();
    ++mWorkers;
    ++mFree;
  } catch (const std::system_error&) {
    // The workers that there are do the work, later.
  }
}

void WorkerPool::Work() {
  std::unique_lock lock(mMutex);
  while (true) {
    lock.unlock();
    const bool hasWork = dispatch_semaphore_wait(mItems, kIdleNanoseconds);
    lock.lock();
    if (!hasWork) {
      if (mFree == 1) continue;  // the last one stays, so that new work starts no thread
      --mFree;
      --mWorkers;
      return;
    }

    GiveOthersAChance(lock);
    if (--mFree == 0) AddWorker();
    WorkItem* item = TakeNext();
    lock.unlock();
    item->run(item);
    lock.lock();
    ++mFree;
    ++mFinished;
  }
}

/// When every processor has a worker, one more is of use only if the others are blocked.
void WorkerPool::GiveOthersAChance(std::unique_lock<std::mutex>& lock) {
  static const unsigned processors = std::max(2u, std::thread::hardware_concurrency());
  unsigned finished;
  do {
    if (mWorkers - mFree < processors) return;
    finished = mFinished;
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    lock.lock();
  } while (finished != mFinished);
}

WorkItem* WorkerPool::TakeNext() {
  for (WorkList& list : mWork) {
    if (WorkItem* item = list.Pop()) return item;
  }
  return nullptr;
}
