#pragma once

#include <algorithm>
#include <atomic>

#include "music/MusicEventPicture.h"
#include "realtime/RenderGate.h"
#include "utility/HvMutex.h"
#include "utility/OpaqueObject.h"

class Sequence;

/// A track as a player reads it, which may be while the track is being edited. It never changes.
struct TrackPicture {
  std::shared_ptr<const MusicEventPicture> events;
  UInt32 edit;  // differs between pictures with different events
  MusicTrackLoopInfo loop;
  Float64 loopEnd;  // beats; only for loops
  Float64 offset;   // beats that the track is played later
};

/// A range of beats, without its end. An end below 0 is that of the track.
struct BeatRange {
  Float64 start;
  Float64 end;
};

/// One track of a sequence. Operations that cannot be throw their status and change nothing.
class SequenceTrack : public TOpaqueObject<MusicTrack, SequenceTrack> {
 public:
  static constexpr AUNode kNoNode = -1;

  /// A lock is held during edits.
  explicit SequenceTrack(Sequence& sequence, HvMutex* editLock = nullptr) : mSequence(sequence), mEditLock(editLock) {}

  Sequence& GetSequence() const { return mSequence; }

  // What plays it: a node of the sequence's graph or a MIDI destination.

  AUNode DestinationNode() const { return mNode; }
  MIDIEndpointRef DestinationEndpoint() const { return mEndpoint; }
  void SetDestination(AUNode node);
  void SetDestination(MIDIEndpointRef endpoint);

  // Settings

  MusicTrackLoopInfo LoopInfo() const { return mLoop; }
  void SetLoopInfo(const MusicTrackLoopInfo& info);
  Float64 Offset() const { return mOffset; }
  void SetOffset(Float64 offset);
  /// What was set, or the end of the last note when that is later.
  Float64 Length() const;
  void SetLength(Float64 length);
  /// Has the loop end earlier than the track, until the loop or the length is set again.
  void SetLoopEnd(Float64 loopEnd);

  bool IsAutomation() const { return mIsAutomation; }
  void SetAutomation(bool isAutomation);

  bool IsMuted() const { return mIsMuted; }
  void SetMuted(bool isMuted) { SetHearing(isMuted, mIsAllowed); }
  bool IsSoloed() const { return mIsSoloed; }
  void SetSoloed(bool isSoloed);
  /// Whether no other track's solo silences it.
  void SetAllowed(bool isAllowed) { SetHearing(mIsMuted, isAllowed); }
  bool IsHeard() const { return mIsAllowed && !mIsMuted; }

  // Events

  const MusicEventList& Events() const { return mEvents; }
  /// Every change of the events happens inside an edit. Those inside one another are one: players see it at the end.
  template <class Change>
  void Edit(Change&& change, UntouchedEvents untouched = {});

  /// Behind all events at its time.
  void Add(MusicEvent event);
  /// The same for several, in any order.
  void Add(MusicEventList events);
  void Clear(BeatRange range);
  void Cut(BeatRange range);
  void Move(BeatRange range, Float64 beats);
  void Merge(const SequenceTrack& source, BeatRange range, Float64 insertTime);
  void CopyInsert(const SequenceTrack& source, BeatRange range, Float64 insertTime);
  void Reverse();
  /// The event goes to its new place. Events at that time stay on the side of it where they are.
  void SetEventTime(size_t index, Float64 time);

  /// For the player, during its sequence's render.
  const TrackPicture* Picture() const { return mPicture.ForRender(); }
  /// For any thread.
  std::shared_ptr<const TrackPicture> HoldPicture() const;
  void Publish();
  void Unpublish();

  void PrintObject(FILE* file) override;

 private:
  struct Selection {
    size_t begin;
    size_t end;
  };
  Selection Select(BeatRange range) const;
  /// Copies of a range's events, that much later.
  MusicEventList Copy(BeatRange range, Float64 delay) const;
  void Sort();
  void EndEdit();
  void SettingsChanged();
  void SetHearing(bool isMuted, bool isAllowed);

  Sequence& mSequence;
  HvMutex* const mEditLock;
  AUNode mNode = kNoNode;
  MIDIEndpointRef mEndpoint = nullptr;

  MusicEventList mEvents;
  UInt32 mEditDepth = 0;
  UInt32 mEdits = 0;
  bool mIsSorted = true;       // but for events before beat 0, which come to the end
  UntouchedEvents mUntouched;  // since the picture was made
  Published<TrackPicture> mPicture;

  MusicTrackLoopInfo mLoop{0, 1};
  Float64 mLoopEnd = 0;  // beats; 0 is the track's length
  Float64 mOffset = 0;
  Float64 mLength = 0;
  bool mIsAutomation = false;
  bool mIsSoloed = false;
  std::atomic<bool> mIsMuted{false};
  std::atomic<bool> mIsAllowed{true};

  // The end of the last note, and after how many edits it was that.
  mutable Float64 mEventsEnd = 0;
  mutable UInt32 mEventsEndEdit = 0;
};

template <class Change>
void SequenceTrack::Edit(Change&& change, UntouchedEvents untouched) {
  const HvMutex::Locker lock(mEditLock);
  ++mEditDepth;
  mUntouched = {std::min(mUntouched.atStart, untouched.atStart), std::min(mUntouched.atEnd, untouched.atEnd)};
  try {
    change(mEvents);
  } catch (...) {
    EndEdit();
    throw;
  }
  EndEdit();
}
