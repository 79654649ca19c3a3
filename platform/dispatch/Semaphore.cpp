#include "platform/dispatch/Semaphore.h"

#include <cerrno>

#include "platform/threads/HostClock.h"

dispatch_semaphore_t dispatch_semaphore_create(unsigned count) {
  auto semaphore = std::make_unique<sem_t>();
  if (sem_init(semaphore.get(), 0, count) != 0) return nullptr;
  return {semaphore.release(), [](sem_t* ended) {
            sem_destroy(ended);
            delete ended;
          }};
}

void dispatch_semaphore_signal(const dispatch_semaphore_t& semaphore) { sem_post(semaphore.get()); }

void dispatch_semaphore_wait(const dispatch_semaphore_t& semaphore) {
  while (sem_wait(semaphore.get()) != 0) {
    // interrupted by a signal
  }
}

bool dispatch_semaphore_wait(const dispatch_semaphore_t& semaphore, uint64_t nanoseconds) {
  const timespec deadline = TimespecOfHostTime(HostTimeAfter(nanoseconds));
  while (sem_clockwait(semaphore.get(), CLOCK_MONOTONIC, &deadline) != 0) {
    if (errno != EINTR) return false;
  }
  return true;
}
