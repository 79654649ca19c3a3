/*
 * Manages the sample memory behind buffer lists. An HvBufferList cuts one block into equal slots,
 * one for each buffer, and replaces the block when a request exceeds its capacity. Data is copied
 * into the new block before the old one is freed, since buffers may still point there.
 */
#include "utility/HvBufferList.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

// The list's header must fit into one AudioBuffer, because BufferListStorage reserves a single
// extra element for it.
static_assert(offsetof(AudioBufferList, buffers) <= sizeof(AudioBuffer));
static_assert(alignof(AudioBufferList) <= alignof(AudioBuffer));

// A buffer without data counts as 0 frames, so one such buffer makes the result 0. The format's
// bytesPerFrame must not be 0.
UInt32 FramesIn(const AudioBufferList& list, const HvStreamBasicDescription& format, UInt32 frames) {
  for (const AudioBuffer& buffer : Buffers(list)) {
    frames = std::min(frames, buffer.data ? buffer.dataByteSize / format.bytesPerFrame : 0);
  }
  return frames;
}

/// No stream has more. A damaged number of channels must not take all memory.
static size_t CheckedCount(UInt32 buffers) {
  if (buffers > 0xFFFF) throw std::bad_alloc();
  return buffers;
}

BufferListStorage::BufferListStorage(UInt32 buffers, UInt32 channelsPerBuffer) : mStorage(CheckedCount(buffers) + 1) {
  List().numberBuffers = buffers;
  for (AudioBuffer& buffer : Buffers(List())) buffer = {channelsPerBuffer, 0, nullptr};
}

HvBufferList::Block HvBufferList::NewBlock(UInt32 bytesPerBuffer) const {
  // For 4096 bytes and two buffers the stride is (4111 rounded down to 4096) + 16 = 4112, which is
  // 257 times 16.
  const UInt32 buffers = GetBufferList().numberBuffers;
  // An odd multiple of 16 keeps the channels from starting at the same place in the processor's cache.
  const UInt64 stride = buffers < 2 ? bytesPerBuffer : ((UInt64{bytesPerBuffer} + 15) & ~UInt64{31}) + 16;
  // Byte sizes in a buffer are 32 bits wide, so a larger stride could not be stored.
  if (stride > std::numeric_limits<UInt32>::max()) throw std::bad_alloc();
  return {std::make_unique<UInt8[]>(buffers * stride), static_cast<UInt32>(stride)};
}

void HvBufferList::AllocateBuffers(UInt32 bytesPerBuffer) {
  Block block;
  if (bytesPerBuffer > mCapacity) {
    block = NewBlock(bytesPerBuffer);
  } else {
    // A smaller request keeps the old stride, so the slots stay where they are.
    block.stride = mCapacity;
  }
  UInt8* slot = block.bytes ? block.bytes.get() : mMemory.get();
  if (!slot) return;
  for (AudioBuffer& buffer : Buffers(GetBufferList())) {
    // A data pointer may have been advanced within its own slot; source and target then overlap,
    // which memmove allows.
    if (buffer.data) std::memmove(slot, buffer.data, std::min(buffer.dataByteSize, block.stride));
    buffer.data = slot;
    buffer.dataByteSize = block.stride;
    slot += block.stride;
  }
  if (block.bytes) mMemory = std::move(block.bytes);
  mCapacity = block.stride;
}

void HvBufferList::AllocateBuffersAndCopyFrom(UInt32 bytesPerBuffer, HvBufferList& source, HvBufferList& pointers) {
  const auto from = Buffers(source.GetBufferList());
  const auto to = Buffers(GetBufferList());
  const auto shown = Buffers(pointers.GetBufferList());
  if (from.size() != to.size() || shown.size() != to.size() || to.empty()) return;

  // Read now, because the last loop shrinks the first buffer before it comes to the others.
  const UInt32 consumed = from[0].dataByteSize;
  UInt32 needed = bytesPerBuffer;
  for (const AudioBuffer& buffer : from) needed = std::max(needed, buffer.dataByteSize);

  Block block;
  const bool grow = needed > mCapacity;
  if (grow) block = NewBlock(needed);
  const UInt32 stride = grow ? block.stride : mCapacity;
  UInt8* slot = grow ? block.bytes.get() : mMemory.get();
  for (size_t i = 0; i < to.size(); ++i, slot += stride) {
    // The size is taken before the pointer list is written, as that may be the source itself.
    const UInt32 size = from[i].data ? from[i].dataByteSize : 0;
    if (size != 0) std::memmove(slot, from[i].data, size);
    to[i].data = slot;
    to[i].dataByteSize = stride;
    shown[i].data = slot;
    shown[i].dataByteSize = size;
  }
  if (grow) {
    mMemory = std::move(block.bytes);
    mCapacity = stride;
  }

  // Each source buffer moves on by the first buffer's size, or by its own if that is smaller.
  if (&source != &pointers) {
    for (AudioBuffer& buffer : from) {
      const UInt32 taken = std::min(consumed, buffer.dataByteSize);
      if (buffer.data) buffer.data = static_cast<UInt8*>(buffer.data) + taken;
      buffer.dataByteSize -= taken;
    }
  }
}

void HvBufferList::DeallocateBuffers() {
  for (AudioBuffer& buffer : Buffers(GetBufferList())) {
    buffer.data = nullptr;
    buffer.dataByteSize = 0;
  }
  mMemory.reset();
  mCapacity = 0;
}
