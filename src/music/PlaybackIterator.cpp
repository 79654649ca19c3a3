#include "music/PlaybackIterator.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"

namespace {

constexpr Float64 kMostLoops = 1LL << 53;  // that can be counted on from

/// The loop's end may be that of a note. What begins the loop must not be left out for it.
Float64 LoopStart(const TrackPicture& track) {
  return std::max(track.loopEnd - track.loop.loopDuration - kDurationError, 0.0);
}

bool MayRepeat(const TrackPicture& track, SInt64 loops) {
  return track.loop.numberOfLoops == 0 || loops < track.loop.numberOfLoops;
}

}  // namespace

void PlaybackIterator::Advance(const TrackPicture& track) {
  if (Current(track)) ++mPosition;
  if (track.loop.loopDuration == 0 || Current(track) || !MayRepeat(track, mLoops + 1)) return;
  ++mLoops;
  mPosition = PositionOf(*track.events, LoopStart(track));
}

void PlaybackIterator::AdvanceToSetting(const TrackPicture& track, Float64 beat) {
  const MusicEvent* next;
  do {
    const SInt64 loops = mLoops;
    Advance(track);
    if (mLoops != loops) SkipRepeatedLoops(track, beat);
    next = Current(track);
  } while (next && next->IsNote() && BeatOf(track, *next) <= beat);
}

/// From the start of a loop to that of the last whole one before the beat, which makes all settings again.
void PlaybackIterator::SkipRepeatedLoops(const TrackPicture& track, Float64 beat) {
  const MusicEvent* const first = Current(track);
  if (!first) return;
  Float64 more = std::floor((beat - BeatOf(track, *first)) / track.loop.loopDuration);
  if (track.loop.numberOfLoops != 0) more = std::min<Float64>(more, track.loop.numberOfLoops - 1 - mLoops);
  if (more > kMostLoops) {
    mPosition = track.events->size();  // loops so short never get there
  } else if (more > 1) {
    mLoops += static_cast<SInt64>(more) - 1;
  }
}

void PlaybackIterator::Seek(const TrackPicture& track, Float64 beat) {
  mEdit = track.edit;
  mLoops = 0;
  mPosition = 0;
  if (!(beat > track.offset)) return;
  const MusicEventPicture& events = *track.events;
  if (track.loop.loopDuration > 0 && !events.empty()) {
    SkipLoops(track, beat);
    if (mLoops > 0) mPosition = MayRepeat(track, mLoops) ? PositionOf(events, LoopStart(track)) : events.size();
  }
  // Beats are compared as they are played: the time that is left of the beat would be rounded.
  for (size_t end = events.size(); mPosition != end;) {
    const size_t middle = mPosition + (end - mPosition) / 2;
    BeatOf(track, events[middle]) < beat ? mPosition = middle + 1 : end = middle;
  }
}

/// To the first loop whose last event is not played before the beat.
void PlaybackIterator::SkipLoops(const TrackPicture& track, Float64 beat) {
  const MusicEvent& last = track.events->back();
  const Float64 loops = (beat - track.offset - last.Time()) / track.loop.loopDuration;
  // The quotient is rounded: it may be one too many or too few.
  mLoops = SaturateTo<SInt64>(std::clamp(std::floor(loops) - 1, 0.0, kMostLoops));
  for (int i = 0; i < 3 && BeatOf(track, last) < beat; ++i) ++mLoops;
}

void PlaybackIterator::SeekLastUntil(const TrackPicture& track, Float64 beat) {
  Seek(track, beat);
  const MusicEvent* const event = Current(track);
  if (event && BeatOf(track, *event) <= beat) return;
  if (event && mLoops > 0 && mPosition == PositionOf(*track.events, LoopStart(track))) {
    --mLoops;
    mPosition = track.events->size();
  }
  if (mPosition > 0) --mPosition;
}
