#pragma once

#include "file/stream/FrameStream.h"

/// MPEG audio of any layer.
class MP3AudioStream final : public FrameStream {
 public:
  MP3AudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 4, .followers = 2, .canChangeFormat = true}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  /// The first frame of many streams tells their length instead of sounding.
  bool ReadInformationFrame(const Frame& frame, ByteSpan bytes) override;
  OSStatus GetBitRate(UInt32& outBitRate) const override;

  UInt32 mBitRate = 0;  // of the whole stream, when it says so
};
