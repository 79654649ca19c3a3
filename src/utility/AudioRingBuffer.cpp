#include "utility/AudioRingBuffer.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <new>

#include "platform/threads/Atomic.h"

namespace {

/// A reader may copy what the writer overwrites at that moment; it notices afterwards and drops the copy.
#if defined(__SANITIZE_THREAD__)
__attribute__((no_sanitize_thread)) void Copy(void* to, const void* from, size_t bytes) {
  for (size_t i = 0; i < bytes; ++i) {
    static_cast<volatile UInt8*>(to)[i] = static_cast<const volatile UInt8*>(from)[i];
  }
}
#else
void Copy(void* to, const void* from, size_t bytes) { std::memcpy(to, from, bytes); }
#endif

SInt64 EndOf(SInt64 start, UInt32 frames) {
  SInt64 end;
  return __builtin_add_overflow(start, frames, &end) ? std::numeric_limits<SInt64>::max() : end;
}

AudioRingBufferError Classify(SInt64 start, SInt64 end, SInt64 validStart, SInt64 validEnd) {
  if (start >= validStart) {
    if (end <= validEnd) return kRingBuffer_OK;
    return start > validEnd ? kRingBuffer_WhollyAfter : kRingBuffer_EndsAfter;
  }
  if (end > validEnd) return kRingBuffer_TooMuch;
  return end < validStart ? kRingBuffer_WhollyBefore : kRingBuffer_StartsBefore;
}

}  // namespace

void AudioRingBuffer::Allocate(SInt32 channels, UInt32 bytesPerFrame, UInt32 capacityFrames) {
  mStorage.reset();
  mChannels = 0;
  mCapacity = 0;
  Clear();

  const size_t capacity = capacityFrames ? std::bit_ceil(size_t{capacityFrames}) : 0;
  size_t bytes;
  if (channels < 0 || __builtin_mul_overflow(capacity * bytesPerFrame, static_cast<size_t>(channels), &bytes)) {
    throw std::bad_alloc();
  }
  mStorage.reset(static_cast<UInt8*>(std::calloc(std::max<size_t>(bytes, 1), 1)));
  if (!mStorage) throw std::bad_alloc();
  mChannels = capacity ? static_cast<UInt32>(channels) : 0;
  mBytesPerFrame = bytesPerFrame;
  mCapacity = capacity;
}

template <class Piece>
void AudioRingBuffer::ForEachPiece(SInt64 start, size_t frames, Piece&& piece) const {
  const size_t first = FrameIndex(start);
  const size_t beforeWrap = std::min(frames, mCapacity - first);
  for (UInt32 channel = 0; channel < mChannels; ++channel) {
    UInt8* data = ChannelData(channel);
    piece(channel, data + first * mBytesPerFrame, 0, beforeWrap * mBytesPerFrame);
    if (frames > beforeWrap) {
      piece(channel, data, beforeWrap * mBytesPerFrame, (frames - beforeWrap) * mBytesPerFrame);
    }
  }
}

void AudioRingBuffer::SetTimeBounds(SInt64 start, SInt64 end) {
  const UInt32 next = mBoundsIndex.load(std::memory_order_relaxed) + 1;
  TimeBounds& bounds = mBounds[next % kBoundsQueueSize];
  bounds.start.store(start, std::memory_order_release);
  bounds.end.store(end, std::memory_order_release);
  mBoundsIndex.store(next, std::memory_order_release);
}

AudioRingBufferError AudioRingBuffer::Store(const AudioBufferList& list, UInt32 frames, SInt64 start) {
  if (frames > mCapacity) return kRingBuffer_TooMuch;
  const auto capacity = static_cast<SInt64>(mCapacity);
  const SInt64 end = EndOf(start, frames);

  // Readers must stop trusting frames before they are overwritten.
  const SInt64 oldStart = CurrentBounds().start, oldEnd = CurrentBounds().end;
  if (start < oldEnd) {
    SetTimeBounds(start, start);
  } else if (end - capacity > oldStart) {
    SetTimeBounds(end - capacity, std::max(oldEnd, end - capacity));
  }
  OSMemoryBarrier();

  const SInt64 validStart = CurrentBounds().start, validEnd = CurrentBounds().end;
  if (validEnd < start) {
    ForEachPiece(validEnd, static_cast<size_t>(start - validEnd),
                 [](UInt32, UInt8* data, size_t, size_t bytes) { std::memset(data, 0, bytes); });
  }
  ForEachPiece(start, frames, [&](UInt32 channel, UInt8* data, size_t done, size_t bytes) {
    Copy(data, static_cast<const UInt8*>(list.buffers[channel].data) + done, bytes);
  });
  SetTimeBounds(validStart, end);
  return kRingBuffer_OK;
}

AudioRingBufferError AudioRingBuffer::Fetch(AudioBufferList& list, UInt32 frames, SInt64 start) const {
  const SInt64 end = EndOf(start, frames);
  if (const auto result = CheckTimeBounds(start, end)) return result;

  ForEachPiece(start, frames, [&](UInt32 channel, const UInt8* data, size_t done, size_t bytes) {
    Copy(static_cast<UInt8*>(list.buffers[channel].data) + done, data, bytes);
    list.buffers[channel].dataByteSize = static_cast<UInt32>(done + bytes);
  });
  OSMemoryBarrier();
  return CheckTimeBounds(start, end);
}

AudioRingBufferError AudioRingBuffer::GetTimeBounds(SInt64& start, SInt64& end) const {
  for (int tries = 0; tries < 8; ++tries) {
    const UInt32 index = mBoundsIndex.load(std::memory_order_acquire);
    const TimeBounds& bounds = mBounds[index % kBoundsQueueSize];
    start = bounds.start.load(std::memory_order_acquire);
    end = bounds.end.load(std::memory_order_acquire);
    // The writer comes back to an entry one round later.
    if (mBoundsIndex.load(std::memory_order_acquire) - index < kBoundsQueueSize - 1) return kRingBuffer_OK;
  }
  return kRingBuffer_NoSnapshot;
}

AudioRingBufferError AudioRingBuffer::CheckTimeBounds(SInt64 start, SInt64 end) const {
  SInt64 validStart, validEnd;
  if (const auto result = GetTimeBounds(validStart, validEnd)) return result;
  return Classify(start, end, validStart, validEnd);
}
