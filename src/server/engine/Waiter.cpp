#include "server/engine/Waiter.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <ctime>

#include "platform/threads/HostClock.h"

namespace engine {

Waiter::Wait::Wait(Waiter& waiter) : mWaiter(waiter) {
  ++waiter.mWaits;
  const UInt32 cycle = waiter.mCycle;
  mCycle = cycle + 2 + cycle % 2;
  mRestarts = waiter.mRestarts;
}

Waiter::Event Waiter::Wait::For(UInt64 nanoseconds) {
  const UInt64 end = HostTimeAfter(nanoseconds);
  ++mWaiter.mSleepers;
  Event event = kTimeOut;
  while (true) {
    const UInt32 changes = mWaiter.mChanges;
    const UInt32 cycle = mWaiter.mCycle;
    const UInt64 now = mach_absolute_time();
    if (const UInt32 restarts = mWaiter.mRestarts; restarts != mRestarts) {
      mRestarts = restarts;
      event = kRestart;
    } else if (static_cast<SInt32>(cycle - mCycle) >= 0) {
      mCycle = cycle + 2 + cycle % 2;
      event = kCycle;
    } else if (now < end) {
      mWaiter.Sleep(changes, end - now);
      continue;
    }
    break;
  }
  --mWaiter.mSleepers;
  return event;
}

void Waiter::AskForRestart() {
  ++mRestarts;
  Wake();
}

void Waiter::AwaitCycleEnd() {
  constexpr UInt64 kSecond = 1'000'000'000;
  const UInt32 cycle = mCycle;
  if (cycle % 2 == 0) return;
  ++mSleepers;
  while (true) {
    const UInt32 changes = mChanges;
    if (mCycle != cycle) break;
    Sleep(changes, kSecond);
  }
  --mSleepers;
}

/// Whoever goes to sleep counts itself before it looks, so it is either seen here or sees what happened.
void Waiter::Wake() {
  if (mSleepers == 0) return;
  ++mChanges;
  syscall(SYS_futex, &mChanges, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

void Waiter::Sleep(UInt32 changes, UInt64 nanoseconds) {
  const timespec time = TimespecOfHostTime(nanoseconds);
  syscall(SYS_futex, &mChanges, FUTEX_WAIT_PRIVATE, changes, &time, nullptr, 0);
}

}  // namespace engine
