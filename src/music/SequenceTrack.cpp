#include "music/SequenceTrack.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "music/Sequence.h"

namespace {

void Delay(std::span<MusicEvent> events, Float64 beats) {
  for (MusicEvent& event : events) event.SetTime(event.Time() + beats);
}

void CheckTimes(std::initializer_list<Float64> times) {
  if (!std::ranges::all_of(times, [](Float64 time) { return std::isfinite(time); })) Throw(kParameterError);
}

}  // namespace

// Settings

void SequenceTrack::SetDestination(AUNode node) {
  mSequence.PrepareForChange();
  mNode = node;
  mEndpoint = nullptr;
}

void SequenceTrack::SetDestination(MIDIEndpointRef endpoint) {
  mSequence.PrepareForChange();
  mNode = kNoNode;
  mEndpoint = endpoint;
}

void SequenceTrack::SetLoopInfo(const MusicTrackLoopInfo& info) {
  CheckTimes({info.loopDuration});
  if (info.loopDuration < 0) Throw(kParameterError);
  mLoop = info;
  SetLoopEnd(0);
}

void SequenceTrack::SetLoopEnd(Float64 loopEnd) {
  mLoopEnd = loopEnd;
  SettingsChanged();
}

void SequenceTrack::SetOffset(Float64 offset) {
  CheckTimes({offset});
  mOffset = offset;
  SettingsChanged();
}

Float64 SequenceTrack::Length() const {
  if (mEventsEndEdit != mEdits) {
    mEventsEnd = 0;
    for (const MusicEvent& event : mEvents) mEventsEnd = std::max(mEventsEnd, event.End());
    mEventsEndEdit = mEdits;
  }
  return std::max(mLength, mEventsEnd);
}

void SequenceTrack::SetLength(Float64 length) {
  CheckTimes({length});
  mLength = length;
  SetLoopEnd(0);
}

void SequenceTrack::SetAutomation(bool isAutomation) {
  const auto isParameter = [](const MusicEvent& event) { return event.Kind() == kMusicEvent_Parameter; };
  if (isAutomation && !std::ranges::all_of(mEvents, isParameter)) Throw(kMusicError_TrackKind);
  mIsAutomation = isAutomation;
}

void SequenceTrack::SetSoloed(bool isSoloed) {
  if (isSoloed == mIsSoloed) return;
  mIsSoloed = isSoloed;
  mSequence.SoloChanged();
}

void SequenceTrack::SetHearing(bool isMuted, bool isAllowed) {
  const bool willBeHeard = isAllowed && !isMuted;
  const bool changes = willBeHeard != IsHeard();
  // A player catches up with the track before it is heard, and silences it afterwards.
  if (changes && willBeHeard) mSequence.TellPlayers(*this, true);
  mIsMuted = isMuted;
  mIsAllowed = isAllowed;
  if (changes && !willBeHeard) mSequence.TellPlayers(*this, false);
}

// Events

void SequenceTrack::EndEdit() {
  if (--mEditDepth != 0) return;
  ++mEdits;
  mSequence.TrackChanged(*this);
}

void SequenceTrack::SettingsChanged() {
  if (mPicture.IsSet()) Publish();
}

std::shared_ptr<const TrackPicture> SequenceTrack::HoldPicture() const { return mPicture.Get(mSequence.Gate()); }

void SequenceTrack::Publish() {
  const std::shared_ptr<const TrackPicture> last = mPicture.Get(mSequence.Gate());
  std::shared_ptr<const MusicEventPicture> events = last ? last->events : nullptr;
  if (!last || last->edit != mEdits) {
    events = std::make_shared<const MusicEventPicture>(mEvents, events.get(), mUntouched);
  }
  const Float64 loopEnd = mLoop.loopDuration == 0 ? 0 : mLoopEnd != 0 ? mLoopEnd : Length();
  mPicture.Set(mSequence.Gate(),
               std::make_shared<const TrackPicture>(std::move(events), mEdits, mLoop, loopEnd, mOffset));
  mUntouched = {mEvents.size(), mEvents.size()};
}

void SequenceTrack::Unpublish() { mPicture.Set(mSequence.Gate(), nullptr); }

void SequenceTrack::Sort() {
  if (!std::ranges::is_sorted(mEvents, {}, &MusicEvent::Time)) {
    std::ranges::stable_sort(mEvents, {}, &MusicEvent::Time);
  }
  mIsSorted = true;
}

void SequenceTrack::Add(MusicEvent event) {
  const Float64 time = event.Time();
  if (time < 0) mIsSorted = false;
  const bool isLast = mEvents.empty() || time < 0 || time >= mEvents.back().Time();
  const auto place = isLast ? mEvents.end() : std::ranges::upper_bound(mEvents, time, {}, &MusicEvent::Time);
  Edit([&](MusicEventList& events) { events.insert(place, std::move(event)); },
       {.atStart = static_cast<size_t>(place - mEvents.begin())});
}

void SequenceTrack::Add(MusicEventList events) {
  Edit([&](MusicEventList& own) {
    if (own.empty()) {
      own = std::move(events);
    } else {
      std::ranges::move(events, std::back_inserter(own));
    }
    Sort();
  });
}

SequenceTrack::Selection SequenceTrack::Select(BeatRange range) const {
  CheckTimes({range.start, range.end});
  const bool hasEnd = range.end >= 0;
  if (range.start < 0 || mEvents.empty() ||
      (hasEnd && (range.start > range.end || mEvents.front().Time() >= range.end))) {
    Throw(kParameterError);
  }
  const size_t begin = PositionOf(mEvents, range.start);
  return {begin, std::max(begin, hasEnd ? PositionOf(mEvents, range.end) : mEvents.size())};
}

MusicEventList SequenceTrack::Copy(BeatRange range, Float64 delay) const {
  CheckTimes({delay});
  const auto [begin, end] = Select(range);
  MusicEventList events(mEvents.begin() + begin, mEvents.begin() + end);
  Delay(events, delay);
  return events;
}

void SequenceTrack::Clear(BeatRange range) {
  const auto [begin, end] = Select(range);
  Edit([&](MusicEventList& events) { events.erase(events.begin() + begin, events.begin() + end); });
}

void SequenceTrack::Cut(BeatRange range) {
  const auto [begin, end] = Select(range);
  Edit([&](MusicEventList& events) {
    const auto next = events.erase(events.begin() + begin, events.begin() + end);
    Delay({next, events.end()}, range.start - range.end);
  });
}

void SequenceTrack::Move(BeatRange range, Float64 beats) {
  CheckTimes({beats});
  const auto [begin, end] = Select(range);
  Edit([&](MusicEventList& events) {
    Delay(std::span(events).subspan(begin, end - begin), beats);
    Sort();
  });
}

void SequenceTrack::Merge(const SequenceTrack& source, BeatRange range, Float64 insertTime) {
  MusicEventList events = source.Copy(range, insertTime - range.start);
  if (events.empty()) Throw(kParameterError);
  Add(std::move(events));
}

void SequenceTrack::CopyInsert(const SequenceTrack& source, BeatRange range, Float64 insertTime) {
  MusicEventList events = source.Copy(range, insertTime - range.start);
  if (insertTime < 0 && !mEvents.empty()) Throw(kParameterError);
  const Float64 room = std::max((range.end < 0 ? source.Length() : range.end) - range.start, 0.0);
  mIsSorted &= source.mIsSorted;
  Edit([&](MusicEventList& own) {
    const auto place = own.begin() + PositionOf(own, insertTime);
    Delay({place, own.end()}, room);
    own.insert(place, std::make_move_iterator(events.begin()), std::make_move_iterator(events.end()));
  });
}

void SequenceTrack::Reverse() {
  if (mEvents.empty() || mEvents.front().Time() == mEvents.back().Time()) return;
  Edit([](MusicEventList& events) {
    const Float64 ends = events.front().Time() + events.back().Time();
    std::ranges::reverse(events);
    for (MusicEvent& event : events) event.SetTime(ends - event.Time());
  });
}

void SequenceTrack::SetEventTime(size_t index, Float64 time) {
  CheckTimes({time});
  if (!mIsSorted) {
    return Edit([&](MusicEventList& events) {
      events[index].SetTime(time);
      Sort();
    });
  }
  const auto event = mEvents.begin() + index;
  const bool isEarlier = time < event->Time();
  const auto place = isEarlier ? std::ranges::upper_bound(mEvents.begin(), event, time, {}, &MusicEvent::Time)
                               : std::ranges::lower_bound(event + 1, mEvents.end(), time, {}, &MusicEvent::Time);
  const auto first = isEarlier ? place : event;
  const auto last = isEarlier ? event + 1 : place;
  Edit(
      [&](MusicEventList&) {
        event->SetTime(time);
        std::rotate(first, isEarlier ? event : event + 1, last);
      },
      {static_cast<size_t>(first - mEvents.begin()), static_cast<size_t>(mEvents.end() - last)});
}

void SequenceTrack::PrintObject(FILE* file) {
  fprintf(file, "SequenceTrack @%p\n\tNum Events: %zu, Track Length: %.2f beats\n", static_cast<void*>(this),
          mEvents.size(), Length());
  for (const MusicEvent& event : mEvents) event.Print(file);
  fputc('\n', file);
}
