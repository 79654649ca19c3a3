#pragma once

#include <atomic>
#include <deque>

#include "music/PendingNoteOffs.h"
#include "music/PlaybackIterator.h"
#include "music/Sequence.h"
#include "music/SettingsChase.h"

/// Plays the tracks of a sequence that go to one place. One thread at a time does so, inside passes of the sequence's
/// gate.
class SequenceDestination {
 public:
  explicit SequenceDestination(Sequence& sequence) : mSequence(sequence) {}
  virtual ~SequenceDestination() = default;
  SequenceDestination(const SequenceDestination&) = delete;
  SequenceDestination& operator=(const SequenceDestination&) = delete;

  virtual void AddTrack(std::shared_ptr<SequenceTrack> track) {
    mTracks.emplace_back(std::move(track), mTracks.size());
    mQueue.reserve(mTracks.size());
  }

  /// Goes to a beat, with all settings that the tracks have made until then.
  virtual void Chase(Float64 beat);
  /// From where the last call ended, or from the beat of the chase.
  void PlayTo(Float64 end);
  static constexpr Float64 kMostLate = 0.3;  // seconds that notes may come late, and then at once
  /// Goes on to a beat with all settings and without the notes on the way, if these would come too late: the device,
  /// the program or this unit alone stood still for a while.
  void SkipTo(Float64 beat, Float64 playRate);
  /// Ends the notes, and lets go of pedals and bent pitches. False when there is no room for all the messages just now.
  bool AllNotesOff();

  /// Is called before a track is heard again, on any thread.
  void CatchUp(const SequenceTrack& track);

 protected:
  // Times are the destination's own. 0 is as soon as possible.

  virtual UInt64 TimeOf(Float64 beat) const = 0;
  /// When the last notes can end.
  virtual UInt64 EndTime() const { return 0; }
  /// False when the message is lost.
  virtual bool Send(const MIDIChannelMessage& message, UInt64 time) = 0;
  virtual void SendRawData(const MusicEvent& event, UInt64 time) = 0;

  // Only for units.

  virtual bool HasParameters() const { return false; }
  /// False when there is no such note.
  virtual bool StartNote(const ExtendedNoteOnEvent&, UInt64, NoteInstanceID&) { return false; }
  virtual void StopNote(UInt32, NoteInstanceID, UInt64) {}
  virtual void SetParameter(const ParameterEvent&, UInt64) {}
  virtual void SetPreset(const AUPresetEvent&) {}

  Sequence& GetSequence() const { return mSequence; }
  Float64 Start() const { return mStart; }
  Float64 End() const { return mEnd; }

 private:
  struct Track {
    Track(std::shared_ptr<SequenceTrack> played, size_t place) : track(std::move(played)), index(place) {}

    const std::shared_ptr<SequenceTrack> track;
    const size_t index;
    const TrackPicture* picture = nullptr;  // during a pass
    PlaybackIterator iterator;
    bool isHeard = true;
    UInt16 sustained = 0;  // a bit for each channel
    UInt16 bent = 0;
    Published<ChasedSettings> settings;  // when it was silent
  };

  /// A track's next event. At one beat that of the earlier track comes first.
  struct Queued {
    Float64 beat;
    size_t track;
    auto operator<=>(const Queued&) const = default;
  };

  SettingsChase NewChase(Float64 beat) const;
  void PlaySettings(const ChasedSettings& settings);
  void MeetSettings(Track& track);
  template <class Function>
  void GoTo(Float64 beat, Function&& function);
  void QueueTracks(Float64 end);
  void Queue(const Track& track, Float64 end);
  Queued TakeFirst();
  void Play(const MusicEvent& event, Float64 beat, Track& track, UInt64 time);
  void CallUser(const MusicEvent& event, const Track& track);
  bool EndNotes(Float64 beat, Float64 error = 0);
  bool EndNoteAt(const NoteOff& noteOff);
  bool EndNoteNow(const NoteOff& noteOff);
  bool MakeRoomForNote();
  static void NoteHolds(const MIDIChannelMessage& message, Track& track);
  void Silence(Track& track);

  Sequence& mSequence;
  std::deque<Track> mTracks;
  std::vector<Queued> mQueue;  // a heap, the first one in front
  PendingNoteOffs mNoteOffs;
  std::atomic<Float64> mStart{0};
  std::atomic<Float64> mEnd{0};
};
