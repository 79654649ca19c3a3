#include "utility/ipc/GenericRunLoopThread.h"

namespace {

constexpr double kSixteenYears = 504'911'233;

}  // namespace

std::shared_ptr<RunLoop> GenericRunLoopThread::StartRunLoop() {
  Start();
  mRunLoop = mStarted.get_future().get();
  return mRunLoop;
}

void GenericRunLoopThread::StopRunLoop() {
  const auto loop = mRunLoop;
  mStopRequested = true;  // the last access: the thread may be on its way out
  loop->Stop();
}

void* GenericRunLoopThread::RunHelper(void* argument) {
  auto* self = static_cast<GenericRunLoopThread*>(argument);
  const auto& loop = RunLoop::Current();
  const auto idle = std::make_shared<SignalledSource>([] {});  // a loop without sources would not wait
  loop->Add(idle, RunLoop::kDefaultMode);
  self->mStarted.set_value(loop);
  while (!self->mStopRequested) loop->Run(RunLoop::kDefaultMode, kSixteenYears, true);
  loop->Remove(*idle, RunLoop::kDefaultMode);
  return nullptr;
}
