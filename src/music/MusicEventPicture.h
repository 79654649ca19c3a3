#pragma once

#include "music/MusicEvent.h"

/// A list of events that never changes. It shares with an earlier one what both have at their starts, so that a long
/// track can grow event by event while it is being played.
class MusicEventPicture {
 public:
  /// The first events are those of the earlier picture, if there is one.
  MusicEventPicture(const MusicEventList& events, const MusicEventPicture* earlier, size_t sameEvents);

  size_t size() const { return mSize; }
  bool empty() const { return mSize == 0; }
  const MusicEvent& operator[](size_t index) const { return (*mBlocks[index / kBlock])[index % kBlock]; }
  const MusicEvent& back() const { return (*this)[mSize - 1]; }

 private:
  static constexpr size_t kBlock = 256;

  std::vector<std::shared_ptr<const MusicEventList>> mBlocks;
  size_t mSize;
};
