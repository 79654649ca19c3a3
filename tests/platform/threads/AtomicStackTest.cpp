#include "platform/threads/AtomicStack.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

struct Element {
  virtual ~Element() = default;
  int timesHeld = 0;
  Element* mNext = nullptr;
};

TEST(AtomicStackThreads, EveryElementHasOneHolder) {
  std::vector<Element> elements(24);
  TAtomicStack<Element, &Element::mNext> stack;
  for (Element& element : elements) stack.Push(&element);

  // A thread that holds an element changes it without a lock: two holders would lose counts.
  std::atomic<int> held = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, takesAll = i == 0] {
      for (int round = 0; round < 100'000; ++round) {
        Element* element = takesAll && round % 64 == 0 ? stack.PopAll() : stack.Pop();
        if (element && !(takesAll && round % 64 == 0)) element->mNext = nullptr;
        while (element) {
          Element* next = element->mNext;
          ++element->timesHeld;
          held.fetch_add(1, std::memory_order_relaxed);
          stack.Push(element);
          element = next;
        }
      }
    });
  }
  for (auto& thread : threads) thread.join();

  int counted = 0;
  size_t left = 0;
  for (const Element* element = stack.PopAll(); element; element = element->mNext) {
    counted += element->timesHeld;
    ++left;
  }
  EXPECT_EQ(left, elements.size());
  EXPECT_EQ(counted, held);
  EXPECT_EQ(stack.Pop(), nullptr);
}

}  // namespace
