#include "platform/dispatch/Dispatch.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/dispatch/Semaphore.h"

namespace {

/// Comes first: there is no worker yet.
TEST(DispatchThreads, WorkersAreNormalThreadsWhoeverStartsThem) {
  std::thread([] {
    const sched_param urgent{.sched_priority = 10};
    if (sched_setscheduler(0, SCHED_FIFO, &urgent) != 0) GTEST_SKIP() << "this process may have no real-time threads";
    const auto ended = dispatch_semaphore_create(0);
    dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), [=] {
      EXPECT_EQ(sched_getscheduler(0) & ~SCHED_RESET_ON_FORK, SCHED_OTHER);
      dispatch_semaphore_signal(ended);
    });
    ASSERT_TRUE(dispatch_semaphore_wait(ended, 30'000'000'000));
  }).join();
}

/// The process is an application's, which may not expect the signal.
TEST(DispatchThreads, ALostReaderEndsNoProgram) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  close(ends[0]);
  std::atomic<int> error = 0;
  const auto ended = dispatch_semaphore_create(0);
  dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), [&] {
    error = write(ends[1], "", 1) < 0 ? errno : -1;
    dispatch_semaphore_signal(ended);
  });
  dispatch_semaphore_wait(ended);
  EXPECT_EQ(error, EPIPE);
  close(ends[1]);
}

TEST(DispatchThreads, BlockedFunctionsDoNotKeepOthersWaiting) {
  constexpr int kBlocked = 60;
  const auto opened = dispatch_semaphore_create(0);
  const auto ended = dispatch_semaphore_create(0);
  const auto& queue = dispatch_get_global_queue(DispatchPriority::kDefault);
  for (int i = 0; i < kBlocked; ++i) {
    dispatch_async(queue, [=] {
      dispatch_semaphore_wait(opened);
      dispatch_semaphore_signal(ended);
    });
  }
  dispatch_async(queue, [=] {
    for (int i = 0; i < kBlocked; ++i) dispatch_semaphore_signal(opened);
  });
  for (int i = 0; i < kBlocked; ++i) ASSERT_TRUE(dispatch_semaphore_wait(ended, 30'000'000'000));
}

/// Adds functions from several threads; nobody holds the queue by the time they run.
void CheckOrder(dispatch_queue_t queue) {
  constexpr int kThreads = 4;
  constexpr int kFunctions = 5000;
  struct {
    int last[kThreads] = {};  // only the queue's functions touch these
    int outOfOrder = 0;
    int count = 0;
  } seen;
  const auto done = dispatch_semaphore_create(0);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread, queue] {
      for (int i = 1; i <= kFunctions; ++i) {
        dispatch_async(queue, [&, thread, i] {
          if (seen.last[thread] != i - 1) ++seen.outOfOrder;
          seen.last[thread] = i;
          if (++seen.count == kThreads * kFunctions) dispatch_semaphore_signal(done);
        });
      }
    });
  }
  queue.reset();
  for (auto& thread : threads) thread.join();
  dispatch_semaphore_wait(done);
  EXPECT_EQ(seen.outOfOrder, 0);
}

TEST(DispatchThreads, SerialQueuesKeepTheOrderAndOutliveTheirOwners) {
  auto queue = dispatch_queue_create("test");
  dispatch_set_target_queue(queue, dispatch_get_global_queue(DispatchPriority::kHigh));
  CheckOrder(std::move(queue));
  CheckOrder(DispatchQueueWithThread("test"));
}

TEST(DispatchSemaphore, WaitsEndWithTheirTime) {
  const auto semaphore = dispatch_semaphore_create(0);
  EXPECT_FALSE(dispatch_semaphore_wait(semaphore, 1'000'000));
  dispatch_semaphore_signal(semaphore);
  EXPECT_TRUE(dispatch_semaphore_wait(semaphore, 0));
}

}  // namespace
