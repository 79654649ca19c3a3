#pragma once

#include "utility/HvPThread.h"

/// A thread that runs a method of its own and returns from it when asked to stop.
class XThread : public HvPThread {
 public:
  XThread(UInt32 priority, bool fixedPriority, bool autoDelete, const char* name)
      : HvPThread(RunHelper, this, priority, fixedPriority, autoDelete, name) {}
  XThread(const TimeConstraint& constraint, bool autoDelete, const char* name)
      : HvPThread(RunHelper, this, constraint, autoDelete, name) {}

  /// Returns once the thread has ended; with auto-delete the object is gone then. Not for the thread itself.
  void Stop() {
    BeginStop();
    RequestStop();
    FinishStop();
  }

  /// Does not wait. Those that sleep in Run override this to wake it.
  virtual void RequestStop() { mStopRequested.store(true); }

 protected:
  bool IsStopRequested() const { return mStopRequested.load(); }

  /// Returns soon after a stop was requested.
  virtual void Run() = 0;

 private:
  static void* RunHelper(void* thread) {
    static_cast<XThread*>(thread)->Run();
    return nullptr;
  }

  std::atomic<bool> mStopRequested = false;
};
