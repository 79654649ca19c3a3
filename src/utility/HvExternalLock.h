#pragma once

#include <memory>
#include <vector>

#include "Sonorix/SonorixBase.h"
#include "platform/threads/HostClock.h"
#include "utility/HvMutex.h"

/// The lock of an object that other threads find through a table. It outlives the object for a minute,
/// so that a thread that found it a moment ago can still lock it, and then sees that the object has gone.
class HvExternalLock {
 public:
  virtual ~HvExternalLock() = default;

  HvMutex& GetMutex() { return mMutex; }

  /// Takes the lock over, which no table may hold any more.
  static void ScheduleDeletion(std::unique_ptr<HvExternalLock> lock);

 private:
  HvMutex mMutex;
};

template <class Object>
class THvExternalLock : public HvExternalLock {
 public:
  explicit THvExternalLock(Object* object = nullptr) : mObject(object) {}

  /// Both under the lock. Null once the object has gone.
  Object* GetObject() const { return mObject; }
  void SetObject(Object* object) { mObject = object; }

 private:
  Object* mObject;
};

/// Deletes the locks whose minute is over, whenever somebody asks.
class HvExternalLockJanitor {
 public:
  static HvExternalLockJanitor& Get();

  void Add(std::unique_ptr<HvExternalLock> lock, UInt64 now = mach_absolute_time());
  void Purge(UInt64 now = mach_absolute_time());

 private:
  struct Pending {
    UInt64 deletionTime;
    std::unique_ptr<HvExternalLock> lock;
  };

  HvMutex mMutex;
  std::vector<Pending> mPending;  // the oldest first
};
