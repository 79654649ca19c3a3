#pragma once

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
  /// The same for somebody who only wants the settings until a beat: leaves out notes and loops that are repeated.
  void AdvanceToSetting(const TrackPicture& track, Float64 beat);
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
  void SkipRepeatedLoops(const TrackPicture& track, Float64 beat);
  void SkipLoops(const TrackPicture& track, Float64 beat);

  size_t mPosition = 0;
  SInt64 mLoops = 0;  // completed
  UInt32 mEdit = 0;
};

/// Calls the function with the settings from the iterator's place until a beat, and when each is made.
template <class Function>
void ForSettingsUntil(const TrackPicture& track, PlaybackIterator iterator, Float64 beat, Function&& function) {
  for (; const MusicEvent* const event = iterator.Current(track); iterator.AdvanceToSetting(track, beat)) {
    const Float64 eventBeat = iterator.BeatOf(track, *event);
    if (eventBeat > beat) return;
    if (!event->IsNote()) function(*event, eventBeat);
  }
}
