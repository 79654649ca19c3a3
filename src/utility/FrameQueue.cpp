/*
 * Queues frames in one block of memory, split into a run of equal capacity for each buffer. The
 * oldest frame stays at the start of its run, so Append writes behind the last frame, and Take and
 * Drop move what remains down.
 */
#include "utility/FrameQueue.h"

#include <algorithm>
#include <cstring>

void FrameQueue::Allocate(const HvStreamBasicDescription& format, UInt32 capacityFrames) {
  mBuffers = format.NumberBuffers();
  mBytesPerFrame = format.bytesPerFrame;
  mCapacity = capacityFrames;
  mFrames = 0;
  mMemory.resize(size_t{mBuffers} * mCapacity * mBytesPerFrame);
}

void FrameQueue::Drop(UInt32 frames) {
  mFrames -= frames;
  for (UInt32 i = 0; i < mBuffers; ++i) {
    std::memmove(Buffer(i), Buffer(i) + size_t{frames} * mBytesPerFrame, size_t{mFrames} * mBytesPerFrame);
  }
}

void FrameQueue::Append(const AudioBufferList& list, UInt32 frames) {
  // Of an input larger than the queue, the newest frames are kept: with a capacity of 512 and 700
  // frames given, 188 are skipped.
  const UInt32 skipped = frames - std::min(frames, mCapacity);
  frames -= skipped;
  if (mFrames > mCapacity - frames) Drop(mFrames - (mCapacity - frames));
  for (UInt32 i = 0; i < std::min(mBuffers, list.numberBuffers); ++i) {
    std::memcpy(Buffer(i) + size_t{mFrames} * mBytesPerFrame,
                static_cast<const UInt8*>(list.buffers[i].data) + size_t{skipped} * mBytesPerFrame,
                size_t{frames} * mBytesPerFrame);
  }
  mFrames += frames;
}

void FrameQueue::Take(AudioBufferList& list, UInt32 frames) {
  const UInt32 taken = std::min(frames, mFrames);
  const size_t silence = size_t{frames - taken} * mBytesPerFrame;
  for (UInt32 i = 0; i < std::min(mBuffers, list.numberBuffers); ++i) {
    auto* const to = static_cast<UInt8*>(list.buffers[i].data);
    // With 300 frames queued and 512 wanted, 212 frames of zeros go before the 300.
    std::memset(to, 0, silence);
    std::memcpy(to + silence, Buffer(i), size_t{taken} * mBytesPerFrame);
  }
  Drop(taken);
}
