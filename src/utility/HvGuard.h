#pragma once

#include "Sonorix/SonorixBase.h"
#include "utility/HvMutex.h"

/// A lock on which threads can sleep until another one notifies them. As with every condition, look at
/// what you wait for again after waking: a thread may also wake for no reason.
class HvGuard : public HvMutex {
 public:
  explicit HvGuard(const char* name = "");
  ~HvGuard() override { pthread_cond_destroy(&mCondition); }

  /// The waits need the lock and give it up meanwhile; without it they throw HvException(1).
  virtual void Wait();
  /// True when the time ran out.
  virtual bool WaitFor(UInt64 nanoseconds);
  /// The same up to a host time in nanoseconds; a past one returns at once.
  virtual bool WaitUntil(UInt64 nanoseconds);

  /// Needs no lock.
  virtual void Notify();
  virtual void NotifyAll();

 private:
  /// Runs one wait call and returns its result, with the owner recorded again.
  template <class WaitCall>
  int WaitWith(WaitCall&& wait);

  pthread_cond_t mCondition;
};
