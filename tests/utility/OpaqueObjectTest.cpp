/*
 * Checks the references by which applications hold objects. An object is registered while it
 * lives, GetRef gives its reference, and FromRef finds it again or returns null for anything
 * stale, foreign or of another class. The later tests repeat this with reused ranges, several
 * threads and forked processes.
 */
#include "utility/OpaqueObject.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace {

struct Plum : TOpaqueObject<struct OpaquePlum*, Plum> {
  void PrintObject(FILE*) override {}
};
struct Pear : TOpaqueObject<struct OpaquePear*, Pear> {
  void PrintObject(FILE*) override {}
};
struct Fig : TOpaqueObject<UInt32, Fig> {  // applications hold it by a plain number
  void PrintObject(FILE*) override {}
};

TEST(OpaqueObject, ReferenceFindsOnlyItsLiveObjectOfItsClass) {
  auto plum = std::make_unique<Plum>();
  const auto ref = plum->GetRef();
  EXPECT_EQ(Plum::FromRef(ref), plum.get());
  EXPECT_EQ(Pear::FromRef(reinterpret_cast<OpaquePear*>(ref)), nullptr);
  // A reference is not the address of the object, so a raw pointer is refused.
  EXPECT_EQ(Plum::FromRef(reinterpret_cast<OpaquePlum*>(plum.get())), nullptr);
  EXPECT_EQ(Plum::FromRef(nullptr), nullptr);
  Fig fig;
  EXPECT_EQ(Fig::FromRef(fig.GetRef()), &fig);
  // The number belongs to a live object, but to one of another class.
  EXPECT_EQ(Fig::FromRef(plum->SerialNumber()), nullptr);

  plum.reset();
  EXPECT_EQ(Plum::FromRef(ref), nullptr);
}

TEST(OpaqueObject, StaleReferencesFindNothingAfterTheirRangeWasUsedAgain) {
  std::vector<OpaquePlum*> stale;
  for (int round = 0; round < 20; ++round) {
    std::vector<std::unique_ptr<Plum>> plums;
    for (int i = 0; i < 500; ++i) plums.push_back(std::make_unique<Plum>());
    for (const auto& plum : plums) ASSERT_EQ(Plum::FromRef(plum->GetRef()), plum.get());
    for (auto* ref : stale) ASSERT_EQ(Plum::FromRef(ref), nullptr);
    // These become stale when plums goes out of scope at the end of the round. By the last round
    // 9,500 old references are checked against 500 new objects.
    for (const auto& plum : plums) stale.push_back(plum->GetRef());
  }
}

TEST(OpaqueObjectThreads, LookUpsRunBesideRegistration) {
  const Plum kept;
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (!done) ASSERT_EQ(Plum::FromRef(kept.GetRef()), &kept);
  });
  std::vector<std::thread> makers;
  for (int i = 0; i < 3; ++i) {
    makers.emplace_back([] {
      for (int n = 0; n < 5000; ++n) {
        const Plum plum;
        ASSERT_EQ(Plum::FromRef(plum.GetRef()), &plum);
      }
    });
  }
  for (auto& maker : makers) maker.join();
  done = true;
  reader.join();
}

TEST(OpaqueObject, ForkedChildrenFindObjectsAndMakeTheirOwn) {
  const Plum kept;
  std::atomic<bool> done = false;
  // Creates and destroys objects without pause, so that some forks happen in the middle of a
  // registration.
  std::thread maker([&] {
    while (!done) Plum();
  });
  int status = 0;
  for (int i = 0; i < 200 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // Only the forking thread exists in the child. Should a lock held by the maker stay locked
      // there, the alarm ends the child and the status shows it.
      alarm(10);
      const Plum own;
      // Leaves without running the destructors and exit handlers that belong to the parent.
      _exit(Plum::FromRef(own.GetRef()) == &own && Plum::FromRef(kept.GetRef()) == &kept ? 0 : 1);
    }
    waitpid(child, &status, 0);
  }
  done = true;
  maker.join();
  EXPECT_EQ(status, 0);
}

}  // namespace
