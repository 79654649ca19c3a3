/*
 * Adds a condition variable to the mutex. Waiting needs the mutex held by the calling thread, and
 * the waits go through WaitWith, which keeps the recorded owner in step with the mutex.
 */
#include "utility/HvGuard.h"

#include <cerrno>

#include "platform/threads/HostClock.h"
#include "utility/Status.h"

namespace {

void Check(int error) {
  if (error) throw HvException(error);
}

}  // namespace

HvGuard::HvGuard(const char* name) : HvMutex(name) {
  pthread_condattr_t attributes;
  Check(pthread_condattr_init(&attributes));
  // Timed waits then follow a clock that changes to the wall time do not move.
  pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
  const int error = pthread_cond_init(&mCondition, &attributes);
  pthread_condattr_destroy(&attributes);
  Check(error);
}

template <class WaitCall>
int HvGuard::WaitWith(WaitCall&& wait) {
  if (!IsOwnedByCurrentThread()) throw HvException(1);
  // The wait releases the mutex, so the owner is cleared while this thread still holds it, and set
  // again once the mutex is back.
  mOwner.store(0, std::memory_order_relaxed);
  const int error = wait();
  mOwner.store(CurrentThread(), std::memory_order_relaxed);
  return error;
}

// A wait can also end without a notification, so callers should test their condition again.
void HvGuard::Wait() {
  Check(WaitWith([this] { return pthread_cond_wait(&mCondition, &mMutex); }));
}

bool HvGuard::WaitFor(UInt64 nanoseconds) {
  const timespec deadline = TimespecOfHostTime(HostTimeAfter(nanoseconds));
  const int error = WaitWith([&] { return pthread_cond_timedwait(&mCondition, &mMutex, &deadline); });
  // True means that the time ran out, false that the thread was woken.
  if (error == ETIMEDOUT) return true;
  Check(error);
  return false;
}

bool HvGuard::WaitUntil(UInt64 nanoseconds) {
  const UInt64 now = mach_absolute_time();
  return now >= nanoseconds || WaitFor(nanoseconds - now);
}

void HvGuard::Notify() { Check(pthread_cond_signal(&mCondition)); }

void HvGuard::NotifyAll() { Check(pthread_cond_broadcast(&mCondition)); }
