#pragma once

#include <mutex>
#include <vector>

#include "utility/XThread.h"

class ExtAudioFileWriter;

/// Writes for all extended files that are written asynchronously. It runs while there are any.
class ExtAudioFileAsyncWriteThread final : public XThread {
 public:
  /// Starts the thread for the first file.
  static void AddClient(ExtAudioFileWriter* file);
  /// Afterwards the thread does not touch the file any more.
  static void RemoveClient(ExtAudioFileWriter* file);
  /// There is something to write. Never waits. The caller's file is a client.
  static void Notify();

 private:
  ExtAudioFileAsyncWriteThread();
  void RequestStop() override;
  void Run() override;
  void Wake();

  std::mutex mClientsMutex;  // held while files are written
  std::vector<ExtAudioFileWriter*> mClients;
  std::atomic<UInt32> mWakeUps = 0;
};
