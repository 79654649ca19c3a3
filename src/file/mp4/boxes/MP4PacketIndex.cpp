/*
 * Maps packet numbers to file offsets and sizes. Sizes lie in one flat list with a running sum at
 * every 64th, and a chunk either points into that list or has one constant size. Packets are
 * numbered in the order in which they are added, whatever their offsets. A lookup finds the chunk
 * by binary search and adds the bytes before the packet to the chunk's offset. AddSizes has to
 * come before the AddSizedChunk that uses its sizes.
 */
#include "file/mp4/boxes/MP4PacketIndex.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <ranges>

#include "Sonorix/AudioFile.h"

/// Recordings have millions. A sum in a local variable is no store and load for each.
template <class SizeAt>
void MP4PacketIndex::PushSizes(size_t count, SizeAt sizeAt) {
  const size_t first = mSizes.size();
  mSizes.resize(first + count);
  UInt64 sum = mSizeSum;
  for (size_t i = 0; i < count; ++i) {
    // Counts from the start of the whole list, not of this call, so mSums[k] is the sum of the
    // first k * 64 sizes however they arrive.
    if ((first + i) % kSumInterval == 0) mSums.push_back(sum);
    sum += mSizes[first + i] = sizeAt(i);
  }
  mSizeSum = sum;
}

size_t MP4PacketIndex::AddSizes(ByteReader& sizes, size_t count, size_t stride) {
  const size_t first = mSizes.size();
  if (count == 0) return first;
  // The last size needs no full stride: 3 sizes at a stride of 12 take 2 * 12 + 4 = 28 bytes. A
  // count of 0 has left already, as count - 1 would wrap.
  const ByteSpan bytes = sizes.Bytes(UInt64{count - 1} * stride + 4);
  // Chunk::firstSize has only 32 bits.
  if (first + count > std::numeric_limits<UInt32>::max()) Throw(kMemoryFullError);
  PushSizes(count, [&](size_t i) { return LoadBig<UInt32>(&bytes[i * stride]); });
  return first;
}

void MP4PacketIndex::AddPacket(UInt64 offset, UInt32 size) {
  const size_t firstSize = mSizes.size();
  PushSizes(1, [&](size_t) { return size; });
  mLargestPacket = std::max(mLargestPacket, size);
  if (!mChunks.empty() && mChunks.back().packetSize == 0) {
    const Chunk& last = mChunks.back();
    const UInt64 packets = mPacketCount - last.firstPacket;
    // The packet joins if its size follows the chunk's sizes in the list and its bytes follow in
    // the file. A chunk at 100 with sizes 10 and 20 takes a packet at 130.
    if (last.firstSize + packets == firstSize && last.offset + BytesOf(last, packets) == offset) {
      mPacketCount++;
      mByteCount += size;
      return;
    }
  }
  Append({mPacketCount, offset, 0, static_cast<UInt32>(firstSize)}, 1, size);
}

void MP4PacketIndex::Shift(SInt64 distance) {
  for (Chunk& chunk : mChunks) chunk.offset += distance;
}

void MP4PacketIndex::AddChunk(UInt64 offset, UInt64 packets, UInt32 packetSize, UInt64 fileSize) {
  if (packetSize == 0 || offset > fileSize) return;
  // In a file of 1000 bytes, offset 900 and size 30 leave room for 100 / 30 = 3 packets.
  packets = std::min(packets, (fileSize - offset) / packetSize);
  if (packets > 0) mLargestPacket = std::max(mLargestPacket, packetSize);
  Append({mPacketCount, offset, packetSize, 0}, packets, packets * packetSize);
}

void MP4PacketIndex::AddSizedChunk(UInt64 offset, UInt64 packets, size_t firstSize, UInt64 fileSize) {
  if (offset > fileSize) return;
  UInt64 bytes = 0;
  UInt64 count = 0;
  UInt32 largest = mLargestPacket;
  for (; count < packets; ++count) {
    const UInt32 size = mSizes[firstSize + count];
    // The bytes so far never exceed fileSize - offset, so this cannot wrap.
    if (size > fileSize - offset - bytes) break;
    bytes += size;
    largest = std::max(largest, size);
  }
  mLargestPacket = largest;
  Append({mPacketCount, offset, 0, static_cast<UInt32>(firstSize)}, count, bytes);
}

void MP4PacketIndex::Append(const Chunk& chunk, UInt64 packets, UInt64 bytes) {
  // Dropping empty chunks keeps firstPacket strictly rising from chunk to chunk.
  if (packets == 0) return;
  mByteCount += bytes;
  mPacketCount += packets;
  mChunks.push_back(chunk);
}

UInt64 MP4PacketIndex::SumBefore(size_t size) const {
  // The end of the list may have no sum yet. After 128 sizes mSums has two entries, so
  // SumBefore(128) starts from mSums[1] and adds sizes 64 to 127.
  const size_t summed = std::min(size / kSumInterval, mSums.size() - 1);
  return std::accumulate(mSizes.begin() + summed * kSumInterval, mSizes.begin() + size, mSums[summed]);
}

UInt64 MP4PacketIndex::BytesOf(const Chunk& chunk, UInt64 packets) const {
  if (chunk.packetSize) return packets * chunk.packetSize;
  return SumBefore(chunk.firstSize + packets) - SumBefore(chunk.firstSize);
}

std::vector<MP4PacketIndex::Chunk>::const_iterator MP4PacketIndex::FindChunk(UInt64 packet) const {
  if (packet >= mPacketCount) Throw(kFileError_InvalidPacket);
  // The search gives the first chunk that starts behind the packet; the one before it holds the
  // packet. With chunks from 0, 10 and 25, packet 12 finds 25 and steps back to 10.
  return std::ranges::upper_bound(mChunks, packet, {}, &Chunk::firstPacket) - 1;
}

UInt64 MP4PacketIndex::PacketsIn(std::vector<Chunk>::const_iterator chunk) const {
  const auto next = chunk + 1;
  return (next == mChunks.end() ? mPacketCount : next->firstPacket) - chunk->firstPacket;
}

UInt32 MP4PacketIndex::SizeIn(const Chunk& chunk, UInt64 packet) const {
  return chunk.packetSize ? chunk.packetSize : mSizes[chunk.firstSize + (packet - chunk.firstPacket)];
}

MP4PacketIndex::Location MP4PacketIndex::Find(UInt64 packet) const {
  const Chunk& chunk = *FindChunk(packet);
  return {chunk.offset + BytesOf(chunk, packet - chunk.firstPacket), SizeIn(chunk, packet)};
}

UInt32 MP4PacketIndex::SizeOf(UInt64 packet) const { return SizeIn(*FindChunk(packet), packet); }

MP4PacketIndex::Run MP4PacketIndex::FindRun(UInt64 packet, UInt64 maximumPackets) const {
  constexpr UInt64 kMaximumBytes = std::numeric_limits<UInt32>::max();
  auto chunk = FindChunk(packet);
  UInt64 skipped = packet - chunk->firstPacket;
  Run run = {0, 0};
  while (run.packets < maximumPackets) {
    const UInt64 bytesSkipped = BytesOf(*chunk, skipped);
    const auto bytesOf = [&](UInt64 packets) { return BytesOf(*chunk, skipped + packets) - bytesSkipped; };
    const UInt64 whole = std::min(PacketsIn(chunk) - skipped, maximumPackets - run.packets);
    UInt64 fitting = whole;
    if (run.bytes + bytesOf(whole) > kMaximumBytes) {
      const auto counts = std::views::iota(UInt64{0}, whole);
      // Finds the first count that is too many and takes one less. A count of 0 still fits, so the
      // result cannot wrap. Of packets with 1,000,000,000 bytes each, 5 are too many and 4 remain.
      fitting = *std::ranges::partition_point(counts, [&](UInt64 packets) {
        return run.bytes + bytesOf(packets) <= kMaximumBytes;
      }) - 1;
    }
    run.packets += fitting;
    run.bytes += bytesOf(fitting);

    const UInt64 end = chunk->offset + BytesOf(*chunk, skipped + fitting);
    ++chunk;
    skipped = 0;
    if (fitting < whole || chunk == mChunks.end() || chunk->offset != end) break;
  }
  return run;
}

UInt64 MP4PacketIndex::FindOffset(UInt64 packet, UInt64 offset) const {
  if (packet >= mPacketCount) return mPacketCount;
  // Chunks are tried in turn because their offsets need not rise. Inside a chunk they never fall,
  // which the partition search relies on.
  for (auto chunk = FindChunk(packet); chunk != mChunks.end(); ++chunk) {
    const UInt64 packets = PacketsIn(chunk);
    const auto counts = std::views::iota(std::max(packet, chunk->firstPacket) - chunk->firstPacket, packets);
    const auto found = std::ranges::partition_point(
        counts, [&](UInt64 inChunk) { return chunk->offset + BytesOf(*chunk, inChunk) < offset; });
    if (found != counts.end()) return chunk->firstPacket + *found;
  }
  return mPacketCount;
}
