#pragma once

#include "utility/HvBufferList.h"

/// Frames that wait between two who count them differently: one brings what a cycle gives, the other takes what it
/// needs. Where frames are missing, silence comes first, so that the queue grows by just what it takes.
class FrameQueue {
 public:
  /// Empties the queue and gives it that room.
  void Allocate(const HvStreamBasicDescription& format, UInt32 capacityFrames);
  void Clear() { mFrames = 0; }
  UInt32 Frames() const { return mFrames; }

  /// What there is no room for takes the place of the oldest frames.
  void Append(const AudioBufferList& list, UInt32 frames);
  /// Fills that many frames of the list, which has the queue's format.
  void Take(AudioBufferList& list, UInt32 frames);

 private:
  UInt8* Buffer(UInt32 index) { return mMemory.data() + size_t{index} * mCapacity * mBytesPerFrame; }
  void Drop(UInt32 frames);

  std::vector<UInt8> mMemory;  // one buffer of the list after the other
  UInt32 mBuffers = 0;
  UInt32 mBytesPerFrame = 0;
  UInt32 mCapacity = 0;
  UInt32 mFrames = 0;
};
