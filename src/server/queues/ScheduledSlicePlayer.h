#pragma once

#include <atomic>
#include <optional>
#include <utility>

#include "kernels/Volume.h"
#include "platform/threads/AtomicStack.h"
#include "server/queues/QueueTime.h"
#include "server/queues/ScheduledSlice.h"

/// Plays slices on a timeline whose position 0 lies at the resolved start. The I/O thread renders; slices come from the
/// converter thread and go back to it through lock-free lists.
class ScheduledSlicePlayer {
 public:
  /// Is told on the I/O thread.
  class Listener {
   public:
    /// Position 0 of the timeline is this sample time of the node.
    virtual void StartTimeResolved(SInt64 nodeSampleTime) = 0;
    /// The next frame is the slice's first one.
    virtual void SliceBegins(const ScheduledSlice& slice) = 0;

   protected:
    ~Listener() = default;
  };

  explicit ScheduledSlicePlayer(Listener& listener) : mListener(listener) {}

  // The converter thread's part.
  void ScheduleSlice(ScheduledSlice& slice);
  /// What was played or cleared since the last call, the oldest first.
  ScheduledSlice* TakePlayed();
  void EndStream() { mStreamEnds = true; }

  // The I/O thread's part.
  /// Returns DequeueResult bits. With the hand-over allowed the buffers may show a slice's own memory.
  UInt32 Render(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& output, bool handOverAllowed,
                SInt64& outPosition);
  /// Whether a client's buffer was played since the last call.
  bool TakeBufferNotice() { return std::exchange(mHasPlayedBuffers, false); }

  // Only while nobody renders.
  void SetFormat(const HvStreamBasicDescription& format) { mFormat = format; }
  const HvStreamBasicDescription& Format() const { return mFormat; }
  /// After a gap of no more frames the next slice keeps its time, and loses them.
  void SetLongestSlip(SInt64 frames) { mLongestSlip = frames; }
  /// Positions before silenceUntil stay silent, and what follows glides in.
  void Start(const XAudioTimeStamp& start, std::optional<SInt64> silenceUntil = std::nullopt);
  /// Stops, and forgets where the timeline was. The slices stay.
  void Disable();
  /// Everything that is scheduled counts as played.
  void ClearSchedule();
  /// From the end of the last render to that of the last slice.
  SInt64 FramesToRender();

  // Any thread may ask.
  /// Behind what is scheduled.
  bool StreamEnds() const { return mStreamEnds; }
  bool HasRunDry() const { return mScheduledSlices == 0; }
  /// Not played yet.
  SInt64 FramesAhead() const { return mScheduledFrames - mHeadFramesPlayed; }
  /// Of the slice that comes next.
  SInt64 FramesPlayedOfHead() const { return mHeadFramesPlayed; }
  SInt64 EndOfLastRender() const { return mEndOfLastRender; }
  SInt64 LastWrittenPosition() const { return mLastWrittenPosition; }

 private:
  bool ResolveStart(const XAudioTimeStamp& nodeTime, UInt32 frames);
  bool FindStart(ScheduledSlice& slice, const XAudioTimeStamp& nodeTime, UInt32 frames, SInt64 cursor) const;
  /// Counted from the start of the cycle. None when it comes after the cycle.
  std::optional<SInt64> OffsetOf(UInt64 hostTime, const XAudioTimeStamp& nodeTime, UInt32 frames) const;

  void TakeIncoming();
  void CompleteHead();

  void FadeIn(AudioBufferList& output, UInt32 offset, UInt32 frames);
  void Silence(AudioBufferList& output, UInt32 offset, UInt32 frames) const;
  bool HandOver(const ScheduledSlice& slice, UInt32 sliceOffset, AudioBufferList& output, UInt32 frames) const;
  void SilenceNonNumbers(const ScheduledSlice& slice, AudioBufferList& output, UInt32 frames) const;
  void CopySlice(ScheduledSlice& slice, UInt32 sliceOffset, AudioBufferList& output, UInt32 offset,
                 UInt32 frames) const;

  Listener& mListener;
  HvStreamBasicDescription mFormat;

  TAtomicStack<ScheduledSlice, &ScheduledSlice::next> mIncoming;
  TAtomicStack<ScheduledSlice, &ScheduledSlice::next> mPlayed;

  // Of the I/O thread.
  ScheduledSlice* mHead = nullptr;
  ScheduledSlice* mTail = nullptr;
  bool mIsEnabled = false;
  bool mHasPlayedBuffers = false;
  XAudioTimeStamp mRequestedStart;
  std::optional<SInt64> mResolvedStart;   // a sample time of the node
  std::optional<SInt64> mEndOfLastSlice;  // none after a gap
  SInt64 mLongestSlip = 0;
  std::optional<SInt64> mSilenceUntil;
  std::optional<Volume> mFadeIn;

  std::atomic<SInt32> mScheduledSlices{0};
  std::atomic<SInt64> mScheduledFrames{0};
  std::atomic<SInt64> mHeadFramesPlayed{0};
  std::atomic<SInt64> mEndOfLastRender{kNoSampleTime};
  std::atomic<SInt64> mLastWrittenPosition{0};
  std::atomic<bool> mStreamEnds{false};
};
