#pragma once

#include <atomic>
#include <cstdint>

/// A lock of four bytes for a few instructions' work. It needs no initialisation beyond zeros, so it can
/// guard what is made on first use. It spins only briefly, then sleeps: a real-time thread that span on
/// would keep the holder from running. Works with std::lock_guard.
class OSSpinLock {
 public:
  void lock() {
    int32_t expected = kFree;
    if (!mState.compare_exchange_strong(expected, kHeld, std::memory_order_acquire)) LockSlowly();
  }
  bool try_lock() {
    int32_t expected = kFree;
    return mState.compare_exchange_strong(expected, kHeld, std::memory_order_acquire);
  }
  void unlock() {
    if (mState.exchange(kFree, std::memory_order_release) == kHeldWithSleepers) WakeOne();
  }

 private:
  enum State : int32_t { kFree, kHeld, kHeldWithSleepers };

  void LockSlowly();
  void WakeOne();

  std::atomic<int32_t> mState{kFree};
};
static_assert(sizeof(OSSpinLock) == 4);

inline void OSSpinLockLock(OSSpinLock* lock) { lock->lock(); }
inline bool OSSpinLockTry(OSSpinLock* lock) { return lock->try_lock(); }
inline void OSSpinLockUnlock(OSSpinLock* lock) { lock->unlock(); }
