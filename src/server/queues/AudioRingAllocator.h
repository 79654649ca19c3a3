#pragma once

#include <memory>

#include "utility/HvStreamBasicDescription.h"

/// Memory for decoded audio, handed out and given back in the same order. For one thread.
class AudioRingAllocator {
 public:
  /// Frames that lie behind each other.
  struct Range {
    UInt32 start = 0;
    UInt32 frames = 0;
  };

  AudioRingAllocator(const HvStreamBasicDescription& format, UInt32 capacityFrames);

  /// The largest piece that is free and holds that many frames at least; an empty one when there is none.
  Range FindRoom(UInt32 leastFrames) const;
  void Take(Range range);
  /// The oldest one that was taken.
  void GiveBack(Range range);
  void GiveBackAll() { mWrite = mRead = mUsed = 0; }

  UInt8* Address(UInt32 buffer, UInt32 frame) const {
    return mMemory.get() + (size_t{buffer} * mCapacity + frame) * mBytesPerFrame;
  }

 private:
  const UInt32 mBytesPerFrame;
  const UInt32 mCapacity;  // frames
  const std::unique_ptr<UInt8[]> mMemory;
  UInt32 mWrite = 0;
  UInt32 mRead = 0;
  UInt32 mUsed = 0;  // tells full from empty
};
