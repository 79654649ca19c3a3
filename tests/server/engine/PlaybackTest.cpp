#include <algorithm>

#include "server/engine/Clients.h"
#include "support/Sine.h"

namespace {

/// Never silent, different on both sides.
SInt16 Count(SInt64 frame, UInt32 channel) { return static_cast<SInt16>(1 + frame % 5000 + 10000 * channel); }

/// Where a player's first frame lies in what the device has played.
size_t StartOf(const std::vector<SInt16>& output) {
  size_t start = 0;
  while (start < output.size() && output[start] == 0) ++start;
  return start;
}

void ExpectSignal(const std::vector<SInt16>& output, size_t start, size_t end, const Player::Signal& signal) {
  for (size_t i = start; i < end; ++i) {
    const auto expected = signal((i - start) / 2, (i - start) % 2);
    ASSERT_EQ(output[i], expected) << "sample " << i - start;
  }
}

TEST(Playback, OnePlayerIsHeardBitForBit) {
  SteppedNode stage;
  Player player(Count);
  ASSERT_EQ(stage.node.AddIOClient(player), 0);
  for (int run = 0; run < 2; ++run) {
    stage.device.ForgetOutput();
    player.position = 0;
    ASSERT_EQ(stage.Start(player), 0);
    stage.device.Step(40);  // past the mixers after some of them
    const auto output = stage.device.Output<SInt16>();
    const size_t start = StartOf(output);
    ASSERT_GE(output.size() - start, size_t{2 * 512 * 40});
    ExpectSignal(output, start, output.size(), Count);
    stage.Stop(player, true);
  }
  stage.node.RemoveIOClient(player);
}

TEST(Playback, TwoPlayersAreSummedAndClipped) {
  const auto loud = [](SInt64 frame, UInt32) { return static_cast<SInt16>(frame % 2 ? 20000 : -20000); };
  const auto other = [](SInt64 frame, UInt32 channel) { return static_cast<SInt16>(frame % 3 ? 15000 : channel * 7); };
  SteppedNode stage;
  Player one(loud), two(other);
  stage.node.AddIOClient(one);
  stage.node.AddIOClient(two);
  ASSERT_EQ(stage.Start(one), 0);
  ASSERT_EQ(stage.Start(two), 0);
  stage.device.Step(1);
  stage.device.ForgetOutput();
  const SInt64 first = one.position, second = two.position;
  stage.device.Step(30);
  const auto output = stage.device.Output<SInt16>();
  ASSERT_EQ(output.size(), size_t{2 * 512 * 30});
  for (size_t i = 0; i < output.size(); ++i) {
    const int sum = loud(first + i / 2, i % 2) + other(second + i / 2, i % 2);
    ASSERT_EQ(output[i], std::clamp(sum, -32768, 32767)) << i;
  }
  stage.Stop(one);
  stage.Stop(two);
  stage.node.RemoveIOClient(one);
  stage.node.RemoveIOClient(two);
}

/// Whatever a player has, it is heard at the right pitch and level.
TEST(Playback, PlayersOfAllFormats) {
  struct Case {
    const char* name;
    PCM format;
    double expectedNoise;  // dB below the signal, at least
    double frequency = 997;
  };
  const Case cases[] = {{"mono", PCM(44100, PCM::kInt16, 1, true), 80},
                        {"floats", PCM(44100, PCM::kFloat32, 2, false), 80},
                        {"fixed point", PCM(44100, PCM::kFixed824, 2, true), 80},
                        {"48 kHz", PCM(48000, PCM::kInt16, 2, true), 75},
                        {"48 kHz, a high tone", PCM(48000, PCM::kInt16, 2, true), 75, 10000},
                        {"8 kHz", PCM(8000, PCM::kInt16, 1, true), 70},
                        {"six channels", PCM(44100, PCM::kFloat32, 6, false), 80}};
  SteppedNode stage;
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    const auto tone = [&](SInt64 frame, UInt32 channel) {
      const double phase = 2 * std::numbers::pi * one.frequency * frame / one.format.sampleRate;
      return static_cast<SInt16>(channel < 2 ? std::lround(16000 * std::sin(phase)) : 0);
    };
    Player player(tone, one.format);
    ASSERT_EQ(stage.node.AddIOClient(player), 0);
    ASSERT_EQ(stage.Start(player), 0);
    stage.device.Step(10);
    stage.device.ForgetOutput();
    stage.device.Step(20);
    const auto output = stage.device.Output<SInt16>();
    for (size_t side = 0; side < 2; ++side) {
      std::vector<double> heard;
      for (size_t i = side; i < output.size(); i += 2) heard.push_back(output[i]);
      EXPECT_GT(SignalToNoise(heard, one.frequency / 44100), one.expectedNoise);
      EXPECT_NEAR(*std::ranges::max_element(heard), 16000, 800);
    }
    stage.Stop(player);
    stage.node.RemoveIOClient(player);
  }
}

/// A player that does not say where its channels belong has them in the order of sound files.
TEST(Playback, AllOfSurroundSoundIsHeardFromTwoLoudspeakers) {
  constexpr UInt32 kLowFrequencies = 3;
  SteppedNode stage;
  for (const UInt32 channels : {3, 4, 5, 6, 7, 8}) {
    for (UInt32 heard = 0; heard < channels; ++heard) {
      if (heard == kLowFrequencies && channels >= 6) continue;
      const auto level = [=](SInt64, UInt32 channel) { return static_cast<SInt16>(channel == heard ? 10000 : 0); };
      Player player(level, PCM(44100, PCM::kInt16, channels, true));
      ASSERT_EQ(stage.node.AddIOClient(player), 0);
      ASSERT_EQ(stage.Start(player), 0);
      stage.device.Step(20);
      const auto output = stage.device.Output<SInt16>();
      EXPECT_GE(std::max(output.end()[-1], output.end()[-2]), 5000) << heard << " of " << channels;
      stage.Stop(player);
      stage.node.RemoveIOClient(player);
    }
  }
}

/// Whether the player is heard past the mixers or through them.
TEST(Playback, NobodyHearsSamplesThatAreNoNumbers) {
  const PCM floats(44100, PCM::kFloat32, 2, false);
  class BadPlayer final : public Player {
   public:
    using Player::Player;
    UInt32 DequeueOutput(const XAudioTimeStamp& time, UInt32 frames, AudioBufferList& buffers, bool handOver,
                         SInt64& outSampleTime) override {
      const UInt32 given = Player::DequeueOutput(time, frames, buffers, handOver, outSampleTime);
      for (AudioBuffer& buffer : Buffers(buffers)) {
        auto* const samples = static_cast<Float32*>(buffer.data);
        samples[0] = std::numeric_limits<Float32>::quiet_NaN();
        samples[1] = std::numeric_limits<Float32>::infinity();
        samples[2] = -samples[1];
      }
      return given;
    }
  };
  const auto constant = [](SInt64, UInt32) { return SInt16{8192}; };
  for (const Float64 rate : {44100, 48000}) {  // which takes a filter
    SteppedNode stage;
    stage.device.SetStreams({floats}, {});
    BadPlayer bad(constant, PCM(rate, PCM::kFloat32, 2, false));
    Player good(constant, floats);
    stage.node.AddIOClient(bad);
    stage.node.AddIOClient(good);
    ASSERT_EQ(stage.Start(bad, true), 0);
    stage.device.Step(40);
    ASSERT_EQ(stage.Start(good), 0);
    stage.device.Step(10);
    const auto output = stage.device.Output<Float32>();
    EXPECT_TRUE(std::ranges::all_of(output, [](Float32 sample) { return std::abs(sample) < 0.6; }));
    EXPECT_NEAR(output.back(), 0.5, 0.01);
    stage.Stop(bad);
    stage.Stop(good);
    stage.node.RemoveIOClient(bad);
    stage.node.RemoveIOClient(good);
  }
}

/// Each channel is heard from the loudspeaker of its number, past the device's channels that have none.
TEST(Playback, SurroundSoundUsesTheChannelsWithLoudspeakers) {
  constexpr UInt32 kChannels = 8;
  constexpr UInt32 kLabels[kChannels] = {0, kChannelLabel_Left, kChannelLabel_Right, 0, 3, 4, 5, 6};
  SteppedNode stage;
  stage.device.SetStreams({TestDevice::PCMFormat(44100, kChannels)}, {TestDevice::PCMFormat()});
  stage.device.SetChannelLabels({std::begin(kLabels), std::end(kLabels)});
  stage.node.IO_AdaptToDevice(0);
  const auto level = [](SInt64, UInt32 channel) { return static_cast<SInt16>(1000 * (channel + 1)); };
  for (const UInt32 channels : {6u, 2u}) {
    Player player(level, PCM(44100, PCM::kFixed824, channels, channels == 2));
    ASSERT_EQ(stage.node.AddIOClient(player), 0);
    stage.device.ForgetOutput();
    ASSERT_EQ(stage.Start(player, true), 0);
    stage.device.Step(20);
    // Some cycles are silent when the notice of the device's change comes late.
    std::array<SInt16, kChannels> levels{};
    const auto output = stage.device.Output<SInt16>();
    for (size_t i = 0; i < output.size(); ++i) levels[i % kChannels] = std::max(levels[i % kChannels], output[i]);
    for (UInt32 i = 0; i < kChannels; ++i) {
      EXPECT_NEAR(levels[i], kLabels[i] <= channels ? 1000 * kLabels[i] : 0, 2) << channels << ", " << i;
    }
    stage.Stop(player);
    stage.node.RemoveIOClient(player);
  }
}

}  // namespace
