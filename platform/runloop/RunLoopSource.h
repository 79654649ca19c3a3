#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/threads/Thread.h"

class RunLoop;

/// Something that run loops wait for and serve. It is held by the loops that it was added to, and stays
/// while they serve it. What it has to give back, its destructor gives back.
class RunLoopSource {
 public:
  /// In the order in which a loop serves them.
  enum class Kind { kTimer, kSignalled, kDescriptor };

  virtual ~RunLoopSource() = default;
  RunLoopSource(const RunLoopSource&) = delete;
  RunLoopSource& operator=(const RunLoopSource&) = delete;

  /// Takes the source off all loops and waits for other threads that serve it now: none does so once this
  /// has returned. The caller holds no lock that the source's function takes.
  void Invalidate();
  bool IsValid() const;

 protected:
  /// Loops serve the sources of a kind in ascending order.
  explicit RunLoopSource(Kind kind, int order = 0) : mKind(kind), mOrder(order) {}

  /// Serves one event, if there is one: a descriptor one message. Must not wait for it.
  virtual bool ServeOne() = 0;
  /// What loops poll for input while they sleep; -1 for nothing.
  virtual int PollDescriptor() const { return -1; }
  /// Host time at which there will be an event.
  virtual uint64_t FireTime() const { return UINT64_MAX; }

  void WakeLoops();

 private:
  friend class RunLoop;

  class Serving;

  bool ServeOneIfValid();
  bool Join(const std::weak_ptr<RunLoop>& loop);
  void Leave(const std::weak_ptr<RunLoop>& loop);
  bool IsServedElsewhere() const;

  const Kind mKind;
  const int mOrder;

  mutable std::mutex mMutex;
  bool mValid = true;
  std::vector<std::weak_ptr<RunLoop>> mLoops;
  std::vector<ThreadID> mServing;  // the threads that do, once for each level of nesting
  std::condition_variable mServed;
};

/// Calls its function on a loop's thread after it was signalled from anywhere.
class SignalledSource final : public RunLoopSource {
 public:
  explicit SignalledSource(std::function<void()> perform, int order = 0)
      : RunLoopSource(Kind::kSignalled, order), mPerform(std::move(perform)) {}

  void Signal() {
    mSignalled = true;
    WakeLoops();
  }

 private:
  bool ServeOne() override {
    if (!mSignalled.exchange(false)) return false;
    mPerform();
    return true;
  }

  const std::function<void()> mPerform;
  std::atomic<bool> mSignalled = false;
};

/// Calls its function at a date, in seconds since 1970, and then after each interval. Setting the clock
/// later moves nothing.
class RunLoopTimer final : public RunLoopSource {
 public:
  /// An interval of 0 is none.
  RunLoopTimer(double fireDate, double interval, std::function<void()> fire);

  /// Any thread may set a new date, also after the last one has passed.
  void SetNextFireDate(double fireDate);

 private:
  bool ServeOne() override;
  uint64_t FireTime() const override { return mFireTime; }

  const uint64_t mInterval;  // nanoseconds
  const std::function<void()> mFire;
  std::atomic<uint64_t> mFireTime;
};
