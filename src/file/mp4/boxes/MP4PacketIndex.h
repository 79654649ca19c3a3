#pragma once

#include <vector>

#include "utility/ByteReader.h"

/// Where the packets of a track lie in the file. Packets are kept in chunks: runs that lie back to back. Finding
/// one costs a search among the chunks, whatever their size.
class MP4PacketIndex {
 public:
  struct Location {
    UInt64 offset;  // in the file
    UInt32 size;
  };
  struct Run {
    UInt64 packets;
    UInt64 bytes;
  };

  UInt64 PacketCount() const { return mPacketCount; }
  UInt64 ByteCount() const { return mByteCount; }
  UInt32 LargestPacket() const { return mLargestPacket; }

  /// Keeps the sizes of packets for chunks added later; the result names the first of them.
  size_t AddSizes(ByteReader& sizes, size_t count, size_t stride = 4);
  /// Appends one packet. Packets that lie back to back share a chunk.
  void AddPacket(UInt64 offset, UInt32 size);
  /// Moves all packets.
  void Shift(SInt64 distance);
  /// Appends a chunk of packets of one size. Packets that would pass the end of the file are left out.
  void AddChunk(UInt64 offset, UInt64 packets, UInt32 packetSize, UInt64 fileSize);
  /// The same with sizes from AddSizes.
  void AddSizedChunk(UInt64 offset, UInt64 packets, size_t firstSize, UInt64 fileSize);
  void ReserveChunks(size_t count) { mChunks.reserve(mChunks.size() + count); }

  /// Throws 'pck?' for an index beyond the packets.
  Location Find(UInt64 packet) const;
  /// The same without the offset, which costs more.
  UInt32 SizeOf(UInt64 packet) const;
  /// The packets from one on that lie back to back: at most that many, and below 4 GB.
  Run FindRun(UInt64 packet, UInt64 maximumPackets) const;
  /// The first packet at or after another that starts at or behind an offset; the packet count when there is none.
  UInt64 FindOffset(UInt64 packet, UInt64 offset) const;

 private:
  struct Chunk {
    UInt64 firstPacket;
    UInt64 offset;
    UInt32 packetSize;  // 0: the sizes differ
    UInt32 firstSize;
  };
  static constexpr size_t kSumInterval = 64;

  std::vector<Chunk>::const_iterator FindChunk(UInt64 packet) const;
  UInt64 PacketsIn(std::vector<Chunk>::const_iterator chunk) const;
  UInt32 SizeIn(const Chunk& chunk, UInt64 packet) const;
  /// Bytes of the first packets of a chunk.
  UInt64 BytesOf(const Chunk& chunk, UInt64 packets) const;
  UInt64 SumBefore(size_t size) const;
  template <class SizeAt>
  void PushSizes(size_t count, SizeAt sizeAt);
  void Append(const Chunk& chunk, UInt64 packets, UInt64 bytes);

  std::vector<Chunk> mChunks;  // none is empty
  std::vector<UInt32> mSizes;
  std::vector<UInt64> mSums;  // of the sizes before every kSumInterval-th
  UInt64 mSizeSum = 0;
  UInt64 mPacketCount = 0;
  UInt64 mByteCount = 0;
  UInt32 mLargestPacket = 0;
};
