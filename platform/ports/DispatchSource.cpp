/*
 * Runs a handler on a dispatch queue while messages wait at a port. One monitor thread per process
 * runs a loop that watches a waiter for each resumed source. A waiter that sees something stops
 * looking and queues the handler, and looks again only after the handler has returned, so that
 * runs do not overlap. Cancelling silences the waiter and waits for a run in progress. A handler
 * can receive and answer a single message through the helper at the end.
 */
#include "platform/ports/DispatchSource.h"

#include <poll.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "platform/ports/PortSpace.h"
#include "platform/runloop/RunLoop.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PerProcess.h"
#include "platform/threads/StartThread.h"

namespace {

/// The thread that waits for the ports of all dispatch sources.
class PortMonitor {
 public:
  void Add(const std::shared_ptr<RunLoopSource>& source) {
    std::call_once(mStarted, [this] {
      mLoop->Add(std::make_shared<SignalledSource>([] {}), RunLoop::kDefaultMode);  // something to wait for
      // The thread owns a share of the loop, so the loop stays valid for as long as it runs.
      StartThread("port monitor", [loop = mLoop] {
        while (true) loop->Run(RunLoop::kDefaultMode, 1e9);
      }).detach();
    });
    mLoop->Add(source, RunLoop::kDefaultMode);
  }

 private:
  const std::shared_ptr<RunLoop> mLoop = std::make_shared<RunLoop>();
  std::once_flag mStarted;
};

}  // namespace

class DispatchSource : public std::enable_shared_from_this<DispatchSource> {
 public:
  DispatchSource(mach_port_t port, dispatch_queue_t queue, std::function<void()> handler)
      : mRight(PortSpace::Get().FindReceive(port)), mQueue(std::move(queue)), mHandler(std::move(handler)) {}
  ~DispatchSource() {
    if (mWaiter) mWaiter->Invalidate();
  }

  void SetQueue(const dispatch_queue_t& queue) { mQueue = queue; }

  void Resume() {
    // Without a receive right there is nothing to watch, and a second resume keeps the first
    // waiter.
    if (!mRight || mWaiter) return;
    // The waiter refers to the source weakly, so the monitor does not keep alive a source that its
    // owner has let go.
    mWaiter = std::make_shared<Waiter>(weak_from_this(), mRight);
    PerProcess<PortMonitor>().Add(mWaiter);
  }

  void Cancel() {
    if (mWaiter) mWaiter->Invalidate();
    std::unique_lock lock(mMutex);
    mCancelled = true;
    // A handler that is queued but has not begun will see mCancelled and return. One that runs is
    // waited for, unless it is the caller, which would wait for itself.
    mFinished.wait(lock, [this] { return mRunning == 0 || mRunning == CurrentThread(); });
  }

 private:
  /// Sees that messages wait, then looks away until the function has run.
  class Waiter final : public RunLoopSource {
   public:
    Waiter(std::weak_ptr<DispatchSource> source, std::shared_ptr<ReceiveRight> right)
        : RunLoopSource(Kind::kDescriptor), mSource(std::move(source)), mRight(std::move(right)) {}

    void LookAgain() {
      // Set before the wake-up, so that the loop finds the descriptor and the retry time again
      // when it asks.
      mLooking = true;
      WakeLoops();
    }

   private:
    bool ServeOne() override {
      pollfd state = {mRight->PollDescriptor(), POLLIN, 0};
      // Goes on when the descriptor has input or the right's retry time has come.
      if (!mLooking || (poll(&state, 1, 0) == 0 && mRight->RetryTime() > mach_absolute_time())) return false;
      const auto source = mSource.lock();
      if (!source) return false;
      // Must precede the dispatch: the handler may finish at once and call LookAgain, and clearing
      // the flag after that would silence the source for good.
      mLooking = false;
      // The queued function holds the source, which therefore lives until the handler has
      // returned.
      dispatch_async(source->mQueue, [source] { source->RunHandler(); });
      return true;
    }
    // poll ignores a descriptor of -1. Without this, messages not yet received would wake the loop
    // over and over until the handler gets its turn.
    int PollDescriptor() const override { return mLooking ? mRight->PollDescriptor() : -1; }
    uint64_t FireTime() const override { return mLooking ? mRight->RetryTime() : UINT64_MAX; }

    const std::weak_ptr<DispatchSource> mSource;
    const std::shared_ptr<ReceiveRight> mRight;
    std::atomic<bool> mLooking = true;
  };

  void RunHandler() {
    {
      const std::lock_guard lock(mMutex);
      if (mCancelled) return;
      mRunning = CurrentThread();
    }
    // Runs without the mutex, so the handler may cancel its own source.
    mHandler();
    const std::lock_guard lock(mMutex);
    mRunning = 0;
    mFinished.notify_all();
    // Messages that the handler left behind are seen at once and lead to another run.
    if (!mCancelled && !mRight->IsClosed()) mWaiter->LookAgain();
  }

  const std::shared_ptr<ReceiveRight> mRight;
  dispatch_queue_t mQueue;
  const std::function<void()> mHandler;
  std::shared_ptr<Waiter> mWaiter;

  std::mutex mMutex;
  std::condition_variable mFinished;
  ThreadID mRunning = 0;
  bool mCancelled = false;
};

dispatch_source_t dispatch_source_create(mach_port_t port, const dispatch_queue_t& queue,
                                         std::function<void()> handler) {
  return std::make_shared<DispatchSource>(port, queue, std::move(handler));
}

void dispatch_resume(const dispatch_source_t& source) { source->Resume(); }

void dispatch_set_target_queue(const dispatch_source_t& source, const dispatch_queue_t& queue) {
  source->SetQueue(queue);
}

void dispatch_source_cancel(const dispatch_source_t& source) { source->Cancel(); }

void dispatch_mig_server(mach_port_t port, size_t largestMessage, const std::function<void(MessageHeader*)>& serve) {
  alignas(8) uint8_t buffer[kMostMessageBytes + sizeof(MessageTrailer)];
  // Room for the message, padding and trailer, capped to fit the buffer. A largest message of 30
  // bytes gives 32 + 52 = 84.
  const size_t size = TrailerOffset(std::min(largestMessage, kMostMessageBytes)) + sizeof(MessageTrailer);
  // With a timeout of 0 an empty port just ends the call without serving.
  if (mach_msg(buffer, {.receiveFrom = port, .receiveSize = size, .withSender = true, .receiveTimeout = 0}) ==
      kPort_OK) {
    serve(reinterpret_cast<MessageHeader*>(buffer));
  }
}
