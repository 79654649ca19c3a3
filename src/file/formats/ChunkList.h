#pragma once

#include <optional>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// A chunk: identifier, size, data, and a zero byte where the next chunk would start at an odd position. Wide chunks
/// have 64-bit sizes and start anywhere.
struct ChunkInfo {
  static constexpr UInt32 kHeaderSize = 8;
  static constexpr UInt32 kWideHeaderSize = 12;

  OSType id;
  UInt64 size;    // with the header, without the pad byte
  SInt64 offset;  // of the header in the file
  UInt32 headerSize = kHeaderSize;

  UInt64 DataSize() const { return size - headerSize; }
  SInt64 DataOffset() const { return offset + headerSize; }
  bool HasPadByte() const { return headerSize == kHeaderSize && size & 1; }
  /// Where the next chunk starts.
  SInt64 End() const { return offset + static_cast<SInt64>(size + HasPadByte()); }
};

/// The chunks of a file in the order in which they lie there. A plain value: edits are planned in a copy. Some chunks
/// are filler, which others may take.
class ChunkList {
 public:
  ChunkList(OSType fillerID, UInt32 headerSize) : mFillerID(fillerID), mHeaderSize(headerSize) {}

  auto begin() { return mChunks.begin(); }
  auto end() { return mChunks.end(); }
  auto begin() const { return mChunks.begin(); }
  auto end() const { return mChunks.end(); }
  size_t size() const { return mChunks.size(); }
  bool empty() const { return mChunks.empty(); }
  ChunkInfo& front() { return mChunks.front(); }
  const ChunkInfo& front() const { return mChunks.front(); }
  ChunkInfo& back() { return mChunks.back(); }
  const ChunkInfo& back() const { return mChunks.back(); }
  ChunkInfo& operator[](size_t index) { return mChunks[index]; }
  const ChunkInfo& operator[](size_t index) const { return mChunks[index]; }
  void push_back(const ChunkInfo& chunk) { mChunks.push_back(chunk); }
  void clear() { mChunks.clear(); }

  /// The index-th chunk with an ID.
  std::optional<size_t> Find(OSType id, UInt32 index = 0) const;
  bool IsFiller(const ChunkInfo& chunk) const { return chunk.id == mFillerID; }

  ChunkInfo MakeChunk(OSType id, UInt64 dataSize, SInt64 offset) const {
    return {id, mHeaderSize + dataSize, offset, mHeaderSize};
  }
  /// A range of the file as filler.
  ChunkInfo MakeFiller(SInt64 start, SInt64 end) const {
    return {mFillerID, static_cast<UInt64>(end - start), start, mHeaderSize};
  }

  /// Turns a chunk into filler, in one with the filler around it.
  void Free(size_t index);
  /// The smallest filler that a chunk of that size fits into; the rest must be filler again.
  std::optional<size_t> FindRoom(UInt64 size) const;
  /// Puts a chunk at the start of a filler.
  void Take(size_t filler, const ChunkInfo& chunk);

 private:
  std::vector<ChunkInfo> mChunks;
  OSType mFillerID;
  UInt32 mHeaderSize;
};
