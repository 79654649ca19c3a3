#pragma once

#include <mutex>
#include <vector>

#include "utility/XThread.h"

class AUAudioFilePlayer;

/// Reads ahead for all file players of the process, a slice for each in turn. It runs while there are any.
class AFPReadThread final : public XThread {
 public:
  /// The process's thread. The caller owns it, with others, until it leaves.
  static AFPReadThread& Join();
  /// The last owner returns when the thread has ended. On the thread itself, which ends soon after, it does not wait.
  void Leave();

  void AddClient(AUAudioFilePlayer& player);
  /// Afterwards nothing is read for the player. False while the thread is inside one of its completions: the caller
  /// may not go on before that is over.
  [[nodiscard]] bool RemoveClient(AUAudioFilePlayer& player);
  /// Whether the player's completion is being called, or there is something to read for it. Never on the thread itself.
  bool IsBusyFor(AUAudioFilePlayer& player);
  /// Whether a wait that began then has lasted half a second because of one completion, of whichever player.
  bool IsHeldUp(UInt64 waitBegin);

  /// There may be something to do. Never waits.
  void Notify();

  /// Keeps the thread from reading while it lives.
  class Pause {
   public:
    explicit Pause(AFPReadThread& thread);
    ~Pause();
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    AFPReadThread& mThread;
  };

 private:
  AFPReadThread();
  void RequestStop() override;
  void Run() override;
  bool ReadForClients();
  void LetOthersIn(std::unique_lock<std::mutex>& reading);

  std::mutex mReadThreadGuard;        // held while the thread reads
  std::atomic<UInt32> mVisitors = 0;  // threads that have the guard or want it
  std::vector<AUAudioFilePlayer*> mClients;
  const AUAudioFilePlayer* mCalling = nullptr;  // whose completion is being called
  UInt64 mCallBegin = 0;                        // host time
  std::atomic<UInt32> mWakeUps = 0;
  std::atomic<ThreadID> mThread = 0;
};
