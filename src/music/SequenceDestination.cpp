#include "music/SequenceDestination.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

/// In one call. The others come with the next.
constexpr int kMostEvents = 10'000;

}  // namespace

SettingsChase SequenceDestination::NewChase(Float64 beat) const {
  return {beat, HasParameters(), mSequence.HasUserCallback()};
}

void SequenceDestination::Chase(Float64 beat) {
  mStart = mEnd = beat;
  for (Track& track : mTracks) {
    track.picture = track.track->Picture();
    track.isHeard = track.track->IsHeard();
    track.iterator.Seek(*track.picture, 0);
  }
  SettingsChase chase = NewChase(beat);
  GoTo(beat, [&](const MusicEvent& event, Float64 eventBeat, Track& track) {
    chase.Add(event, eventBeat, track.index);
    if (event.Kind() == kMusicEvent_MIDIChannel && eventBeat < beat) NoteHolds(event.As<MIDIChannelMessage>(), track);
  });
  PlaySettings(chase.Take());
}

/// At once. The caller knows which track holds what.
void SequenceDestination::PlaySettings(const ChasedSettings& settings) {
  for (const auto& [event, track] : settings.events) Play(event, mStart, mTracks[track], 0);
  for (const MIDIChannelMessage& message : settings.messages) Send(message, 0);
}

void SequenceDestination::CatchUp(const SequenceTrack& wanted) {
  const auto picture = wanted.HoldPicture();
  const auto track = std::ranges::find(mTracks, &wanted, [](const Track& other) { return other.track.get(); });
  if (!picture || track == mTracks.end()) return;
  const Float64 beat = mEnd;
  SettingsChase chase = NewChase(beat);
  PlaybackIterator start;
  start.Seek(*picture, 0);
  ForSettingsUntil(*picture, start, beat,
                   [&](const MusicEvent& event, Float64 eventBeat) { chase.Add(event, eventBeat, track->index); });
  track->settings.Set(mSequence.Gate(), std::make_shared<const ChasedSettings>(chase.Take()));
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
  QueueTracks(end);
  for (int i = 0; i < kMostEvents; ++i) {
    const bool isEmpty = mQueue.empty();
    // A key that is struck again at the end of its last note is let go first.
    if (!EndNotes(isEmpty ? end : mQueue.front().beat, isEmpty ? 0 : kDurationError) || isEmpty) break;
    const auto [beat, index] = TakeFirst();
    Track& track = mTracks[index];
    const MusicEvent& event = *track.iterator.Current(*track.picture);
    track.iterator.Advance(*track.picture);
    Queue(track, end);
    if (track.isHeard) Play(event, beat, track, TimeOf(beat));
  }
}

void SequenceDestination::MeetSettings(Track& track) {
  const ChasedSettings* const settings = track.settings.ForRender();
  if (!settings) return;
  PlaySettings(*settings);
  for (const MIDIChannelMessage& message : settings->messages) NoteHolds(message, track);
  // It has been played on since they were collected.
  PlaybackIterator missed;
  missed.Seek(*track.picture, settings->beat);
  ForSettingsUntil(*track.picture, missed, mStart, [&](const MusicEvent& event, Float64 beat) {
    if (beat < mStart) Play(event, mStart, track, 0);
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
  }
  GoTo(beat, [&](const MusicEvent& event, Float64 eventBeat, Track& track) {
    if (eventBeat < beat) Play(event, beat, track, 0);
  });
}

/// Calls the function with the settings on the way, of all tracks that are heard. They come in the order in which they
/// are played: several tracks may set the same controller.
template <class Function>
void SequenceDestination::GoTo(Float64 beat, Function&& function) {
  const Float64 end = std::nextafter(beat, INFINITY);
  for (QueueTracks(end); !mQueue.empty();) {
    const auto [eventBeat, index] = TakeFirst();
    Track& track = mTracks[index];
    const MusicEvent& event = *track.iterator.Current(*track.picture);
    track.iterator.AdvanceToSetting(*track.picture, beat);
    Queue(track, end);
    if (track.isHeard && !event.IsNote()) function(event, eventBeat, track);
  }
  for (Track& track : mTracks) track.iterator.Seek(*track.picture, beat);
}

// The next event of each track

void SequenceDestination::QueueTracks(Float64 end) {
  mQueue.clear();
  for (const Track& track : mTracks) Queue(track, end);
}

/// If it is played before the end.
void SequenceDestination::Queue(const Track& track, Float64 end) {
  const MusicEvent* const event = track.iterator.Current(*track.picture);
  if (!event || track.iterator.BeatOf(*track.picture, *event) >= end) return;
  mQueue.push_back({track.iterator.BeatOf(*track.picture, *event), track.index});
  std::ranges::push_heap(mQueue, std::greater());
}

SequenceDestination::Queued SequenceDestination::TakeFirst() {
  std::ranges::pop_heap(mQueue, std::greater());
  const Queued first = mQueue.back();
  mQueue.pop_back();
  return first;
}

void SequenceDestination::Play(const MusicEvent& event, Float64 beat, Track& track, UInt64 time) {
  switch (event.Kind()) {
    case kMusicEvent_MIDINote: {
      MIDINoteMessage note = event.As<MIDINoteMessage>();
      const MIDIChannelMessage start{static_cast<UInt8>(0x90 | (note.channel & 0x0F)), note.note, note.velocity, 0};
      if (!MakeRoomForNote() || !Send(start, time) || note.velocity == 0) break;
      note.velocity = 0;
      mNoteOffs.Add({beat + event.Duration(), track.index, false, {.note = note}});
      break;
    }
    case kMusicEvent_ExtendedNote: {
      const auto& note = event.As<ExtendedNoteOnEvent>();
      NoteInstanceID instance = 0;
      if (!MakeRoomForNote() || !StartNote(note, time, instance)) break;
      mNoteOffs.Add({beat + event.Duration(), track.index, true, {.extended = {note.groupID, instance}}});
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
  mNoteOffs.TakeTrack(track.index, [this](const NoteOff& noteOff) { return EndNoteNow(noteOff); });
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
