#pragma once

#include "file/mp4/MP4AudioFile.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/boxes/MP4PacketProvider.h"

/// A file that exists: one of its audio tracks at a time.
class MP4AudioFileReader final : public MP4AudioFile {
 public:
  using MP4AudioFile::MP4AudioFile;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  SInt64 GetNumBytes() override;
  Float64 GetEstimatedDuration() override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  AudioFileValueInfo GetSoundCheckDictionarySize() override { return {sizeof(QLDictionaryRef), false}; }
  void GetSoundCheckDictionary(HvQLDictionary& dictionary) override;
  std::optional<SInt32> GetSourceBitDepth() override { return mTrack->GetSourceBitDepth(); }

 private:
  struct Place {
    SInt64 position = 0;
    SInt64 size = 0;  // 0: there is none
  };
  struct Movie {
    std::vector<UInt8> bytes;
    MP4Box box;  // in the bytes
  };

  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override {
    return IsFormatForMP4FileType(mFileType, format.formatID);
  }
  void OpenFromDataSource() override;
  const MP4PacketIndex& Packets() const override { return mTrack->Packets(); }
  const std::vector<UInt8>& MagicCookie() const override { return mTrack->GetMagicCookie(); }
  Float64 GetSeconds() override { return mTrack->GetDurationInSeconds(); }

  UInt32 GetIsOptimizedFile();
  AudioFilePacketTableInfo GetPacketTableInfo();
  QLRef GetAlbumArtwork();
  void SelectAudioTrack(UInt32 index);
  /// Only new files have it.
  AudioFileValueInfo DescribeReserveDuration() { return {sizeof(Float64), false}; }

  void FindTopLevelBoxes();
  Movie ReadMovie();
  void UseAudioTrack(const MP4Box& movie, UInt32 index);
  void AddTrackFragments(MP4Parser_PacketProvider& track);
  std::optional<AudioFilePacketTableInfo> FindPacketTableInfo(const MP4Parser_PacketProvider& track,
                                                              const MP4Box& movie);
  std::optional<AudioFilePacketTableInfo> ReadLengthOfLastPacket(const MP4Parser_PacketProvider& track);

  std::optional<MP4Parser_PacketProvider> mTrack;
  std::optional<AudioFilePacketTableInfo> mPacketTableInfo;  // when the file tells it
  UInt32 mTrackIndex = 0;
  UInt32 mTrackCount = 1;
  UInt32 mMajorBrand = 0;
  Place mMovie;
  Place mData;  // the first of the boxes with audio data
  std::vector<Place> mMovieFragments;
};
