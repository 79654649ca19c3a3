#include "platform/threads/ListenerList.h"

#include <chrono>
#include <thread>

#include "platform/threads/HostClock.h"

constinit thread_local const ListenerCalls::Call* ListenerCalls::sInnermost = nullptr;

bool ListenerCalls::AwaitOthers(uint64_t end) const {
  uint32_t own = 0;
  for (const Call* call = sInnermost; call; call = call->mOuter) own += &call->mCalls == this;
  while ((mState & ~kRemoved) != own) {
    if (mach_absolute_time() >= end) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  return true;
}

bool RemovedListeners::AwaitCalls(uint64_t patience) const {
  const uint64_t end = HostTimeAfter(patience);
  bool isOver = true;
  for (const auto& listener : mListeners) isOver = listener->AwaitOthers(end) && isOver;
  return isOver;
}
