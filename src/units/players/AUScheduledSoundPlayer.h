#pragma once

#include "platform/threads/AtomicStack.h"
#include "units/framework/AUBase.h"

/// Plays slices of audio, each at its time on a timeline of the player's own.
class AUScheduledSoundPlayer : public AUBase {
 public:
  explicit AUScheduledSoundPlayer(AudioComponentInstance instance);

  void Cleanup() override { Reset(kUnitScope_Global, 0); }
  /// All slices are complete then, and the timeline has no start.
  void Reset(UInt32 scope, UInt32 element) override;

  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override;
  QLURLRef CopyIconLocation() override { return CopySystemIconLocation(); }

  PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) override;
  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override;

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

 protected:
  /// On any thread.
  void ScheduleSlice(ScheduledAudioSlice& slice);
  /// Where the last render began on the timeline; -1 while it has no start.
  Float64 PlayTime() const;
  /// Where a render at that time will begin on the timeline, as far as that is known before; -1 without a start. For
  /// the render.
  Float64 ExpectedPlayTime(const AudioTimeStamp& timeStamp);

 private:
  /// Where the timeline begins. It gets its sample time when a render reaches it.
  struct Start {
    explicit Start(const AudioTimeStamp& time) : timeStamp(time) {}
    AudioTimeStamp timeStamp;
    mutable std::atomic<Float64> sampleTime{-1};
  };

  AudioTimeStamp GetStartTime() const;
  void SetStartTime(AudioTimeStamp time);
  AudioTimeStamp GetPlayTime() const;

  bool FindStart(const Start& start, const AudioTimeStamp& timeStamp, UInt32 frames);
  void InsertAddedSlices();
  void Complete(ScheduledAudioSlice& slice);

  Published<Start> mStart;
  std::atomic<bool> mHasStart{false};
  std::atomic<Float64> mPlayTime{-1};
  TAtomicStack<ScheduledAudioSlice, &ScheduledAudioSlice::next> mAddedSlices;
  ScheduledAudioSlice* mSlices = nullptr;  // by their times; the render's
};
