#include "music/TrackIterator.h"

#include <algorithm>
#include <cmath>

SequenceTrack& TrackIterator::Track() const {
  SequenceTrack* track = SequenceTrack::FromRef(mTrack);
  if (!track) Throw(kParameterError);
  return *track;
}

bool TrackIterator::NextEvent() {
  if (!Current()) return false;
  ++mPosition;
  return true;
}

bool TrackIterator::PreviousEvent() {
  if (!HasPrevious()) return false;
  mPosition = std::min(mPosition, Events().size()) - 1;
  return true;
}

void TrackIterator::SetEventTime(Float64 time) {
  if (!std::isfinite(time)) Throw(kParameterError);
  if (Current()) Track().SetEventTime(mPosition, time);
}

void TrackIterator::DeleteEvent() {
  if (!Current()) return;
  Track().Edit([&](MusicEventList& events) { events.erase(events.begin() + mPosition); }, {.atStart = mPosition});
}

void TrackIterator::SetEventInfo(UInt32 kind, const void* data) {
  const MusicEvent* current = Current();
  if (!current) Throw(kMusicError_EndOfTrack);
  const MusicEvent changed(kind, current->Time(), data);
  Track().Edit([&](MusicEventList& events) { events[mPosition] = changed; },
               {mPosition, Events().size() - mPosition - 1});
}
