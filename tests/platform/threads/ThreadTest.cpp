#include "platform/threads/Thread.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/threads/FlushDenormals.h"
#include "platform/threads/PerProcess.h"
#include "platform/threads/PriorityMutex.h"
#include "platform/threads/SpinLock.h"
#include "platform/threads/StartThread.h"

namespace {

TEST(SpinLockThreads, GuardsPlainData) {
  static OSSpinLock lock;
  int count = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 12; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 20'000; ++n) {
        const std::lock_guard guard(lock);
        ++count;
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(count, 240'000);
}

TEST(ThreadPolicyThreads, AnswersWhatWasAskedForUntilTheThreadEnds) {
  ThreadID other = 0;
  std::thread([&] {
    other = CurrentThread();
    EXPECT_EQ(ThreadPriority(other), 31u);
    SetThreadPolicy(other, {.priority = 60, .fixed = true});
    EXPECT_EQ(ThreadPriority(other), 60u);
    std::thread([&] { EXPECT_EQ(ThreadPriority(CurrentThread()), 31u); }).join();
  }).join();
  EXPECT_EQ(ThreadPriority(other), 31u);
  std::thread([&] { EXPECT_GT(CurrentThread(), other); }).join();
}

TEST(ThreadPolicyThreads, NormalThreadsAreSoWhoeverStartsThem) {
  std::thread([] {
    const sched_param urgent{.sched_priority = 10};
    if (sched_setscheduler(0, SCHED_FIFO, &urgent) != 0) GTEST_SKIP() << "this process may have no real-time threads";
    EXPECT_TRUE(IsRealTimeThread());
    StartThread("normal", [] {
      EXPECT_FALSE(IsRealTimeThread());
      EXPECT_STREQ(CurrentThreadName(), "normal");
    }).join();
  }).join();
}

/// On one processor: a normal thread has the lock, a busy urgent one keeps it from running, a more urgent one waits.
TEST(PriorityMutex, LetsAnUrgentThreadWaitForItsHolderOnly) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kBusy = std::chrono::milliseconds(100);
  const auto begin = [](uint32_t priority) {
    cpu_set_t first;
    CPU_ZERO(&first);
    CPU_SET(0, &first);
    sched_setaffinity(0, sizeof first, &first);
    SetThreadPolicy(CurrentThread(), {.priority = priority, .fixed = true});
    return sched_getscheduler(0) & SCHED_FIFO;
  };
  const auto waitFor = [](const std::atomic<bool>& flag) {
    while (!flag) std::this_thread::sleep_for(std::chrono::microseconds(100));
  };
  PriorityMutex mutex;
  std::atomic<bool> isHeld = false, isBusy = false, isRealTime = true;
  std::thread holder([&] {
    begin(kThreadPriorityNormal);
    const std::lock_guard lock(mutex);
    isHeld = true;
    waitFor(isBusy);
  });
  std::thread busy([&] {
    isRealTime = begin(40);
    waitFor(isHeld);
    isBusy = true;
    for (const auto end = Clock::now() + kBusy; isRealTime && Clock::now() < end;) continue;
  });
  Clock::duration waited;
  std::thread urgent([&] {
    begin(50);
    waitFor(isBusy);
    const auto start = Clock::now();
    const std::lock_guard lock(mutex);
    waited = Clock::now() - start;
  });
  for (std::thread* thread : {&holder, &busy, &urgent}) thread->join();
  if (!isRealTime) GTEST_SKIP() << "this process may have no real-time threads";
  EXPECT_LT(waited, kBusy / 2);
}

TEST(FlushDenormals, LastsForItsScope) {
  volatile float tiny = std::numeric_limits<float>::min();
  {
    const FlushDenormals flush;
    EXPECT_EQ(tiny / 2, 0.0f);
  }
  EXPECT_GT(tiny / 2, 0.0f);
}

TEST(PerProcessThreads, MakesOneObjectHoweverManyAskAtOnce) {
  static std::atomic<int> made;
  struct Slow {
    Slow() {
      ++made;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([] { PerProcess<Slow>(); });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(made, 1);
}

}  // namespace
