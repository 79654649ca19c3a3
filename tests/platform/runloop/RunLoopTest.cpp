#include "platform/runloop/RunLoop.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <ctime>
#include <thread>
#include <vector>

#include "platform/dispatch/Dispatch.h"
#include "platform/threads/HostClock.h"

namespace {

double Now() { return static_cast<double>(std::time(nullptr)); }

/// Reads one byte at a time from a pipe.
class PipeSource final : public RunLoopSource {
 public:
  PipeSource(int order, std::string& log) : RunLoopSource(Kind::kDescriptor, order), mLog(log) {
    EXPECT_EQ(pipe2(mEnds, O_NONBLOCK | O_CLOEXEC), 0);
  }
  ~PipeSource() override {
    close(mEnds[0]);
    close(mEnds[1]);
  }
  void Send(const char* text) { EXPECT_GT(write(mEnds[1], text, std::strlen(text)), 0); }

 private:
  bool ServeOne() override {
    char byte;
    if (read(mEnds[0], &byte, 1) != 1) return false;
    mLog += byte;
    return true;
  }
  int PollDescriptor() const override { return mEnds[0]; }

  int mEnds[2];
  std::string& mLog;
};

TEST(RunLoop, ServesTimersThenSignalsThenDescriptorsInTheirOrder) {
  const auto loop = std::make_shared<RunLoop>();
  std::string log;
  const auto late = std::make_shared<PipeSource>(1, log);
  const auto early = std::make_shared<PipeSource>(0, log);
  const auto signal = std::make_shared<SignalledSource>([&] { log += 's'; });
  const auto timer = std::make_shared<RunLoopTimer>(Now() - 5, 1e9, [&] { log += 't'; });
  EXPECT_EQ(loop->Run("mode", 10), kQLRunLoop_NothingToWaitFor);
  for (const std::shared_ptr<RunLoopSource>& source :
       {std::shared_ptr<RunLoopSource>(late), {early}, {signal}, {timer}}) {
    loop->Add(source, "mode");
  }
  late->Send("DE");
  early->Send("abc");
  signal->Signal();
  signal->Signal();

  for (int i = 0; i < 3; ++i) EXPECT_EQ(loop->Run("mode", 10, true), kQLRunLoop_Served);
  EXPECT_EQ(log, "tsa");
  EXPECT_EQ(loop->Run("mode", 0.01), kQLRunLoop_TimedOut);
  EXPECT_EQ(log, "tsabDcE");
  EXPECT_EQ(loop->Run("other mode", 10), kQLRunLoop_NothingToWaitFor);
}

TEST(RunLoop, CallbackRunsItsLoopAndDropsItsSource) {
  const auto loop = std::make_shared<RunLoop>();
  std::string log;
  struct Released {
    std::string& log;
    ~Released() { log += " released"; }
  };
  const auto inner = std::make_shared<SignalledSource>([&] { log += " inner"; });
  loop->Add(inner, "private");
  inner->Signal();
  std::shared_ptr<SignalledSource> outer;
  outer = std::make_shared<SignalledSource>([&, released = std::make_shared<Released>(log)] {
    EXPECT_EQ(loop->Run("private", 10, true), kQLRunLoop_Served);
    loop->Remove(*outer, RunLoop::kCommonModes);
    outer->Invalidate();
    outer.reset();
    log += " outer";
  });
  loop->Add(outer, RunLoop::kDefaultMode);
  outer->Signal();
  EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 10), kQLRunLoop_NothingToWaitFor);
  EXPECT_EQ(log, " inner outer released");
}

TEST(RunLoopThreads, NothingIsServedOnceItIsInvalid) {
  std::shared_ptr<RunLoop> loop;
  std::atomic<bool> ready = false;
  std::thread runner([&] {
    loop = RunLoop::Current();
    loop->Add(std::make_shared<RunLoopTimer>(Now() + 1e6, 0, [] {}), RunLoop::kDefaultMode);
    ready = true;
    EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 504'911'233), kQLRunLoop_Stopped);
  });
  while (!ready) std::this_thread::yield();

  std::atomic<int> served = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 500; ++round) {
        int calls = 0;  // gone when the round ends
        const auto source = std::make_shared<SignalledSource>([&] {
          ++calls;
          ++served;
        });
        loop->Add(source, RunLoop::kDefaultMode);
        loop->Add(source, "another mode");
        source->Signal();
        if (round % 2) {
          while (served == 0) std::this_thread::yield();
        }
        if (round % 3 == 0) loop->Remove(*source, "another mode");
        source->Invalidate();
        EXPECT_LE(calls, 1);
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_GT(served, 0);
  loop->Stop();
  runner.join();

  // The loop outlives its thread.
  const auto source = std::make_shared<SignalledSource>([] {});
  loop->Add(source, RunLoop::kDefaultMode);
  source->Signal();
  source->Invalidate();
}

TEST(RunLoopThreads, TimersFollowNewDates) {
  const auto loop = std::make_shared<RunLoop>();
  int fired = 0;
  const auto timer = std::make_shared<RunLoopTimer>(Now() + 1e6, 0.001, [&] {
    if (++fired == 3) loop->Stop();
  });
  loop->Add(timer, RunLoop::kDefaultMode);
  std::thread other([&] { timer->SetNextFireDate(0); });
  EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 60), kQLRunLoop_Stopped);
  other.join();
  EXPECT_EQ(fired, 3);
}

TEST(MainRunLoopThreads, RunsDispatchedFunctionsInOrderAndNeverNested) {
  constexpr int kThreads = 4;
  constexpr int kFunctions = 500;
  const auto& loop = RunLoop::Main();
  ASSERT_EQ(loop, RunLoop::Current());
  int last[kThreads] = {};
  int count = 0;
  bool running = false;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      usleep(2000);  // by then the loop sleeps
      for (int i = 1; i <= kFunctions; ++i) {
        dispatch_async(DispatchMainQueue(), [&, thread, i] {
          EXPECT_FALSE(running);
          running = true;
          EXPECT_EQ(last[thread], i - 1);
          last[thread] = i;
          if (i % 100 == 0) {
            EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 0.001), kQLRunLoop_TimedOut);
          }
          if (++count == kThreads * kFunctions) loop->Stop();
          running = false;
        });
      }
    });
  }
  EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 60), kQLRunLoop_Stopped);
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(count, kThreads * kFunctions);
}

TEST(MainRunLoopThreads, ApplicationStopsItFromAnotherThread) {
  const QLRunLoopRef loop = QLRunLoopGetMain();
  EXPECT_EQ(QLRunLoopGetCurrent(), loop);
  std::thread([=] {
    EXPECT_NE(QLRunLoopGetCurrent(), loop);
    EXPECT_EQ(QLRunLoopRun(INFINITY), kQLRunLoop_NothingToWaitFor);
    QLRunLoopStop(loop);  // before it runs
  }).join();
  EXPECT_EQ(QLRunLoopRun(INFINITY), kQLRunLoop_Stopped);
  EXPECT_EQ(QLRunLoopRun(0.01), kQLRunLoop_TimedOut);
}

TEST(MainRunLoop, ForkedChildStartsAnew) {
  const auto parents = RunLoop::Main();
  bool ranPending = false;
  dispatch_async(DispatchMainQueue(), [&] { ranPending = true; });

  const pid_t child = fork();
  if (child == 0) {
    bool ran = false;
    dispatch_async(dispatch_get_global_queue(DispatchPriority::kDefault), [&] {
      dispatch_async(DispatchMainQueue(), [&] {
        ran = true;
        RunLoop::Main()->Stop();
      });
    });
    RunLoop::Main()->Run(RunLoop::kDefaultMode, 10);
    _exit(ran && !ranPending && RunLoop::Main() != parents ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  parents->Run(RunLoop::kDefaultMode, 0);
  EXPECT_TRUE(ranPending);
}

}  // namespace
