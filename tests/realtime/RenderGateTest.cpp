/*
 * Renders a unit briefly inside a longer render and checks that a wait on the unit lasts until the
 * outer render is over.
 */
#include "realtime/RenderGate.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace {

TEST(RenderGateThreads, WaitsEndWithTheRenderThatTheyWaitFor) {
  RenderGate unit;
  std::atomic<ThreadID> device{0};
  std::atomic<bool> mayEnd{false}, isOver{false};
  std::thread longRender([&] {
    RenderGate output;
    const RenderGate::Pass outer(output);
    { const RenderGate::Pass inner(unit); }
    device = CurrentThread();
    while (!mayEnd) std::this_thread::yield();
    isOver = true;
  });
  while (device == 0) std::this_thread::yield();
  std::thread disposal;
  // Makes threads until one has a number equal to the device's modulo 256, as 5 and 261 are; it
  // renders through another gate while starting the wait.
  for (bool isDone = false; !isDone;) {
    std::thread([&] {
      if (CurrentThread() % 256 != device % 256) return;  // only those whose numbers look alike
      disposal = std::thread([&] {
        unit.WaitForPuller();
        EXPECT_TRUE(isOver);
      });
      RenderGate other;
      const RenderGate::Pass pass(other);
      isDone = true;
    }).join();
  }
  // Gives a wait that ends too early time to be noticed.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  mayEnd = true;
  longRender.join();
  disposal.join();
}

}  // namespace
