#pragma once

#include <memory>
#include <span>
#include <vector>

#include "utility/HvStreamBasicDescription.h"

/// Bytes of a buffer list with that many buffers.
constexpr size_t AudioBufferListSize(size_t buffers) {
  return offsetof(AudioBufferList, buffers) + buffers * sizeof(AudioBuffer);
}

/// The buffers of a list, for range-based loops.
inline std::span<AudioBuffer> Buffers(AudioBufferList& list) { return {list.buffers, list.numberBuffers}; }
inline std::span<const AudioBuffer> Buffers(const AudioBufferList& list) { return {list.buffers, list.numberBuffers}; }

/// The frames, up to that many, that every buffer of a list holds.
UInt32 FramesIn(const AudioBufferList& list, const HvStreamBasicDescription& format, UInt32 frames);

/// A buffer list without sample memory of its own, for a run-time number of buffers.
class BufferListStorage {
 public:
  explicit BufferListStorage(UInt32 buffers = 1, UInt32 channelsPerBuffer = 1);
  /// One empty buffer a channel for non-interleaved linear PCM, else one for all channels.
  explicit BufferListStorage(const HvStreamBasicDescription& format)
      : BufferListStorage(format.NumberBuffers(), format.ChannelsPerBuffer()) {}

  AudioBufferList& List() { return *reinterpret_cast<AudioBufferList*>(mStorage.data()); }
  const AudioBufferList& List() const { return *reinterpret_cast<const AudioBufferList*>(mStorage.data()); }
  AudioBuffer& operator[](UInt32 index) { return List().buffers[index]; }

 private:
  std::vector<AudioBuffer> mStorage;  // the list's count takes the place of the first one
};

/// A buffer list that can own one block of sample memory for all its buffers.
class HvBufferList {
 public:
  HvBufferList(const char* name, const HvStreamBasicDescription& format) : mName(name ? name : ""), mList(format) {}

  const char* GetName() const { return mName; }
  AudioBufferList& GetBufferList() { return mList.List(); }
  const AudioBufferList& GetBufferList() const { return mList.List(); }
  /// Bytes that each buffer has room for; 0 while the list owns no memory.
  UInt32 Capacity() const { return mCapacity; }

  /// Makes room for that many bytes a buffer and sets every byte size to the capacity. Keeps the data.
  void AllocateBuffers(UInt32 bytesPerBuffer);
  /// Moves the source's data into this list's memory and lets the pointer list show it there. A source
  /// that is another list than the pointer list is then advanced past what was taken.
  void AllocateBuffersAndCopyFrom(UInt32 bytesPerBuffer, HvBufferList& source, HvBufferList& pointers);
  void DeallocateBuffers();

 private:
  struct Block {
    std::unique_ptr<UInt8[]> bytes;
    UInt32 stride;
  };
  Block NewBlock(UInt32 bytesPerBuffer) const;

  const char* mName;
  std::unique_ptr<UInt8[]> mMemory;
  UInt32 mCapacity = 0;
  BufferListStorage mList;
};
