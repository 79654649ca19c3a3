/*
 * Checks threads and the tools that let them work together. The thread tests cover stopping,
 * self-deletion and a change of priority while running. The signaler lets a control thread keep a
 * real-time thread out without blocking it, and the janitor keeps retired locks alive for a while
 * before deleting them.
 */
#include "utility/HvPThread.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <thread>

#include "utility/HvAtomicSignaler.h"
#include "utility/HvExternalLock.h"
#include "utility/HvGuard.h"
#include "utility/XThread.h"

namespace {

/// Sleeps until it is asked to stop.
class Sleeper : public XThread {
 public:
  Sleeper(bool autoDelete, int& deleted)
      : XThread(40, false, autoDelete, "a sleeper with a long name"), mDeleted(deleted) {}
  ~Sleeper() override { ++mDeleted; }

  void RequestStop() override {
    const HvMutex::Locker locker(mGuard);
    // The flag is set under the guard. Otherwise Run could check it, miss the Notify that follows
    // and wait forever, and Stop with it.
    XThread::RequestStop();
    mGuard.Notify();
  }
  void Run() override {
    EXPECT_STREQ(CurrentThreadName(), "a sleeper with a long name");
    const HvMutex::Locker locker(mGuard);
    while (!IsStopRequested()) mGuard.Wait();
    throw 1;  // ends the thread quietly
  }

 private:
  HvGuard mGuard;
  int& mDeleted;
};

TEST(XThreadThreads, StopReturnsWhenTheThreadIsDoneWithTheObject) {
  for (const bool autoDelete : {false, true}) {
    for (int round = 0; round < 20; ++round) {
      int deleted = 0;
      auto* sleeper = new Sleeper(autoDelete, deleted);
      sleeper->Start();
      // A second Start on a running thread must do no harm.
      sleeper->Start();
      sleeper->Stop();
      // With autoDelete the object is gone when Stop returns, so it must not be touched again. The
      // plain counter can be read here because Stop waits for the destructor.
      EXPECT_EQ(deleted, autoDelete ? 1 : 0);
      if (!autoDelete) delete sleeper;
    }
  }
}

TEST(HvPThreadThreads, ShortThreadsDeleteThemselves) {
  // Static because a local class cannot use the automatic variables of the function around it.
  static std::atomic<int> alive;
  struct Counted : HvPThread {
    Counted() : HvPThread([](void*) -> void* { return nullptr; }, nullptr, 31, false, true, nullptr) { ++alive; }
    ~Counted() override { --alive; }
  };
  for (int i = 0; i < 200; ++i) (new Counted)->Start();
  while (alive != 0) usleep(1000);
}

TEST(HvPThreadThreads, PriorityChangesReachTheRunningThread) {
  // The thread function is a plain function pointer, so its lambda cannot capture and reaches the
  // ID through a static.
  static std::atomic<ThreadID> id;
  id = 0;
  HvPThread thread(
      [](void*) -> void* {
        id = CurrentThread();
        while (HvPThread::getScheduledPriority(id) != 63) usleep(100);
        return nullptr;
      },
      nullptr, {.period = 4096, .computation = 500, .constraint = 4096}, false, "changing");
  EXPECT_EQ(thread.GetPriority(), 31u);
  thread.Start();
  thread.SetPriority(63, true);
  while (thread.IsRunning()) usleep(1000);
  EXPECT_EQ(thread.GetPriority(), 63u);
  EXPECT_EQ(HvPThread::getScheduledPriority(0), 0u);
}

TEST(HvAtomicSignalerThreads, HoldKeepsTryersOut) {
  HvAtomicSignaler signaler;
  // It is odd only between the two increments below, so a reader that gets in and sees an odd
  // value was let in during a hold. It needs no atomic type, because the signaler keeps the two
  // threads apart.
  int changing = 0;  // by the control thread, under a hold
  std::atomic<bool> done = false;
  std::thread realTime([&] {
    while (!done) {
      const HvAtomicSignaler::PersistentTryer tryer(signaler, 1000);
      if (tryer.IsIn()) {
        EXPECT_EQ(changing % 2, 0);
      }
    }
  });
  for (int i = 0; i < 100; ++i) {
    const HvAtomicSignaler::Hold hold(signaler);
    ++changing;
    std::this_thread::yield();
    ++changing;
  }
  done = true;
  realTime.join();

  const HvAtomicSignaler::Hold hold(signaler);
  // The hold is still in place, so the tryer has to give up instead of waiting for its own thread.
  EXPECT_FALSE(HvAtomicSignaler::PersistentTryer(signaler, 5000).IsIn());
}

TEST(HvExternalLock, OutlivesItsObjectByAMinute) {
  constexpr UInt64 kSecond = 1'000'000'000;
  struct Watched : HvExternalLock {
    explicit Watched(int& deletions) : mDeletions(deletions) {}
    ~Watched() override { ++mDeletions; }
    int& mDeletions;
  };
  // Declared before the janitor so that it outlives the locks the janitor still owns at the end.
  int deletions = 0;
  HvExternalLockJanitor janitor;
  janitor.Add(std::make_unique<Watched>(deletions), 100 * kSecond);
  janitor.Add(std::make_unique<Watched>(deletions), 130 * kSecond);
  // Times are passed in, so nothing has to wait: the lock added at 100 s is kept at 159 s and
  // deleted at 160 s, while the one from 130 s stays.
  janitor.Purge(159 * kSecond);
  EXPECT_EQ(deletions, 0);
  janitor.Purge(160 * kSecond);
  EXPECT_EQ(deletions, 1);
}

}  // namespace
