#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <optional>
#include <thread>

#include "FilePlayer.h"
#include "support/ExtFile.h"
#include "support/RealTime.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/HvQLCollections.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Channels = std::vector<std::vector<Float32>>;

constexpr OSStatus kTooLate = kFilePlayerError_ReadTooLate;

OSStatus Schedule(const Unit& unit, const ScheduledAudioFileRegion& region) {
  return unit.Set(kUnitProperty_FileRegion, region);
}

void Start(const Unit& unit) { ASSERT_EQ(unit.Set(kUnitProperty_StartTime, SampleTime(0)), 0); }

/// The next frames of the timeline, which started at 0. They may have to be read first.
Channels Render(const Unit& unit, UInt32 channels, UInt32 from, UInt32 frames, UInt32 slice = 1000) {
  Channels output(channels);
  ChannelSamples samples(channels, slice);
  for (UInt32 time = from; time < from + frames; time += slice) {
    EXPECT_EQ(unit.Set(kUnitProperty_FramesReadAhead, time + slice), 0);
    const AudioTimeStamp stamp = SampleTime(time);
    AudioBufferList& list = samples.Prepare();
    {
      const RealTime realTime;
      EXPECT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, slice, &list), 0);
    }
    for (UInt32 i = 0; i < channels; ++i) output[i].insert(output[i].end(), samples[i].begin(), samples[i].end());
  }
  return output;
}

/// What the file holds, in the player's format.
Channels ReadFile(AudioFileID file, UInt32 channels, Float64 sampleRate, SInt64 start, UInt32 frames) {
  ExtFile reader = ExtFile::Wrap(file, false);
  EXPECT_EQ(
      reader.SetClientFormat(HvStreamBasicDescription(sampleRate, HvStreamBasicDescription::kFloat32, channels, false)),
      0);
  EXPECT_EQ(ExtAudioFileSeek(reader, start), 0);
  ChannelSamples samples(channels, frames);
  EXPECT_EQ(ExtAudioFileRead(reader, &frames, &samples.Prepare()), 0);
  Channels read;
  for (UInt32 i = 0; i < channels; ++i) read.emplace_back(samples[i].begin(), samples[i].begin() + frames);
  return read;
}

/// Keeps the read thread busy, in the completion of another player.
class BusyReader {
 public:
  BusyReader() {
    mReports.whenReported = [this](OSStatus) {
      mIsBusy.set_value();
      mEnd.get_future().wait();
    };
    EXPECT_EQ(Schedule(mUnit, mReports.Region(mFile, 0, 0, 0)), 0);
    mIsBusy.get_future().wait();
  }
  ~BusyReader() { End(); }
  void End() {
    if (!std::exchange(mHasEnded, true)) mEnd.set_value();
  }

 private:
  NoiseFile mFile{1};
  Reports mReports;
  std::promise<void> mIsBusy, mEnd;
  bool mHasEnded = false;
  const Unit mUnit = OpenFilePlayer({mFile});
};

TEST(AudioFilePlayer, PlaysRegionsAsTheFileReads) {
  const NoiseFile file(150'000);
  for (const Float64 sampleRate : {44100, 48000}) {
    Reports reports;
    const Unit unit = OpenFilePlayer({file}, 2, sampleRate);
    // 44,100 frames of the file, three times, and all from another place on.
    const UInt32 loop = static_cast<UInt32>(sampleRate), second = 100 + 3 * loop + 50;
    ASSERT_EQ(Schedule(unit, reports.Region(file, 100, 1000, 44100, 2)), 0);
    ASSERT_EQ(Schedule(unit, reports.Region(file, second, 60'000)), 0);
    const Channels looped = ReadFile(file, 2, sampleRate, 1000, loop);
    const Channels rest = ReadFile(file, 2, sampleRate, 60'000, 200'000);
    Start(unit);
    const Channels output = Render(unit, 2, 0, 300'000);
    for (UInt32 channel : {0, 1}) {
      std::vector<Float32> expected(300'000);
      for (UInt32 i = 0; i < 3; ++i) std::ranges::copy(looped[channel], expected.begin() + 100 + i * loop);
      std::ranges::copy(rest[channel], expected.begin() + second);
      EXPECT_TRUE(output[channel] == expected) << sampleRate << ", channel " << channel;
    }
    EXPECT_THAT(reports.Wait(2), ElementsAre(0, 0));
  }
}

TEST(AudioFilePlayer, PlaysShortLoopsForLong) {
  const NoiseFile file(25);
  for (const UInt32 frames : {10u, UINT32_MAX}) {
    Reports reports;
    const Unit unit = OpenFilePlayer({file});
    const UInt32 start = 5, loop = std::min(frames, 20u), loops = 30'000 / loop;
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0, start, frames, loops - 1)), 0);
    Start(unit);
    const Channels output = Render(unit, 2, 0, 31'000), expected = ReadFile(file, 2, 44100, start, loop);
    for (UInt32 i = 0; i < 31'000; ++i) ASSERT_EQ(output[1][i], i < 30'000 ? expected[1][i % loop] : 0) << i;
    EXPECT_THAT(reports.Wait(1), ElementsAre(0));
  }
}

TEST(AudioFilePlayer, HoldsALongRegionInMemoryBeforeItStarts) {
  const NoiseFile file(140'000);
  Reports short_, long_;
  const Unit unit = OpenFilePlayer({file});
  ASSERT_EQ(Schedule(unit, short_.Region(file, 0, 0, 100'000)), 0);
  ASSERT_EQ(Schedule(unit, long_.Region(file, 100'000, 0, 24'577)), 0);
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 1'000'000), 0);
  EXPECT_THAT(short_.Wait(1), ElementsAre(0));
  // Three small slices are left for the second one: a frame too few.
  EXPECT_EQ(unit.Get<AudioTimeStamp>(kUnitProperty_PlayTime).sampleTime, -1);
  ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  EXPECT_THAT(long_.Wait(1), ElementsAre(0));
}

TEST(AudioFilePlayer, MapsChannels) {
  constexpr int kNone = -1;
  struct Case {
    UInt32 inFile;
    std::vector<int> played;
  };
  for (const auto& [inFile, played] :
       {Case{1, {0, 0}}, Case{2, {0}}, Case{6, {0, 1}}, Case{2, {0, 1, kNone, kNone}}, Case{1, {0, 0, kNone, kNone}}}) {
    const NoiseFile file(1000, inFile);
    const auto channels = static_cast<UInt32>(played.size());
    Reports reports;
    const Unit unit = OpenFilePlayer({file}, channels);
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
    Start(unit);
    const Channels inputs = ReadFile(file, inFile, 44100, 0, 1000);
    const Channels output = Render(unit, channels, 0, 1000);
    for (UInt32 i = 0; i < channels; ++i) {
      const std::vector<Float32> expected = played[i] == kNone ? std::vector<Float32>(1000) : inputs[played[i]];
      EXPECT_TRUE(output[i] == expected) << inFile << " channels in " << channels << ", channel " << i;
    }
  }
}

/// The front speakers, wherever the file has them. In mono the left one: many a file has an empty centre.
TEST(AudioFilePlayer, PlaysTheFrontOfSurroundSound) {
  constexpr UInt32 kCentreBetween = 0x7B0006;  // L C R Ls Rs LFE
  MemoryFile memory;
  OpenFile writer =
      memory.Create(kFileType_HVF, LinearPCM(44100, 6, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed));
  const HvAudioChannelLayout layout(kCentreBetween);
  ASSERT_EQ(AudioFileSetProperty(writer, kFileProperty_ChannelLayout, layout.Size(), &layout.Layout()), 0);
  ASSERT_EQ(writer.WritePackets(0, 1000, NoiseBytes(12 * 1000)), 0);
  ASSERT_EQ(writer.Close(), 0);
  const OpenFile file = memory.Read();
  const Channels all = ReadFile(file, 6, 44100, 0, 1000);
  for (const Channels& front : {Channels{all[0]}, Channels{all[0], all[2]}}) {
    const auto channels = static_cast<UInt32>(front.size());
    Reports reports;
    const Unit unit = OpenFilePlayer({file}, channels);
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
    Start(unit);
    EXPECT_TRUE(Render(unit, channels, 0, 1000) == front) << channels;
  }
}

TEST(AudioFilePlayer, ANewLayoutLeavesARegionWhereItIs) {
  const NoiseFile file(300'000);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  ASSERT_EQ(Schedule(unit, reports.Region(file, 0, 10)), 0);
  Start(unit);
  const Channels before = Render(unit, 2, 0, 20'000);
  const HvAudioChannelLayout quad(kChannelLayoutTag_Quadraphonic), stereo(kChannelLayoutTag_Stereo);
  const auto setLayout = [&](const HvAudioChannelLayout& layout) {
    return AudioUnitSetProperty(unit, kUnitProperty_ChannelLayout, kUnitScope_Output, 0, &layout.Layout(),
                                layout.Size());
  };
  EXPECT_EQ(setLayout(quad), kUnitError_InvalidPropertyValue);
  ASSERT_EQ(setLayout(stereo), 0);
  Channels output = Render(unit, 2, 20'000, 280'000);
  output[1].insert(output[1].begin(), before[1].begin(), before[1].end());
  Channels expected = ReadFile(file, 2, 44100, 10, 300'000);
  expected[1].resize(300'000);
  EXPECT_TRUE(output[1] == expected[1]);
}

TEST(AudioFilePlayer, TellsWhatBecameOfRegions) {
  constexpr UInt32 kAllLargeSlices = 3 * 32768;
  NoiseFile file(kAllLargeSlices), closed(200'000);
  const auto play = [&](const ScheduledAudioFileRegion& region, UInt32 slice = 50'000) {
    Unit unit = OpenFilePlayer({file, closed}, 2, 44100, slice);
    EXPECT_EQ(Schedule(unit, region), 0);
    Start(unit);
    Render(unit, 2, 0, 4 * slice, slice);
    return unit;
  };
  {
    Reports reports;  // without a frame there is nothing to repeat
    const Unit unit = play(reports.Region(file, 0, kAllLargeSlices, UINT32_MAX, 1000));
    EXPECT_THAT(reports.Wait(1), ElementsAre(0));
  }
  {
    Reports reports;
    const Unit unit = play(reports.Region(file, 0, 0, 0, 1000));
    EXPECT_THAT(reports.Wait(1), ElementsAre(0));
  }
  {
    Reports reports;
    const Unit unit = play(reports.Region(file, 0, -5));
    EXPECT_THAT(reports.Wait(1), ElementsAre(kExtFileError_InvalidSeek));
  }
  {
    Reports reports;
    const Unit unit = OpenFilePlayer({closed}, 2, 44100, 50'000);
    EXPECT_EQ(Schedule(unit, reports.Region(closed, 0)), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, kAllLargeSlices), 0);
    ASSERT_EQ(closed.Close(), 0);
    Start(unit);
    const Channels output = Render(unit, 2, 0, 150'000, 50'000);
    EXPECT_NE(output[0][kAllLargeSlices - 1], 0);  // what was read before is heard
    const std::vector<OSStatus> statuses = reports.Wait(1);
    EXPECT_EQ(statuses.size(), 1u);
    EXPECT_NE(statuses[0], 0);
  }
}

/// Short loops take all slices in no time.
TEST(AudioFilePlayer, WaitsForTheFileWhereNobodyHearsItLive) {
  constexpr UInt32 kLoop = 4410, kLoops = 100, kSlice = 441;
  const NoiseFile file(2 * kLoop);
  const Channels expected = ReadFile(file, 2, 44100, kLoop, kLoop);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  ASSERT_EQ(Schedule(unit, reports.Region(file, 0, kLoop, kLoop, kLoops - 1)), 0);
  Start(unit);
  ChannelSamples samples(2, kSlice);
  for (UInt32 time = 0; time < kLoops * kLoop; time += kSlice) {
    const AudioTimeStamp stamp = SampleTime(time);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, kSlice, &samples.Prepare()), 0);
    ASSERT_TRUE(std::equal(samples[1].begin(), samples[1].end(), expected[1].begin() + time % kLoop)) << time;
  }
  EXPECT_THAT(reports.Wait(1), ElementsAre(0));
}

/// The read thread is kept busy longer than renders wait.
TEST(AudioFilePlayer, TellsOfLateRegionsOnly) {
  constexpr UInt32 kAllLargeSlices = 3 * 32768;
  const NoiseFile exact(kAllLargeSlices), longer(kAllLargeSlices + 1);
  struct Case {
    AudioFileID file;
    std::vector<OSStatus> reports;
  };
  // The exact one has only the end of the file left to be read.
  for (const auto& [file, expected] : {Case{exact, {0}}, Case{longer, {kTooLate}}}) {
    Reports reports, next;
    const Unit unit = OpenFilePlayer({file}, 2, 44100, 200'000);
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 1'000'000), 0);
    Start(unit);
    ChannelSamples samples(2, 200'000);
    {
      const BusyReader busy;
      for (const Float64 time : {0, 200'000}) {
        const AudioTimeStamp stamp = SampleTime(time);
        ASSERT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, 200'000, &samples.Prepare()), 0);
      }
    }
    ASSERT_EQ(Schedule(unit, next.Region(file, 1'000'000, 0, 1)), 0);
    EXPECT_THAT(next.Wait(1), ElementsAre(0));
    EXPECT_EQ(reports.Wait(1), expected);
  }
}

TEST(AudioFilePlayer, CompletionsMayScheduleTheNextRegion) {
  const NoiseFile file(1000);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  std::atomic<int> regions{0};
  const auto scheduleNext = [&] { return Schedule(unit, reports.Region(file, 1000 * regions++)); };
  reports.whenReported = [&](OSStatus) {
    if (regions == 20) return;
    EXPECT_EQ(scheduleNext(), 0);
  };
  ASSERT_EQ(scheduleNext(), 0);
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 6000), 0);  // the wait does not keep them from it
  Start(unit);
  const Channels output = Render(unit, 2, 0, 20'000);
  const Channels expected = ReadFile(file, 2, 44100, 0, 1000);
  for (UInt32 i = 0; i < 20'000; ++i) ASSERT_EQ(output[0][i], expected[0][i % 1000]) << i;
  EXPECT_EQ(reports.Wait(20).size(), 20u);
}

TEST(AudioFilePlayer, AResetEndsThoughCompletionsScheduleAgain) {
  const NoiseFile file(1000);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  BusyReader busy;  // does not hold up other players
  std::vector<OSStatus> scheduled;
  reports.whenReported = [&](OSStatus) { scheduled.push_back(Schedule(unit, reports.Region(file, 0))); };
  ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
  ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  ASSERT_EQ(AudioUnitUninitialize(unit), 0);
  EXPECT_THAT(scheduled, ElementsAre(0, 0, kUnitError_Uninitialized));
}

TEST(AudioFilePlayer, CompletionsCannotStartAPlayerThatEnds) {
  const NoiseFile file(1000), next(1000);
  const BusyReader busy;  // the region waits for the end
  Reports reports;
  std::vector<OSStatus> statuses;
  {
    const Unit unit = OpenFilePlayer({file});
    reports.whenReported = [&](OSStatus) {
      const auto playNext = [&] {
        EXPECT_EQ(unit.Set<AudioFileID>(kUnitProperty_FilesToPlay, next), 0);
        statuses.push_back(Schedule(unit, reports.Region(next, 0)));
      };
      playNext();
      EXPECT_EQ(AudioUnitUninitialize(unit), 0);
      statuses.push_back(AudioUnitInitialize(unit));
      playNext();
    };
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
  }
  EXPECT_THAT(statuses,
              ElementsAre(kUnitError_Uninitialized, kUnitError_CannotDoInCurrentContext, kUnitError_Uninitialized));
}

TEST(AudioFilePlayer, PlaysAgainAfterTwoThreadsHaveEndedIt) {
  const NoiseFile file(1000);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  for (int i = 0; i < 10; ++i) {
    std::promise<void> isCalled;
    reports.whenReported = [&, calls = 0](OSStatus) mutable {
      if (calls++ > 0) return;
      isCalled.set_value();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    ASSERT_EQ(unit.Set<AudioFileID>(kUnitProperty_FilesToPlay, file), 0);
    ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
    isCalled.get_future().wait();
    std::thread other([&] { EXPECT_EQ(AudioUnitUninitialize(unit), 0); });
    EXPECT_EQ(AudioUnitUninitialize(unit), 0);
    other.join();
    ASSERT_EQ(AudioUnitInitialize(unit), 0) << i;
  }
}

TEST(AudioFilePlayer, CompletionsMayResetAndDispose) {
  const NoiseFile file(1000);
  using End = void (*)(std::optional<Unit>&);
  for (const End end :
       {End([](auto& unit) { EXPECT_EQ(AudioUnitReset(*unit, kUnitScope_Global, 0), 0); }),
        End([](auto& unit) { EXPECT_EQ(AudioUnitUninitialize(*unit), 0); }), End([](auto& unit) { unit.reset(); })}) {
    Reports reports;
    std::optional<Unit> unit = OpenFilePlayer({file});
    std::promise<void> isScheduled;
    int calls = 0;
    reports.whenReported = [&](OSStatus) {
      if (calls++ > 0) return;
      isScheduled.get_future().wait();
      end(unit);
    };
    ASSERT_EQ(Schedule(*unit, reports.Region(file, 0)), 0);
    isScheduled.set_value();
    EXPECT_THAT(reports.Wait(2), ElementsAre(0, 0));  // the end reports the region once more
  }
}

/// It may want a lock that the caller holds.
TEST(AudioFilePlayer, GivesUpWhenACompletionTakesTooLong) {
  const NoiseFile file(1000);
  Reports reports, otherReports;
  const Unit unit = OpenFilePlayer({file}), other = OpenFilePlayer({file});
  std::promise<void> isCalled, isFree;
  reports.whenReported = [&](OSStatus) {
    isCalled.set_value();
    isFree.get_future().wait();
  };
  ASSERT_EQ(Schedule(unit, reports.Region(file, 0)), 0);
  isCalled.get_future().wait();
  EXPECT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(AudioUnitUninitialize(unit), kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(unit.Set<AudioFileID>(kUnitProperty_FilesToPlay, file), kUnitError_CannotDoInCurrentContext);
  ASSERT_EQ(Schedule(other, otherReports.Region(file, 0)), 0);
  for (const Unit* const player : {&unit, &other}) {
    EXPECT_EQ(player->Set<UInt32>(kUnitProperty_FramesReadAhead, 0), kUnitError_CannotDoInCurrentContext);
  }
  isFree.set_value();
  reports.Wait(1);
  reports.whenReported = nullptr;
  ASSERT_EQ(Schedule(unit, reports.Region(file, 1000)), 0);
  Start(unit);
  const Channels output = Render(unit, 2, 0, 2000), expected = ReadFile(file, 2, 44100, 0, 1000);
  for (UInt32 i = 0; i < 2000; ++i) ASSERT_EQ(output[0][i], expected[0][i % 1000]) << i;
}

TEST(AudioFilePlayer, RefusesWhatItCannotPlay) {
  const NoiseFile file(1000), other(1000);
  Reports reports;
  const Unit unit = OpenFilePlayer({file});
  EXPECT_EQ(Schedule(unit, reports.Region(other, 0)), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(Schedule(unit, reports.Region(file, NAN)), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(Schedule(unit, reports.Region(file, 500)), 0);
  EXPECT_EQ(Schedule(unit, reports.Region(file, 499)), kFilePlayerError_RegionOutOfOrder);
  ASSERT_EQ(AudioUnitUninitialize(unit), 0);
  EXPECT_EQ(Schedule(unit, reports.Region(file, 0)), kUnitError_Uninitialized);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 0), kUnitError_Uninitialized);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_FilesToPlay, 0), kUnitError_InvalidPropertyValue);
}

TEST(AudioFilePlayer, SavesItsReferencesTogether) {
  const Unit unit = OpenBuiltInUnit(kComponentType_GeneratorUnit, kUnitSubtype_AudioFilePlayer);
  const auto savedReferences = [&] {
    const QLRef state = QLRef::Adopt(unit.Get<QLTypeRef>(kUnitProperty_ClassInfo));
    const bool isThere = QLDictionaryContainsKey(state, HvQLKey("file-references"));
    const Unit restored = OpenBuiltInUnit(kComponentType_GeneratorUnit, kUnitSubtype_AudioFilePlayer);
    EXPECT_EQ(restored.Set(kUnitProperty_ClassInfo, state.Get()), 0);
    const QLRef references = QLRef::Adopt(restored.Get<QLTypeRef>(kUnitProperty_FileReferences));
    EXPECT_EQ(isThere, static_cast<bool>(references));
    return isThere;
  };
  const QLRef object = QLRef::Adopt(QLStringCreateWithUTF8("mine"));
  ASSERT_EQ(unit.Set(kUnitProperty_FileReferences, object.Get()), 0);
  EXPECT_FALSE(savedReferences());
  ASSERT_EQ(unit.Set(kUnitProperty_PersistentState, object.Get()), 0);
  EXPECT_TRUE(savedReferences());
}

}  // namespace
