#include "music/MusicEventPicture.h"

#include <algorithm>

MusicEventPicture::MusicEventPicture(const MusicEventList& events, const MusicEventPicture* earlier,
                                     UntouchedEvents untouched)
    : mSize(events.size()) {
  mBlocks.reserve((mSize + kBlock - 1) / kBlock);
  const size_t sameAtStart = earlier ? std::min({untouched.atStart, mSize, earlier->mSize}) : 0;
  const size_t sameFrom = earlier && mSize == earlier->mSize ? mSize - std::min(untouched.atEnd, mSize) : mSize;
  for (size_t start = 0; start < mSize; start += kBlock) {
    if (start + kBlock <= sameAtStart || start >= sameFrom) {
      mBlocks.push_back(earlier->mBlocks[start / kBlock]);
      continue;
    }
    const auto first = events.begin() + start;
    mBlocks.push_back(std::make_shared<const MusicEventList>(first, first + std::min(kBlock, mSize - start)));
  }
}
