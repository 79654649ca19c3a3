/*
 * Replaces the C library's allocation functions and mutex lock for the whole program. Each
 * replacement asks Forbid, which ends the program if a RealTime object has marked the current
 * thread, and otherwise passes the call on.
 */
#include "support/RealTime.h"

#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>

namespace {

thread_local bool tIsRealTime = false;

/// In a mutex's kind, as the C library keeps it.
[[maybe_unused]] constexpr int kInheritsPriority = 32;

[[maybe_unused]] void Forbid(std::string_view what) {
  if (!tIsRealTime) return;
  // Cleared first, so that a lock or allocation on the way out does not come back here.
  tIsRealTime = false;
  [[maybe_unused]] const auto written = write(STDERR_FILENO, what.data(), what.size());
  std::abort();
}

}  // namespace

RealTime::RealTime() { tIsRealTime = true; }

RealTime::~RealTime() { tIsRealTime = false; }

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

extern "C" {

// The C library's own entries are called directly, since looking them up with dlsym could itself
// allocate.
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* memory, size_t size);

void* malloc(size_t size) {
  Forbid("malloc on an audio thread\n");
  return __libc_malloc(size);
}

void* calloc(size_t count, size_t size) {
  Forbid("calloc on an audio thread\n");
  return __libc_calloc(count, size);
}

void* realloc(void* memory, size_t size) {
  Forbid("realloc on an audio thread\n");
  return __libc_realloc(memory, size);
}

int pthread_mutex_lock(pthread_mutex_t* mutex) {
  static const auto lock = reinterpret_cast<int (*)(pthread_mutex_t*)>(dlsym(RTLD_NEXT, "pthread_mutex_lock"));
  // A mutex with priority inheritance has this bit set and is let through.
  if (!(mutex->__data.__kind & kInheritsPriority)) Forbid("lock on an audio thread\n");
  return lock(mutex);
}
}

#endif
