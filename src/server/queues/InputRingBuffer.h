#pragma once

#include <vector>

#include "utility/AudioRingBuffer.h"
#include "utility/HvBufferList.h"

/// What a queue has recorded and not yet encoded. The I/O thread stores, the converter thread reads in place.
class InputRingBuffer final : public AudioRingBuffer {
 public:
  explicit InputRingBuffer(const HvStreamBasicDescription& format);

  /// For the I/O thread: stores a cycle but for its first frames. What comes first after a restart begins the timeline.
  void StoreCycle(const AudioBufferList& list, UInt32 skipped, UInt32 frames, SInt64 sampleTime);
  /// For any thread: frames that were not read yet.
  SInt64 FramesWaiting() const;

  /// For the converter thread: shows up to so many frames in the list, and says how many. What was overwritten before
  /// it could be read comes as silence.
  UInt32 FetchPtrs(UInt32 frames, AudioBufferList& outList, bool& outIsSilence);

  /// Forgets everything. Only while nobody stores or reads.
  void Restart();
  /// What is stored next follows what was stored last, however late it comes. Only while nobody stores.
  void SkipGap() { mSkipsGap = true; }

 private:
  const UInt32 mBuffers;
  const UInt32 mChannelsPerBuffer;
  std::vector<UInt8> mSilence;
  BufferListStorage mRest;            // of a cycle
  std::atomic<SInt64> mReadPosition;  // none before the first frame
  // Of the I/O thread.
  bool mSkipsGap = false;
  SInt64 mSkipped = 0;  // frames, in all gaps
};
