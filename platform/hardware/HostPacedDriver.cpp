#include "platform/hardware/HostPacedDriver.h"

#include <algorithm>
#include <cerrno>
#include <cmath>

bool HostPacedDriver::CanBe(const DeviceSetup& wanted) const {
  return mFormats == Formats::kAny || (wanted.sampleRate == mFirstSetup.sampleRate &&
                                       AreSameStreams(wanted.output.streams, mFirstSetup.output.streams) &&
                                       AreSameStreams(wanted.input.streams, mFirstSetup.input.streams));
}

void HostPacedDriver::Begin(DeviceClock& clock, SInt64& position) {
  position = std::max<SInt64>(position, std::llround(clock.SampleTime(mach_absolute_time())));
}

DeviceDriver::Waited HostPacedDriver::Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) {
  const auto end = static_cast<Float64>(position + plan.frames);
  const UInt64 due = clock.HostTime(end);
  const timespec wakeTime = TimespecOfHostTime(due);
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &wakeTime, nullptr) == EINTR) {
  }
  const UInt64 now = mach_absolute_time();
  if (now <= due + kMostDelay) return Waited::kEnough;
  clock.Set(end, now, plan.sampleRate);
  return Waited::kTooLong;
}
