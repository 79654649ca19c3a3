#include "music/PlaybackIterator.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"

namespace {

Float64 LoopStart(const TrackPicture& track) { return std::max(track.loopEnd - track.loop.loopDuration, 0.0); }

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

void PlaybackIterator::Seek(const TrackPicture& track, Float64 beat) {
  mEdit = track.edit;
  mLoops = 0;
  Float64 position = std::max(beat - track.offset, 0.0);
  const MusicEventPicture& events = *track.events;
  if (track.loop.loopDuration > 0 && !events.empty() && position > events.back().Time()) {
    // Behind the last event the next loop has begun, as far as the events are concerned.
    constexpr Float64 kMostLoops = 1LL << 53;  // that can be counted on from
    const Float64 loops =
        std::min(std::floor((position - events.back().Time()) / track.loop.loopDuration) + 1, kMostLoops);
    mLoops = SaturateTo<SInt64>(loops);
    if (MayRepeat(track, mLoops)) position = std::max(position - loops * track.loop.loopDuration, LoopStart(track));
  }
  mPosition = PositionOf(events, position);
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
