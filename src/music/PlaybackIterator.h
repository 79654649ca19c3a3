#pragma once

#include <algorithm>

#include "music/SequenceTrack.h"

/// A player's place in a track that it plays with its loops. The picture may be another one at each call.
class PlaybackIterator {
 public:
  /// Null at the end.
  const MusicEvent* Current(const TrackPicture& track) const {
    return mPosition < track.events->size() ? &(*track.events)[mPosition] : nullptr;
  }
  /// When an event is played this time.
  Float64 BeatOf(const TrackPicture& track, const MusicEvent& event) const {
    return event.Time() + track.offset + track.loop.loopDuration * static_cast<Float64>(mLoops);
  }

  /// To the next event, which may be the first of the loop.
  void Advance(const TrackPicture& track);
  /// To the first event that is played at a beat or after it.
  void Seek(const TrackPicture& track, Float64 beat);
  /// To the last event that is played at a beat or before it, or to the first one.
  void SeekLastUntil(const TrackPicture& track, Float64 beat);
  /// Whether the track was edited since the last search.
  bool IsOutdated(const TrackPicture& track) const { return track.edit != mEdit; }
  void SeekIfEdited(const TrackPicture& track, Float64 beat) {
    if (IsOutdated(track)) Seek(track, beat);
  }

 private:
  void SkipLoops(const TrackPicture& track, Float64 beat);

  size_t mPosition = 0;
  SInt64 mLoops = 0;  // completed
  UInt32 mEdit = 0;
};

/// Calls the function with the events from the iterator's place to a beat, and when each is played. A loop that is
/// repeated more often comes only for its last time: the others leave no settings behind.
template <class Function>
void ForEventsUntil(const TrackPicture& track, PlaybackIterator iterator, Float64 beat, Function&& function) {
  const auto nextBeat = [&] { return iterator.BeatOf(track, *iterator.Current(track)); };
  const auto isDue = [&] { return iterator.Current(track) && nextBeat() <= beat; };
  const auto playOnce = [&] {
    for (size_t left = track.events->size(); left != 0 && isDue(); --left, iterator.Advance(track)) {
      function(*iterator.Current(track), nextBeat());
    }
  };
  playOnce();
  if (!isDue()) return;
  iterator.Seek(track, std::max(nextBeat(), beat - track.loop.loopDuration));
  playOnce();
}
