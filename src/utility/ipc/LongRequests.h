#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "platform/dispatch/Dispatch.h"
#include "utility/ipc/MIGSubsystem.h"

/// Requests that would hold up everybody else on their server's thread. Their handlers have said so with kMIG_TakesTime
/// and are called again on other threads, where they may wait. Those of one process come one after the other.
class LongRequests {
 public:
  static LongRequests& Get();
  /// Whether the calling thread serves one.
  static bool IsInside() { return sIsInside; }

  /// Takes the request over, which the trailer follows. False when too many of the process are waiting.
  bool Add(const MessageHeader* request, SInt32 process, const MIGSubsystem& subsystem);
  /// What is to be done behind the process's requests, as when it has died.
  void AddEnd(SInt32 process, std::function<void()> end);
  /// Returns when those that it has have ended. Others may come: those of another server. Not from inside one.
  void AwaitEnd();

 private:
  struct Lane {
    dispatch_queue_t queue;
    UInt32 requests = 0;
  };

  bool Add(SInt32 process, UInt32 most, std::function<void()> function);

  static inline constinit thread_local bool sIsInside = false;

  std::mutex mLock;
  std::map<SInt32, Lane> mLanes;  // of processes with requests
};
