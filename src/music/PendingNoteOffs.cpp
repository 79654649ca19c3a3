#include "music/PendingNoteOffs.h"

#include <algorithm>
#include <functional>

void PendingNoteOffs::Add(const NoteOff& noteOff) {
  mNoteOffs.insert(std::ranges::lower_bound(mNoteOffs, noteOff.beat, std::greater(), &NoteOff::beat), noteOff);
}

NoteOff PendingNoteOffs::TakeFirst() {
  const NoteOff first = mNoteOffs.back();
  mNoteOffs.pop_back();
  return first;
}
