#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/threads/PerProcess.h"
#include "utility/HvPThread.h"

class AQConverterManager;
class AudioQueueObject;

/// Decodes and encodes for queues, step by step in turn. It lives as long as it has any.
class AQConverterThread final : public HvPThread {
 public:
  /// There is work for a queue of this thread. Never waits; wake-ups that come while the thread works are kept.
  void Wake() {
    mWakeUps.fetch_add(1);
    mWakeUps.notify_one();
  }

  /// Afterwards no step of the queue is in progress, unless the caller is in it. The thread may be gone.
  void RemoveQueue(const AudioQueueObject& queue);

 private:
  friend class AQConverterManager;

  AQConverterThread(AQConverterManager& manager, std::string key);
  static void* ConverterThreadEntry(void* thread);
  void Run();
  /// Lets every queue that wants it do one step. Says how long the thread may sleep.
  enum Rest { kNone, kShort, kUntilWoken };
  Rest RunQueues();
  static Rest RunStep(AudioQueueObject& queue);

  void Add(std::shared_ptr<AudioQueueObject> queue);
  bool IsIdle();

  AQConverterManager& mManager;
  const std::string mKey;

  std::mutex mQueuesLock;
  std::vector<std::shared_ptr<AudioQueueObject>> mQueues;
  const AudioQueueObject* mCurrent = nullptr;  // whose step is being done
  std::condition_variable mStepDone;
  int mRemovers = 0;  // threads that still use this object

  std::atomic<UInt32> mWakeUps{0};
  std::atomic<ThreadID> mThreadID{0};
};

/// The converter threads of the process: one for each hardware codec, and one for all other queues.
class AQConverterManager {
 public:
  static AQConverterManager& Get() { return PerProcess<AQConverterManager>(); }

  /// The key is the name of the hardware codec or "". The thread holds a reference to the queue as long as it serves
  /// it.
  AQConverterThread& AddQueueToThread(std::shared_ptr<AudioQueueObject> queue, const std::string& key);

 private:
  friend class AQConverterThread;

  /// False while the thread is needed; otherwise nobody finds it any more.
  bool Retire(AQConverterThread& thread);

  std::mutex mConverterThreadStartStopLock;
  std::map<std::string, AQConverterThread*> mThreads;  // which delete themselves
};
