#pragma once

#include <atomic>
#include <string>

#include "Sonorix/SonorixBase.h"
#include "platform/threads/SpinLock.h"
#include "platform/threads/Thread.h"

/// A thread with a name and a scheduling policy. Its object neither stops nor joins it: the owner deletes
/// the object after the entry function has returned, or has the thread do so.
class HvPThread {
 public:
  using Entry = void* (*)(void* argument);

  /// In host ticks: within each period the thread computes for so long, and is done at the constraint.
  struct TimeConstraint {
    UInt32 period;
    UInt32 computation;
    UInt32 constraint;
    bool preemptible = true;
  };

  HvPThread(Entry entry, void* argument, UInt32 priority, bool fixedPriority, bool autoDelete, const char* name);
  HvPThread(Entry entry, void* argument, const TimeConstraint&, bool autoDelete, const char* name);
  virtual ~HvPThread() = default;
  HvPThread(const HvPThread&) = delete;
  HvPThread& operator=(const HvPThread&) = delete;

  /// Does nothing when the thread runs already. Throws HvException when the system refuses. With
  /// auto-delete the object may be gone when this returns.
  virtual void Start();

  bool IsRunning() const { return mState.load(std::memory_order_acquire) != kNotRunning; }

  UInt32 GetPriority() const;
  /// Of this thread, at once when it runs. Ends a time constraint.
  void SetPriority(UInt32 priority, bool fixed);

  /// The priority that any thread has asked for; 0 for no thread.
  static UInt32 getScheduledPriority(ThreadID thread) { return thread ? ThreadPriority(thread) : 0; }

 protected:
  /// Around a request that makes the entry function return, on another thread than this one: afterwards the
  /// thread has let go of the object, which is deleted if the thread should have done so.
  void BeginStop();
  void FinishStop();

 private:
  enum State { kNotRunning, kRunning, kStopping };

  HvPThread(Entry entry, void* argument, const ThreadPolicy&, bool autoDelete, const char* name);

  static void* Trampoline(void* thread);
  void RunEntry();

  const Entry mEntry;
  void* const mArgument;
  const std::string mName;
  const bool mAutoDelete;

  mutable OSSpinLock mPolicyLock;
  ThreadPolicy mPolicy;
  ThreadID mThread = 0;  // while the thread runs

  std::atomic<State> mState = kNotRunning;  // the last thing the thread touches
};
