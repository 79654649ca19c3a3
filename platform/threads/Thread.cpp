#include "platform/threads/Thread.h"

#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/threads/PerProcess.h"
#include "platform/threads/SpinLock.h"

constinit thread_local ThreadID tCurrentThread = 0;

namespace {

constexpr int kTimeConstraintPriority = 40;

constinit thread_local char tName[64] = {};
constinit thread_local std::atomic<bool> tAskedForRealTime = false;

struct ThreadRecord {
  pid_t kernelID;
  ThreadPolicy policy;
  std::atomic<bool>* askedForRealTime;  // for the thread itself, which looks without the lock
};

/// The running threads that have a policy. Policies are applied under the lock, so that a kernel identifier
/// cannot pass to a new thread meanwhile.
struct ThreadTable {
  OSSpinLock lock;
  std::map<ThreadID, ThreadRecord> records;
};

/// Takes the thread off the table when it ends.
struct Departure {
  ~Departure() {
    auto& table = PerProcess<ThreadTable>();
    const std::lock_guard lock(table.lock);
    table.records.erase(CurrentThread());
  }
};

bool IsRealTime(const ThreadPolicy& policy) {
  return policy.timeConstraint || (policy.fixed && policy.priority > kThreadPriorityNormal);
}

/// Whether the kernel runs this thread as a real-time one.
bool RunsInRealTime() {
  const int scheduler = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
  return scheduler == SCHED_FIFO || scheduler == SCHED_RR;
}

void Apply(pid_t thread, const ThreadPolicy& policy) {
  const int urgency = static_cast<int>(policy.priority - kThreadPriorityNormal);
  sched_param parameters = {};
  if (IsRealTime(policy)) {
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

void BeginOwnThread(const char* name) {
  sigset_t lostReader;
  sigemptyset(&lostReader);
  sigaddset(&lostReader, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &lostReader, nullptr);
  SetCurrentThreadName(name);
}

void SetCurrentThreadName(const char* name) {
  std::strncpy(tName, name ? name : "", sizeof tName - 1);
  char shortName[16] = {};
  std::memcpy(shortName, tName, sizeof shortName - 1);
  pthread_setname_np(pthread_self(), shortName);
}

const char* CurrentThreadName() { return tName; }

void SetThreadPolicy(ThreadID thread, const ThreadPolicy& policy) {
  ThreadPolicy wanted = policy;
  wanted.priority = std::clamp(policy.priority, kThreadPriorityNormal, kThreadPriorityHighest);
  auto& table = PerProcess<ThreadTable>();
  const std::lock_guard lock(table.lock);
  if (thread == CurrentThread()) {
    static thread_local const Departure departure;
    const auto [record, isNew] = table.records.try_emplace(thread, ThreadRecord{gettid(), {}, &tAskedForRealTime});
    if (isNew && RunsInRealTime()) Apply(record->second.kernelID, {});  // as was the thread that started it
  }
  const auto record = table.records.find(thread);
  if (record == table.records.end() || record->second.policy == wanted) return;
  record->second.policy = wanted;
  *record->second.askedForRealTime = IsRealTime(wanted);
  Apply(record->second.kernelID, wanted);
}

uint32_t ThreadPriority(ThreadID thread) {
  auto& table = PerProcess<ThreadTable>();
  const std::lock_guard lock(table.lock);
  const auto record = table.records.find(thread);
  return record == table.records.end() ? kThreadPriorityNormal : record->second.policy.priority;
}

bool IsRealTimeThread() { return tAskedForRealTime || RunsInRealTime(); }
