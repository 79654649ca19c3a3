#pragma once

#include "music/SequenceDestination.h"

class SequencePlayer;

/// Plays tracks on a unit of the sequence's graph, each event at its frame.
class NodeDestination : public SequenceDestination {
 public:
  NodeDestination(const SequencePlayer& player, Sequence& sequence, AUNode node);

  AUNode Node() const { return mNode; }
  void AddTrack(std::shared_ptr<SequenceTrack> track) override;
  void Chase(Float64 beat) override;

  /// Forgets the unit when it is no longer the node's: it may be gone, and what was hooked to it with it. Control
  /// threads ask before they use the unit. Renders come from it, and must not wait for the graph. False when the unit
  /// was another one before.
  bool CheckUnit();

  /// From here on the unit's renders play the tracks.
  void Hook();
  void Unhook();
  void ResetUnit() { AudioUnitReset(mUnit, kUnitScope_Global, 0); }

 private:
  /// An automation track. Each of its values is the end of a ramp and the start of the next one.
  struct Ramps {
    std::shared_ptr<SequenceTrack> track;
    PlaybackIterator start;  // of the ramp at the end of the last slice
  };

  UInt64 TimeOf(Float64 beat) const override;
  bool Send(const MIDIChannelMessage& message, UInt64 time) override;
  void SendRawData(const MusicEvent& event, UInt64 time) override;
  bool HasParameters() const override { return true; }
  bool StartNote(const ExtendedNoteOnEvent& note, UInt64 time, NoteInstanceID& outInstance) override;
  void StopNote(UInt32 group, NoteInstanceID instance, UInt64 time) override;
  void SetParameter(const ParameterEvent& parameter, UInt64 time) override;
  void SetPreset(const AUPresetEvent& preset) override;

  static OSStatus Notify(void* destination, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus,
                         UInt32 frames, AudioBufferList* ioData);
  static OSStatus GetBeatAndTempo(void* destination, Float64* outBeat, Float64* outTempo);
  void PlaySlice(UInt32 frames);
  Float64 FramesUntil(Float64 beat) const;
  void PlayRamps(Ramps& ramps);
  void PlayRamp(const MusicEvent& start, Float64 startBeat, const MusicEvent& end, Float64 endBeat);

  const SequencePlayer& mPlayer;
  const AUNode mNode;
  AudioUnit mUnit = nullptr;  // none: the events are dropped
  bool mIsHooked = false;
  bool mTakesMIDI = false;
  bool mIsInstrument = false;
  Float64 mSampleRate = 0;
  std::vector<Ramps> mRamps;

  // The slice that is being rendered.
  Float64 mSliceStart = 0;
  Float64 mStartSeconds = 0;
  Float64 mFramesPerSecond = 0;  // of the sequence, whatever the play rate
  std::atomic<Float64> mTempo{TempoMap::kDefaultTempo};
};
