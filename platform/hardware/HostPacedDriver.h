#pragma once

#include "platform/hardware/DeviceDriver.h"

/// Keeps time by the host's clock. Nobody hears what it plays, and it hears nothing.
class HostPacedDriver : public DeviceDriver {
 public:
  explicit HostPacedDriver(DeviceSetup setup) : mFirstSetup(std::move(setup)) {}

  DeviceSetup FirstSetup() const override { return mFirstSetup; }
  bool CanBe(const DeviceSetup&) const override { return true; }

  void Begin(DeviceClock& clock, SInt64& position) override;
  Waited Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) override;

 private:
  const DeviceSetup mFirstSetup;
};
