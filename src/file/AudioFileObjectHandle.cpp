/*
 * Lets one call at a time work on an open file. A locker finds the handle under a guard, marks it
 * busy, and its destructor passes the turn on. To close, a call that has its turn runs WillDie,
 * then DeleteHandle.
 */
#include "file/AudioFileObjectHandle.h"

#include "platform/threads/PerProcess.h"
#include "utility/HvGuard.h"

namespace {

/// Files share a few guards, so that calls on different files seldom meet.
struct FileGuards {
  static constexpr size_t kCount = 64;

  HvGuard& Of(AudioFileID ref) { return guards[reinterpret_cast<uintptr_t>(ref) % kCount]; }

  HvGuard guards[kCount];
};

}  // namespace

void AudioFileObjectHandle::PrintObject(FILE* file) {
  std::fprintf(file, "< AudioFile %u [%p] >\n", SerialNumber(), static_cast<void*>(this));
}

AudioFileLocker::AudioFileLocker(AudioFileID ref) : mGuard(PerProcess<FileGuards>().Of(ref)) {
  const HvMutex::Locker lock(mGuard);
  mHandle = AudioFileObjectHandle::FromRef(ref);
  if (!mHandle) Throw(kFileError_NotOpen);
  if (mHandle->mIsBusy) {
    ++mHandle->mWaiterCount;
    while (mHandle->mIsBusy && !mHandle->mWillDie) mGuard.Wait();
    --mHandle->mWaiterCount;
    if (mHandle->mWillDie) {
      // The closing call sleeps in WillDie on this same guard until the waiter count is zero.
      mGuard.NotifyAll();
      Throw(kFileError_NotOpen);
    }
  }
  mHandle->mIsBusy = true;
}

AudioFileLocker::~AudioFileLocker() {
  if (!mHandle) return;
  const HvMutex::Locker lock(mGuard);
  mHandle->mIsBusy = false;
  if (mHandle->mWaiterCount > 0) mGuard.NotifyAll();
}

void AudioFileLocker::WillDie() {
  const HvMutex::Locker lock(mGuard);
  mHandle->mWillDie = true;
  mGuard.NotifyAll();
  while (mHandle->mWaiterCount > 0) mGuard.Wait();
}

void AudioFileLocker::DeleteHandle() {
  const HvMutex::Locker lock(mGuard);
  // Leaves mHandle null, so the destructor does not touch the deleted handle.
  delete std::exchange(mHandle, nullptr);
}
