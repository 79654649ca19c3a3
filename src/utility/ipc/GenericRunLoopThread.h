#pragma once

#include <future>

#include "platform/runloop/RunLoop.h"
#include "utility/HvPThread.h"

/// A thread that only runs its run loop. It deletes itself once it has been stopped.
class GenericRunLoopThread : public HvPThread {
 public:
  /// The priority can be changed before the start.
  explicit GenericRunLoopThread(const char* name)
      : HvPThread(RunHelper, this, kThreadPriorityNormal, false, true, name) {}

  /// Returns the thread's run loop. Once only.
  std::shared_ptr<RunLoop> StartRunLoop();
  /// From any thread, also from this one. Does not wait; the object may be gone when this returns.
  void StopRunLoop();

 private:
  static void* RunHelper(void* thread);

  std::promise<std::shared_ptr<RunLoop>> mStarted;
  std::shared_ptr<RunLoop> mRunLoop;
  std::atomic<bool> mStopRequested = false;
};
