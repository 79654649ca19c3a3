#pragma once

#include "music/MusicEvent.h"

/// How many events at both ends of a track an edit leaves as they are. Those at the end also stay where they are.
struct UntouchedEvents {
  size_t atStart = 0;
  size_t atEnd = 0;
};

/// A list of events that never changes. It shares with an earlier one what both have at their ends, so that a long
/// track can change event by event while it is being played.
class MusicEventPicture {
 public:
  /// Since the earlier picture, if there is one, so many events were not touched.
  MusicEventPicture(const MusicEventList& events, const MusicEventPicture* earlier, UntouchedEvents untouched);

  size_t size() const { return mSize; }
  bool empty() const { return mSize == 0; }
  const MusicEvent& operator[](size_t index) const { return (*mBlocks[index / kBlock])[index % kBlock]; }
  const MusicEvent& back() const { return (*this)[mSize - 1]; }

 private:
  static constexpr size_t kBlock = 256;

  std::vector<std::shared_ptr<const MusicEventList>> mBlocks;
  size_t mSize;
};
