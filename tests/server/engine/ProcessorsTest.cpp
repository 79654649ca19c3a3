#include <gmock/gmock.h>

#include <algorithm>

#include "Sonorix/AudioQueue.h"
#include "server/engine/Clients.h"
#include "support/Sine.h"

namespace {

constexpr double kFrequency = 100;  // which the bass presets change

SInt16 SoftTone(SInt64 frame, UInt32) {
  return static_cast<SInt16>(std::lround(4000 * std::sin(2 * std::numbers::pi * kFrequency * frame / 44100)));
}

class Processors : public testing::Test {
 protected:
  Processors() {
    stage.node.AddIOClient(player);
    EXPECT_EQ(stage.Start(player), 0);
  }
  ~Processors() override {
    stage.Stop(player);
    stage.node.RemoveIOClient(player);
  }

  OSStatus Enable(EProcessorID processor, bool enable) {
    return stage.node.SetProcessingFeatureEnabled(player, processor, enable);
  }
  /// The left side of some cycles, when what was before has died away.
  std::vector<double> Heard(int cycles = 30) {
    stage.device.Step(30);
    stage.device.ForgetOutput();
    stage.device.Step(cycles);
    const auto output = stage.device.Output<SInt16>();
    std::vector<double> left;
    for (size_t i = 0; i < output.size(); i += 2) left.push_back(output[i]);
    return left;
  }
  double Peak() { return std::ranges::max(Heard()); }

  SteppedNode stage;
  Player player{SoftTone};
};

TEST_F(Processors, TheEqualizerIsHeardWhenAPresetSaysSo) {
  stage.Set(player, kQueueParameter_EqualizerPreset, 3, kQueueError_NoProcessor);
  ASSERT_EQ(Enable(kProcessor_Equalizer, true), 0);
  UInt32 isEnabled = 0;
  EXPECT_EQ(stage.node.IsProcessingFeatureEnabled(player, kProcessor_Equalizer, isEnabled), 0);
  EXPECT_EQ(isEnabled, 1u);
  EXPECT_NEAR(Peak(), 4000, 2);

  constexpr Float32 kBassBooster = 2, kBassReducer = 3;
  stage.Set(player, kQueueParameter_EqualizerPreset, kBassReducer);
  const double reduced = Peak();
  EXPECT_LT(reduced, 3600);
  EXPECT_GT(SignalToNoise(Heard(), kFrequency / 44100), 40);
  stage.Set(player, kQueueParameter_EqualizerPreset, kBassBooster);
  EXPECT_GT(Peak(), reduced + 200);
  stage.Set(player, kQueueParameter_EqualizerPreset, 23, kGenericError_Parameter);

  ASSERT_EQ(Enable(kProcessor_Equalizer, false), 0);
  EXPECT_NEAR(Peak(), 4000, 2);
}

TEST_F(Processors, TheEqualizerGlidesFromOnePresetToTheNext) {
  constexpr Float32 kDisabled = 0, kBassBooster = 2, kSmallSpeakers = 18, kTrebleReducer = 21;
  ASSERT_EQ(Enable(kProcessor_Equalizer, true), 0);
  stage.device.Step(10);
  for (const Float32 preset : {kBassBooster, kDisabled, kTrebleReducer, kDisabled, kSmallSpeakers, kDisabled}) {
    stage.device.ForgetOutput();
    stage.device.Step(3);
    stage.Set(player, kQueueParameter_EqualizerPreset, preset);
    stage.device.Step(20);
    const auto output = stage.device.Output<SInt16>();
    int highest = 0;
    for (size_t i = 2; i < output.size(); ++i) highest = std::max(highest, std::abs(output[i] - output[i - 2]));
    EXPECT_LE(highest, 100) << preset;  // the tone's own steps are up to 57
  }
}

/// Twice as fast, at the same pitch; also behind the equaliser.
TEST_F(Processors, TimePitchChangesTheSpeedOnly) {
  stage.Set(player, kQueueParameter_PlayRate, 2, kQueueError_NoProcessor);
  for (const UInt32 algorithm : {FourCC("lqzl"), FourCC("tido")}) {
    ASSERT_EQ(Enable(kProcessor_TimePitch, true), 0);
    UInt32 value = algorithm, size = sizeof value;
    ASSERT_EQ(stage.node.AccessProcessorProperty(player, kProcessor_TimePitch, kQueueProperty_TimePitchAlgorithm, true,
                                                 size, &value),
              0);
    AudioValueRange range{};
    EXPECT_EQ(stage.node.GetTimeCompressionRange(player, range), 0);
    EXPECT_LE(range.minimum, 0.5);
    EXPECT_GE(range.maximum, 2);
    stage.Set(player, kQueueParameter_PlayRate, 2);
    stage.Set(player, kQueueParameter_Pitch, 100);
    stage.device.Step(20);
    const SInt64 before = player.position;
    const std::vector<double> heard = Heard(60);
    EXPECT_NEAR(player.position - before, 2 * 90 * 512, 4 * 512);
    EXPECT_NEAR(std::ranges::max(heard), 4000, 400);
    int crossings = 0;
    for (size_t i = 1; i < heard.size(); ++i) crossings += heard[i - 1] < 0 && heard[i] >= 0;
    EXPECT_NEAR(crossings, kFrequency * heard.size() / 44100, 5);
    ASSERT_EQ(Enable(kProcessor_Equalizer, algorithm == FourCC("lqzl")), 0);
    ASSERT_EQ(Enable(kProcessor_TimePitch, false), 0);
  }
  EXPECT_NEAR(Peak(), 4000, 2);
}

/// A player that goes on from another place is not heard from the old one.
TEST_F(Processors, ForgetTheirSoundWhenTheyAreReset) {
  ASSERT_EQ(Enable(kProcessor_TimePitch, true), 0);
  UInt32 algorithm = kTimePitchAlgorithm_TimeDomain, size = sizeof algorithm;
  ASSERT_EQ(stage.node.AccessProcessorProperty(player, kProcessor_TimePitch, kQueueProperty_TimePitchAlgorithm, true,
                                               size, &algorithm),
            0);
  EXPECT_GT(Peak(), 3000);
  player.result = kDequeue_NoData;
  EXPECT_EQ(stage.node.ResetProcessors(player), 0);
  stage.device.ForgetOutput();
  stage.device.Step(10);
  EXPECT_THAT(stage.device.Output<SInt16>(), testing::Each(0));
}

TEST_F(Processors, UnknownOnesAreRefused) {
  UInt32 isEnabled = 0, size = sizeof isEnabled;
  AudioValueRange range;
  EXPECT_EQ(Enable(FourCC("none"), true), kQueueError_ProcessorNotSupported);
  EXPECT_EQ(stage.node.IsProcessingFeatureEnabled(player, FourCC("none"), isEnabled),
            kQueueError_ProcessorNotSupported);
  EXPECT_EQ(stage.node.GetTimeCompressionRange(player, range), kQueueError_NoProcessor);
  EXPECT_EQ(stage.node.AccessProcessorProperty(player, kProcessor_TimePitch, kQueueProperty_TimePitchAlgorithm, false,
                                               size, &isEnabled),
            kQueueError_NoProcessor);

  // The one that was there stays.
  ASSERT_EQ(Enable(kProcessor_TimePitch, true), 0);
  UInt32 algorithm = FourCC("none");
  EXPECT_EQ(stage.node.AccessProcessorProperty(player, kProcessor_TimePitch, kQueueProperty_TimePitchAlgorithm, true,
                                               size, &algorithm),
            kQueueError_ProcessorNotSupported);
  EXPECT_EQ(stage.node.GetTimeCompressionRange(player, range), 0);

  // The equaliser knows two sample rates.
  Player slow(SoftTone, PCM(22050, PCM::kInt16, 2, true));
  stage.node.AddIOClient(slow);
  EXPECT_EQ(stage.node.SetProcessingFeatureEnabled(slow, kProcessor_Equalizer, true),
            kQueueError_ProcessorNotSupported);
  stage.node.RemoveIOClient(slow);
  slow.flags = kTopology_VoiceProcessing;
  EXPECT_EQ(stage.node.AddIOClient(slow), kQueueError_ProcessorNotSupported);
  EXPECT_EQ(stage.node.SetProcessingFeatureEnabled(slow, kProcessor_Equalizer, true), kQueueError_NoParameterTarget);
}

TEST_F(Processors, ADeviceDescribesItself) {
  Enable(kProcessor_Equalizer, true);
  char* text = nullptr;
  size_t size = 0;
  FILE* const file = open_memstream(&text, &size);
  stage.node.DebugPrint(file);
  std::fclose(file);
  const std::string description(text, size);
  std::free(text);
  for (const char* part : {"AQMEIO_HAL @", "uid Test", "output stream 0", "running: 1", "Source", "EQ, preset=0",
                           "THIS CHANNEL ON FAST PATH"}) {
    EXPECT_NE(description.find(part), std::string::npos) << part << " is not in\n" << description;
  }
}

}  // namespace
