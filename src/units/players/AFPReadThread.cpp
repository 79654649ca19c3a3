#include "units/players/AFPReadThread.h"

#include <algorithm>
#include <memory>

#include "platform/threads/HostClock.h"
#include "units/players/AUAudioFilePlayer.h"

namespace {

constexpr UInt32 kPriority = 61;

constinit std::mutex sLifeMutex;  // held while the thread is made, gets an owner or loses one
constinit AFPReadThread* sInstance = nullptr;
constinit UInt32 sOwners = 0;

}  // namespace

AFPReadThread::AFPReadThread() : XThread(kPriority, true, true, "AFPReadThread") {}

// Owners

AFPReadThread& AFPReadThread::Join() {
  const std::lock_guard life(sLifeMutex);
  if (!sInstance) {
    std::unique_ptr<AFPReadThread> thread(new AFPReadThread);
    thread->Start();
    sInstance = thread.release();
  }
  ++sOwners;
  return *sInstance;
}

void AFPReadThread::Leave() {
  {
    const std::lock_guard life(sLifeMutex);
    if (--sOwners > 0) return;
    sInstance = nullptr;
  }
  // Outside the mutex: a completion that the thread is still calling may open a player.
  if (mThread == CurrentThread()) {
    RequestStop();
  } else {
    Stop();
  }
}

// Clients

AFPReadThread::Pause::Pause(AFPReadThread& thread) : mThread(thread) {
  ++mThread.mVisitors;
  mThread.mReadThreadGuard.lock();
}

AFPReadThread::Pause::~Pause() {
  mThread.mReadThreadGuard.unlock();
  if (--mThread.mVisitors == 0) mThread.mVisitors.notify_all();
}

void AFPReadThread::AddClient(AUAudioFilePlayer& player) {
  const Pause pause(*this);
  if (std::ranges::find(mClients, &player) == mClients.end()) mClients.push_back(&player);
  Notify();
}

bool AFPReadThread::RemoveClient(AUAudioFilePlayer& player) {
  const Pause pause(*this);
  std::erase(mClients, &player);
  Notify();  // others have moved up in the list
  return mCalling != &player || mThread == CurrentThread();
}

bool AFPReadThread::IsBusyFor(AUAudioFilePlayer& player) {
  if (mThread == CurrentThread()) return false;
  const Pause pause(*this);
  return mCalling == &player || player.CanReadAhead();
}

bool AFPReadThread::IsHeldUp(UInt64 waitBegin) {
  const Pause pause(*this);
  return mCalling && mach_absolute_time() >= std::max(mCallBegin, waitBegin) + NanosecondsOf(0.5);
}

// The thread

void AFPReadThread::Notify() {
  mWakeUps.fetch_add(1);
  mWakeUps.notify_one();
}

void AFPReadThread::RequestStop() {
  XThread::RequestStop();
  Notify();
}

void AFPReadThread::Run() {
  mThread = CurrentThread();
  for (;;) {
    const UInt32 seen = mWakeUps;  // before it looks whether it shall stop
    if (IsStopRequested()) break;
    if (!ReadForClients()) mWakeUps.wait(seen);
  }
}

/// False when there was nothing to do for anybody.
bool AFPReadThread::ReadForClients() {
  bool hasWorked = false;
  std::unique_lock reading(mReadThreadGuard);
  for (size_t i = 0; i < mClients.size() && !IsStopRequested(); ++i) {
    AUAudioFilePlayer* const player = mClients[i];
    std::optional<FileRegionReport> report;
    if (!player->ReadAhead(report)) continue;
    hasWorked = true;
    if (report) {
      mCalling = player;
      mCallBegin = mach_absolute_time();
      reading.unlock();
      report->Send();  // which may dispose of the player
      reading.lock();
      mCalling = nullptr;
    }
    LetOthersIn(reading);
  }
  return hasWorked;
}

/// A mutex alone would go straight back to this thread.
void AFPReadThread::LetOthersIn(std::unique_lock<std::mutex>& reading) {
  if (mVisitors == 0) return;
  reading.unlock();
  while (const UInt32 visitors = mVisitors) mVisitors.wait(visitors);
  reading.lock();
}
