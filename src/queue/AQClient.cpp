#include "queue/AQClient.h"

#include "queue/CallbackReceivers.h"
#include "utility/Status.h"
#include "utility/ipc/GenericRunLoopThread.h"

namespace {

constexpr UInt32 kThreadPriority = 60;
constexpr UInt32 kQueueLimit = 64;

/// Nothing but callbacks is served in it.
constexpr std::string_view kCallbackMode = "quorvel.AQClientRunLoopMode";

GenericRunLoopThread* NewThread() {
  auto* thread = new GenericRunLoopThread("AQClient");
  thread->SetPriority(kThreadPriority, true);
  return thread;
}

}  // namespace

AQClient::AQClient(std::shared_ptr<RunLoop> loop, std::string_view mode)
    : mThread(loop ? nullptr : NewThread()),
      mLoop(loop ? std::move(loop) : mThread->StartRunLoop()),
      mMode(mThread ? RunLoop::kCommonModes : mode),
      mCallSource(std::make_shared<SignalledSource>([this] { MakeCalls(); })) {
  const OSStatus status = CreateMachPort(kQueueLimit);
  if (status != kNoError) {
    if (mThread) mThread->StopRunLoop();
    Throw(status);
  }
  const auto& source = GetMIGSource(GetMachPort(), kAudioQueueCallbacks);
  mLoop->Add(source, mMode);
  mLoop->Add(source, kCallbackMode);
  mLoop->Add(mCallSource, mMode);
}

AQClient::~AQClient() {
  mCallSource->Invalidate();
  StopServing();
  if (mThread) mThread->StopRunLoop();
}

bool AQClient::Matches(const std::shared_ptr<RunLoop>& loop, std::string_view mode) const {
  return loop ? !mThread && loop == mLoop && mode == mMode : mThread != nullptr;
}

void AQClient::CallSoon(std::function<void()> function) {
  {
    const std::lock_guard lock(mCallsLock);
    mCalls.push_back(std::move(function));
  }
  mCallSource->Signal();
}

/// A call may end the receiver.
void AQClient::MakeCalls() {
  std::vector<std::function<void()>> calls;
  {
    const std::lock_guard lock(mCallsLock);
    calls.swap(mCalls);
  }
  for (const auto& call : calls) call();
}

bool AQClient::ServeCallback() {
  constexpr double kSeconds = 0.02;
  return mLoop->Run(kCallbackMode, kSeconds, true) == kQLRunLoop_Served;
}
