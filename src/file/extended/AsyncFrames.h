#pragma once

#include <atomic>
#include <mutex>

#include "utility/AudioRingBuffer.h"
#include "utility/HvBufferList.h"

/// Frames that one thread hands over and another one writes to a file.
class AsyncFrames {
 public:
  AsyncFrames(const HvStreamBasicDescription& format, UInt32 framesPerWrite);

  /// For the thread that must not wait. True when there is enough for the writer to start.
  bool Store(UInt32 frames, const AudioBufferList& data);
  /// What went wrong since it was last asked.
  OSStatus TakeError() { return mError.exchange(0); }

  /// For the writer. How many frames wait; after an overrun those that are left, and the error is kept.
  UInt32 Waiting();
  /// The next frames, in memory that stays until the next call.
  const AudioBufferList& Fetch(UInt32 frames);
  /// Has the frames of the last Fetch wait again.
  void PutBack(UInt32 frames) { mTaken -= frames; }
  /// Keeps the first error for the other thread.
  void KeepError(OSStatus error);

  UInt32 FramesPerWrite() const { return mFramesPerWrite; }

  /// Held by the thread that is the writer just now, while it takes frames and writes them.
  std::mutex writing;

 private:
  const UInt32 mFramesPerWrite;
  AudioRingBuffer mRing;
  HvBufferList mFetched;
  SInt64 mStored = 0;
  std::atomic<SInt64> mTaken = 0;
  std::atomic<OSStatus> mError = 0;
};
