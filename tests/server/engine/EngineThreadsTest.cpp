#include <thread>

#include "Sonorix/AudioQueue.h"
#include "server/engine/Clients.h"

namespace {

/// Nothing that happens to one player is heard in another. The steady one has the left side for itself.
TEST(EngineThreads, ASteadyPlayerIsLeftInPeace) {
  constexpr auto kTime = std::chrono::seconds(10);
  const auto steady = [](SInt64 frame, UInt32 channel) { return static_cast<SInt16>(channel ? 0 : 1 + frame % 30000); };
  const auto right = [](SInt64 frame, UInt32 channel) { return static_cast<SInt16>(channel ? frame : 0); };
  SteppedNode stage;
  Player one(steady), other(right);
  Recorder recorder(PCM(16000, PCM::kInt16, 1, true));
  stage.node.AddIOClient(one);
  stage.node.AddIOClient(other);
  stage.node.AddIOClient(recorder);
  ASSERT_EQ(stage.Start(one), 0);
  stage.device.SetClock(TestDevice::Clock::kHost);

  std::atomic<bool> isOver{false};
  const auto repeat = [&](auto&& call) {
    return std::thread([&isOver, call] {
      for (UInt32 i = 0; !isOver; ++i) call(i);
    });
  };
  std::vector<std::thread> threads;
  threads.push_back(repeat([&](UInt32 i) {
    EXPECT_EQ(stage.node.AddRunningClient(other, i % 4 == 0), 0);
    stage.node.RemoveRunningClient(other, i % 3 == 0);
    if (i % 16 == 0) stage.node.RemoveAndReAddIOClient(other);
  }));
  threads.push_back(repeat([&](UInt32 i) {
    const UInt32 ids[] = {kQueueParameter_Volume, kQueueParameter_VolumeRampTime, kQueueParameter_Pan};
    const Float32 values[] = {(i % 10) / 10.0f, (i % 5) / 100.0f, 0};
    const XAudioTimeStamp when{other.position + i % 1000, 0, 1, kAudioTimeStamp_SampleTimeValid};
    stage.node.SetParameters(other, i % 2 ? &when : nullptr, 3, ids, values);
    if (i % 7 == 0) stage.node.ClearScheduledParameters(other);
    other.timestampGenerator.DeviceTimeToIONodeTime(i, true);
  }));
  threads.push_back(repeat([&](UInt32 i) {
    recorder.sampleRateConverterQuality = i % 128;
    stage.node.SRCQualityChanged(recorder);
    stage.node.SRCQualityChanged(other);
    stage.node.ResetProcessors(other);
    recorder.size = 0;
    stage.node.AddRunningClient(recorder, i % 2 == 0);
    stage.node.RemoveRunningClient(recorder, i % 3 == 0);
  }));
  std::this_thread::sleep_for(kTime);
  isOver = true;
  for (std::thread& thread : threads) thread.join();
  stage.node.RemoveRunningClient(one, false);
  stage.node.StopFreewheeling();

  const auto output = stage.device.Output<SInt16>();
  size_t start = 0;
  while (output[start] == 0) start += 2;
  const auto frames = static_cast<size_t>(one.position);
  EXPECT_GT(frames, size_t{44100 * 9});
  ASSERT_LE(start + 2 * frames, output.size());
  for (size_t i = 0; i < frames; ++i) ASSERT_EQ(output[start + 2 * i], steady(i, 0)) << "frame " << i;
  for (AQIONodeClient* client : {static_cast<AQIONodeClient*>(&one), static_cast<AQIONodeClient*>(&other),
                                 static_cast<AQIONodeClient*>(&recorder)}) {
    stage.node.RemoveIOClient(*client);
  }
}

/// The device changes, stops by itself and is started again while players wait for their first cycle. Some may wait in
/// vain; afterwards all is well.
TEST(EngineThreads, StartsMeetChangesOfTheDevice) {
  constexpr auto kTime = std::chrono::seconds(2);
  const auto sound = [](SInt64, UInt32) { return SInt16{1}; };
  SteppedNode stage;
  stage.device.SetClock(TestDevice::Clock::kHost);
  std::atomic<bool> isOver{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      Player player(sound);
      stage.node.AddIOClient(player);
      while (!isOver) {
        stage.node.AddRunningClient(player, true);
        stage.node.RemoveRunningClient(player, false);
      }
      stage.node.RemoveIOClient(player);
    });
  }
  threads.emplace_back([&] {
    for (int i = 0; !isOver; ++i) {
      stage.device.SetSampleRate(i % 2 ? 48000 : 44100);
      stage.device.Halt();
      stage.node.RestartIOFollowingRouteChange();
    }
  });
  std::this_thread::sleep_for(kTime);
  isOver = true;
  for (std::thread& thread : threads) thread.join();

  Player player(sound);
  stage.node.AddIOClient(player);
  EXPECT_EQ(stage.node.AddRunningClient(player, true), 0);
  EXPECT_GT(player.position, 0);
  stage.node.RemoveIOClient(player);
}

}  // namespace
