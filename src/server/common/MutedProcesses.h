#pragma once

#include <mutex>
#include <set>

#include "Sonorix/SonorixBase.h"

/// The processes that are to stay silent. Whoever starts audio for a process asks.
class MutedProcesses {
 public:
  /// Each Add needs a Remove of its own.
  static void Add(SInt32 process) {
    const std::lock_guard lock(sLock);
    sProcesses.insert(process);
  }
  static void Remove(SInt32 process) {
    const std::lock_guard lock(sLock);
    if (const auto found = sProcesses.find(process); found != sProcesses.end()) sProcesses.erase(found);
  }
  static bool Contains(SInt32 process) {
    const std::lock_guard lock(sLock);
    return sProcesses.contains(process);
  }

 private:
  static inline std::mutex sLock;
  static inline std::multiset<SInt32> sProcesses;
};
