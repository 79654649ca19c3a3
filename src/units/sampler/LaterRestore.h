#pragma once

#include <atomic>

#include "Quillon/Quillon.h"
#include "platform/dispatch/WorkList.h"

class AUBase;

/// Lets a render restore a unit's state: the work, which reads files, is done on the dispatch queue. Of several states
/// the latest counts.
class LaterRestore : WorkItem {
 public:
  explicit LaterRestore(AUBase& unit);
  ~LaterRestore() { Wait(); }

  void Ask(QLPropertyListRef state);
  void Wait() const;

 private:
  void Run();

  AUBase& mUnit;
  std::atomic<QLPropertyListRef> mState{nullptr};
  std::atomic<UInt32> mAsked{0};
};
