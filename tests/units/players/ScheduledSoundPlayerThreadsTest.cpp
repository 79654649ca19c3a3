#include <array>
#include <atomic>

#include "support/Player.h"

namespace {

TEST(ScheduledPlayerThreads, SlicesComeAndGoWhileItPlays) {
  const Unit unit = OpenBuiltInUnit(kComponentType_GeneratorUnit, kUnitSubtype_ScheduledSoundPlayer);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const Player player(unit);
  for (int i = 0; i < 200; ++i) {
    // After a reset all completions were called, and the records may go.
    std::atomic<int> completions{0};
    ChannelSamples samples(2, 100, 0.5f);
    AudioBufferList& buffers = samples.Prepare();
    std::array<ScheduledAudioSlice, 10> slices{};
    ASSERT_EQ(unit.Set(kUnitProperty_StartTime, SampleTime(-1)), 0);
    for (ScheduledAudioSlice& slice : slices) {
      slice.timeStamp = SampleTime(50.0 * (&slice - slices.data()));
      slice.completion = [](void* count, ScheduledAudioSlice*) { ++*static_cast<std::atomic<int>*>(count); };
      slice.completionClientData = &completions;
      slice.numberFrames = 100;
      slice.buffers = &buffers;
      ASSERT_EQ(AudioUnitSetProperty(unit, kUnitProperty_ScheduledSlice, kUnitScope_Global, 0, &slice, sizeof slice),
                0);
    }
    if (i % 2 == 0) player.WaitForRender();
    unit.Get<AudioTimeStamp>(kUnitProperty_PlayTime);
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
    ASSERT_EQ(completions, 10);
  }
}

}  // namespace
