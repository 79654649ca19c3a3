#include "realtime/RenderGate.h"

#include <chrono>
#include <thread>

template <class T>
static void WaitForChange(const std::atomic<T>& value, T from, bool forEver = false) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::milliseconds(500);
  while (value == from && (forEver || Clock::now() < end)) std::this_thread::sleep_for(std::chrono::microseconds(50));
}

constinit RenderGate::Place RenderGate::sInProgress[kPlaces];

bool RenderGate::IsInsideRender() const {
  for (const Pass* pass = sInnermost; pass; pass = pass->mOuter) {
    if (&pass->mGate == this) return true;
  }
  return false;
}

void RenderGate::WaitForRender(bool forEver) const {
  const UInt32 cycle = mCycle;
  if (cycle % 2 == 0 || IsInsideRender()) return;
  WaitForChange(mCycle, cycle, forEver);
}

void RenderGate::WaitForPuller() const {
  const UInt64 render = mThreadRender;
  if (render == 0 || render >> 32 == CurrentThread()) return;
  WaitForChange(InProgress(render), render);
}

void RenderGate::Retire(std::shared_ptr<const void> piece) {
  const std::lock_guard lock(mRetiredLock);
  const UInt32 cycle = mCycle;
  if (piece) mRetired.push_back({cycle, std::move(piece)});
  std::erase_if(mRetired, [cycle](const Retired& retired) { return retired.cycle % 2 == 0 || retired.cycle != cycle; });
}
