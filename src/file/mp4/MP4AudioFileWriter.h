#pragma once

#include "file/mp4/MP4AudioFile.h"
#include "file/mp4/MP4MetaData.h"
#include "file/mp4/boxes/NUMovieBox.h"

/// A new file. It gets its movie box, which says where the packets are, when it is closed; until then it can be read
/// all the same.
class MP4AudioFileWriter final : public MP4AudioFile {
 public:
  using MP4AudioFile::MP4AudioFile;

  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  SInt64 GetNumBytes() override { return GetAudioByteCount(); }
  Float64 GetEstimatedDuration() override { return GetSeconds(); }
  void SetMagicCookieData(UInt32 size, const void* data) override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  void SetInfoDictionary(const HvQLDictionary& dictionary) override;
  AudioFileValueInfo GetSoundCheckDictionarySize() override {
    return {sizeof(QLDictionaryRef), mFileType == kFileType_M4A};
  }
  void GetSoundCheckDictionary(HvQLDictionary&) override { Throw(kFileError_InvalidFile); }
  void SetSoundCheckDictionary(const HvQLDictionary& dictionary) override;
  std::optional<SInt32> GetSourceBitDepth() override { return mSourceBitDepth; }
  void SetSourceBitDepth(SInt32 depth) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void CheckFilePosition(SInt64 position) override;
  void Close() override;
  const MP4PacketIndex& Packets() const override { return mMovieBox->Packets(); }
  const std::vector<UInt8>& MagicCookie() const override { return mMagicCookie; }
  Float64 GetSeconds() override;

  AudioFilePacketTableInfo GetPacketTableInfo();
  void SetPacketTableInfo(const AudioFilePacketTableInfo& info);
  QLRef GetAlbumArtwork();
  void SetAlbumArtwork(QLDataRef artwork);
  UInt32 GetAudioTrackCount() { return 1; }
  UInt32 GetAudioTrackIndex() { return 0; }
  void RefuseAudioTrack(UInt32) { Throw(kFileError_UnsupportedOperation); }
  void SetReserveDuration(Float64 seconds);

  SInt64 CalculateDataOffset(Float64 seconds) const;
  void MakeAC3Cookie(ByteSpan packet);
  void BeginAudioData(ByteSpan firstPacket);
  void CheckMagicCookie() const;
  std::vector<UInt8> SerializeMovieBox() const;
  void WriteMovieBox();
  void MakeRoomForMovieBox(size_t size);

  std::optional<NUMovieBox> mMovieBox;
  std::vector<UInt8> mMagicCookie;
  std::optional<AudioFilePacketTableInfo> mPacketTableInfo;  // when the application tells it
  MP4MetaData mMetaData;
  Float64 mReserveDuration = 300;  // seconds for which the movie box fits before the audio data
  SInt32 mSourceBitDepth = 0;
};
