#include "platform/hardware/DefaultDriver.h"

#include "platform/hardware/HostPacedDriver.h"

std::unique_ptr<DeviceDriver> MakeDefaultDriver() {
  return std::make_unique<HostPacedDriver>(PlainSetup(PCMStreamFormat(44100, 2, 16)));
}
