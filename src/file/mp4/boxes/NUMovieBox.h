#pragma once

#include <optional>
#include <vector>

#include "file/mp4/boxes/MP4PacketIndex.h"

class ByteWriter;

/// Makes the 'moov' box of a file with one audio track: collects what it must say while packets are written, and
/// serialises it once they are.
class NUMovieBox {
 public:
  /// What is known only when the file is finished.
  struct Movie {
    UInt32 time;             // of creation, in seconds since 1904
    UInt32 timeScale;        // units a second, of the movie's duration
    UInt64 duration;         // in these units
    UInt32 sampleRate;       // whole Hz
    UInt32 packetsPerChunk;  // at least 1
    ByteSpan sampleEntry;
    ByteSpan userData;  // a whole 'udta' box, or nothing
    /// Written as an edit list with the groups that make readers honour it.
    std::optional<AudioFilePacketTableInfo> gaplessInfo;
  };

  /// 0 for packets that differ in size.
  explicit NUMovieBox(UInt32 constantPacketSize) : mConstantPacketSize(constantPacketSize) {}

  void AddPacket(UInt64 offset, UInt32 size, UInt32 frames);
  /// For packets that were added before their length was known. Does nothing when they differ.
  void SetFramesPerPacket(UInt32 frames);
  const MP4PacketIndex& Packets() const { return mPackets; }
  /// The audio data was moved in the file.
  void MovePackets(SInt64 distance) { mPackets.Shift(distance); }
  UInt64 GetTotalFrames() const;
  /// Whether offsets and the header of the audio data need 64 bits.
  bool Needs64Bits() const;

  /// The whole box. Its size does not depend on where the packets lie, as long as Needs64Bits stays the same.
  std::vector<UInt8> Serialize(const Movie& movie) const;

 private:
  struct TimeToSampleEntry {
    UInt32 sampleCount;
    UInt32 sampleDelta;
  };

  void WriteSampleTable(ByteWriter& out, const Movie& movie) const;

  UInt32 mConstantPacketSize;
  MP4PacketIndex mPackets;
  std::vector<TimeToSampleEntry> mTimes;
};
