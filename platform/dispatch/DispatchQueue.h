#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "platform/dispatch/Dispatch.h"
#include "platform/dispatch/WorkList.h"
#include "platform/threads/Descriptor.h"

class DispatchQueue {
 public:
  virtual ~DispatchQueue() = default;
  virtual void Push(WorkItem* item) = 0;
  virtual void SetTarget(const dispatch_queue_t&) {}
};

/// Runs one item at a time on its target.
class SerialQueue final : public DispatchQueue, public std::enable_shared_from_this<SerialQueue>, WorkItem {
 public:
  SerialQueue(const char* label, dispatch_queue_t target);

  void Push(WorkItem* item) override;
  void SetTarget(const dispatch_queue_t& target) override { mTarget = target; }

 private:
  void RunAll();

  const std::string mLabel;
  dispatch_queue_t mTarget;
  WorkList mWork;
  std::atomic<size_t> mPending = 0;           // whoever raises it from 0 hands the queue to the target
  std::shared_ptr<SerialQueue> mWaitingSelf;  // keeps the queue until the target runs it
};

/// Runs its items on a thread of its own. It calls the thread through a pipe: the system then lets the thread run in
/// the place of the caller, who is about to wait, and not when another processor is free.
class ThreadQueue final : public DispatchQueue {
 public:
  explicit ThreadQueue(const char* label);

  void Push(WorkItem* item) override;

 private:
  const std::shared_ptr<WorkList> mWork = std::make_shared<WorkList>();  // the thread's, too
  std::optional<Descriptor> mCalls;                                      // the thread ends when this is closed
};

/// The work of the main thread, which its run loop fetches.
class MainQueue final : public DispatchQueue {
 public:
  static MainQueue& Get();

  void Push(WorkItem* item) override;

  /// For the main run loop: called from any thread when there is new work.
  void SetWaker(void (*wake)()) { mWake = wake; }
  /// For the main thread. False when there is nothing to run.
  bool RunOne();

 private:
  WorkList mWork;
  std::atomic<void (*)()> mWake = nullptr;
};
