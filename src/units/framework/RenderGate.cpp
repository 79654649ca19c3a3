#include "units/framework/RenderGate.h"

#include <chrono>
#include <thread>

constinit RenderGate::Place RenderGate::sInProgress[kPlaces];

bool RenderGate::IsInsideRender() const {
  for (const Pass* pass = sInnermost; pass; pass = pass->mOuter) {
    if (&pass->mGate == this) return true;
  }
  return false;
}

void RenderGate::WaitForRender() const {
  const UInt32 cycle = mCycle;
  if (cycle % 2 == 0 || IsInsideRender()) return;
  while (mCycle == cycle) std::this_thread::sleep_for(std::chrono::microseconds(50));
}

void RenderGate::WaitForPuller() const {
  const UInt64 render = mThreadRender;
  if (render == 0 || render >> 32 == CurrentThread()) return;
  while (InProgress(render) == render) std::this_thread::sleep_for(std::chrono::microseconds(50));
}

void RenderGate::Retire(std::shared_ptr<const void> piece) {
  const std::lock_guard lock(mRetiredLock);
  const UInt32 cycle = mCycle;
  if (piece) mRetired.push_back({cycle, std::move(piece)});
  std::erase_if(mRetired, [cycle](const Retired& retired) { return retired.cycle % 2 == 0 || retired.cycle != cycle; });
}
