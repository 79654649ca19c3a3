/*
 * Moves a server between its host's run loop and a thread of its own, depending on whether it has
 * clients. AttachToRunLoop and GetClients take mLock again under the lock held here, so it has to
 * be re-entrant.
 */
#include "utility/ipc/XGuestMachServer.h"

#include "utility/ipc/GenericRunLoopThread.h"

bool XGuestMachServer::Enter(const std::shared_ptr<RunLoop>& home) {
  const HvMutex::Locker lock(mLock);
  if (!mThread && !AttachToRunLoop(home)) return false;
  mHome = home;
  return true;
}

void XGuestMachServer::Leave() {
  // Comes before the lock, since a handler being waited for may want it.
  Stop();
  for (const auto& client : GetClients()) RemoveMachClient(*client);
  const HvMutex::Locker lock(mLock);
  if (const auto thread = std::exchange(mThread, nullptr)) thread->StopRunLoop();
  mHome = nullptr;
}

void XGuestMachServer::CheckServerRunLoop() {
  const HvMutex::Locker lock(mLock);
  const bool isBusy = !GetClients().empty();
  // Without a home, as after Leave, nothing moves.
  if (!mHome || isBusy == (mThread != nullptr)) return;
  if (isBusy) {
    auto thread = std::make_unique<GenericRunLoopThread>(mThreadName);
    AttachToRunLoop(thread->StartRunLoop());
    mThread = thread.release();
  } else {
    AttachToRunLoop(mHome);
    std::exchange(mThread, nullptr)->StopRunLoop();
  }
}
