#pragma once

#include "Sonorix/AudioUnit.h"
#include "platform/threads/ListenerList.h"
#include "realtime/RenderGate.h"
#include "utility/Status.h"

/// What a function returns that has removed listeners: no other thread is in a call of them any more, or
/// kUnitError_CannotDoInCurrentContext. A render does not wait for that.
inline OSStatus AwaitCalls(const RemovedListeners& removed) {
  const bool isOver = removed.AwaitCalls(RenderGate::IsInsideAnyRender() ? 0 : RemovedListeners::kHalfASecond);
  return isOver ? kNoError : OSStatus{kUnitError_CannotDoInCurrentContext};
}
