#include <gmock/gmock.h>

#include <functional>
#include <list>
#include <numeric>

#include "platform/threads/HostClock.h"
#include "support/RealTime.h"
#include "support/Units.h"

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr UInt32 kBegun = kScheduledSlice_Begun, kLate = kScheduledSlice_Begun | kScheduledSlice_BegunLate,
                 kComplete = kScheduledSlice_Complete;

/// A slice whose samples count from a number on.
struct Slice : ScheduledAudioSlice {
  Slice(Float64 time, UInt32 frames, Float32 first) : ScheduledAudioSlice{}, samples(2, frames) {
    for (UInt32 channel : {0, 1}) std::iota(samples[channel].begin(), samples[channel].end(), first);
    timeStamp = SampleTime(time);
    numberFrames = frames;
    buffers = &samples.Prepare();
    completionClientData = this;
    completion = [](void* slice, ScheduledAudioSlice*) {
      auto& self = *static_cast<Slice*>(slice);
      ++self.completions;
      if (self.whenComplete) self.whenComplete();
    };
  }

  ChannelSamples samples;
  int completions = 0;
  std::function<void()> whenComplete;
};

class ScheduledPlayer : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(AudioUnitInitialize(mUnit), 0); }

  Slice& Schedule(Float64 time, UInt32 frames, Float32 first) {
    Schedule(mSlices.emplace_back(time, frames, first));
    return mSlices.back();
  }
  void Schedule(Slice& slice) {
    ASSERT_EQ(AudioUnitSetProperty(mUnit, kUnitProperty_ScheduledSlice, kUnitScope_Global, 0, &slice,
                                   sizeof(ScheduledAudioSlice)),
              0);
  }
  void Start(const AudioTimeStamp& time = SampleTime(-1)) { ASSERT_EQ(mUnit.Set(kUnitProperty_StartTime, time), 0); }

  std::vector<Float32> Render(UInt32 frames, AudioTimeStamp time = {}) {
    time.sampleTime = std::exchange(mTime, mTime + frames);
    time.flags |= kAudioTimeStamp_SampleTimeValid;
    ChannelSamples samples(2, frames, 99);
    AudioBufferList& list = samples.Prepare();
    mFlags = 0;
    {
      const RealTime realTime;
      EXPECT_EQ(AudioUnitRender(mUnit, &mFlags, &time, 0, frames, &list), 0);
    }
    EXPECT_EQ(samples[0], samples[1]);
    return samples[0];
  }
  Float64 PlayTime() { return mUnit.Get<AudioTimeStamp>(kUnitProperty_PlayTime).sampleTime; }

  std::list<Slice> mSlices;  // outlive the unit
  const Unit mUnit = OpenBuiltInUnit(kComponentType_GeneratorUnit, kUnitSubtype_ScheduledSoundPlayer);
  Float64 mTime = 1000;
  UInt32 mFlags = 0;
};

TEST_F(ScheduledPlayer, PlaysSlicesAtTheirTimes) {
  Slice& first = Schedule(2, 4, 10);
  EXPECT_THAT(Render(4), Each(0));
  EXPECT_EQ(mFlags, UInt32{kRenderAction_OutputIsSilence});
  EXPECT_EQ(PlayTime(), -1);

  Start();
  EXPECT_THAT(Render(4), ElementsAre(0, 0, 10, 11));
  EXPECT_EQ(mFlags, 0u);
  EXPECT_EQ(first.flags, kBegun);
  EXPECT_EQ(PlayTime(), 0);
  EXPECT_EQ(mUnit.Get<AudioTimeStamp>(kUnitProperty_StartTime).sampleTime, 1004);

  Slice& overlapping = Schedule(5, 4, 20);
  Slice& past = Schedule(1, 2, 30);
  Slice& far = Schedule(50, 2, 40);
  EXPECT_THAT(Render(6), ElementsAre(12, 13, 21, 22, 23, 0));
  EXPECT_EQ(first.flags, kBegun | kComplete);
  EXPECT_EQ(overlapping.flags, kLate | kComplete);
  EXPECT_EQ(past.flags, kComplete);
  EXPECT_EQ(far.flags, 0u);
  EXPECT_EQ(PlayTime(), 4);
  EXPECT_THAT((std::array{first.completions, overlapping.completions, past.completions, far.completions}),
              ElementsAre(1, 1, 1, 0));
}

TEST_F(ScheduledPlayer, StartsAtAHostTime) {
  Schedule(0, 4, 10);
  const UInt64 now = mach_absolute_time();
  AudioTimeStamp start{};
  start.hostTime = now + NanosecondsOf(6 / 44100.0);
  start.flags = kAudioTimeStamp_HostTimeValid;
  Start(start);
  AudioTimeStamp time{};
  time.hostTime = now;
  EXPECT_THAT(Render(4, time), Each(0));  // whose host time is not valid
  time.flags = kAudioTimeStamp_HostTimeValid;
  EXPECT_THAT(Render(4, time), Each(0));
  EXPECT_EQ(PlayTime(), -1);
  time.hostTime += NanosecondsOf(4 / 44100.0);
  EXPECT_THAT(Render(4, time), ElementsAre(0, 0, 10, 11));
}

TEST_F(ScheduledPlayer, LetsCompletionsScheduleAgain) {
  // The usual way to stream: two slices take turns.
  Slice& one = Schedule(0, 2, 10);
  Slice& two = Schedule(2, 2, 20);
  for (Slice* slice : {&one, &two}) {
    slice->whenComplete = [this, slice] {
      slice->timeStamp.sampleTime += 4;
      Schedule(*slice);
    };
  }
  Start();
  EXPECT_THAT(Render(7), ElementsAre(10, 11, 20, 21, 10, 11, 20));
  // A reset comes to an end, and what it made them schedule waits.
  const int before = one.completions;
  ASSERT_EQ(AudioUnitReset(mUnit, kUnitScope_Global, 0), 0);
  EXPECT_EQ(one.completions, before + 1);
  EXPECT_EQ(PlayTime(), -1);
  EXPECT_THAT(Render(4), Each(0));
  // Those that stay in the past do not hold up the render, one alone or two by turns.
  for (Slice* slice : {&one, &two}) {
    slice->whenComplete = [this, slice] { Schedule(*slice); };
    slice->timeStamp.sampleTime = -10;
    Start();
    Render(4);
  }
  one.whenComplete = two.whenComplete = {};
  ASSERT_EQ(AudioUnitReset(mUnit, kUnitScope_Global, 0), 0);
}

TEST_F(ScheduledPlayer, IsSilentWhereASliceHasNoData) {
  Slice& mono = Schedule(0, 4, 10);
  mono.samples.Prepare();
  mono.buffers->buffers[0].dataByteSize = mono.buffers->buffers[1].dataByteSize = 3 * sizeof(Float32);
  Start();
  EXPECT_THAT(Render(4), ElementsAre(10, 11, 12, 0));
  Schedule(4, 4, 20).buffers = nullptr;
  EXPECT_THAT(Render(4), Each(0));
}

TEST_F(ScheduledPlayer, RefusesWhatItCannotPlay) {
  Slice slice(0, 1, 1);
  EXPECT_EQ(AudioUnitSetProperty(mUnit, kUnitProperty_ScheduledSlice, kUnitScope_Global, 0, &slice, 64),
            kUnitError_InvalidPropertyValue);
  Slice never(NAN, 1, 1);
  EXPECT_EQ(mUnit.Set<ScheduledAudioSlice>(kUnitProperty_ScheduledSlice, never), kUnitError_InvalidPropertyValue);
  ASSERT_EQ(AudioUnitUninitialize(mUnit), 0);
  for (const auto& [channels, status] : {std::pair<UInt32, OSStatus>{1, 0},
                                         {3, kUnitError_FormatNotSupported},
                                         {8, 0},
                                         {9, kUnitError_FormatNotSupported}}) {
    const AudioStreamBasicDescription format =
        HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, channels, false);
    EXPECT_EQ(mUnit.Set(kUnitProperty_StreamFormat, format, kUnitScope_Output), status) << channels;
  }
}

}  // namespace
