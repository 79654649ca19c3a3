#include "platform/threads/SpinLock.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

namespace {

void Pause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace

void OSSpinLock::LockSlowly() {
  for (int spins = 0; spins < 100; ++spins) {
    if (mState.load(std::memory_order_relaxed) == kFree && try_lock()) return;
    Pause();
  }
  while (mState.exchange(kHeldWithSleepers, std::memory_order_acquire) != kFree) {
    syscall(SYS_futex, &mState, FUTEX_WAIT_PRIVATE, kHeldWithSleepers, nullptr, nullptr, 0);
  }
}

void OSSpinLock::WakeOne() { syscall(SYS_futex, &mState, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0); }
