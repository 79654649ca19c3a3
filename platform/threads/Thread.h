#pragma once

#include <cstdint>

/// Names a thread for as long as the process lives; never reused, 0 for no thread.
using ThreadID = uint64_t;

/// Priorities of the system, from normal to the most urgent.
inline constexpr uint32_t kThreadPriorityNormal = 31;
inline constexpr uint32_t kThreadPriorityHighest = 63;

extern constinit thread_local ThreadID tCurrentThread;
ThreadID MakeCurrentThreadID();

inline ThreadID CurrentThread() { return tCurrentThread ? tCurrentThread : MakeCurrentThreadID(); }

/// What each thread of the system's own does first. A reader who has gone loses what it writes, and no more: by default
/// the signal would end the program, which may be an application.
void BeginOwnThread(const char* name);
/// Names the calling thread. Tools see the first 15 characters.
void SetCurrentThreadName(const char* name);
/// The whole name (up to 63 characters); "" when the thread has none.
const char* CurrentThreadName();

struct ThreadPolicy {
  uint32_t priority = kThreadPriorityNormal;
  bool fixed = false;           // leaves time-sharing
  bool timeConstraint = false;  // has to finish work within each period

  bool operator==(const ThreadPolicy&) const = default;
};

/// Applies the policy as far as the process may; a refusal is no error. Each thread sets its first policy
/// itself; then others can change it. A thread that stays normal sets that policy, too: the application may have
/// started it from one of its urgent threads.
void SetThreadPolicy(ThreadID thread, const ThreadPolicy& policy);
/// The priority that was asked for; the normal one for threads that never asked.
uint32_t ThreadPriority(ThreadID thread);
/// Whether this thread has a real-time policy, or has asked for one in vain: then nothing may keep it waiting.
bool IsRealTimeThread();
