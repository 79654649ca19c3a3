#include "platform/threads/ListenerList.h"

#include <gmock/gmock.h>

#include <functional>
#include <thread>

#include "support/RealTime.h"

using testing::ElementsAre;

namespace {

struct Listener {
  int name;
  std::function<void()> act = [] {};
};

class Listeners {
 public:
  void Add(
      int name, std::function<void()> act = [] {}) {
    mList->Add(Listener{name, std::move(act)});
  }
  RemovedListeners Remove(int name) {
    return mList->Remove([=](const Listener& listener) { return listener.name == name; });
  }
  void Call() {
    mCalled.clear();
    mList->Call([](const Listener&) { return true; },
                [this](const Listener& listener) {
                  mCalled.push_back(listener.name);
                  listener.act();
                });
  }
  void End() { mList.reset(); }

  std::vector<int> mCalled;

 private:
  std::unique_ptr<ListenerList<Listener>> mList = std::make_unique<ListenerList<Listener>>();
};

TEST(ListenerListThreads, MayChangeTheListWhileTheyAreCalled) {
  Listeners listeners;
  listeners.Add(1, [&] {
    EXPECT_TRUE(listeners.Remove(1).AwaitCalls()) << "waits for itself";
    EXPECT_TRUE(listeners.Remove(3).AwaitCalls());
    listeners.Add(4);
  });
  listeners.Add(2);
  listeners.Add(3);
  listeners.Call();
  EXPECT_THAT(listeners.mCalled, ElementsAre(1, 2));
  EXPECT_TRUE(listeners.Remove(3).IsEmpty());
  listeners.Add(5, [&] { listeners.End(); });
  listeners.Add(6);
  listeners.Call();
  EXPECT_THAT(listeners.mCalled, ElementsAre(2, 4, 5));
}

TEST(ListenerListThreads, RemovalsWaitForCallsOfOtherThreads) {
  Listeners listeners;
  std::atomic<bool> isCalled{false}, mayEnd{false}, isOver{false};
  listeners.Add(1, [&] {
    isCalled = true;
    while (!mayEnd) std::this_thread::yield();
    isOver = true;
  });
  std::thread caller([&] { listeners.Call(); });
  while (!isCalled) std::this_thread::yield();
  EXPECT_FALSE(listeners.Remove(1).AwaitCalls(1'000'000));
  const RemovedListeners again = listeners.Remove(1);
  EXPECT_FALSE(again.AwaitCalls(0));
  mayEnd = true;
  EXPECT_TRUE(again.AwaitCalls(UINT64_MAX));
  EXPECT_TRUE(isOver);
  caller.join();
}

TEST(ListenerListThreads, DataMayGoAfterTheRemoval) {
  struct Counting {
    int* calls;
  };
  ListenerList<Counting> list;
  std::atomic<bool> isDone{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      while (!isDone) {
        const RealTime realTime;
        list.Call([](const Counting&) { return true; },
                  [](const Counting& each) { std::atomic_ref(*each.calls) += 1; });
      }
    });
  }
  std::vector<std::thread> owners;
  for (int i = 0; i < 2; ++i) {
    owners.emplace_back([&] {
      for (int n = 0; n < 3000; ++n) {
        auto calls = std::make_unique<int>(0);
        list.Add(Counting{calls.get()});
        const auto removed = list.Remove([&](const Counting& each) { return each.calls == calls.get(); });
        ASSERT_TRUE(removed.AwaitCalls(UINT64_MAX));
        ASSERT_GE(std::exchange(*calls, -1), 0);
      }
    });
  }
  for (auto& owner : owners) owner.join();
  isDone = true;
  for (auto& thread : threads) thread.join();
}

}  // namespace
