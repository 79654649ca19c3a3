#include "platform/hardware/DeviceCycles.h"

#include <algorithm>
#include <utility>

#include "platform/threads/FlushDenormals.h"
#include "platform/threads/StartThread.h"

/// While it lives, a procedure may be at work.
class DeviceCycles::Cycle {
 public:
  explicit Cycle(DeviceCycles& cycles) : mCycles(cycles) { ++mCycles.mCycle; }
  ~Cycle() {
    ++mCycles.mCycle;
    mCycles.mCycle.notify_all();
  }
  Cycle(const Cycle&) = delete;
  Cycle& operator=(const Cycle&) = delete;

 private:
  DeviceCycles& mCycles;
};

DeviceCycles::DeviceCycles(AudioDeviceID device, DeviceDriver& driver, std::function<void(Event)> tell)
    : mDevice(device),
      mDriver(driver),
      mTell(std::move(tell)),
      mClock(driver.FirstSetup().sampleRate, driver.HostTime()) {}

DeviceCycles::~DeviceCycles() {
  mState = kEnded;
  mState.notify_all();
  mDriver.Wake();
  if (mThread.joinable()) mThread.join();
  DeletePlans(nullptr);
}

void DeviceCycles::SetPlan(std::unique_ptr<CyclePlan> plan) {
  DeletePlans(plan.release());
  mDriver.Wake();
}

/// Those that the thread has given back, and one that it has not taken yet.
void DeviceCycles::DeletePlans(CyclePlan* newPlan) {
  delete mNewPlan.exchange(newPlan);
  for (CyclePlan* plan = mUsedPlans.PopAll(); plan;) delete std::exchange(plan, plan->next);
}

void DeviceCycles::AdoptPlan() {
  CyclePlan* plan = mNewPlan ? mNewPlan.exchange(nullptr) : nullptr;
  if (!plan) return;
  if (mPlan) mUsedPlans.Push(mPlan.release());
  mPlan.reset(plan);
  mDriver.Adapt(*plan);
}

/// Output is heard earlier or later from now on. Its sample times go on without a step, so that players neither repeat
/// nor lose frames: it is the clock that moves.
void DeviceCycles::AdaptOutputLead() {
  const SInt64 lead = 2 * SInt64{mPlan->frames} + mPlan->outputSafetyOffset;
  const SInt64 shift = std::exchange(mOutputLead, lead) - lead;
  if (shift == 0) return;
  mPosition += shift;
  mClock.Shift(shift);
}

void DeviceCycles::WaitForCycle() const {
  if (CurrentThread() == mThreadID) return;
  const int cycle = mCycle;
  if (cycle % 2) mCycle.wait(cycle);
}

void DeviceCycles::Start() {
  if (!mThread.joinable()) mThread = StartThread("audio device", [this] { Run(); });
  int stopped = kStopped;
  if (!mState.compare_exchange_strong(stopped, kRunning)) return;
  mState.notify_all();
  mTell(Event::kStarted);
}

void DeviceCycles::Stop() {
  int running = kRunning;
  if (mState.compare_exchange_strong(running, kStopped)) mTell(Event::kStopped);
  mDriver.Wake();
  WaitForCycle();
}

Float64 DeviceCycles::NextOutput() const {
  return std::max(static_cast<Float64>(mNextOutput), mClock.SampleTime(mDriver.HostTime()));
}

void DeviceCycles::Run() {
  mThreadID = CurrentThread();
  const FlushDenormals flush;
  while (true) {
    mState.wait(kStopped);
    if (mState == kEnded) return;
    AdoptPlan();
    mDriver.Begin(mClock, mPosition);
    mOutputLead = 2 * mPlan->frames + mPlan->outputSafetyOffset;
    mNextOutput = mPosition + mOutputLead;
    while (mState == kRunning) RunCycle();
    mDriver.End();
  }
}

void DeviceCycles::RunCycle() {
  const bool isUrgent = mDriver.IsUrgent();
  if (isUrgent != mIsUrgent) SetThreadPolicy(CurrentThread(), {.timeConstraint = mIsUrgent = isUrgent});
  AdoptPlan();
  AdaptOutputLead();
  const auto waited = mDriver.Wait(*mPlan, mClock, mPosition);
  if (waited == DeviceDriver::Waited::kNot) return;
  if (waited == DeviceDriver::Waited::kTooLong) mTell(Event::kOverload);

  const Cycle cycle(*this);
  if (mState != kRunning || mNewPlan) return;

  const CyclePlan& plan = *mPlan;
  const auto stamp = [this](SInt64 sampleTime) {
    AudioTimeStamp time = {};
    time.sampleTime = static_cast<Float64>(sampleTime);
    time.hostTime = mClock.HostTime(time.sampleTime);
    time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
    return time;
  };
  const SInt64 outputPosition = mPosition + mOutputLead;
  const AudioTimeStamp now = stamp(mPosition + plan.frames);
  const AudioTimeStamp inputTime = stamp(mPosition);
  const AudioTimeStamp outputTime = stamp(outputPosition);
  mNextOutput = outputPosition + plan.frames;

  plan.input->Clear(plan.frames);
  mDriver.Read(mPosition, plan.input->List());
  plan.output->Clear(plan.frames);
  plan.procedure(mDevice, &now, &plan.input->List(), &inputTime, &plan.output->List(), &outputTime, plan.clientData);
  plan.output->Complete(plan.frames);
  if (mIsSilenced && mIsSilenced.exchange(false)) {
    mDriver.Silence();
    plan.output->Clear(plan.frames);
  }
  for (const OutputTap& tap : plan.taps) {
    tap.procedure(mDevice, &now, &plan.output->List(), &outputTime, nullptr, nullptr, tap.clientData);
  }
  mDriver.Write(outputPosition, plan.output->List());
  mPosition += plan.frames;
}
