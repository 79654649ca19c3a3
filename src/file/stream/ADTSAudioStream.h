#pragma once

#include "bitstreams/ADTSPacket.h"
#include "file/stream/FrameStream.h"

/// Raw AAC. Packets are the frames without their headers.
class ADTSAudioStream final : public FrameStream {
 public:
  ADTSAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 7, .followers = 1, .canChangeFormat = false}) {}

  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32& outSize, bool& outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData) override;

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  void AnnounceFormat(const Frame& frame, ByteSpan bytes) override;
  bool AskDecoder(ByteSpan frame);
  OSStatus GetFormatListFromPackedHeader(UInt32& ioSize, void* outData) const;

  std::optional<ADTSPacketDesc> mFirst;  // all frames have the fixed part of its header
};
