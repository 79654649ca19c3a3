#pragma once

#include <array>
#include <span>

#include "platform/hardware/HostPacedDriver.h"
#include "support/TestDevice.h"

/// What a test device hears by itself on one channel: whole sine waves, one more on each channel than on the last.
class InputTone {
 public:
  InputTone(SInt64 sampleTime, UInt32 channel)
      : mStep((channel + 1) % kPeriod),
        mPhase(static_cast<size_t>(sampleTime % SInt64{kPeriod} + SInt64{kPeriod}) * mStep % kPeriod) {}

  SInt16 Next() {
    const SInt16 sample = kSine[mPhase];
    mPhase += mStep;
    if (mPhase >= kPeriod) mPhase -= kPeriod;
    return sample;
  }

 private:
  static constexpr size_t kPeriod = 100;  // frames
  static const std::array<SInt16, kPeriod> kSine;

  const size_t mStep;
  size_t mPhase;
};

/// What one buffer of the device has played, for as long as there is room. The device's thread adds to it while
/// others read.
class OutputRecording {
 public:
  OutputRecording() = default;
  ~OutputRecording();
  OutputRecording(const OutputRecording&) = delete;
  OutputRecording& operator=(const OutputRecording&) = delete;

  void Append(const void* data, size_t size);
  std::span<const std::byte> Read() const;
  /// The room is used again only when nobody adds.
  void Forget(bool reuseRoom) {
    if (reuseRoom) mSize = 0;
    mStart = mSize.load();
  }

 private:
  static constexpr size_t kRoom = size_t{1} << 30;  // taken page by page

  std::atomic<std::byte*> mMemory{nullptr};
  std::atomic<size_t> mStart{0};
  std::atomic<size_t> mSize{0};
};

/// Drives a test device. Its host time moves with the cycles, unless it keeps to the host's clock.
class SimulatedDriver final : public HostPacedDriver {
 public:
  explicit SimulatedDriver(TestDevice::Clock clock);

  TestDevice::Clock FirstClock() const { return mFirstClock; }
  void SetClock(TestDevice::Clock clock);
  /// Has one cycle run. False when the device is not running.
  bool Step(const HardwareDevice& device);

  /// The caller keeps the source as long as cycles may use it.
  void SetInput(const TestDevice::InputSource* source) { mInputSource = source; }
  const OutputRecording& Output(size_t buffer) const { return mOutput.at(buffer); }
  Float64 OutputStart() const { return static_cast<Float64>(mOutputStart); }
  void ForgetOutput(bool isStopped);

  UInt64 HostTime() const override;
  bool IsUrgent() const override { return mClockKind == TestDevice::Clock::kHost; }
  void Wake() override;

  void Begin(DeviceClock& clock, SInt64& position) override;
  void Adapt(const CyclePlan& plan) override { mInput = plan.input; }
  Waited Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) override;
  void Read(SInt64 position, AudioBufferList& input) override;
  void Write(SInt64 position, const AudioBufferList& output) override;

 private:
  void FollowClock(DeviceClock& clock, SInt64 position, Float64 sampleRate);

  const TestDevice::Clock mFirstClock;
  std::atomic<TestDevice::Clock> mClockKind;
  std::atomic<UInt64> mHostTime{mach_absolute_time()};
  std::atomic<bool> mIsStepWanted{false};
  std::atomic<int> mEvents{0};  // whatever a waiting thread has to look at

  std::atomic<const TestDevice::InputSource*> mInputSource{nullptr};
  std::array<OutputRecording, kMostStreamBuffers> mOutput;
  std::atomic<bool> mIsOutputForgotten{true};
  std::atomic<SInt64> mOutputStart{0};

  // The device's thread's own.
  TestDevice::Clock mFollowedClock;
  int mSeenEvents = 0;
  std::shared_ptr<CycleBuffers> mInput;
};
