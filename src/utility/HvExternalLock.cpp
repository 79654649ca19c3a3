/*
 * Keeps retired locks in a list until their time is over. Nothing wakes the janitor: a lock is
 * deleted when a later Add or Purge finds it due.
 */
#include "utility/HvExternalLock.h"

#include <algorithm>
#include <iterator>

#include "platform/threads/PerProcess.h"
#include "utility/HvHostTimeBase.h"

void HvExternalLock::ScheduleDeletion(std::unique_ptr<HvExternalLock> lock) {
  HvExternalLockJanitor::Get().Add(std::move(lock));
}

HvExternalLockJanitor& HvExternalLockJanitor::Get() { return PerProcess<HvExternalLockJanitor>(); }

void HvExternalLockJanitor::Add(std::unique_ptr<HvExternalLock> lock, UInt64 now) {
  Purge(now);
  const HvMutex::Locker locker(mMutex);
  mPending.push_back({now + HvHostTimeBase::FromSeconds(60), std::move(lock)});
}

void HvExternalLockJanitor::Purge(UInt64 now) {
  // Locals are destroyed in reverse order, so the mutex is released first and the destructors of
  // the locks run without it.
  std::vector<Pending> due;  // deleted without the mutex
  const HvMutex::Locker locker(mMutex);
  const auto kept = std::find_if(mPending.begin(), mPending.end(),
                                 [now](const Pending& pending) { return pending.deletionTime > now; });
  std::move(mPending.begin(), kept, std::back_inserter(due));
  mPending.erase(mPending.begin(), kept);
}
