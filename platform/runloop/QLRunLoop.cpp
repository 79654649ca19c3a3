#include "Quillon/QLRunLoop.h"

#include "platform/runloop/RunLoop.h"

QLRunLoopRef QLRunLoopGetMain(void) try { return RunLoop::Main()->GetRef(); } catch (...) {
  return nullptr;
}

QLRunLoopRef QLRunLoopGetCurrent(void) try { return RunLoop::Current()->GetRef(); } catch (...) {
  return nullptr;
}

QLRunLoopResult QLRunLoopRun(Float64 seconds) try {
  return RunLoop::Current()->Run(RunLoop::kDefaultMode, seconds);
} catch (...) {
  return kQLRunLoop_NothingToWaitFor;
}

void QLRunLoopStop(QLRunLoopRef ref) {
  if (const auto loop = RunLoop::FromRef(ref)) loop->Stop();
}
