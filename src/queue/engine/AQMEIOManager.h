#pragma once

#include "platform/threads/PerProcess.h"
#include "queue/engine/AQMEIOUnit.h"

/// Shares one unit for each device among all who use it.
class AQMEIOManager {
 public:
  static AQMEIOManager& Instance() { return PerProcess<AQMEIOManager>(); }

  /// For a device or one of the stand-ins. Throws when there is none.
  std::shared_ptr<AQMEIOUnit> FindIOUnit(UInt32 deviceID);

 private:
  HvMutex mMutex;
  std::vector<std::weak_ptr<AQMEIOUnit>> mUnits;
};
