#include <thread>

#include "FilePlayer.h"
#include "support/Player.h"

namespace {

TEST(AudioFilePlayerThreads, PlayersComeAndGoWhileOthersPlay) {
  const NoiseFile files[] = {NoiseFile(20'000), NoiseFile(20'000)};
  std::vector<std::thread> threads;
  for (const NoiseFile& file : files) {
    threads.emplace_back([&file] {
      for (int round = 0; round < 15; ++round) {
        Reports reports;
        std::atomic<UInt32> reported{0};
        reports.whenReported = [&](OSStatus) { ++reported; };
        UInt32 scheduled = 0;
        {
          const Unit unit = OpenFilePlayer({file});
          const Player player(unit);
          for (int i = 0; i < 10; ++i) {
            ASSERT_EQ(unit.Set(kUnitProperty_FileRegion, reports.Region(file, 100 * i, 0, 5000, 3)), 0);
            ++scheduled;
            if (i == 3) unit.Set(kUnitProperty_StartTime, SampleTime(-1));
            if (i % 4 == 0) unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 10'000);
            if (i == 7) AudioUnitReset(unit, kUnitScope_Global, 0);
          }
        }
        ASSERT_GE(reported, scheduled);  // and none comes any more
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

/// At twice the usual speed, for more sound than each of them holds in memory.
TEST(AudioFilePlayer, FiftyPlayersKeepUp) {
  constexpr UInt32 kSlice = 1024, kFrames = 4 * 44100;
  const NoiseFile file(kFrames);
  Reports reports;
  std::vector<Unit> units;
  for (int i = 0; i < 50; ++i) {
    const Unit& unit = units.emplace_back(OpenFilePlayer({file}));
    ASSERT_EQ(unit.Set(kUnitProperty_FileRegion, reports.Region(file, 0)), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_FramesReadAhead, 0), 0);
    ASSERT_EQ(unit.Set(kUnitProperty_StartTime, SampleTime(0)), 0);
  }
  ChannelSamples samples(2, kSlice);
  for (UInt32 time = 0; time < kFrames + 2 * kSlice; time += kSlice) {
    const AudioTimeStamp stamp = SampleTime(time);
    for (const Unit& unit : units) ASSERT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, kSlice, &samples.Prepare()), 0);
    std::this_thread::sleep_for(std::chrono::duration<double>(kSlice / 44100.0 / 2));
  }
  units.clear();
  for (const OSStatus status : reports.Wait(50)) ASSERT_EQ(status, 0);
}

}  // namespace
