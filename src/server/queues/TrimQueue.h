#pragma once

#include <deque>

#include "Sonorix/SonorixBase.h"

/// Which of the frames that come out of the decoder are to be heard. Decoders give the frames of a buffer later and in
/// other portions than they took it, so that the frames are counted across buffers.
class TrimQueue {
 public:
  /// For the next buffer that the decoder takes. A buffer with fewer frames than are to be cut stays whole.
  void Add(UInt32 bufferFrames, UInt32 trimAtStart, UInt32 trimAtEnd);
  void Clear() { mRuns.clear(); }

  /// Cuts the next decoded frames, in place: buffers move on or shrink. Says how many are left, and how many went at
  /// the front.
  UInt32 Trim(AudioBufferList& audio, UInt32 frames, UInt32 bytesPerFrame, UInt32& outCutInFront);

 private:
  struct Run {
    bool keep;
    UInt64 frames;
  };
  void Append(bool keep, UInt32 frames);

  std::deque<Run> mRuns;
};
