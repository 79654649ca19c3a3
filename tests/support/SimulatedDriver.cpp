/*
 * Stands in for hardware: Wait decides when a cycle may run, Read supplies its input and Write
 * records its output. With the host's clock the base class paces the cycles, with the free clock
 * they run without waiting, and otherwise each one needs a Step. The test's threads and the
 * device's thread share atomics, and sleep on the event counter that Wake raises.
 */
#include "support/SimulatedDriver.h"

#include <sys/mman.h>

#include <cmath>

#include "platform/hardware/HardwareDevice.h"

const std::array<SInt16, InputTone::kPeriod> InputTone::kSine = [] {
  std::array<SInt16, kPeriod> samples;
  for (size_t i = 0; i < kPeriod; ++i) {
    // The peak is half of full scale: sample 25 of the 100 is 16384, sample 75 is -16384.
    samples[i] = static_cast<SInt16>(std::lround(16384 * std::sin(2 * M_PI * static_cast<Float64>(i) / kPeriod)));
  }
  return samples;
}();

OutputRecording::~OutputRecording() {
  if (std::byte* memory = mMemory) munmap(memory, kRoom);
}

void OutputRecording::Append(const void* data, size_t size) {
  if (!mMemory) {
    // This reserves address space only; memory is used as pages are first written. If it fails,
    // nothing is recorded.
    void* const memory =
        mmap(nullptr, kRoom, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) return;
    madvise(memory, kRoom, MADV_HUGEPAGE);  // small pages would cost more than all the rest of a cycle
    mMemory = static_cast<std::byte*>(memory);
  }
  if (size > kRoom - mSize) return;
  std::memcpy(mMemory + mSize, data, size);
  // The size grows after the copy, so a reader that sees the new size also finds the bytes.
  mSize += size;
}

std::span<const std::byte> OutputRecording::Read() const {
  // The start is read before the size. In the other order, a Forget in between could put the start
  // behind the size and make the length wrap around.
  const size_t start = mStart;
  const size_t size = mSize;
  return {mMemory + start, size - start};
}

SimulatedDriver::SimulatedDriver(TestDevice::Clock clock)
    : HostPacedDriver(PlainSetup(TestDevice::PCMFormat())),
      mFirstClock(clock),
      mClockKind(clock),
      mFollowedClock(clock) {}

void SimulatedDriver::SetClock(TestDevice::Clock clock) {
  mClockKind = clock;
  Wake();
}

UInt64 SimulatedDriver::HostTime() const { return IsUrgent() ? mach_absolute_time() : mHostTime.load(); }

void SimulatedDriver::Wake() {
  ++mEvents;
  mEvents.notify_all();
}

bool SimulatedDriver::Step(const HardwareDevice& device) {
  mIsStepWanted = true;
  Wake();
  while (true) {
    // The counter is read before the conditions, so a Wake after this line makes the wait below
    // return at once.
    const int events = mEvents;
    if (!mIsStepWanted) return true;
    // The request is withdrawn when the device has stopped. If the flag was already cleared, the
    // cycle ran after all and the result is true.
    if (!device.IsRunning()) return !mIsStepWanted.exchange(false);
    mEvents.wait(events);
  }
}

void SimulatedDriver::ForgetOutput(bool isStopped) {
  for (OutputRecording& recording : mOutput) recording.Forget(isStopped);
  // The next Write notes its position as the new start.
  mIsOutputForgotten = true;
}

void SimulatedDriver::Begin(DeviceClock& clock, SInt64& position) {
  if (mFollowedClock == TestDevice::Clock::kHost && IsUrgent()) HostPacedDriver::Begin(clock, position);
}

/// One clock goes on from where the other one was.
void SimulatedDriver::FollowClock(DeviceClock& clock, SInt64 position, Float64 sampleRate) {
  const TestDevice::Clock kind = mClockKind;
  if (kind == mFollowedClock) return;
  const auto sampleTime = static_cast<Float64>(position);
  // The present position is tied to the present host time, so that the host's clock does not try
  // to catch up on simulated time.
  if (kind == TestDevice::Clock::kHost) clock.Set(sampleTime, mach_absolute_time(), sampleRate);
  // Simulated time starts from the host time that the clock gives for this position.
  if (mFollowedClock == TestDevice::Clock::kHost) mHostTime = clock.HostTime(sampleTime);
  mFollowedClock = kind;
}

DeviceDriver::Waited SimulatedDriver::Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) {
  FollowClock(clock, position, plan.sampleRate);
  if (mFollowedClock == TestDevice::Clock::kHost) return HostPacedDriver::Wait(plan, clock, position);
  if (mFollowedClock == TestDevice::Clock::kFree || mIsStepWanted) {
    // Time jumps to the end of the cycle: at position 512 with 256 frames it becomes the host time
    // of sample 768.
    mHostTime = clock.HostTime(static_cast<Float64>(position + plan.frames));
    return Waited::kEnough;
  }
  // An event that came after this thread last looked around must not be slept over.
  const int events = mEvents;
  if (events == mSeenEvents) mEvents.wait(events);
  mSeenEvents = mEvents;
  return Waited::kNot;
}

void SimulatedDriver::Read(SInt64 position, AudioBufferList& input) {
  if (const TestDevice::InputSource* source = mInputSource) return (*source)(position, input);
  UInt32 channel = 0;
  for (UInt32 i = 0; i < input.numberBuffers; ++i) {
    const AudioBuffer& buffer = input.buffers[i];
    // The division assumes 16-bit samples: 1024 bytes in two channels are 256 frames. Channels of
    // another width are left untouched below, but still counted, so later channels keep their
    // tones.
    const UInt32 frames = buffer.dataByteSize / sizeof(SInt16) / buffer.numberChannels;
    for (UInt32 inBuffer = 0; inBuffer < buffer.numberChannels; ++inBuffer, ++channel) {
      if (mInput->Format(i).bitsPerChannel != 16) continue;
      auto* sample = static_cast<SInt16*>(buffer.data) + inBuffer;
      InputTone tone(position, channel);
      for (UInt32 frame = 0; frame < frames; ++frame, sample += buffer.numberChannels) *sample = tone.Next();
    }
  }
}

void SimulatedDriver::Write(SInt64 position, const AudioBufferList& output) {
  // The plain read comes first to spare the exchange in the usual cycle.
  if (mIsOutputForgotten && mIsOutputForgotten.exchange(false)) mOutputStart = position;
  for (UInt32 i = 0; i < std::min<UInt32>(output.numberBuffers, mOutput.size()); ++i) {
    mOutput[i].Append(output.buffers[i].data, output.buffers[i].dataByteSize);
  }
  // The request is cleared after recording, so the output is complete when Step returns true.
  if (mIsStepWanted) {
    mIsStepWanted = false;
    Wake();
  }
}
