/*
 * Plans in memory alone where chunks go: freed chunks become filler, and filler that is taken is
 * split into the new chunk and the rest.
 */
#include "file/formats/ChunkList.h"

std::optional<size_t> ChunkList::Find(OSType id, UInt32 index) const {
  for (size_t i = 0; i < mChunks.size(); ++i) {
    if (mChunks[i].id == id && index-- == 0) return i;
  }
  return std::nullopt;
}

void ChunkList::Free(size_t index) {
  mChunks[index].id = mFillerID;
  std::vector<ChunkInfo> joined;
  for (size_t i = 0; i < mChunks.size(); ++i) {
    const bool isFiller = IsFiller(mChunks[i]);
    if (!isFiller || joined.empty() || !IsFiller(joined.back())) joined.push_back(mChunks[i]);
    // Each reaches up to the next chunk.
    const SInt64 end = i + 1 < mChunks.size() ? mChunks[i + 1].offset : mChunks[i].End();
    // This takes in pad bytes and gaps: an 11-byte chunk at 100, freed in front of one at 112,
    // becomes 12 bytes of filler.
    if (isFiller) joined.back().size = end - joined.back().offset;
  }
  mChunks = std::move(joined);
}

std::optional<size_t> ChunkList::FindRoom(UInt64 size) const {
  std::optional<size_t> best;
  for (size_t i = 0; i < mChunks.size(); ++i) {
    const ChunkInfo& chunk = mChunks[i];
    // The rest needs more than a header: with 8-byte headers, 100 bytes fit into 100 or 109, but
    // not into 105.
    const bool fits = IsFiller(chunk) && (chunk.size == size || chunk.size > size + mHeaderSize);
    if (fits && (!best || chunk.size < mChunks[*best].size)) best = i;
  }
  return best;
}

void ChunkList::Take(size_t filler, const ChunkInfo& chunk) {
  const SInt64 end = mChunks[filler].End();
  if (chunk.End() < end) {
    mChunks[filler] = MakeFiller(chunk.End(), end);
    mChunks.insert(mChunks.begin() + static_cast<SInt64>(filler), chunk);
  } else {
    mChunks[filler] = chunk;
  }
}
