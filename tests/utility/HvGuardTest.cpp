/*
 * Checks a mutex that its owner may lock again, and the guard that adds waiting and notifying to
 * it. Lock and Try tell whether this call took the lock, because nested calls are not counted and
 * a single Unlock frees it. Waiting requires the lock and holds it again on return.
 */
#include "utility/HvGuard.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "platform/threads/HostClock.h"
#include "utility/Status.h"

namespace {

TEST(HvMutexThreads, NestedCallsOfOneThreadShareTheLock) {
  HvMutex mutex("test");
  bool tookIt = true;
  EXPECT_TRUE(mutex.Lock());
  EXPECT_FALSE(mutex.Lock());
  EXPECT_TRUE(mutex.Try(tookIt));
  EXPECT_FALSE(tookIt);

  std::thread([&] {
    // Unlocking from a thread that is not the owner has no effect.
    mutex.Unlock();
    EXPECT_FALSE(mutex.Try(tookIt));
    EXPECT_FALSE(mutex.IsFree());
  }).join();

  mutex.Unlock();
  EXPECT_TRUE(mutex.IsFree());
}

TEST(HvGuardThreads, WaitersWakeWhenNotified) {
  HvGuard guard;
  int tickets = 0;
  int served = 0;
  std::vector<std::thread> waiters;
  for (int i = 0; i < 4; ++i) {
    waiters.emplace_back([&] {
      const HvMutex::Locker locker(guard);
      while (tickets == 0) guard.Wait();
      EXPECT_TRUE(guard.IsOwnedByCurrentThread());
      --tickets;
      ++served;
    });
  }
  for (int i = 0; i < 4; ++i) {
    {
      // The ticket changes under the lock, so a waiter cannot miss it between its check of the
      // count and its Wait.
      const HvMutex::Locker locker(guard);
      ++tickets;
    }
    guard.Notify();
  }
  for (auto& waiter : waiters) waiter.join();
  EXPECT_EQ(served, 4);
}

TEST(HvGuard, WaitsEndWithTheirTime) {
  HvGuard guard;
  EXPECT_THROW(guard.Wait(), HvException);

  const HvMutex::Locker locker(guard);
  const UInt64 start = mach_absolute_time();
  EXPECT_TRUE(guard.WaitFor(0));
  EXPECT_TRUE(guard.WaitUntil(start));
  // WaitUntil returns true once the time is up; a false return is an early wake-up, after which
  // the wait goes on.
  while (!guard.WaitUntil(start + 20'000'000)) {
  }
  EXPECT_GE(mach_absolute_time(), start + 20'000'000);
  EXPECT_TRUE(guard.IsOwnedByCurrentThread());
}

}  // namespace
