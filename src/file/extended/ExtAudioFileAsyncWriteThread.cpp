/*
 * Runs one shared background thread that writes waiting frames for its registered files. The first
 * file added starts it and the last one removed stops and deletes it. Locks are taken in one
 * order, sLifeMutex before mClientsMutex.
 */
#include "file/extended/ExtAudioFileAsyncWriteThread.h"

#include "file/extended/ExtAudioFileWriter.h"

namespace {

constexpr UInt32 kPriority = 61;

constinit std::mutex sLifeMutex;  // held while the thread is made, given a file or stopped
constinit std::atomic<ExtAudioFileAsyncWriteThread*> sThread = nullptr;

}  // namespace

ExtAudioFileAsyncWriteThread::ExtAudioFileAsyncWriteThread() : XThread(kPriority, true, false, "ExtAudioFile writer") {}

void ExtAudioFileAsyncWriteThread::AddClient(ExtAudioFileWriter* file) {
  const std::lock_guard life(sLifeMutex);
  if (!sThread) {
    std::unique_ptr<ExtAudioFileAsyncWriteThread> thread(new ExtAudioFileAsyncWriteThread);
    thread->Start();
    sThread = thread.release();
  }
  ExtAudioFileAsyncWriteThread& thread = *sThread;
  const std::lock_guard clients(thread.mClientsMutex);
  thread.mClients.push_back(file);
}

void ExtAudioFileAsyncWriteThread::RemoveClient(ExtAudioFileWriter* file) {
  const std::lock_guard life(sLifeMutex);
  ExtAudioFileAsyncWriteThread* thread = sThread;
  if (!thread) return;
  {
    const std::lock_guard clients(thread->mClientsMutex);
    std::erase(thread->mClients, file);
    // The inner scope must end before Stop: Run needs mClientsMutex to finish its pass, and
    // holding it here could block both threads.
    if (!thread->mClients.empty()) return;
  }
  thread->Stop();
  sThread = nullptr;
  delete thread;
}

void ExtAudioFileAsyncWriteThread::Notify() { sThread.load()->Wake(); }

void ExtAudioFileAsyncWriteThread::Wake() {
  mWakeUps.fetch_add(1);
  mWakeUps.notify_one();
}

void ExtAudioFileAsyncWriteThread::RequestStop() {
  XThread::RequestStop();
  Wake();
}

void ExtAudioFileAsyncWriteThread::Run() {
  while (!IsStopRequested()) {
    // Read before the pass, so that no wake-up is lost. If it is 5 here and a Wake during the pass
    // makes it 6, wait(5) returns at once.
    const UInt32 seen = mWakeUps;
    bool wrote = false;
    {
      const std::lock_guard lock(mClientsMutex);
      for (ExtAudioFileWriter* file : mClients) wrote |= file->PerformAsyncWrites();
    }
    if (!wrote && !IsStopRequested()) mWakeUps.wait(seen);
  }
}
