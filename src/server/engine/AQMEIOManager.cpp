#include "server/engine/AQMEIOManager.h"

#include "Sonorix/AudioQueue.h"
#include "server/engine/AQMEIO_HAL.h"
#include "server/engine/EngineLog.h"
#include "server/engine/VirtualAudioDevices.h"

std::shared_ptr<AQMEIOUnit> AQMEIOManager::FindIOUnit(UInt32 deviceID) {
  AudioDeviceID device = deviceID;
  OSStatus status = IsVirtualDevice(deviceID) ? FindVirtualAudioDevice(deviceID, device) : OSStatus{kNoError};
  if (status == kNoError && device != 0) {
    const HvMutex::Locker lock(mMutex);
    for (Entry& entry : mUnits) {
      if (entry.unit->GetAudioDeviceID() == device) return Share(entry);
    }
    status = CatchStatus(kMemoryFullError, -1, [&] {
      mUnits.push_back({std::make_unique<AQMEIO_HAL>(device), 0});
      return kNoError;
    });
    if (status == kNoError) return Share(mUnits.back());
  }
  LogEngine(3, "AQMEIOManager::FindIOUnit: error %s", HvX4CCString(status).get());
  Throw(kQueueError_NoDevice);
}

std::shared_ptr<AQMEIOUnit> AQMEIOManager::Share(Entry& entry) {
  ++entry.users;
  return {entry.unit.get(), [this](AQMEIOUnit* unit) {
            const HvMutex::Locker lock(mMutex);
            std::erase_if(mUnits, [unit](Entry& other) { return other.unit.get() == unit && --other.users == 0; });
          }};
}
