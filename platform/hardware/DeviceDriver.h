#pragma once

#include "platform/hardware/CyclePlan.h"
#include "platform/hardware/DeviceClock.h"

/// What a device plays on, hears from and goes by.
class DeviceDriver {
 public:
  virtual ~DeviceDriver() = default;

  /// How the device is at first.
  virtual DeviceSetup FirstSetup() const = 0;
  /// Whether it can be another way.
  virtual bool CanBe(const DeviceSetup& wanted) const = 0;

  /// What the host's clock shows, as far as the device knows.
  virtual UInt64 HostTime() const { return mach_absolute_time(); }
  /// Whether its thread works against the clock.
  virtual bool IsUrgent() const { return true; }
  /// The device is to stop, or has a new plan: ends a wait that could last.
  virtual void Wake() {}

  // On the device's thread.

  /// The cycles begin. The position, a sample time, may move ahead.
  virtual void Begin(DeviceClock& clock, SInt64& position) = 0;
  /// Comes first, and for every new plan.
  virtual void Adapt(const CyclePlan&) {}

  enum class Waited {
    kEnough,
    kTooLong,  // the cycle is late
    kNot,      // woken before
  };
  /// Waits until a cycle that begins at the position is to run: its input is there, and there is room for its output.
  /// The position may jump over what was lost.
  virtual Waited Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) = 0;
  /// The buffers are silent before.
  virtual void Read(SInt64 /*position*/, AudioBufferList& /*input*/) {}
  virtual void Write(SInt64 /*position*/, const AudioBufferList& /*output*/) {}
  /// What has been written and not been heard is not to be heard.
  virtual void Silence() {}
  virtual void End() {}
};
