#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <memory>

/// What a listener does whose client data RemoveDuringCalls made.
inline void CountCall(void* data) {
  auto& calls = *static_cast<std::atomic<int>*>(data);
  ++calls;
  usleep(200);
  EXPECT_GT(calls, 0) << "called after the removal";
}

/// Adds a listener, and removes it as soon as another thread calls it. Its client data is gone after each removal.
template <class Add, class Remove>
void RemoveDuringCalls(Add&& add, Remove&& remove) {
  for (int i = 0; i < 20; ++i) {
    const auto calls = std::make_unique<std::atomic<int>>(0);
    EXPECT_EQ(add(calls.get()), 0);
    while (*calls == 0) usleep(10);
    EXPECT_EQ(remove(calls.get()), 0);
    *calls = -1000;
  }
}
