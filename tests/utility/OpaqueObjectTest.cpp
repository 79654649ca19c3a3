#include "utility/OpaqueObject.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace {

struct Apple : TOpaqueObject<struct OpaqueApple*, Apple> {
  void PrintObject(FILE*) override {}
};
struct Pear : TOpaqueObject<struct OpaquePear*, Pear> {
  void PrintObject(FILE*) override {}
};

TEST(OpaqueObject, ReferenceFindsOnlyItsLiveObjectOfItsClass) {
  auto apple = std::make_unique<Apple>();
  const auto ref = apple->GetRef();
  EXPECT_EQ(Apple::FromRef(ref), apple.get());
  EXPECT_EQ(Pear::FromRef(reinterpret_cast<OpaquePear*>(ref)), nullptr);
  EXPECT_EQ(Apple::FromRef(reinterpret_cast<OpaqueApple*>(apple.get())), nullptr);
  EXPECT_EQ(Apple::FromRef(nullptr), nullptr);

  apple.reset();
  EXPECT_EQ(Apple::FromRef(ref), nullptr);
}

TEST(OpaqueObject, StaleReferencesFindNothingAfterTheirRangeWasUsedAgain) {
  std::vector<OpaqueApple*> stale;
  for (int round = 0; round < 20; ++round) {
    std::vector<std::unique_ptr<Apple>> apples;
    for (int i = 0; i < 500; ++i) apples.push_back(std::make_unique<Apple>());
    for (const auto& apple : apples) ASSERT_EQ(Apple::FromRef(apple->GetRef()), apple.get());
    for (auto* ref : stale) ASSERT_EQ(Apple::FromRef(ref), nullptr);
    for (const auto& apple : apples) stale.push_back(apple->GetRef());
  }
}

TEST(OpaqueObjectThreads, LookUpsRunBesideRegistration) {
  const Apple kept;
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (!done) ASSERT_EQ(Apple::FromRef(kept.GetRef()), &kept);
  });
  std::vector<std::thread> makers;
  for (int i = 0; i < 3; ++i) {
    makers.emplace_back([] {
      for (int n = 0; n < 5000; ++n) {
        const Apple apple;
        ASSERT_EQ(Apple::FromRef(apple.GetRef()), &apple);
      }
    });
  }
  for (auto& maker : makers) maker.join();
  done = true;
  reader.join();
}

}  // namespace
