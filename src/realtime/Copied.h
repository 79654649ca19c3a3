#pragma once

#include <mutex>
#include <utility>

#include "platform/threads/PriorityMutex.h"

/// A small value that any thread copies or replaces, in a render, too: the lock is held for just that, by a thread that
/// runs as urgently as those who wait.
template <class T>
class Copied {
 public:
  T Get() const {
    const std::lock_guard lock(mLock);
    return mValue;
  }
  void Set(T value) {
    const std::lock_guard lock(mLock);
    std::swap(mValue, value);
  }

 private:
  mutable PriorityMutex mLock;
  T mValue{};
};
