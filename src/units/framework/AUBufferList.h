#pragma once

#include <memory>
#include <vector>

#include "utility/HvBufferList.h"

/// The buffers of one bus. For each slice they are pointed at the bus's own memory or at somebody else's.
class AUBufferList {
 public:
  AUBufferList() = default;
  explicit AUBufferList(const HvStreamBasicDescription& format) { Reserve(format); }

  /// Room for the buffers of the format and for that many frames. Memory is never given back: whoever pulled the bus
  /// may still be at work on it.
  void Allocate(const HvStreamBasicDescription& format, UInt32 frames);
  /// No room until the next Allocate.
  void Deallocate();

  /// Points at the own memory. Throws when the slice is longer than what was allocated.
  AudioBufferList& PrepareBuffer(const HvStreamBasicDescription& format, UInt32 frames);
  /// The same shape without data, for a source that supplies its own buffers.
  AudioBufferList& PrepareNullBuffer(const HvStreamBasicDescription& format, UInt32 frames);
  /// Points at the buffers of another list.
  void AdoptBufferList(const AudioBufferList& source);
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
  AudioBufferList& Shape(const HvStreamBasicDescription& format, UInt32 frames);

  BufferListStorage mList{0};
  UInt32 mCapacity = 0;  // buffers that the list can hold
  bool mIsPrepared = false;
  std::vector<std::unique_ptr<UInt8[]>> mMemory;  // each larger than the one before; the last is in use
  UInt64 mMemorySize = 0;
  UInt32 mFrames = 0;  // that each buffer in the memory has room for
};

/// Zeros in every buffer that has data.
void FillWithSilence(AudioBufferList& list);
