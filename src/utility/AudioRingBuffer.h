#pragma once

#include <atomic>
#include <cstdlib>
#include <memory>

#include "Sonorix/SonorixBase.h"

/// Where a range of frames lies in relation to those that the ring holds.
enum AudioRingBufferError : SInt32 {
  kRingBuffer_OK = 0,
  kRingBuffer_WhollyBefore = -2,
  kRingBuffer_StartsBefore = -1,
  kRingBuffer_EndsAfter = 1,
  kRingBuffer_WhollyAfter = 2,
  kRingBuffer_TooMuch = 3,     // starts before and ends after; more than there is room for
  kRingBuffer_NoSnapshot = 4,  // the writer was always faster than this reader
};

/// The latest frames of a stream, found by their sample time. One thread stores; any others fetch meanwhile,
/// without a lock. Buffer lists given to it have one buffer a channel of the ring.
class AudioRingBuffer {
 public:
  AudioRingBuffer() = default;
  virtual ~AudioRingBuffer() = default;
  AudioRingBuffer(const AudioRingBuffer&) = delete;
  AudioRingBuffer& operator=(const AudioRingBuffer&) = delete;

  /// Empties the ring and gives it room for a power of two of frames. No other thread may use it.
  void Allocate(SInt32 channels, UInt32 bytesPerFrame, UInt32 capacityFrames);

  /// The writer's part. A gap after the stored frames becomes silence; going back drops what was stored.
  AudioRingBufferError Store(const AudioBufferList& list, UInt32 frames, SInt64 start);
  void SetTimeBounds(SInt64 start, SInt64 end);
  void Clear() { SetTimeBounds(0, 0); }

  /// The readers' part. After any result but 0 the buffers hold nothing of use.
  AudioRingBufferError Fetch(AudioBufferList& list, UInt32 frames, SInt64 start) const;
  AudioRingBufferError GetTimeBounds(SInt64& start, SInt64& end) const;
  AudioRingBufferError CheckTimeBounds(SInt64 start, SInt64 end) const;

  size_t Capacity() const { return mCapacity; }
  UInt32 BytesPerFrame() const { return mBytesPerFrame; }

 protected:
  UInt8* ChannelData(UInt32 channel) const { return mStorage.get() + channel * mCapacity * mBytesPerFrame; }
  size_t FrameIndex(SInt64 time) const { return static_cast<size_t>(time) & (mCapacity - 1); }

 private:
  struct TimeBounds {
    std::atomic<SInt64> start = 0;
    std::atomic<SInt64> end = 0;
  };
  struct Free {
    void operator()(void* block) const { std::free(block); }
  };
  static constexpr UInt32 kBoundsQueueSize = 32;

  /// Calls piece(channel, data, bytes already done, bytes) for the one or two pieces of a range in each channel.
  template <class Piece>
  void ForEachPiece(SInt64 start, size_t frames, Piece&& piece) const;
  const TimeBounds& CurrentBounds() const { return mBounds[mBoundsIndex.load() % kBoundsQueueSize]; }

  std::unique_ptr<UInt8[], Free> mStorage;
  UInt32 mChannels = 0;
  UInt32 mBytesPerFrame = 0;
  size_t mCapacity = 0;

  // Each change of the bounds goes to a new entry, so that readers see a start and an end that belong together.
  TimeBounds mBounds[kBoundsQueueSize];
  std::atomic<UInt32> mBoundsIndex = 0;
};
