#pragma once

#include "file/AudioFileObject.h"
#include "file/mp4/boxes/MP4PacketIndex.h"

/// What MP4, M4A, 3GP and 3G2 files that are read and those that are written have in common: their packets, and all
/// that follows from them.
class MP4AudioFile : public AudioFileObject {
 public:
  using AudioFileObject::AudioFileObject;

  void ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                   UInt32& ioPackets, void* buffer) override;
  void ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                      UInt32& ioPackets, void* buffer) override;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  SInt64 GetNumPackets() override { return static_cast<SInt64>(Packets().PacketCount()); }
  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;
  AudioFileValueInfo GetFormatListInfo() override;
  void GetFormatList(UInt32& ioSize, void* outItems) override;

 protected:
  virtual const MP4PacketIndex& Packets() const = 0;
  /// Empty until a new file is given one.
  virtual const std::vector<UInt8>& MagicCookie() const = 0;
  /// Of all packets.
  virtual Float64 GetSeconds() = 0;

  SInt64 GetAudioByteCount() { return static_cast<SInt64>(Packets().ByteCount()); }
  // The packets tell both.
  void SetNumBytes(SInt64) override {}
  void SetNumPackets(SInt64) override {}

  UInt32 mLayoutTag = 0;  // where the file tells it

 private:
  const std::vector<UInt8>& RequireMagicCookie() const;
  std::vector<AudioFormatListItem> MakeFormatList();
  UInt32 GetAudioBitRate();
  UInt32 IsBehindLastPacket();
};
