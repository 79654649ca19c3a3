#pragma once

#include <memory>
#include <vector>

#include "utility/HvBufferList.h"

/// What renders may use of a bus while another thread changes it.
struct AUBusMemory {
  HvStreamBasicDescription format;
  UInt8* data = nullptr;  // lives as long as the bus
  UInt32 frames = 0;      // that it has room for

  /// Points the buffers of a list with the right shape at the memory.
  void LendTo(AudioBufferList& list, UInt32 frames) const;
};

/// The buffers of one bus. For each slice they are pointed at the bus's own memory or at somebody else's.
class AUBufferList {
 public:
  AUBufferList() = default;
  explicit AUBufferList(const HvStreamBasicDescription& format) { Reserve(format); }

  /// Room for the buffers of the format and for that many frames. Memory is never given back: whoever pulled the bus
  /// may still be at work on it.
  void Allocate(const HvStreamBasicDescription& format, UInt32 frames);
  /// What was allocated for that format.
  AUBusMemory Memory(const HvStreamBasicDescription& format) const { return {format, OwnData(), mFrames}; }
  /// No room until the next Allocate.
  void Deallocate();

  /// Points at the own memory. Throws when the slice is longer than what was allocated.
  AudioBufferList& PrepareBuffer(const HvStreamBasicDescription& format, UInt32 frames);
  /// The same shape without data, for a source that supplies its own buffers.
  AudioBufferList& PrepareNullBuffer(const HvStreamBasicDescription& format, UInt32 frames);
  /// Points at the buffers of another list.
  void AdoptBufferList(const AudioBufferList& source);
  /// Adds silence, in the own memory, where the source gave fewer frames.
  void Complete(const HvStreamBasicDescription& format, UInt32 frames);
  void Invalidate() { mIsPrepared = false; }

  /// The buffers of this slice. Throws when none were prepared.
  AudioBufferList& GetBufferList() {
    if (!mIsPrepared) Throw(-1);
    return mList.List();
  }

  /// Lets another list point at these buffers. Buffers beyond them repeat the last one.
  void CopyDescriptorsTo(AudioBufferList& destination);
  /// Copies the samples, as many as the destination has room for.
  void CopyContentsTo(AudioBufferList& destination);

 private:
  void Reserve(const HvStreamBasicDescription& format);
  UInt8* OwnData() const { return mMemory.empty() ? nullptr : mMemory.back().get(); }
  AudioBufferList& Prepare(const HvStreamBasicDescription& format, UInt32 frames, UInt8* data, UInt64 stride);

  BufferListStorage mList{0};
  UInt32 mCapacity = 0;  // buffers that the list can hold
  bool mIsPrepared = false;
  std::vector<std::unique_ptr<UInt8[]>> mMemory;  // each larger than the one before; the last is in use
  UInt64 mMemorySize = 0;
  UInt32 mFrames = 0;  // that each buffer in the memory has room for
};

/// Zeros in every buffer that has data.
void FillWithSilence(AudioBufferList& list);
