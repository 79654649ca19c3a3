#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

namespace engine {

/// Tells sleeping threads that an I/O thread has run a cycle. Cycles are counted, so that none is missed between a look
/// and falling asleep. The I/O thread never waits.
class Waiter {
 public:
  /// One cycle. For the I/O thread.
  class Cycle {
   public:
    explicit Cycle(Waiter& waiter) : mWaiter(waiter) { ++waiter.mCycle; }
    ~Cycle() {
      ++mWaiter.mCycle;
      mWaiter.Wake();
    }
    Cycle(const Cycle&) = delete;
    Cycle& operator=(const Cycle&) = delete;

   private:
    Waiter& mWaiter;
  };

  enum Event {
    kTimeOut,
    kCycle,   // one has run from its beginning to its end
    kRestart  // somebody asks to start the device again
  };

  /// Waits for what happens after this is made.
  class Wait {
   public:
    explicit Wait(Waiter& waiter);
    ~Wait() { --mWaiter.mWaits; }
    Wait(const Wait&) = delete;
    Wait& operator=(const Wait&) = delete;

    Event For(UInt64 nanoseconds);

   private:
    Waiter& mWaiter;
    UInt32 mCycle;
    UInt32 mRestarts;
  };

  UInt32 CycleNumber() const { return mCycle; }
  void AskForRestart();
  bool HasWaits() const { return mWaits != 0; }

  /// Returns when the cycle in progress, if there is one, has ended: what it could find before is out of use. Not from
  /// the I/O thread.
  void AwaitCycleEnd();

 private:
  void Wake();
  void Sleep(UInt32 changes, UInt64 nanoseconds);

  std::atomic<UInt32> mCycle{0};  // odd during a cycle
  std::atomic<UInt32> mRestarts{0};
  std::atomic<UInt32> mWaits{0};
  std::atomic<UInt32> mSleepers{0};
  std::atomic<UInt32> mChanges{0};  // what the sleepers sleep on
};

}  // namespace engine
