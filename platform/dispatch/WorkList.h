#pragma once

#include "platform/threads/AtomicStack.h"

/// Something to do later. The function looks after the item's memory: nobody touches the item once it runs.
struct WorkItem {
  void (*run)(WorkItem* item);
  WorkItem* next = nullptr;
};

/// Work in the order in which it came. Any thread adds without waiting; one at a time takes.
class WorkList {
 public:
  void Push(WorkItem* item) { mIncoming.Push(item); }

  /// Null when there is none.
  WorkItem* Pop() {
    if (!mReady) Reverse(mIncoming.PopAll());
    WorkItem* item = mReady;
    if (item) mReady = item->next;
    return item;
  }

 private:
  void Reverse(WorkItem* newest) {
    while (newest) {
      WorkItem* older = newest->next;
      newest->next = mReady;
      mReady = newest;
      newest = older;
    }
  }

  TAtomicStack<WorkItem, &WorkItem::next> mIncoming;
  WorkItem* mReady = nullptr;  // the oldest first
};
