#include "music/MusicEventPicture.h"

#include <algorithm>

MusicEventPicture::MusicEventPicture(const MusicEventList& events, const MusicEventPicture* earlier, size_t sameEvents)
    : mSize(events.size()) {
  mBlocks.reserve((mSize + kBlock - 1) / kBlock);
  if (earlier) {
    const auto& blocks = earlier->mBlocks;
    mBlocks.assign(blocks.begin(), blocks.begin() + std::min({sameEvents, mSize, earlier->mSize}) / kBlock);
  }
  for (size_t start = mBlocks.size() * kBlock; start < mSize; start += kBlock) {
    const auto first = events.begin() + start;
    mBlocks.push_back(std::make_shared<const MusicEventList>(first, first + std::min(kBlock, mSize - start)));
  }
}
