#pragma once

#include <cerrno>

#include "platform/dispatch/Semaphore.h"
#include "utility/Status.h"

/// Starts at 0. Signals that come before the wait are kept.
class HvSemaphore {
 public:
  HvSemaphore() : mSemaphore(dispatch_semaphore_create(0)) {
    if (!mSemaphore) throw HvException(errno);
  }
  virtual ~HvSemaphore() = default;

  void Wait() { dispatch_semaphore_wait(mSemaphore); }
  void Signal() { dispatch_semaphore_signal(mSemaphore); }

 private:
  const dispatch_semaphore_t mSemaphore;
};
