#include "platform/threads/Thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/threads/FlushDenormals.h"
#include "platform/threads/PerProcess.h"
#include "platform/threads/SpinLock.h"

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
