#include "platform/ports/Notify.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>

#include "platform/dispatch/Semaphore.h"
#include "support/Files.h"

namespace {

constexpr uint64_t kLongTime = 10'000'000'000;
constexpr uint64_t kMoment = 50'000'000;

void Signal(void* semaphore) { dispatch_semaphore_signal(*static_cast<dispatch_semaphore_t*>(semaphore)); }

class NotifyThreads : public testing::Test {
 protected:
  NotifyThreads() { setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1); }

  const TemporaryFolder mFolder;
};

TEST_F(NotifyThreads, PostsOfAllProcessesArriveAfterTheRegistration) {
  const auto queue = dispatch_queue_create("notices");
  auto called = dispatch_semaphore_create(0);
  auto otherCalled = dispatch_semaphore_create(0);
  ASSERT_TRUE(notify_post("quorvel.test.one"));
  const NotifyToken one = notify_register_dispatch("quorvel.test.one", queue, Signal, &called);
  const NotifyToken other = notify_register_dispatch("quorvel.test.other", queue, Signal, &otherCalled);
  ASSERT_TRUE(one && other);
  EXPECT_FALSE(dispatch_semaphore_wait(called, kMoment)) << "a post from before";

  const pid_t child = fork();
  if (child == 0) _exit(notify_post("quorvel.test.one") ? 0 : 1);
  int state = -1;
  waitpid(child, &state, 0);
  ASSERT_EQ(state, 0);
  EXPECT_TRUE(dispatch_semaphore_wait(called, kLongTime));
  EXPECT_TRUE(notify_post("quorvel.test.one"));
  EXPECT_TRUE(dispatch_semaphore_wait(called, kLongTime));

  notify_cancel(one);
  EXPECT_TRUE(notify_post("quorvel.test.one"));
  EXPECT_TRUE(notify_post("quorvel.test.other"));
  EXPECT_TRUE(dispatch_semaphore_wait(otherCalled, kLongTime));
  EXPECT_FALSE(dispatch_semaphore_wait(called, kMoment));
  notify_cancel(other);
}

TEST_F(NotifyThreads, LastOfManyPostsIsHeard) {
  struct {
    std::atomic<int> posted{0};
    std::atomic<int> seen{0};
  } state;
  const auto queue = dispatch_queue_create("notices");
  const NotifyToken token = notify_register_dispatch(
      "quorvel.test.many", queue,
      [](void* context) {
        auto& shared = *static_cast<decltype(state)*>(context);
        shared.seen = shared.posted.load();
      },
      &state);
  ASSERT_TRUE(token);
  for (int i = 0; i < 5000; ++i) {
    ++state.posted;
    ASSERT_TRUE(notify_post("quorvel.test.many"));
  }
  for (int i = 0; i < 1000 && state.seen != 5000; ++i) usleep(10'000);
  EXPECT_EQ(state.seen, 5000);
  notify_cancel(token);
  const auto drained = dispatch_semaphore_create(0);
  dispatch_async(queue, [&] { dispatch_semaphore_signal(drained); });
  dispatch_semaphore_wait(drained);
}

TEST_F(NotifyThreads, CancelledFunctionsAreOver) {
  struct {
    std::atomic<bool> isCalled{false}, isOver{false};
  } state;
  const NotifyToken token = notify_register_dispatch(
      "quorvel.test.cancelled", dispatch_queue_create("notices"),
      [](void* context) {
        auto& [isCalled, isOver] = *static_cast<decltype(state)*>(context);
        isCalled = true;
        usleep(20'000);
        isOver = true;
      },
      &state);
  ASSERT_TRUE(notify_post("quorvel.test.cancelled"));
  while (!state.isCalled) usleep(100);
  notify_cancel(token);
  EXPECT_TRUE(state.isOver);
}

class NotifyInNewProcess : public NotifyThreads {};

TEST_F(NotifyInNewProcess, KeepsNoUrgentThreadWhoeverStartsIt) {
  const auto schedulerOfThread = [](const std::string& name) {
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      std::string found;
      std::getline(std::ifstream(thread.path() / "comm"), found);
      if (found == name) return sched_getscheduler(std::stoi(thread.path().filename()));
    }
    return -1;
  };
  const pid_t child = fork();
  if (child == 0) {
    const sched_param urgent{.sched_priority = 10};
    if (sched_setscheduler(0, SCHED_FIFO, &urgent) != 0) _exit(0);  // there are none here
    notify_register_dispatch("quorvel.test.urgent", dispatch_queue_create("notices"), Signal, nullptr);
    for (int i = 0; i < 1000 && (schedulerOfThread("notices") & ~SCHED_RESET_ON_FORK) != SCHED_OTHER; ++i) usleep(1000);
    _exit(schedulerOfThread("notices") & ~SCHED_RESET_ON_FORK);
  }
  int state = -1;
  waitpid(child, &state, 0);
  EXPECT_EQ(state, 0);
}

TEST(Notify, NamesStayInTheFolder) {
  EXPECT_FALSE(notify_post("../escape"));
  EXPECT_FALSE(notify_post(""));
  EXPECT_EQ(notify_register_dispatch("a/b", DispatchMainQueue(), Signal, nullptr), 0);
}

}  // namespace
