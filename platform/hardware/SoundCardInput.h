#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/dispatch/Semaphore.h"
#include "platform/hardware/SoundCard.h"

/// Hears the input of a sound card. A thread of its own opens and closes that: both may take long, and what plays goes
/// on meanwhile.
class SoundCardInput {
 public:
  SoundCardInput(const AlsaCalls& alsa, std::string name, const AudioStreamBasicDescription& format);
  ~SoundCardInput();
  SoundCardInput(const SoundCardInput&) = delete;
  SoundCardInput& operator=(const SoundCardInput&) = delete;

  // For the device's thread. Neither waits.

  /// Has it open for cycles of that length, or closed for 0.
  void Open(UInt32 frames);
  /// The next cycle of it. While there is none the samples stay as they are.
  void Read(void* samples);

 private:
  void Run();
  std::unique_ptr<SoundCardStream> OpenStream(UInt32 frames) const;
  void Replace(std::unique_ptr<SoundCardStream> stream, UInt32 frames);

  const AlsaCalls& mAlsa;
  const std::string mName;
  const AudioStreamBasicDescription mFormat;

  std::atomic<UInt32> mWantedFrames{0};
  std::atomic<UInt32> mOpenFrames{0};  // 0 while it is closed
  std::atomic<bool> mIsEnding{false};
  const dispatch_semaphore_t mIsToChange = dispatch_semaphore_create(0);

  std::mutex mMutex;  // the device's thread only tries it
  std::unique_ptr<SoundCardStream> mStream;
  std::vector<std::byte> mHeard;
  bool mIsHearing = false;
  UInt32 mReadyCycles = 2;  // before it is heard

  std::thread mThread;
};
