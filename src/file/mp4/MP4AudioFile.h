#pragma once

#include "file/AudioFileObject.h"
#include "file/mp4/MP4MetaData.h"
#include "file/mp4/boxes/MP4PacketProvider.h"
#include "file/mp4/boxes/NUMovieBox.h"

/// An MP4, M4A, 3GP or 3G2 file. An existing one is only read: one of its audio tracks at a time. A new one gets its
/// movie box, which says where the packets are, when it is closed.
class MP4AudioFile : public AudioFileObject {
 public:
  using AudioFileObject::AudioFileObject;

  void ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                   UInt32& ioPackets, void* buffer) override;
  void ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                      UInt32& ioPackets, void* buffer) override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  SInt64 GetNumBytes() override;
  SInt64 GetNumPackets() override { return static_cast<SInt64>(Packets().PacketCount()); }
  Float64 GetEstimatedDuration() override;
  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void SetMagicCookieData(UInt32 size, const void* data) override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;
  AudioFileValueInfo GetFormatListInfo() override;
  void GetFormatList(UInt32& ioSize, void* outItems) override;
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  void SetInfoDictionary(const HvQLDictionary& dictionary) override;
  AudioFileValueInfo GetSoundCheckDictionarySize() override;
  void GetSoundCheckDictionary(HvQLDictionary& dictionary) override;
  void SetSoundCheckDictionary(const HvQLDictionary& dictionary) override;
  std::optional<SInt32> GetSourceBitDepth() override;
  void SetSourceBitDepth(SInt32 depth) override;

 protected:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void CheckFilePosition(SInt64 position) override;
  void Close() override;
  // The packets tell both.
  void SetNumBytes(SInt64) override {}
  void SetNumPackets(SInt64) override {}

 private:
  struct Place {
    SInt64 position = 0;
    SInt64 size = 0;  // 0: there is none
  };
  struct Movie {
    std::vector<UInt8> bytes;
    MP4Box box;  // in the bytes
  };

  bool IsNew() const { return mMovieBox.has_value(); }
  const MP4PacketIndex& Packets() const { return IsNew() ? mMovieBox->Packets() : mTrack->Packets(); }
  SInt64 GetAudioByteCount() { return static_cast<SInt64>(Packets().ByteCount()); }
  UInt32 GetAudioBitRate();
  UInt32 IsBehindLastPacket();
  UInt32 GetIsOptimizedFile();
  AudioFilePacketTableInfo GetPacketTableInfo();
  void SetPacketTableInfo(const AudioFilePacketTableInfo& info);
  AudioFileValueInfo GetPacketTableInfoSize() { return {sizeof(AudioFilePacketTableInfo), CanWrite()}; }
  QLRef GetAlbumArtwork();
  void SetAlbumArtwork(QLDataRef artwork);
  AudioFileValueInfo GetAlbumArtworkSize() { return {sizeof(QLDataRef), CanWrite()}; }
  std::vector<AudioFormatListItem> MakeFormatList();
  const std::vector<UInt8>& MagicCookie() const { return IsNew() ? mMagicCookie : mTrack->GetMagicCookie(); }

  // Reading.
  void FindTopLevelBoxes();
  Movie ReadMovie();
  void UseAudioTrack(const MP4Box& movie, UInt32 index);
  void AddTrackFragments(MP4Parser_PacketProvider& track);
  std::optional<AudioFilePacketTableInfo> FindPacketTableInfo(const MP4Parser_PacketProvider& track,
                                                              const MP4Box& movie);
  std::optional<AudioFilePacketTableInfo> ReadLengthOfLastPacket(const MP4Parser_PacketProvider& track);
  void SelectAudioTrack(UInt32 index);
  UInt32 GetAudioTrackIndex() { return mTrackIndex; }
  UInt32 GetAudioTrackCount() { return mTrackCount; }

  // Writing.
  void SetReserveDuration(Float64 seconds);
  AudioFileValueInfo GetReserveDurationSize() { return {sizeof(Float64), CanWrite()}; }
  SInt64 CalculateDataOffset(Float64 seconds) const;
  void BeginAudioData(ByteSpan firstPacket);
  std::vector<UInt8> SerializeMovieBox() const;
  void WriteMovieBox();
  void MakeRoomForMovieBox(size_t size);

  std::optional<AudioFilePacketTableInfo> mPacketTableInfo;  // told by the file, or by the application

  // Of an existing file.
  std::optional<MP4Parser_PacketProvider> mTrack;
  UInt32 mTrackIndex = 0;
  UInt32 mTrackCount = 1;
  UInt32 mMajorBrand = 0;
  Place mMovie;
  Place mData;  // the first of the boxes with audio data
  std::vector<Place> mMovieFragments;

  // Of a new file.
  std::optional<NUMovieBox> mMovieBox;
  std::vector<UInt8> mMagicCookie;
  MP4MetaData mMetaData;
  Float64 mReserveDuration = 300;  // seconds for which the movie box fits before the audio data
  SInt32 mSourceBitDepth = 0;
};
