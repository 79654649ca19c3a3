#include "server/queues/AudioRingAllocator.h"

AudioRingAllocator::AudioRingAllocator(const HvStreamBasicDescription& format, UInt32 capacityFrames)
    : mBytesPerFrame(format.bytesPerFrame),
      mCapacity(capacityFrames),
      mMemory(new UInt8[size_t{format.NumberBuffers()} * capacityFrames * format.bytesPerFrame]) {}

AudioRingAllocator::Range AudioRingAllocator::FindRoom(UInt32 leastFrames) const {
  Range room;
  if (mWrite < mRead) {
    room = {mWrite, mRead - mWrite};
  } else if (mWrite != mRead || mUsed == 0) {
    room = {mWrite, mCapacity - mWrite};
    if (room.frames < leastFrames) room = {0, mRead};
  }
  return room.frames < leastFrames ? Range{} : room;
}

void AudioRingAllocator::Take(Range range) {
  mWrite = range.start + range.frames;
  if (mWrite == mCapacity) mWrite = 0;
  mUsed += range.frames;
}

void AudioRingAllocator::GiveBack(Range range) {
  mRead = range.start + range.frames;
  if (mRead == mCapacity) mRead = 0;
  mUsed -= range.frames;
  if (mUsed == 0) mWrite = mRead = 0;
}
