#include <functional>
#include <future>
#include <thread>

#include "Sonorix/AudioQueue.h"
#include "server/engine/Clients.h"
#include "support/Sine.h"
#include "utility/HvHostTimeBase.h"

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

SInt16 Tone(SInt64 frame, UInt32) {
  return static_cast<SInt16>(std::lround(16000 * std::sin(2 * std::numbers::pi * 997 * frame / 44100)));
}

TEST(Device, RunsOnForFiveSecondsAfterTheLastPlayer) {
  SteppedNode stage;
  Player player(Tone);
  stage.node.AddIOClient(player);
  stage.device.SetClock(TestDevice::Clock::kHost);
  ASSERT_EQ(stage.node.AddRunningClient(player, true), 0);
  const auto stopped = Clock::now();
  stage.node.RemoveRunningClient(player, true);
  while (stage.device.IsRunning() && Clock::now() < stopped + 20s) std::this_thread::sleep_for(1ms);
  const auto ended = Clock::now();
  EXPECT_GE(ended - stopped, 5s);
  EXPECT_LT(ended - stopped, 7s);

  // Whoever comes while the device is just stopping has it back at once.
  ASSERT_EQ(stage.node.AddRunningClient(player, true), 0);
  EXPECT_LT(Clock::now() - ended, 2s);
  stage.node.RemoveRunningClient(player, false);
  stage.node.StopFreewheeling();
  EXPECT_FALSE(stage.device.IsRunning());
  stage.node.RemoveIOClient(player);
}

TEST(Device, GivesUpOnOneThatDoesNotRun) {
  SteppedNode stage, other("Other");
  Player player(Tone), another(Tone);
  EXPECT_EQ(stage.node.AddRunningClient(player, false), -66636);  // not added
  stage.node.AddIOClient(player);
  other.node.AddIOClient(another);
  other.device.SetClock(TestDevice::Clock::kHost);
  ASSERT_EQ(other.node.AddRunningClient(another, true), 0);
  const SInt64 before = another.position;
  const auto start = Clock::now();
  EXPECT_EQ(stage.node.AddRunningClient(player, true), kQueueError_CannotStart);
  const std::chrono::duration<double> time = Clock::now() - start;
  EXPECT_NEAR(time.count(), 3, 0.2);
  EXPECT_GT(another.position, before + 2 * 44100);
  EXPECT_FALSE(player.isRunning);
  other.node.RemoveIOClient(another);
  stage.node.RemoveIOClient(player);
  EXPECT_THROW(AQMEDevice(12345), OSStatus);
}

TEST(Device, MayDisappear) {
  TestDevice::Default();
  auto device = std::make_unique<TestDevice>("Gone soon");
  AQMEDevice node(device->ID());
  Player player(Tone);
  node.AddIOClient(player);
  ASSERT_EQ(device->StepUntilReturned([&] { return node.AddRunningClient(player, true); }), 0);
  device.reset();
  const auto start = Clock::now();
  node.RemoveRunningClient(player, true);
  EXPECT_NE(node.AddRunningClient(player, true), 0);
  EXPECT_LT(Clock::now() - start, 9s);
  node.RemoveIOClient(player);
}

/// Players keep the samples that the mixers take; others get what suits the device.
TEST(Device, DecidesOnFormats) {
  constexpr auto kFloat = PCM::kFloat32, kInt = PCM::kInt16, kFixed = PCM::kFixed824;
  const PCM packed24(44100, kFormatID_LinearPCM, 6, 1, 6, 2, 24, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  struct Case {
    const char* name;
    PCM device;
    UInt32 bitDepth;
    PCM wish;
    PCM expected;
  };
  const Case cases[] = {
      {"16 bits are kept", packed24, 0, PCM(48000, kInt, 2, true), PCM(48000, kInt, 2, true)},
      {"floats together, 24 bits", packed24, 0, PCM(44100, kFloat, 2, true), PCM(44100, kFixed, 2, true)},
      {"floats together, 16 bits", TestDevice::PCMFormat(), 0, PCM(44100, kFloat, 2, true), PCM(44100, kInt, 2, true)},
      {"a depth of 32", TestDevice::PCMFormat(), 32, PCM(44100, kFloat, 2, true), PCM(44100, kFloat, 2, false)},
      {"floats apart are kept", packed24, 0, PCM(44100, kFloat, 6, false), PCM(44100, kFloat, 6, false)},
      {"six floats together", packed24, 0, PCM(44100, kFloat, 6, true), PCM(44100, kFixed, 6, false)},
      {"six of 16 bits", TestDevice::PCMFormat(), 0, PCM(44100, kInt, 6, true), PCM(44100, kFixed, 6, false)},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    SteppedNode stage;
    stage.device.SetStreams({one.device}, {TestDevice::PCMFormat()});
    stage.node.IO_AdaptToDevice(0);
    stage.node.SetBitDepth(false, one.bitDepth);
    Player player(Tone, one.wish);
    ASSERT_EQ(stage.node.AddIOClient(player), 0);
    EXPECT_TRUE(player.ioFormat.IsEqual(one.expected, false));
    stage.node.RemoveIOClient(player);
  }
}

TEST(Device, KnowsWhenTheLastSoundWillHaveBeenHeard) {
  SteppedNode stage;
  stage.device.SetLatency(kHardwareScope_Output, 4410, 0);
  stage.node.IOUnit().TriggerAdaptToDevice();
  Player player(Tone);
  stage.node.AddIOClient(player);
  ASSERT_EQ(stage.Start(player), 0);
  EXPECT_EQ(player.outputEndHostTime, 0u);
  player.result = kDequeue_Ended | kDequeue_NoData;
  const UInt64 before = player.nodeTime.hostTime;
  stage.device.Step();
  const UInt64 end = player.outputEndHostTime;
  const Float64 cycle = 512 / 44100.0;
  EXPECT_NEAR(HvHostTimeBase::ToSeconds(end - before), 0.1 + cycle + 0.05 + cycle, 0.002);
  stage.device.Step();
  EXPECT_EQ(player.outputEndHostTime, end);
  stage.Stop(player);
  stage.node.RemoveIOClient(player);
}

/// A player goes on at the right pitch, whatever becomes of the device.
TEST(Device, PlayersOutliveChanges) {
  struct Case {
    const char* name;
    std::function<void(TestDevice&)> change;
    UInt32 expectedChanges;
    double rate;
  };
  const auto streams = [](const PCM& format) {
    return [format](TestDevice& device) { device.SetStreams({format}, {TestDevice::PCMFormat(format.sampleRate)}); };
  };
  const Case cases[] = {
      {"sample rate", [](TestDevice& device) { device.SetSampleRate(48000); }, kHardwareChange_SampleRate, 48000},
      {"floats", streams(PCM(44100, PCM::kFloat32, 2, true)), kHardwareChange_OutputFormat, 44100},
      {"six channels", streams(PCM(44100, PCM::kInt16, 6, true)), kHardwareChange_OutputChannels, 44100},
      {"more frames", [](TestDevice& device) { device.SetBufferFrames(4096); }, 0, 44100},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    SteppedNode stage;
    Player player(Tone);
    stage.node.AddIOClient(player);
    ASSERT_EQ(stage.Start(player), 0);
    stage.device.Step(20);
    one.change(stage.device);
    const auto deadline = Clock::now() + 20s;
    while ((player.hardwareChanges & one.expectedChanges) != one.expectedChanges && Clock::now() < deadline) {
      std::this_thread::sleep_for(1ms);
    }
    EXPECT_EQ(player.hardwareChanges & one.expectedChanges, one.expectedChanges);
    const SInt64 before = player.position;  // cycles are silent until the engine has adapted
    while (player.position < before + 10000 && Clock::now() < deadline) ASSERT_TRUE(stage.device.Step());
    stage.device.ForgetOutput();
    stage.device.Step(20);
    std::vector<double> heard;
    if (std::string_view(one.name) == "floats") {
      for (const Float32 sample : stage.device.Output<Float32>()) heard.push_back(sample * 32768);
    } else {
      for (const SInt16 sample : stage.device.Output<SInt16>()) heard.push_back(sample);
    }
    const size_t channels = stage.node.GetDeviceNumberChannels(false);
    std::vector<double> left;
    for (size_t i = 0; i < heard.size(); i += channels) left.push_back(heard[i]);
    EXPECT_GT(left.size(), 10000u);
    EXPECT_GT(SignalToNoise(left, 997 / one.rate), 45);
    stage.Stop(player);
    stage.node.RemoveIOClient(player);
  }
}

/// Until the engine has adapted to a change, everybody is silent: that must not last as long as somebody else's wait.
TEST(Device, AdaptsWhileSomebodyWaitsForACycle) {
  struct Case {
    const char* name;
    std::function<void(AQMEDevice& node, Player& player)> wait;
  };
  const Case cases[] = {
      {"stop", [](AQMEDevice& node, Player& player) { node.RemoveRunningClient(player, true); }},
      {"resume", [](AQMEDevice& node, Player&) { node.AwaitIOCycle(false); }},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    SteppedNode stage;
    stage.device.SetStreams({TestDevice::PCMFormat(4000)}, {TestDevice::PCMFormat(4000)});
    stage.device.SetBufferFrames(4096);  // a stop waits for some seconds
    stage.node.IOUnit().TriggerAdaptToDevice();
    Player steady(Tone), other(Tone);
    for (Player* player : {&steady, &other}) {
      stage.node.AddIOClient(*player);
      ASSERT_EQ(stage.Start(*player), 0);
    }
    stage.device.Step();  // nobody waits for a player that has not been heard
    steady.hardwareChanges = 0;
    const auto wait = [&] { return std::async(std::launch::async, one.wait, std::ref(stage.node), std::ref(other)); };
    auto waits = wait();
    while (AQMEIOUnit::CountWaitingThreads() == 0) {
      if (waits.wait_for(1ms) != std::future_status::ready) continue;
      // The engine has only now adapted to the first change, and the player had not been heard since.
      ASSERT_EQ(stage.Start(other), 0);
      stage.device.Step();
      waits = wait();
    }
    stage.device.SetStreams({TestDevice::PCMFormat(4000, 4)}, {TestDevice::PCMFormat(4000)});
    while (steady.hardwareChanges == 0) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(AQMEIOUnit::CountWaitingThreads(), 1u);
    stage.device.Step();
    waits.wait();
    for (Player* player : {&steady, &other}) stage.node.RemoveIOClient(*player);
  }
}

TEST(Device, TellsAPlayerWhereItIs) {
  SteppedNode stage;
  Player player(Tone, PCM(22050, PCM::kInt16, 2, true));
  stage.node.AddIOClient(player);
  ASSERT_EQ(stage.Start(player), 0);
  stage.device.Step(20);
  const SInt64 device = static_cast<SInt64>(stage.device.OutputStart()) + stage.device.Output<SInt16>().size() / 2;
  const SInt64 lastCycle = device - 512;
  const auto toNode = [&](SInt64 time) { return player.timestampGenerator.DeviceTimeToIONodeTime(time, false); };
  const SInt32 latency = player.timestampGenerator.frameOffset;
  EXPECT_NEAR(toNode(lastCycle), player.lastTime - latency, 1);
  EXPECT_NEAR(toNode(lastCycle + 4410), player.lastTime - latency + 2205, 1);
  // A time far away cannot be right: now is meant.
  EXPECT_NEAR(player.timestampGenerator.DeviceTimeToIONodeTime(0, true), player.lastTime, 22050);
  stage.Stop(player);
  stage.node.RemoveIOClient(player);
}

/// A program renders what hardware would play.
TEST(Device, RendersOffline) {
  const PCM format(44100, PCM::kInt16, 2, true);
  AQMEDevice node(format, nullptr);
  Player player(Tone);
  ASSERT_EQ(node.AddIOClient(player), 0);
  ASSERT_EQ(node.AddRunningClient(player, true), 0);
  std::vector<SInt16> samples(2 * 512);
  for (int cycle = 0; cycle < 30; ++cycle) {
    AudioTimeStamp time{};
    time.sampleTime = 512 * cycle;
    time.flags = kAudioTimeStamp_SampleTimeValid;
    AudioBufferList list{1, {{2, static_cast<UInt32>(samples.size() * sizeof(SInt16)), samples.data()}}};
    UInt32 flags = 0;
    ASSERT_EQ(AudioUnitRender(node.GetOfflineRenderer(), &flags, &time, 0, 512, &list), 0);
    for (size_t i = 0; i < samples.size(); ++i) ASSERT_EQ(samples[i], Tone(512 * cycle + i / 2, 0)) << cycle;
  }
  node.RemoveRunningClient(player, true);
  node.RemoveIOClient(player);
}

}  // namespace
