#pragma once

#include <limits>

#include "file/mp4/boxes/MP4HeaderBoxes.h"
#include "file/mp4/boxes/MP4PacketIndex.h"
#include "file/mp4/boxes/MP4SampleDescription.h"

/// A 'moof' box: the packets of a stretch of the movie.
struct MP4MovieFragment {
  UInt32 sequenceNumber = 0;
  std::vector<MP4Box> trackFragments;

  static MP4MovieFragment Read(const MP4Box& box);
};

/// The track that a 'traf' box belongs to; 0 when it cannot be read.
UInt32 ReadMP4TrackFragmentID(const MP4Box& box);

/// The movie's audio tracks, whole 'trak' boxes, in the order of the movie.
std::vector<MP4Box> FindMP4AudioTracks(const MP4Box& movie);

/// One track of a movie: how it is coded and where its packets are. The packets of movie fragments follow those
/// of the track itself.
class MP4Parser_PacketProvider {
 public:
  static constexpr UInt64 kUnknownFileSize = std::numeric_limits<SInt64>::max();

  /// Reads a 'trak' box, which need not outlive the provider. Throws a status when the track is damaged. Of a
  /// track that is no audio only type and ID are read. Packets that the file is too short for are left out.
  explicit MP4Parser_PacketProvider(const MP4Box& track, UInt64 fileSize = kUnknownFileSize);

  UInt32 GetTrackType() const { return mTrackType; }
  UInt32 GetTrackID() const { return mTrackID; }
  const AudioStreamBasicDescription& GetASBD() const { return mDescription.format; }
  const std::vector<UInt8>& GetMagicCookie() const { return mDescription.magicCookie; }
  /// 0 when the format has none.
  UInt32 GetChannelLayoutTag() const { return mDescription.channelLayoutTag; }
  SInt32 GetSourceBitDepth() const { return mDescription.sourceBitDepth; }

  UInt64 GetNumPackets() const { return mPackets.PacketCount(); }
  UInt64 GetNumBytes() const { return mPackets.ByteCount(); }
  UInt32 GetMaximumPacketSize() const { return mPackets.LargestPacket(); }
  /// Where the first packet lies in the file; 0 without packets.
  UInt64 GetDataOffset() const { return GetNumPackets() ? mPackets.Find(0).offset : 0; }
  const MP4PacketIndex& Packets() const { return mPackets; }

  UInt64 GetTotalFrames() const;
  Float64 GetDurationInSeconds() const;
  /// Priming and remainder, when the track's edit list tells them.
  bool GetPacketTableInfo(AudioFilePacketTableInfo& info, UInt32 movieTimeScale) const;

  /// Adds the packets of a 'traf' box, as far as it can be read. Its offsets count from the position of the
  /// 'moof' box around it, unless it says otherwise.
  void AddTrackFragment(const MP4Box& trackFragment, UInt64 movieFragmentPosition);

 private:
  void ReadSampleTable(ByteSpan sampleTable);
  void ReadChunks(ByteSpan sampleTable, UInt64 packetCount);

  UInt64 mFileSize;
  UInt32 mTrackType = 0;
  UInt32 mTrackID = 0;
  MP4SampleDescription mDescription;
  MP4PacketIndex mPackets;
  UInt32 mConstantPacketSize = 0;
  UInt64 mTimedFrames = 0;  // as the times of the packets say
  std::optional<MP4EditListBox> mGaplessEdit;
};
