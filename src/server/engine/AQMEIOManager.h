#pragma once

#include "platform/threads/PerProcess.h"
#include "server/engine/AQMEIOUnit.h"

/// Shares one unit for each device among all who use it.
class AQMEIOManager {
 public:
  static AQMEIOManager& Instance() { return PerProcess<AQMEIOManager>(); }

  /// For a device or one of the stand-ins. Throws when there is none.
  std::shared_ptr<AQMEIOUnit> FindIOUnit(UInt32 deviceID);

 private:
  struct Entry {
    std::unique_ptr<AQMEIOUnit> unit;
    UInt32 users;
  };
  std::shared_ptr<AQMEIOUnit> Share(Entry& entry);

  HvMutex mMutex;  // also while a unit is made or ended: a device has one at a time
  std::vector<Entry> mUnits;
};
