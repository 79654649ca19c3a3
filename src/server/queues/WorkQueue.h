#pragma once

#include <atomic>
#include <list>
#include <mutex>

#include "server/queues/AQCommand.h"

/// The commands that wait for a queue's converter thread, in order. Control threads add them. Only who holds the
/// queue's converter lock looks at the head or takes commands away.
class WorkQueue {
 public:
  /// What the I/O thread may know of the command at the head.
  struct HeadFacts {
    AQCommand::Kind kind = AQCommand::kNull;  // of no command
    UInt32 frameCapacity = 0;                 // of a buffer to record into
  };

  /// What waits is counted as the client's.
  explicit WorkQueue(std::shared_ptr<ClientAllowance> allowance) : mAllowance(std::move(allowance)) {}

  /// Throws -108 when the client lets too much wait.
  void Add(AQCommand command);
  /// Null when there is none.
  AQCommand* Head();
  void RemoveHead();
  std::list<AQCommand> TakeAll();

  HeadFacts GetHeadFacts() const { return mHead.load(std::memory_order_relaxed); }
  bool IsEmpty() const { return GetHeadFacts().kind == AQCommand::kNull; }

  /// Calls function(command) for each.
  template <class Function>
  void ForEach(Function&& function) const {
    const std::lock_guard lock(mLock);
    for (const AQCommand& command : mCommands) function(command);
  }

 private:
  void UpdateHeadFacts();

  const std::shared_ptr<ClientAllowance> mAllowance;
  mutable std::mutex mLock;
  std::list<AQCommand> mCommands;
  std::atomic<HeadFacts> mHead;
};
