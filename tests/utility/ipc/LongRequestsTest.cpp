#include "utility/ipc/LongRequests.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

TEST(LongRequestsThreads, AServerEndsThoughAnotherOneAlwaysHasSome) {
  using namespace std::chrono_literals;
  static std::atomic<int> left{1000};
  static const std::function<void()> serve = [] {
    std::this_thread::sleep_for(1ms);
    if (left > 0) LongRequests::Get().AddEnd(1, serve);
    --left;
  };
  LongRequests::Get().AddEnd(1, serve);
  LongRequests::Get().AwaitEnd();
  EXPECT_GT(left.exchange(0), 0);
  while (left >= 0) std::this_thread::sleep_for(1ms);
}
