#pragma once

#include <list>
#include <mutex>
#include <optional>

#include "units/players/AUScheduledSoundPlayer.h"
#include "units/players/AudioFileMgr.h"
#include "utility/HvBufferList.h"

class AFPReadThread;

/// What a region's completion is told.
struct FileRegionReport {
  ScheduledAudioFileRegion region;
  OSStatus status;

  void Send() {
    if (region.completion) region.completion(region.completionClientData, &region, status);
  }
};

/// Plays regions of audio files, each at its time. A thread reads them into slices before they are heard.
class AUAudioFilePlayer final : public AUScheduledSoundPlayer {
 public:
  explicit AUAudioFilePlayer(AudioComponentInstance instance);
  ~AUAudioFilePlayer() override;
  void PreDestructor() override;

  void Initialize() override;
  void Cleanup() override;
  /// Completions are called for all regions that are left.
  void Reset(UInt32 scope, UInt32 element) override;

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override;
  QLPropertyListRef SaveState() override;
  void RestoreState(QLPropertyListRef state) override;

  void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                          const HvStreamBasicDescription& format) override;
  std::vector<UInt32> GetChannelLayoutTags(UInt32 scope, UInt32 element) override;
  HvAudioChannelLayout GetAudioChannelLayout(UInt32 scope, UInt32 element, bool& outWritable) override;
  void SetAudioChannelLayout(UInt32 scope, UInt32 element, const AudioChannelLayout& layout) override;
  void RemoveAudioChannelLayout(UInt32 scope, UInt32 element) override;

  // For the read thread.

  /// Reads the next slice, or ends a region. False when there is nothing to do just now. A report is to be sent when
  /// the thread holds no lock.
  bool ReadAhead(std::optional<FileRegionReport>& outReport);
  bool CanReadAhead();

 private:
  struct Region;
  struct Slice;

  void SetFiles(std::span<const AudioFileID> files);
  void QueueRegion(ScheduledAudioFileRegion region);
  void WaitForFrames(UInt32 frames);
  QLRef GetFileReferences() { return mFileReferences.Get(); }
  void SetFileReferences(QLTypeRef references) { mFileReferences.Set(QLRef::Retain(references)); }
  QLRef GetPersistentState() { return mPersistentState.Get(); }
  void SetPersistentState(QLTypeRef state) { mPersistentState.Set(QLRef::Retain(state)); }

  void AwaitReader(Float64 end);

  PropertyInfo DescribeNotice() const { return {0, false}; }

  void StopReading();
  void RebuildConverters();
  void SetLayout(const HvAudioChannelLayout& layout);

  Slice* FindIdleSlice(UInt32 frames);
  std::optional<FileRegionReport> TakeFinishedRegion();
  Region* FindUnreadRegion();
  void SlicePlayed(Slice& slice);

  AudioFileMgr mFileMgr;
  HvAudioChannelLayout mChannelLayout;
  Copied<QLRef> mFileReferences;
  Copied<QLRef> mPersistentState;

  AFPReadThread* mReadThread = nullptr;  // while the unit is initialized
  UInt32 mEndings = 0;  // calls of Cleanup in progress; their completions cannot initialize the unit again
  bool mIsBeingDisposedOf = false;
  std::mutex mRegionsLock;           // of the list; the regions in it are the read thread's
  std::list<Region> mRegions;        // by their times
  std::list<Slice> mSlices;          // the small ones first
  std::atomic<Float64> mReadEnd{0};  // up to which the timeline has slices
  // Regions and idle slices that came for the read thread, and as many of them as it knew when it had nothing to do.
  std::atomic<UInt32> mRequests{0}, mAnsweredRequests{0};
};
