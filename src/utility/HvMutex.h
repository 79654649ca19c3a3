#pragma once

#include <pthread.h>

#include <atomic>

#include "platform/threads/Thread.h"

/// A lock that knows which thread holds it, so that nested calls of one thread can share it. Failing
/// system calls throw HvException.
class HvMutex {
 public:
  class Locker;
  class Tryer;
  class Unlocker;

  /// The name is for people and not copied.
  explicit HvMutex(const char* name = "") : mName(name ? name : "") {}
  virtual ~HvMutex() { pthread_mutex_destroy(&mMutex); }
  HvMutex(const HvMutex&) = delete;
  HvMutex& operator=(const HvMutex&) = delete;

  /// False when the calling thread holds the lock already: then it owes no Unlock.
  virtual bool Lock();
  /// Does nothing unless the calling thread holds the lock.
  virtual void Unlock();
  /// Whether the calling thread now holds the lock; tookIt tells whether it does since this call.
  virtual bool Try(bool& tookIt);
  virtual bool IsFree() const { return mOwner.load(std::memory_order_relaxed) == 0; }
  virtual bool IsOwnedByCurrentThread() const { return mOwner.load(std::memory_order_relaxed) == CurrentThread(); }

  const char* Name() const { return mName; }

 protected:
  const char* const mName;
  std::atomic<ThreadID> mOwner = 0;  // written by the holder only
  pthread_mutex_t mMutex = PTHREAD_MUTEX_INITIALIZER;
};

/// Holds the lock for a scope. A null mutex is no lock.
class HvMutex::Locker {
 public:
  explicit Locker(HvMutex& mutex) : Locker(&mutex) {}
  explicit Locker(HvMutex* mutex) : mMutex(mutex), mTookIt(mutex && mutex->Lock()) {}
  ~Locker() {
    if (mTookIt) mMutex->Unlock();
  }
  Locker(const Locker&) = delete;
  Locker& operator=(const Locker&) = delete;

 private:
  HvMutex* const mMutex;
  const bool mTookIt;
};

/// Holds the lock for a scope if no other thread has it. Never waits.
class HvMutex::Tryer {
 public:
  explicit Tryer(HvMutex& mutex) : mMutex(mutex), mHasIt(mutex.Try(mTookIt)) {}
  ~Tryer() {
    if (mTookIt) mMutex.Unlock();
  }
  Tryer(const Tryer&) = delete;
  Tryer& operator=(const Tryer&) = delete;

  bool HasLock() const { return mHasIt; }

 private:
  HvMutex& mMutex;
  bool mTookIt = false;
  const bool mHasIt;
};

/// Gives up a held lock for a scope.
class HvMutex::Unlocker {
 public:
  explicit Unlocker(HvMutex& mutex) : mMutex(mutex), mLockAgain(mutex.IsOwnedByCurrentThread()) {
    if (mLockAgain) mMutex.Unlock();
  }
  ~Unlocker() {
    if (mLockAgain) mMutex.Lock();
  }
  Unlocker(const Unlocker&) = delete;
  Unlocker& operator=(const Unlocker&) = delete;

 private:
  HvMutex& mMutex;
  const bool mLockAgain;
};
