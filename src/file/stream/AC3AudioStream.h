/*
 * Sets FrameStream up for AC-3, with a 10-byte header, two followers and a format that may change,
 * and supplies the frame and tag recognition.
 */
#pragma once

#include "file/stream/FrameStream.h"

/// AC-3 frames, in natural or exchanged byte order.
class AC3AudioStream final : public FrameStream {
 public:
  AC3AudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 10, .followers = 2, .canChangeFormat = true}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  UInt32 GetTagSize(ByteSpan bytes) const override;
};
