#pragma once

#include "file/mp4/boxes/MP4PacketProvider.h"
#include "file/stream/AudioFileStreamObject.h"

/// MPEG-4 files of all kinds, when the movie's description comes before its data. Movie fragments add packets as
/// they arrive. Boxes that tell nothing of the sound track are passed over, never kept.
class MP4AudioStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

  OSStatus Seek(SInt64 packet, SInt64& outByteOffset, UInt32& outFlags) override;

 private:
  bool ParseHeader() override;
  bool GeneratePackets() override;
  bool HandleDiscontinuity() override;
  std::optional<PacketInfo> GetPacketInfo(SInt64 packet) const override;
  // Other tracks lie between the packets.
  SInt64 GetDataEnd() const override { return -1; }
  bool PacketsFollowEachOther() const override { return false; }

  struct Box {
    UInt32 type;
    UInt32 headerSize;
    SInt64 end;  // in the stream
  };
  std::optional<Box> PeekBox();
  std::optional<MP4Box> PeekWhole(const Box& box);
  void MoveTo(SInt64 position);

  bool ReadFileType();
  bool FindMediaData();
  bool ReadMovie();
  bool ReadTrack(const Box& box);
  void AnnounceTrack();
  void FinishMovie();
  void ReadFragment(const MP4Box& box);
  void UpdateCounts();
  void AnnounceDataOffset();

  SInt64 mStart = -1;  // of the file in the stream
  UInt32 mMajorBrand = 0;
  SInt64 mNextBox = 0;
  SInt64 mMovieEnd = 0;  // while the boxes of the movie are read
  UInt32 mMovieTimeScale = 0;
  std::optional<MP4Parser_PacketProvider> mTrack;
  std::optional<AudioFilePacketTableInfo> mGapless;
  UInt32 mLastFragment = 0;
  UInt64 mPacketsBeforeData = UINT64_MAX;  // known when the last media data began
  bool mInMediaData = false;
};
