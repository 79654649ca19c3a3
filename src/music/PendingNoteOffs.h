#pragma once

#include <vector>

#include "music/MusicEvent.h"

/// The end of a note that sounds: of a MIDI note or, for an instrument unit, of an extended one.
struct NoteOff {
  Float64 beat;
  size_t track;  // that started the note
  bool isExtended;
  union {
    MIDINoteMessage note;  // with velocity 0
    struct {
      UInt32 group;
      NoteInstanceID instance;
    } extended;
  };
};

/// The ends of the notes that sound, in the order of their beats and then of their starts. Takes memory only when it
/// is made.
class PendingNoteOffs {
 public:
  static constexpr size_t kMost = 2048;

  PendingNoteOffs() { mNoteOffs.reserve(kMost); }

  bool IsEmpty() const { return mNoteOffs.empty(); }
  /// Then the first one has to go before the next comes.
  bool IsFull() const { return mNoteOffs.size() == kMost; }
  bool HasOneBefore(Float64 beat) const { return !IsEmpty() && mNoteOffs.back().beat < beat; }

  void Add(const NoteOff& noteOff);
  NoteOff TakeFirst();
  /// Calls the function with each of a track, and forgets those for which it returns true.
  template <class Function>
  void TakeTrack(size_t track, Function&& function);

 private:
  std::vector<NoteOff> mNoteOffs;  // the first one last
};

template <class Function>
void PendingNoteOffs::TakeTrack(size_t track, Function&& function) {
  std::erase_if(mNoteOffs, [&](const NoteOff& noteOff) { return noteOff.track == track && function(noteOff); });
}
