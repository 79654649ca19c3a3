#include "platform/hardware/DeviceClock.h"

#include <cmath>
#include <mutex>

#include "platform/Saturate.h"

uint64_t DeviceClock::Line::HostTime(double wantedSampleTime) const {
  const auto distance = SaturateTo<int64_t>(std::round((wantedSampleTime - sampleTime) * ticksPerFrame));
  return hostTime + static_cast<uint64_t>(distance);
}

double DeviceClock::SampleTime(uint64_t hostTime) const {
  const Line line = Read();
  const auto distance = static_cast<int64_t>(hostTime - line.hostTime);
  const double exact = line.sampleTime + static_cast<double>(distance) / line.ticksPerFrame;
  const double whole = std::round(exact);
  return line.HostTime(whole) == hostTime ? whole : exact;
}

void DeviceClock::Set(double sampleTime, uint64_t hostTime, double sampleRate) {
  const std::lock_guard lock(mWriting);
  Write({sampleTime, hostTime, TicksPerFrame(sampleRate)});
}

void DeviceClock::SetRate(double sampleRate, uint64_t hostTime) {
  const std::lock_guard lock(mWriting);
  Write({SampleTime(hostTime), hostTime, TicksPerFrame(sampleRate)});
}

void DeviceClock::Shift(int64_t frames) {
  const std::lock_guard lock(mWriting);
  Line line = Read();
  line.sampleTime += static_cast<double>(frames);
  Write(line);
}

DeviceClock::Line DeviceClock::Read() const {
  while (true) {
    const uint32_t version = mVersion.load(std::memory_order_acquire);
    const SharedLine& shared = mLines[version % 2];
    const Line line = {shared.sampleTime.load(std::memory_order_acquire),
                       shared.hostTime.load(std::memory_order_acquire),
                       shared.ticksPerFrame.load(std::memory_order_acquire)};
    if (mVersion.load(std::memory_order_relaxed) == version) return line;
  }
}

void DeviceClock::Write(const Line& line) {
  const uint32_t version = mVersion.load(std::memory_order_relaxed) + 1;
  SharedLine& shared = mLines[version % 2];
  shared.sampleTime.store(line.sampleTime, std::memory_order_release);
  shared.hostTime.store(line.hostTime, std::memory_order_release);
  shared.ticksPerFrame.store(line.ticksPerFrame, std::memory_order_release);
  mVersion.store(version, std::memory_order_release);
}
