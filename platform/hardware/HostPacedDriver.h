#pragma once

#include "platform/hardware/DeviceDriver.h"

/// Keeps time by the host's clock. Nobody hears what it plays, and it hears nothing.
class HostPacedDriver : public DeviceDriver {
 public:
  /// Whether the device takes other formats and sample rates than those of the setup.
  enum class Formats { kAny, kFixed };
  explicit HostPacedDriver(DeviceSetup setup, Formats formats = Formats::kAny)
      : mFirstSetup(std::move(setup)), mFormats(formats) {}

  DeviceSetup FirstSetup() const override { return mFirstSetup; }
  bool CanBe(const DeviceSetup& wanted) const override;

  void Begin(DeviceClock& clock, SInt64& position) override;
  Waited Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) override;

 protected:
  /// A cycle that is later than this makes the device late for good, instead of many cycles in a row hurry.
  static constexpr UInt64 kMostDelay = 100'000'000;

 private:
  const DeviceSetup mFirstSetup;
  const Formats mFormats;
};
