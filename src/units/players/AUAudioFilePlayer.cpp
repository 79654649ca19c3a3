#include "units/players/AUAudioFilePlayer.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <thread>

#include "platform/Saturate.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Thread.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "units/players/AFPReadThread.h"
#include "utility/HvQLCollections.h"

extern constexpr BuiltInUnit kAudioFilePlayerUnit{kComponentType_GeneratorUnit, kUnitSubtype_AudioFilePlayer,
                                                  "Quorvel: AUAudioFilePlayer",
                                                  APFactory<AUBaseLookup, AUAudioFilePlayer>::Factory};

namespace {

constexpr UInt32 kSmallSlices = 4, kSmallSliceFrames = 8192;
constexpr UInt32 kLargeSlices = 3, kLargeSliceFrames = 32768;
constexpr UInt32 kToTheEnd = UINT32_MAX;

constexpr const char* kFileReferencesKey = "file-references";
constexpr const char* kPersistentStateKey = "kAUPresetPersistentStateKey";

bool IsBefore(const AudioTimeStamp& time, const AudioTimeStamp& other) {
  const UInt32 both = time.flags & other.flags;
  return (both & kAudioTimeStamp_SampleTimeValid && time.sampleTime < other.sampleTime) ||
         (both & kAudioTimeStamp_HostTimeValid && time.hostTime < other.hostTime);
}

void RequireFirstOutput(UInt32 scope, UInt32 element) {
  if (scope != kUnitScope_Output) Throw(kUnitError_InvalidScope);
  if (element != 0) Throw(kUnitError_InvalidElement);
}

}  // namespace

/// Room for frames on their way from the read thread to the output.
struct AUAudioFilePlayer::Slice : ScheduledAudioSlice {
  Slice(AUAudioFilePlayer& player, const HvStreamBasicDescription& format, UInt32 frames)
      : ScheduledAudioSlice{}, samples("", format), capacity(frames) {
    samples.AllocateBuffers(frames * format.bytesPerFrame);
    buffers = &samples.GetBufferList();
    timeStamp.flags = kAudioTimeStamp_SampleTimeValid;
    completionClientData = &player;
    completion = [](void* self, ScheduledAudioSlice* slice) {
      static_cast<AUAudioFilePlayer*>(self)->SlicePlayed(static_cast<Slice&>(*slice));
    };
  }

  HvBufferList samples;
  const UInt32 capacity;  // frames
  Region* region = nullptr;
  std::atomic<bool> isIdle{true};
};

/// A region from the call that schedules it until its last slice was played.
struct AUAudioFilePlayer::Region {
  UInt32 FramesOfNextSlice() const;
  OSStatus Read(Slice& slice, UInt32 frames);
  bool BeginNextLoop();
  bool IsOver() const { return isRead && slices == 0; }
  void Reopen(Float64 sampleRate);
  void Fail(OSStatus status) {
    OSStatus none = kNoError;
    result.compare_exchange_strong(none, status);
  }

  AFPAudioFileInfo& file;
  const AudioTimeStamp start;
  ScheduledAudioFileRegion request;  // the frames to play are the output's, the time is that of the next slice
  UInt32 framesLeft = request.framesToPlay;
  UInt64 framesOfLoop = 0;                            // that were read
  std::optional<SInt64> seekTo = request.startFrame;  // before the next read
  bool isRead = false;                                // as far as it goes

  // What renders change, too.
  std::atomic<UInt32> slices{0};  // scheduled and not over
  std::atomic<OSStatus> result{kNoError};
};

/// How many frames a slice should take. Short loops share one: there are few.
UInt32 AUAudioFilePlayer::Region::FramesOfNextSlice() const {
  const bool isShortLoop = request.loopCount > 0 && framesLeft < kSmallSliceFrames;
  return isShortLoop ? kSmallSliceFrames : std::min(framesLeft, kLargeSliceFrames);
}

/// Fills the slice with the next frames, over the ends of loops. There are fewer after a failure and after the last
/// one.
OSStatus AUAudioFilePlayer::Region::Read(Slice& slice, UInt32 frames) {
  slice.numberFrames = 0;
  BufferListStorage rest(slice.buffers->numberBuffers);
  do {
    if (seekTo) {
      if (const OSStatus status = ExtAudioFileSeek(file.extFile.get(), *seekTo)) return status;
      seekTo.reset();
    }
    UInt32 count = std::min(frames - slice.numberFrames, framesLeft);
    for (UInt32 i = 0; i < slice.buffers->numberBuffers; ++i) {
      auto* const samples = static_cast<Float32*>(slice.buffers->buffers[i].data);
      rest[i] = {1, static_cast<UInt32>(count * sizeof(Float32)), samples + slice.numberFrames};
    }
    if (count > 0) {
      if (const OSStatus status = ExtAudioFileRead(file.extFile.get(), &count, &rest.List())) return status;
    }
    slice.numberFrames += count;
    framesOfLoop += count;
    if (framesLeft != kToTheEnd) framesLeft -= count;
    if (count == 0 || framesLeft == 0) isRead = !BeginNextLoop();
  } while (slice.numberFrames < frames && !isRead);
  return kNoError;
}

/// False when there is none. Without a single frame there would be no end of loops.
bool AUAudioFilePlayer::Region::BeginNextLoop() {
  if (request.loopCount == 0 || std::exchange(framesOfLoop, 0) == 0) return false;
  --request.loopCount;
  framesLeft = request.framesToPlay;
  seekTo = request.startFrame;
  return true;
}

/// The file was opened anew: the region goes on where it was.
void AUAudioFilePlayer::Region::Reopen(Float64 sampleRate) {
  if (seekTo) return;
  const Float64 frames = static_cast<Float64>(framesOfLoop) * file.sampleRate / sampleRate;
  seekTo = request.startFrame + SaturateTo<SInt64>(std::round(frames));
}

AUAudioFilePlayer::AUAudioFilePlayer(AudioComponentInstance instance) : AUScheduledSoundPlayer(instance) {
  using Self = AUAudioFilePlayer;
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<nullptr, &Self::SetFiles>(kUnitProperty_FilesToPlay),
      AUProperty<nullptr, &Self::QueueRegion>(kUnitProperty_FileRegion, kGlobalScope, true),
      AUProperty<nullptr, &Self::WaitForFrames>(kUnitProperty_FramesReadAhead, kGlobalScope, true),
      AUProperty<&Self::GetFileReferences, &Self::SetFileReferences>(kUnitProperty_FileReferences, kGlobalScope, true),
      AUProperty<&Self::GetPersistentState, &Self::SetPersistentState>(kUnitProperty_PersistentState, kGlobalScope,
                                                                       true),
      AUProperty<nullptr, nullptr, &Self::DescribeNotice>(kUnitProperty_PlayerIsEmpty),
  };
  UseProperties(kProperties);
}

AUAudioFilePlayer::~AUAudioFilePlayer() = default;

// Lifecycle

void AUAudioFilePlayer::Initialize() {
  if (mEndings > 0) Throw(kUnitError_CannotDoInCurrentContext);
  const HvStreamBasicDescription& format = Output(0).GetStreamFormat();
  mSlices.clear();
  for (UInt32 i = 0; i < kSmallSlices; ++i) mSlices.emplace_back(*this, format, kSmallSliceFrames);
  for (UInt32 i = 0; i < kLargeSlices; ++i) mSlices.emplace_back(*this, format, kLargeSliceFrames);
  mReadThread = &AFPReadThread::Join();
  mReadThread->AddClient(*this);
  PropertyChanged(kUnitProperty_PlayerIsEmpty, kUnitScope_Global, 0);
}

void AUAudioFilePlayer::PreDestructor() {
  mIsBeingDisposedOf = true;
  AUScheduledSoundPlayer::PreDestructor();
}

/// Afterwards no region is read, and none of their completions is being called on the read thread. One that takes half
/// a second may want a lock that the caller holds: then nothing changes.
void AUAudioFilePlayer::StopReading() {
  const UInt64 end = HostTimeAfter(NanosecondsOf(0.5));
  while (mReadThread && !mReadThread->RemoveClient(*this)) {
    if (!mIsBeingDisposedOf && mach_absolute_time() >= end) {
      mReadThread->AddClient(*this);
      Throw(kUnitError_CannotDoInCurrentContext);
    }
    LetOthersCall();
  }
}

void AUAudioFilePlayer::Reset(UInt32 scope, UInt32 element) {
  StopReading();
  PropertyChanged(kUnitProperty_PlayerIsEmpty, kUnitScope_Global, 0);
  std::list<Region> regions;
  {
    const std::lock_guard lock(mRegionsLock);
    regions.swap(mRegions);
  }
  regions.remove_if([](const Region& region) { return region.IsOver() && region.result == kNoError; });
  AUScheduledSoundPlayer::Reset(scope, element);  // all slices are idle then
  mReadEnd = 0;
  if (mReadThread) mReadThread->AddClient(*this);
  // The regions that completions schedule are the first of the new start.
  for (Region& region : regions) FileRegionReport{region.request, region.result}.Send();
}

void AUAudioFilePlayer::Cleanup() {
  struct Ending {
    explicit Ending(UInt32& count) : endings(count) { ++endings; }
    ~Ending() { --endings; }
    UInt32& endings;
  } const ending(mEndings);
  StopReading();
  AFPReadThread* const thread = std::exchange(mReadThread, nullptr);  // they can schedule nothing any more
  AUScheduledSoundPlayer::Cleanup();
  if (thread) thread->Leave();
  mSlices.clear();
  mFileMgr = {};
}

// Files

void AUAudioFilePlayer::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  if (id == kUnitProperty_FilesToPlay && size % sizeof(AudioFileID) != 0) Throw(kUnitError_InvalidPropertyValue);
  AUScheduledSoundPlayer::SetProperty(id, scope, element, value, size);
}

void AUAudioFilePlayer::SetFiles(std::span<const AudioFileID> files) {
  StopReading();
  AudioFileMgr former = std::exchange(mFileMgr, {});  // completions can schedule nothing meanwhile
  Reset(kUnitScope_Global, 0);
  mFileMgr.SetFiles(files, std::move(former), Output(0).GetStreamFormat(), mChannelLayout);
}

void AUAudioFilePlayer::RebuildConverters() {
  std::optional<AFPReadThread::Pause> pause;
  if (mReadThread) pause.emplace(*mReadThread);
  const HvStreamBasicDescription& format = Output(0).GetStreamFormat();
  mFileMgr.RebuildConverters(format, mChannelLayout);
  const std::lock_guard lock(mRegionsLock);
  for (Region& region : mRegions) region.Reopen(format.sampleRate);
}

void AUAudioFilePlayer::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                           const HvStreamBasicDescription& format) {
  AUScheduledSoundPlayer::ChangeStreamFormat(scope, element, previous, format);
  if (previous.channelsPerFrame != format.channelsPerFrame) mChannelLayout = HvAudioChannelLayout();
  RebuildConverters();
}

std::vector<UInt32> AUAudioFilePlayer::GetChannelLayoutTags(UInt32 scope, UInt32 element) {
  RequireFirstOutput(scope, element);
  return {kChannelLayoutTag_UseDescriptions};
}

HvAudioChannelLayout AUAudioFilePlayer::GetAudioChannelLayout(UInt32 scope, UInt32 element, bool& outWritable) {
  RequireFirstOutput(scope, element);
  outWritable = true;
  return mChannelLayout;
}

void AUAudioFilePlayer::SetAudioChannelLayout(UInt32 scope, UInt32 element, const AudioChannelLayout& layout) {
  RequireFirstOutput(scope, element);
  if (HvAudioChannelLayout::NumberChannels(layout) != Output(0).GetStreamFormat().channelsPerFrame) {
    Throw(kUnitError_InvalidPropertyValue);
  }
  SetLayout(HvAudioChannelLayout(&layout));
}

void AUAudioFilePlayer::RemoveAudioChannelLayout(UInt32 scope, UInt32 element) {
  RequireFirstOutput(scope, element);
  SetLayout({});
}

void AUAudioFilePlayer::SetLayout(const HvAudioChannelLayout& layout) {
  mChannelLayout = layout;
  RebuildConverters();
}

// Regions

void AUAudioFilePlayer::QueueRegion(ScheduledAudioFileRegion region) {
  if (!mReadThread) Throw(kUnitError_Uninitialized);
  AFPAudioFileInfo* const file = mFileMgr.FindFile(region.file);
  if (!file) std::fputs("invalid file region\n", stderr);
  if (!file || std::isnan(region.timeStamp.sampleTime)) Throw(kUnitError_InvalidPropertyValue);
  const Float64 sampleRate = Output(0).GetStreamFormat().sampleRate;
  if (region.framesToPlay != kToTheEnd && file->sampleRate != sampleRate) {
    region.framesToPlay = SaturateTo<UInt32>(std::ceil(region.framesToPlay * sampleRate / file->sampleRate));
  }
  {
    const std::lock_guard lock(mRegionsLock);
    if (!mRegions.empty() && IsBefore(region.timeStamp, mRegions.back().start)) {
      Throw(kFilePlayerError_RegionOutOfOrder);
    }
    mRegions.emplace_back(*file, region.timeStamp, region);
  }
  ++mRequests;
  mReadThread->Notify();
}

void AUAudioFilePlayer::WaitForFrames(UInt32 frames) {
  if (!mReadThread) Throw(kUnitError_Uninitialized);
  if (frames == 0) frames = 2 * kLargeSliceFrames;
  const UInt64 begin = mach_absolute_time();
  // Meanwhile completions may schedule further regions. One that takes long may want a lock that the caller holds.
  while (mReadEnd < frames && mReadThread && mReadThread->IsBusyFor(*this)) {
    if (mReadThread->IsHeldUp(begin)) Throw(kUnitError_CannotDoInCurrentContext);
    LetOthersCall();
  }
}

// Reading, on the read thread

AUAudioFilePlayer::Slice* AUAudioFilePlayer::FindIdleSlice(UInt32 frames) {
  const auto found =
      std::ranges::find_if(mSlices, [&](const Slice& slice) { return slice.isIdle && slice.capacity >= frames; });
  return found == mSlices.end() ? nullptr : &*found;
}

AUAudioFilePlayer::Region* AUAudioFilePlayer::FindUnreadRegion() {
  const std::lock_guard lock(mRegionsLock);
  const auto found = std::ranges::find(mRegions, false, &Region::isRead);
  return found == mRegions.end() ? nullptr : &*found;
}

/// Forgets regions that are over, up to one that something went wrong with.
std::optional<FileRegionReport> AUAudioFilePlayer::TakeFinishedRegion() {
  const std::lock_guard lock(mRegionsLock);
  for (auto region = mRegions.begin(); region != mRegions.end();) {
    if (!region->IsOver()) {
      ++region;
      continue;
    }
    const FileRegionReport report{region->request, region->result};
    region = mRegions.erase(region);
    if (report.status != kNoError) return report;
  }
  return std::nullopt;
}

bool AUAudioFilePlayer::CanReadAhead() {
  Region* const region = FindUnreadRegion();
  return region && FindIdleSlice(region->FramesOfNextSlice());
}

bool AUAudioFilePlayer::ReadAhead(std::optional<FileRegionReport>& outReport) {
  const UInt32 requests = mRequests;
  outReport = TakeFinishedRegion();
  if (outReport) return true;
  Region* const region = FindUnreadRegion();
  const UInt32 wanted = region ? region->FramesOfNextSlice() : 0;
  Slice* const slice = region ? FindIdleSlice(wanted) : nullptr;
  if (!slice) {
    mAnsweredRequests = requests;
    return false;
  }

  // What comes too late is not read. One frame tells whether there is anything left.
  Float64& time = region->request.timeStamp.sampleTime;
  const Float64 playTime = PlayTime();
  const bool isLate = playTime >= 0 && time <= playTime;
  OSStatus status = region->Read(*slice, isLate ? std::min(wanted, 1u) : wanted);
  const UInt32 frames = slice->numberFrames;
  if (isLate && frames > 0) {
    status = kFilePlayerError_ReadTooLate;
  } else if (frames > 0) {
    slice->timeStamp.sampleTime = std::exchange(time, time + frames);
    slice->region = region;
    slice->isIdle = false;
    ++region->slices;
    mReadEnd = std::max(mReadEnd.load(), time);
    ScheduleSlice(*slice);
  }

  if (status != kNoError) {
    region->Fail(status);
    region->isRead = true;  // its completion hears of it after its last slice
  } else if (region->isRead) {
    outReport = FileRegionReport{region->request, region->result};
  }
  return true;
}

/// In a render, or in a reset.
void AUAudioFilePlayer::SlicePlayed(Slice& slice) {
  Region& region = *slice.region;
  const bool wasMissed = !(slice.flags & kScheduledSlice_Begun) && Gate().IsInsideRender();
  if (wasMissed || slice.flags & kScheduledSlice_BegunLate) region.Fail(kFilePlayerError_ReadTooLate);
  slice.isIdle = true;
  --region.slices;  // the region may be gone now
  ++mRequests;
  if (mReadThread) mReadThread->Notify();
}

// Rendering

OSStatus AUAudioFilePlayer::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  if (const Float64 start = ExpectedPlayTime(timeStamp); start >= 0 && !IsRealTimeThread()) AwaitReader(start + frames);
  return AUScheduledSoundPlayer::Render(ioActionFlags, timeStamp, frames);
}

/// For renders that nobody hears live, which may be faster than the read thread: half a second at most.
void AUAudioFilePlayer::AwaitReader(Float64 end) {
  for (int tries = 0; tries < 500 && mReadEnd < end && mAnsweredRequests != mRequests; ++tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

// State

QLPropertyListRef AUAudioFilePlayer::SaveState() {
  auto state = QLRef::Adopt(AUScheduledSoundPlayer::SaveState());
  const QLRef references = GetFileReferences(), persistentState = GetPersistentState();
  if (references && persistentState) {
    HvQLDictionary dictionary(QLAs<QLDictionaryRef>(state), false, true);
    dictionary.AddQLType(kFileReferencesKey, references);
    dictionary.AddQLType(kPersistentStateKey, persistentState);
  }
  return state.Release();
}

void AUAudioFilePlayer::RestoreState(QLPropertyListRef state) {
  AUScheduledSoundPlayer::RestoreState(state);
  const auto dictionary = QLAs<QLDictionaryRef>(state);
  SetFileReferences(QLDictionaryGetValue(dictionary, HvQLKey(kFileReferencesKey)));
  SetPersistentState(QLDictionaryGetValue(dictionary, HvQLKey(kPersistentStateKey)));
}
