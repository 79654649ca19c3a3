#include "platform/threads/Thread.h"

#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/threads/PerProcess.h"
#include "platform/threads/SpinLock.h"

constinit thread_local ThreadID tCurrentThread = 0;

namespace {

constexpr int kTimeConstraintPriority = 40;

constinit thread_local char tName[64] = {};

struct ThreadRecord {
  pid_t kernelID;
  uint32_t priority = kThreadPriorityNormal;
};

/// The running threads that have a policy. Policies are applied under the lock, so that a kernel identifier cannot pass
/// to a new thread meanwhile.
struct ThreadTable {
  OSSpinLock lock;
  std::map<ThreadID, ThreadRecord> records;
};

/// The calling thread's place in the table, until the thread ends.
struct Registration {
  Registration() {
    ThreadTable& table = PerProcess<ThreadTable>();
    const std::lock_guard lock(table.lock);
    table.records[CurrentThread()] = {gettid()};
  }
  ~Registration() {
    ThreadTable& table = PerProcess<ThreadTable>();
    const std::lock_guard lock(table.lock);
    table.records.erase(CurrentThread());
  }
};

void Apply(pid_t thread, const ThreadPolicy& policy) {
  const int urgency = static_cast<int>(policy.priority - kThreadPriorityNormal);
  sched_param parameters = {};
  if (policy.timeConstraint || (policy.fixed && urgency > 0)) {
    parameters.sched_priority = policy.timeConstraint ? kTimeConstraintPriority : urgency;
    sched_setscheduler(thread, SCHED_FIFO | SCHED_RESET_ON_FORK, &parameters);
  } else {
    sched_setscheduler(thread, SCHED_OTHER | SCHED_RESET_ON_FORK, &parameters);
    setpriority(PRIO_PROCESS, static_cast<id_t>(thread), -urgency / 2);
  }
}

}  // namespace

ThreadID MakeCurrentThreadID() {
  static constinit std::atomic<ThreadID> last = 0;
  return tCurrentThread = last.fetch_add(1, std::memory_order_relaxed) + 1;
}

void SetCurrentThreadName(const char* name) {
  std::strncpy(tName, name ? name : "", sizeof tName - 1);
  char shortName[16] = {};
  std::memcpy(shortName, tName, sizeof shortName - 1);
  pthread_setname_np(pthread_self(), shortName);
}

const char* CurrentThreadName() { return tName; }

void SetThreadPolicy(ThreadID thread, const ThreadPolicy& policy) {
  if (thread == CurrentThread()) static thread_local const Registration registration;
  ThreadPolicy allowed = policy;
  allowed.priority = std::clamp(policy.priority, kThreadPriorityNormal, kThreadPriorityHighest);
  ThreadTable& table = PerProcess<ThreadTable>();
  const std::lock_guard lock(table.lock);
  const auto record = table.records.find(thread);
  if (record == table.records.end()) return;
  record->second.priority = allowed.priority;
  Apply(record->second.kernelID, allowed);
}

uint32_t ThreadPriority(ThreadID thread) {
  ThreadTable& table = PerProcess<ThreadTable>();
  const std::lock_guard lock(table.lock);
  const auto record = table.records.find(thread);
  return record == table.records.end() ? kThreadPriorityNormal : record->second.priority;
}
