#include "queue/engine/AQMEIOManager.h"

#include "Sonorix/AudioQueue.h"
#include "queue/engine/AQMEIO_HAL.h"
#include "queue/engine/EngineLog.h"
#include "queue/engine/VirtualAudioDevices.h"

std::shared_ptr<AQMEIOUnit> AQMEIOManager::FindIOUnit(UInt32 deviceID) {
  AudioDeviceID device = deviceID;
  OSStatus status = IsVirtualDevice(deviceID) ? FindVirtualAudioDevice(deviceID, device) : OSStatus{kNoError};
  if (status == kNoError && device != 0) {
    const HvMutex::Locker lock(mMutex);
    std::erase_if(mUnits, [](const auto& unit) { return unit.expired(); });
    for (const auto& entry : mUnits) {
      const std::shared_ptr<AQMEIOUnit> unit = entry.lock();
      if (unit && unit->GetAudioDeviceID() == device) return unit;
    }
    std::shared_ptr<AQMEIOUnit> unit;
    status = CatchStatus(kMemoryFullError, -1, [&] {
      unit = std::make_shared<AQMEIO_HAL>(device);
      return kNoError;
    });
    if (unit) {
      mUnits.push_back(unit);
      return unit;
    }
  }
  LogEngine(3, "AQMEIOManager::FindIOUnit: error %s", HvX4CCString(status).get());
  Throw(kQueueError_NoDevice);
}
