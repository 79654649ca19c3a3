#pragma once

#include <memory>

#include "platform/dispatch/WorkList.h"
#include "units/sampler/samples/Sample.h"

class SampleStreams;

/// A voice's way through a sample that is not all in memory. Positions count the frames that it has played since the
/// start, loops included, so that the voice need not care for them. Belongs to the unit's renders.
class SampleStream : WorkItem {
 public:
  /// In frames of the sample.
  struct Path {
    UInt64 start = 0;
    UInt64 end = 0;  // behind the last one
    bool isLooping = false;
    UInt64 loopStart = 0;
    UInt64 loopEnd = 0;  // the last frame of the loop
  };

  /// As many as one GetFrames gives: a slice that would pass over more must be rendered in parts.
  static constexpr UInt32 kMostFrames = 8192;

  /// Frames from a position on, interleaved. Positions never go back. What lies behind the end is silent, and so is what
  /// the file has not given yet; only renders on threads that are not real-time wait for it. Valid until the next call
  /// for any stream of the unit.
  const Float32* GetFrames(UInt64 position, UInt32 count);
  /// The position of the end. There is none while the sample loops.
  UInt64 Length() const { return mLength; }
  /// Plays on to the end of the sample where the loop would begin again. What has been read already comes first.
  void LeaveLoop() { mWantsToLeave = true; }

 private:
  friend SampleStreams;

  enum State : UInt8 { kFree, kIdle, kLoading, kStoppedWhileLoading };
  static constexpr UInt64 kEndless = ~UInt64{0};

  SampleStream();
  void Start(const Held<const Sample>& sample, const Path& path);
  void Stop();
  void LoadMore();
  void WaitFor(UInt64 end);

  // For whoever loads.

  void Load();
  void LoadPart(UInt64 position, UInt32 count);
  void FindWayOut(UInt64 position);
  UInt64 FrameAt(UInt64 position) const;

  SampleStreams* mStreams = nullptr;
  Float32* mRing = nullptr;  // the frame of each position lies at its remainder by the capacity

  std::atomic<State> mState{kFree};
  Held<SampleStreams> mKeeper;  // while loading
  Held<const Sample> mSample;
  Path mPath;
  UInt32 mChannels = 0;
  UInt32 mCapacity = 0;       // frames
  UInt64 mFirstInRing = 0;    // this and all below are positions. Up to here the sample has the frames in memory.
  UInt64 mFirstRoundEnd = 0;  // where the loop begins again for the first time
  UInt64 mLoadedFrom = 0;     // to mLoaded without a gap
  UInt64 mWayOut = kEndless;  // where the loop does not begin again

  std::atomic<UInt64> mRead{0};  // from here on frames may be in use
  std::atomic<UInt64> mLoaded{0};
  std::atomic<UInt64> mLength{0};
  std::atomic<bool> mWantsToLeave{false};
};

/// The streams of a unit, with their memory, which is mapped when it is first used.
class SampleStreams final : public RefCounted {
 public:
  SampleStreams();

  // For renders.

  /// Null when too many streams play.
  SampleStream* Start(const Held<const Sample>& sample, const SampleStream::Path& path);
  void Stop(SampleStream& stream) { stream.Stop(); }

 private:
  friend SampleStream;
  static constexpr UInt32 kStreams = 2 * 128;  // some may still be reading for voices that have ended
  static constexpr UInt32 kRingSamples = 40'000;

  const std::unique_ptr<SampleStream[]> mStreams;
  const std::unique_ptr<Float32[]> mRings;
  std::array<Float32, 2 * SampleStream::kMostFrames> mCopy = {};  // of frames that do not lie in one piece
};
