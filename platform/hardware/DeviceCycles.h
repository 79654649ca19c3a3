#pragma once

#include <functional>
#include <thread>

#include "platform/hardware/DeviceDriver.h"
#include "platform/threads/AtomicStack.h"
#include "platform/threads/Thread.h"

/// Runs a device's cycles on a thread of their own. Other threads hand it plans; it never waits for them.
class DeviceCycles {
 public:
  enum class Event { kStarted, kStopped, kOverload };

  /// The function is told of events on the thread where they happen, and does not wait.
  DeviceCycles(AudioDeviceID device, DeviceDriver& driver, std::function<void(Event)> tell);
  ~DeviceCycles();
  DeviceCycles(const DeviceCycles&) = delete;
  DeviceCycles& operator=(const DeviceCycles&) = delete;

  /// For the next cycle. One call at a time.
  void SetPlan(std::unique_ptr<CyclePlan> plan);
  /// Returns when no cycle goes by an earlier plan any more. On the device's thread it does not wait.
  void WaitForCycle() const;

  void Start();
  /// No cycle follows once it has returned.
  void Stop();
  bool IsRunning() const { return mState == kRunning; }

  /// Nobody hears the output up to and with the next cycle.
  void Silence() { mIsSilenced = true; }

  const DeviceClock& Clock() const { return mClock; }
  void SetSampleRate(Float64 rate) { mClock.SetRate(rate, mDriver.HostTime()); }
  /// The earliest sample time that the procedure can still give output for.
  Float64 NextOutput() const;

 private:
  class Cycle;

  void Run();
  void AdoptPlan();
  void AdaptOutputLead();
  void DeletePlans(CyclePlan* newPlan);
  void RunCycle();

  enum State : int { kStopped, kRunning, kEnded };

  const AudioDeviceID mDevice;
  DeviceDriver& mDriver;
  const std::function<void(Event)> mTell;
  DeviceClock mClock;

  std::atomic<int> mState{kStopped};
  std::atomic<int> mCycle{0};  // odd during a cycle
  std::atomic<ThreadID> mThreadID{0};
  std::atomic<bool> mIsSilenced{false};
  std::atomic<SInt64> mNextOutput{0};

  std::atomic<CyclePlan*> mNewPlan{nullptr};
  TAtomicStack<CyclePlan, &CyclePlan::next> mUsedPlans;

  // The thread's own.
  std::unique_ptr<CyclePlan> mPlan;
  SInt64 mPosition = 0;    // the sample time at which the input of the next cycle begins
  SInt64 mOutputLead = 0;  // from there to its output
  bool mIsUrgent = false;

  std::thread mThread;
};
