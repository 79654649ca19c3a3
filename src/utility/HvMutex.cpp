/*
 * Makes a plain pthread mutex bear nested calls by recording its holder: only the call that really
 * took the lock reports so, and the caller of that one owes the release.
 */
#include "utility/HvMutex.h"

#include <cerrno>

#include "utility/Status.h"

bool HvMutex::Lock() {
  if (IsOwnedByCurrentThread()) return false;
  if (const int error = pthread_mutex_lock(&mMutex)) throw HvException(error);
  mOwner.store(CurrentThread(), std::memory_order_relaxed);
  return true;
}

void HvMutex::Unlock() {
  if (!IsOwnedByCurrentThread()) return;
  // Cleared while the mutex is still held; later it could wipe out the next holder's record.
  mOwner.store(0, std::memory_order_relaxed);
  if (const int error = pthread_mutex_unlock(&mMutex)) throw HvException(error);
}

bool HvMutex::Try(bool& tookIt) {
  tookIt = false;
  if (IsOwnedByCurrentThread()) return true;
  const int error = pthread_mutex_trylock(&mMutex);
  if (error == EBUSY) return false;
  if (error) throw HvException(error);
  mOwner.store(CurrentThread(), std::memory_order_relaxed);
  tookIt = true;
  return true;
}
