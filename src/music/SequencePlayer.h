#pragma once

#include <thread>

#include "music/EndpointDestination.h"
#include "music/NodeDestination.h"
#include "realtime/Latest.h"
#include "utility/HvMutex.h"

/// Plays a sequence. Where tracks go to units, the renders of the graph's output move it on; otherwise a thread of its
/// own sends to the MIDI destinations ahead of time. Operations that cannot be throw their status.
class SequencePlayer : public TOpaqueObject<MusicPlayer, SequencePlayer>, private SequenceHolder {
 public:
  ~SequencePlayer() override;

  Sequence* GetSequence() const { return mSequence; }
  void SetSequence(Sequence* sequence);

  void Preroll();
  void Start();
  void Stop();
  bool IsPlaying() const override { return mIsPlaying; }

  Float64 Position() const;
  void SetPosition(Float64 beat);
  Float64 PlayRate() const { return mPlayRate; }
  void SetPlayRate(Float64 rate);

  Float64 BeatOf(UInt64 hostTime) const;
  UInt64 HostTimeSinceStart(Float64 beat) const;

  /// A user callback is running on this thread.
  bool IsInsideCallback() const { return mSequence && mSequence->Gate().IsInsideRender(); }

  void PrintObject(FILE* file) override { fputs("SequencePlayer\n", file); }

  // For its destinations.

  Float64 SliceStart() const { return mSliceStart; }
  Float64 SliceEnd() const { return mSliceEnd; }
  /// To another beat: until then nothing is played.
  bool IsMoving() const { return mIsMoving; }
  /// 0 before the start.
  UInt64 HostTimeOf(Float64 beat) const;
  /// The host time up to which the MIDI destinations have got their messages.
  UInt64 SentTo() const { return mSentTo; }

 private:
  /// A beat, the time at which it is played, and how fast the music goes before and behind it. Without a time the music
  /// stands there.
  struct Anchor {
    UInt64 hostTime = 0;
    Float64 beat = 0;
    Float64 earlierSpeed = 0;
    Float64 speed = 0;
    Float64 end = 0;  // the position goes on with the clock until there
  };

  /// What a start looks at that waits for its first slice: others may dispose of the player meanwhile.
  struct AwaitedStart {
    std::atomic<UInt32> number{0};  // 0 when it is over
    std::atomic<int> givingUp{0};   // starts for which the player has to stay
  };

  void Unprepare() override { Unprepare(RenderGate::kHalfASecond); }
  void Unprepare(RenderGate::Patience patience);
  void TrackIsHeard(SequenceTrack& track, bool isHeard) override;

  template <class Change>
  void Control(Change&& change);
  template <class Change>
  void BetweenSlices(Change&& change);
  template <class Function>
  void ForDestinations(Function&& function);

  void MakeDestinations();
  void AllNotesOff();
  void GoTo(Float64 beat);
  void Rewind();
  UInt64 EndOfSentMessages() const;
  void CheckUnits();
  bool IsGraphReady() const;
  void SetAnchor(UInt64 hostTime, Float64 speed, Float64 end);
  Float64 BeatAt(const Anchor& anchor, UInt64 hostTime) const;
  Float64 BeatAfter(Float64 beat, Float64 seconds) const;

  void StartGraph();
  void HookGraph();
  void UnhookGraph();
  static OSStatus Notify(void* player, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus,
                         UInt32 frames, AudioBufferList* ioData);
  void BeginSlice(const AudioTimeStamp& timeStamp, UInt32 frames);

  void PlayEndpointsTo(Float64 beat);
  void StartThread();
  void PlayAhead();

  HvMutex mLock{"Music player"};  // of control calls
  Sequence* mSequence = nullptr;
  std::vector<std::unique_ptr<NodeDestination>> mNodes;
  std::vector<std::unique_ptr<EndpointDestination>> mEndpoints;
  MIDIPortRef mPort = nullptr;
  std::jthread mThread;

  bool mIsPrepared = false;
  std::atomic<bool> mIsPlaying{false};
  std::atomic<bool> mIsMoving{false};
  const std::shared_ptr<AwaitedStart> mAwaitedStart = std::make_shared<AwaitedStart>();
  UInt32 mLastStart = 0;  // counted from 1
  std::atomic<Float64> mPlayRate{1};
  std::atomic<Float64> mStartBeat{0};
  UInt64 mLastMessages = 0;  // when MIDI destinations get the last of what was sent before the stop

  // Change within passes of the sequence's gate while it plays.
  std::atomic<UInt64> mStartTime{0};  // host time; 0 before the first slice
  std::atomic<Float64> mSliceStart{0};
  std::atomic<Float64> mSliceEnd{0};
  Latest<Anchor> mAnchor;
  Float64 mSampleRate = 0;
  Float64 mNextFrame = 0;    // behind the last slice
  Float64 mEndpointEnd = 0;  // beat to which the MIDI destinations have got what a graph's renders send them; also
                             // after a stop
  UInt64 mSentTo = 0;
};
