#pragma once

#include "bitstreams/ADTSPacket.h"
#include "file/stream/FrameStream.h"

/// Raw AAC. Packets are the frames without their headers.
class ADTSAudioStream final : public FrameStream {
 public:
  ADTSAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 7, .followers = 1, .canChangeFormat = false}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  void AnnounceFormat(const Frame& frame, ByteSpan bytes) override;
  bool AskDecoder(ByteSpan frame);

  const PropertyRow* FindProperty(UInt32 id) const override;
  std::vector<UInt8> GetPackedCookie() const;
  std::vector<UInt8> GetPackedLayout() const;
  std::vector<AudioFormatListItem> GetPackedFormatList() const;

  std::optional<ADTSPacketDesc> mFirst;  // all frames have the fixed part of its header
};
