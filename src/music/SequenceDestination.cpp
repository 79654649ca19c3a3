#include "music/SequenceDestination.h"

#include <algorithm>

#include "music/TrackChase.h"

namespace {

/// In one call. The others come with the next.
constexpr int kMostEvents = 10'000;

}  // namespace

MusicEventList SequenceDestination::ChaseTrack(const SequenceTrack& track, Float64 beat) const {
  const auto picture = track.HoldPicture();
  if (!picture) return {};
  return ::ChaseTrack(*picture, beat, {HasParameters(), mSequence.HasUserCallback()});
}

void SequenceDestination::Chase(Float64 beat) {
  mStart = mEnd = beat;
  for (Track& track : mTracks) {
    track.isHeard = track.track->IsHeard();
    if (track.isHeard) {
      for (const MusicEvent& event : ChaseTrack(*track.track, beat)) Play(event, beat, track, 0);
    }
    track.iterator.Seek(*track.track->Picture(), beat);
  }
}

void SequenceDestination::CatchUp(const SequenceTrack& wanted) {
  for (Track& track : mTracks) {
    if (track.track.get() != &wanted) continue;
    const Float64 beat = mEnd;
    track.settings.Set(mSequence.Gate(), std::make_shared<const Settings>(beat, ChaseTrack(wanted, beat)));
  }
}

void SequenceDestination::PlayTo(Float64 end) {
  if (!(end > mEnd)) return;
  mStart = mEnd.load();
  for (Track& track : mTracks) {
    track.picture = track.track->Picture();
    track.iterator.SeekIfEdited(*track.picture, mStart);
    const bool wasHeard = track.isHeard;
    track.isHeard = track.track->IsHeard();
    if (!track.isHeard) Silence(track);  // again and again, as there may have been no room for messages
    if (!wasHeard && track.isHeard) MeetSettings(track);
  }
  mEnd = end;
  for (int i = 0; i < kMostEvents; ++i) {
    Float64 beat = end;
    Track* const next = FindNextEvent(beat);
    // A key that is struck again at the end of its last note is let go first.
    if (!EndNotes(beat, next ? kDurationError : 0) || !next) break;
    const MusicEvent& event = *next->iterator.Current(*next->picture);
    next->iterator.Advance(*next->picture);
    if (next->isHeard) Play(event, beat, *next, TimeOf(beat));
  }
}

void SequenceDestination::MeetSettings(Track& track) {
  const Settings* const settings = track.settings.ForRender();
  if (!settings) return;
  for (const MusicEvent& event : settings->events) Play(event, mStart, track, 0);
  // It has been played on since they were collected.
  PlaybackIterator missed;
  missed.Seek(*track.picture, settings->beat);
  PlaySettings(track, missed, mStart);
}

/// Those before the end, at once.
void SequenceDestination::PlaySettings(Track& track, const PlaybackIterator& start, Float64 end) {
  ForEventsUntil(*track.picture, start, end, [&](const MusicEvent& event, Float64 beat) {
    const bool isNote = event.Kind() == kMusicEvent_MIDINote || event.Kind() == kMusicEvent_ExtendedNote;
    if (!isNote && beat < end) Play(event, end, track, 0);
  });
}

void SequenceDestination::SkipTo(Float64 beat, Float64 playRate) {
  const TempoMap& tempo = mSequence.PlayedMaps()->tempo;
  if (tempo.SecondsOf(beat) - tempo.SecondsOf(mEnd) < kMostLate * playRate) return;
  mStart = mEnd.load();
  mEnd = beat;
  EndNotes(beat);  // before a pedal that came later would hold them
  for (Track& track : mTracks) {
    track.picture = track.track->Picture();
    track.iterator.SeekIfEdited(*track.picture, mStart);
    if (track.isHeard) PlaySettings(track, track.iterator, beat);
    track.iterator.Seek(*track.picture, beat);
  }
}

/// The track that has the next event before a beat, and when that is played; null when there is none.
SequenceDestination::Track* SequenceDestination::FindNextEvent(Float64& ioBeat) {
  Track* next = nullptr;
  for (Track& track : mTracks) {
    const MusicEvent* const event = track.iterator.Current(*track.picture);
    if (!event || track.iterator.BeatOf(*track.picture, *event) >= ioBeat) continue;
    ioBeat = track.iterator.BeatOf(*track.picture, *event);
    next = &track;
  }
  return next;
}

void SequenceDestination::Play(const MusicEvent& event, Float64 beat, Track& track, UInt64 time) {
  const size_t index = std::ranges::find(mTracks, &track, [](Track& other) { return &other; }) - mTracks.begin();
  switch (event.Kind()) {
    case kMusicEvent_MIDINote: {
      MIDINoteMessage note = event.As<MIDINoteMessage>();
      const MIDIChannelMessage start{static_cast<UInt8>(0x90 | (note.channel & 0x0F)), note.note, note.velocity, 0};
      if (!MakeRoomForNote() || !Send(start, time) || note.velocity == 0) break;
      note.velocity = 0;
      mNoteOffs.Add({beat + event.Duration(), index, false, {.note = note}});
      break;
    }
    case kMusicEvent_ExtendedNote: {
      const auto& note = event.As<ExtendedNoteOnEvent>();
      NoteInstanceID instance = 0;
      if (!MakeRoomForNote() || !StartNote(note, time, instance)) break;
      mNoteOffs.Add({beat + event.Duration(), index, true, {.extended = {note.groupID, instance}}});
      break;
    }
    case kMusicEvent_MIDIChannel:
      Send(event.As<MIDIChannelMessage>(), time);
      NoteHolds(event.As<MIDIChannelMessage>(), track);
      break;
    case kMusicEvent_MIDIRawData:
      SendRawData(event, time);
      break;
    case kMusicEvent_Parameter:
      SetParameter(event.As<ParameterEvent>(), time);
      break;
    case kMusicEvent_AUPreset:
      SetPreset(event.As<AUPresetEvent>());
      break;
    case kMusicEvent_User:
      CallUser(event, track);
      break;
  }
}

void SequenceDestination::CallUser(const MusicEvent& event, const Track& track) {
  const Sequence::UserCallback* const callback = mSequence.PlayedUserCallback();
  if (!callback) return;
  callback->function(callback->clientData, mSequence.GetRef(), track.track->GetRef(), event.Time(),
                     &event.As<MusicEventUserData>(), mStart, mEnd);
}

// The ends of notes

/// When too many sound, the one that would end first ends now. False when it cannot.
bool SequenceDestination::MakeRoomForNote() {
  if (!mNoteOffs.IsFull()) return true;
  const NoteOff first = mNoteOffs.TakeFirst();
  if (EndNoteNow(first)) return true;
  mNoteOffs.Add(first);
  return false;
}

/// All that end before a beat, or seem to end just behind it. False when there is no room for the messages just now.
bool SequenceDestination::EndNotes(Float64 beat, Float64 error) {
  while (mNoteOffs.HasOneBefore(beat + error)) {
    NoteOff first = mNoteOffs.TakeFirst();
    first.beat = std::min(first.beat, beat);
    if (EndNoteAt(first)) continue;
    mNoteOffs.Add(first);
    return false;
  }
  return true;
}

/// False when it sounds on.
bool SequenceDestination::EndNoteAt(const NoteOff& noteOff) {
  const UInt64 time = TimeOf(noteOff.beat);
  if (!noteOff.isExtended) {
    return Send({static_cast<UInt8>(0x90 | (noteOff.note.channel & 0x0F)), noteOff.note.note, 0, 0}, time);
  }
  StopNote(noteOff.extended.group, noteOff.extended.instance, time);
  return true;
}

/// The same.
bool SequenceDestination::EndNoteNow(const NoteOff& noteOff) {
  if (noteOff.isExtended) {
    StopNote(noteOff.extended.group, noteOff.extended.instance, EndTime());
    return true;
  }
  const MIDINoteMessage& note = noteOff.note;
  const UInt8 status = note.releaseVelocity != 0 ? 0x80 : 0x90;
  return Send({static_cast<UInt8>(status | (note.channel & 0x0F)), note.note, note.releaseVelocity, 0}, EndTime());
}

void SequenceDestination::NoteHolds(const MIDIChannelMessage& message, Track& track) {
  constexpr UInt8 kSustain = 64;
  const auto channel = static_cast<UInt16>(1 << (message.status & 0x0F));
  const auto set = [&](UInt16& channels, bool isHeld) {
    channels = static_cast<UInt16>(isHeld ? channels | channel : channels & ~channel);
  };
  if ((message.status & 0xF0) == 0xB0 && message.data1 == kSustain) set(track.sustained, message.data2 >= 64);
  if ((message.status & 0xF0) == 0xE0) set(track.bent, message.data1 != 0 || message.data2 != 64);
}

void SequenceDestination::Silence(Track& track) {
  const size_t index = std::ranges::find(mTracks, &track, [](Track& other) { return &other; }) - mTracks.begin();
  mNoteOffs.TakeTrack(index, [this](const NoteOff& noteOff) { return EndNoteNow(noteOff); });
  const auto letGo = [&](UInt16& channels, MIDIChannelMessage message) {
    for (int channel = 0; channel < 16; ++channel, ++message.status) {
      const int bit = 1 << channel;
      if (channels & bit && Send(message, EndTime())) channels = static_cast<UInt16>(channels & ~bit);
    }
  };
  letGo(track.sustained, {0xB0, 64, 0, 0});
  letGo(track.bent, {0xE0, 0, 64, 0});
}

bool SequenceDestination::AllNotesOff() {
  for (Track& track : mTracks) Silence(track);
  const auto holdsNothing = [](const Track& track) { return track.sustained == 0 && track.bent == 0; };
  return mNoteOffs.IsEmpty() && std::ranges::all_of(mTracks, holdsNothing);
}
