#include "server/queues/AQConverterManager.h"

#include <unistd.h>

#include <algorithm>

#include "server/queues/AudioQueueObject.h"

namespace {

constexpr UInt32 kPriority = 60;
constexpr useconds_t kShortRestMicroseconds = 1000;

}  // namespace

AQConverterThread::AQConverterThread(AQConverterManager& manager, std::string key)
    : HvPThread(ConverterThreadEntry, this, kPriority, !key.empty(), true, "AQConverterThread"),
      mManager(manager),
      mKey(std::move(key)) {}

void* AQConverterThread::ConverterThreadEntry(void* thread) {
  static_cast<AQConverterThread*>(thread)->Run();
  return nullptr;
}

void AQConverterThread::Run() {
  mThreadID = CurrentThread();
  while (!mManager.Retire(*this)) {
    const UInt32 seen = mWakeUps;
    switch (RunQueues()) {
      case kNone:
        break;
      case kShort:
        usleep(kShortRestMicroseconds);
        break;
      case kUntilWoken:
        mWakeUps.wait(seen);
        break;
    }
  }
}

AQConverterThread::Rest AQConverterThread::RunQueues() {
  Rest rest = kUntilWoken;
  std::vector<std::shared_ptr<AudioQueueObject>> removed;  // which may end here, without the lock
  std::unique_lock lock(mQueuesLock);
  for (size_t i = 0; i < mQueues.size(); ++i) {
    if (!mQueues[i]->TakeWish()) continue;
    auto queue = mQueues[i];
    mCurrent = queue.get();
    lock.unlock();
    const Rest after = RunStep(*queue);
    lock.lock();
    rest = std::min(rest, after);
    mCurrent = nullptr;
    if (mRemovers != 0) mStepDone.notify_all();
    if (i >= mQueues.size() || mQueues[i] != queue) removed.push_back(std::move(queue));
  }
  return rest;
}

AQConverterThread::Rest AQConverterThread::RunStep(AudioQueueObject& queue) {
  StepResult step = StepResult::kIdle;
  try {
    step = queue.RunConverter();
  } catch (...) {
    // One queue's trouble is not that of the others.
  }
  if (step == StepResult::kIdle) return kUntilWoken;
  queue.WantStep();
  return step == StepResult::kMore ? kNone : kShort;
}

void AQConverterThread::Add(std::shared_ptr<AudioQueueObject> queue) {
  queue->WantStep();
  {
    const std::lock_guard lock(mQueuesLock);
    mQueues.push_back(std::move(queue));
  }
  Wake();
}

void AQConverterThread::RemoveQueue(const AudioQueueObject& queue) {
  std::shared_ptr<AudioQueueObject> removed;  // may be the last reference
  std::unique_lock lock(mQueuesLock);
  const auto place = std::find_if(mQueues.begin(), mQueues.end(), [&](const auto& one) { return one.get() == &queue; });
  if (place != mQueues.end()) {
    removed = std::move(*place);
    mQueues.erase(place);
  }
  ++mRemovers;
  if (mThreadID != CurrentThread()) mStepDone.wait(lock, [&] { return mCurrent != &queue; });
  --mRemovers;
  Wake();
}

bool AQConverterThread::IsIdle() {
  const std::lock_guard lock(mQueuesLock);
  return mQueues.empty() && mRemovers == 0;
}

AQConverterThread& AQConverterManager::AddQueueToThread(std::shared_ptr<AudioQueueObject> queue,
                                                        const std::string& key) {
  const std::lock_guard lock(mConverterThreadStartStopLock);
  auto& thread = mThreads[key];
  if (!thread) {
    auto created = std::unique_ptr<AQConverterThread>(new AQConverterThread(*this, key));
    created->Add(std::move(queue));
    created->Start();
    thread = created.release();
  } else {
    thread->Add(std::move(queue));
  }
  return *thread;
}

bool AQConverterManager::Retire(AQConverterThread& thread) {
  const std::lock_guard lock(mConverterThreadStartStopLock);
  if (!thread.IsIdle()) return false;
  mThreads.erase(thread.mKey);
  return true;
}
