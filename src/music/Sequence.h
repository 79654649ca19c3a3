#pragma once

#include "music/SequenceGraph.h"
#include "music/SequenceMaps.h"
#include "music/SequenceTrack.h"

/// What a sequence asks and tells the players that have it.
class SequenceHolder {
 public:
  virtual bool IsPlaying() const = 0;
  /// The sequence is about to change in a way that playing cannot follow: what was prepared for it has to go.
  virtual void Unprepare() = 0;
  /// A track is about to be heard, or has just fallen silent.
  virtual void TrackIsHeard(SequenceTrack& track, bool isHeard) = 0;

 protected:
  ~SequenceHolder() = default;
};

/// Tracks with the tempo track and the graph that play them.
class Sequence : public TOpaqueObject<MusicSequence, Sequence> {
 public:
  using TrackList = std::vector<std::shared_ptr<SequenceTrack>>;
  struct UserCallback {
    MusicSequenceUserCallback function;
    void* clientData;
  };

  Sequence();

  const TrackList& Tracks() const { return mTracks; }
  SequenceTrack& TempoTrack() const { return *mTempoTrack; }
  /// Points the track at the graph's instrument.
  void Add(std::shared_ptr<SequenceTrack> track);
  /// The track is gone, unless somebody else has it.
  void Remove(const SequenceTrack& track);
  /// Its index, or the number of tracks.
  size_t IndexOf(const SequenceTrack& track) const;

  OSType Type() const { return mType; }
  void SetType(OSType type);
  SInt16 Resolution() const { return mResolution; }
  /// 0 is the usual one.
  void SetResolution(SInt16 resolution);

  bool HasTempo() const;
  /// As an event for the tempo track. A sequence whose times are no beats takes a single one.
  void AddTempo(Float64 time, Float64 beatsPerMinute);
  std::shared_ptr<const SequenceMaps> Maps() const;

  /// The graph, which is made when there is none; null when that fails.
  AUGraph GetGraph();
  void SetGraph(AUGraph graph);

  void SetUserCallback(const UserCallback& callback);
  void Reverse();

  // Players

  void Attach(SequenceHolder& player) { mPlayers.push_back(&player); }
  void Detach(SequenceHolder& player) { std::erase(mPlayers, &player); }
  bool IsHeld() const { return !mPlayers.empty(); }
  bool IsBeingPlayed() const;
  /// Throws while the sequence is being played, and in a user callback; otherwise players forget what they prepared.
  void PrepareForChange();

  /// Whoever plays the sequence does so within passes of this gate.
  RenderGate& Gate() { return mGate; }
  /// From the first to the last of these calls, edits reach what a pass can read.
  void StartPublishing();
  void StopPublishing();
  /// For passes only.
  const SequenceMaps* PlayedMaps() const { return mMaps.ForRender(); }
  const UserCallback* PlayedUserCallback() const { return mUserCallback.ForRender(); }
  bool HasUserCallback() const { return mUserCallback.IsSet(); }
  /// Tracks that came while the sequence was being played have no destination yet.
  void PointNewTracksAtInstrument() { PointTracksAtInstrument(true); }

  // From its tracks

  void TrackChanged(SequenceTrack& track);
  void SoloChanged();
  void TellPlayers(SequenceTrack& track, bool isHeard);

  void PrintObject(FILE* file) override;

 private:
  void UpdateMaps() const;
  void MakeMaps() const;
  void PointTracksAtInstrument(bool isOnlyForNew = false);
  /// A player that is about to start has its first user callbacks before it is playing.
  bool CanChange() const { return !IsBeingPlayed() && !mGate.IsInsideRender(); }

  mutable RenderGate mGate;
  SequenceGraph mGraph;
  TrackList mTracks;
  mutable HvMutex mTempoLock{"Tempo track"};  // of its edits, and of the maps that are made of it
  const std::shared_ptr<SequenceTrack> mTempoTrack;
  mutable Published<SequenceMaps> mMaps;
  mutable std::atomic<bool> mAreMapsOld{false};  // only while nobody plays
  UInt32 mPublishings = 0;
  std::vector<SequenceHolder*> mPlayers;
  Published<UserCallback> mUserCallback;
  OSType mType = kSequenceType_Beats;
  SInt16 mResolution = 480;
};
