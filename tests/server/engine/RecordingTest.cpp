#include "server/engine/Clients.h"
#include "support/Sine.h"

namespace {

TEST(Recording, RecordersGetWhatTheyAskedFor) {
  constexpr double kFrequency = 500;
  SteppedNode stage;
  stage.input = [](SInt64 frame, UInt32) {
    return static_cast<SInt16>(std::lround(16000 * std::sin(2 * std::numbers::pi * kFrequency * frame / 44100)));
  };
  Recorder plain, phone(PCM(16000, PCM::kInt16, 1, true)), idle;
  for (Recorder* recorder : {&plain, &phone, &idle}) ASSERT_EQ(stage.node.AddIOClient(*recorder), 0);
  EXPECT_FALSE(stage.device.IsRecorded());
  ASSERT_EQ(stage.Start(plain), 0);
  ASSERT_EQ(stage.Start(phone, true), 0);
  const size_t before = phone.size;
  stage.device.Step(100);

  EXPECT_EQ(idle.size, 0u);
  for (size_t i = 0; i + 2 < plain.size; i += 2) {
    ASSERT_EQ(plain.samples[i], plain.samples[i + 1]);
    ASSERT_LT(std::abs(plain.samples[i + 2] - plain.samples[i]), 1200) << i;  // nothing is missing
  }
  const size_t frames = phone.size;
  EXPECT_NEAR(frames - before, 100 * 512 * 16000 / 44100, 512);
  const std::vector<double> heard(phone.samples.begin() + 1000, phone.samples.begin() + 17000);
  EXPECT_GT(SignalToNoise(heard, kFrequency / 16000), 40);

  // Another quality takes over in the midst of it.
  phone.sampleRateConverterQuality = 127;
  stage.node.SRCQualityChanged(phone);
  stage.device.Step(10);
  EXPECT_GT(phone.size, frames + 1000);

  // Whoever comes next takes the place of who left.
  const SInt32 bus = plain.busID;
  stage.Stop(plain);
  stage.node.RemoveIOClient(plain);
  stage.node.RemoveAndReAddIOClient(idle);
  EXPECT_LE(idle.busID, bus + 2);
  EXPECT_TRUE(stage.device.IsRecorded());
  stage.Stop(phone);
  EXPECT_FALSE(stage.device.IsRecorded()) << "the microphone stays open";
  stage.node.RemoveIOClient(phone);
  stage.node.RemoveIOClient(idle);
}

/// A client that has chosen a quality gets that one.
TEST(Recording, AnotherSampleRateKeepsHighTonesClean) {
  constexpr double kFrequency = 10000;
  SteppedNode stage;
  stage.input = [](SInt64 frame, UInt32) {
    return static_cast<SInt16>(std::lround(16000 * std::sin(2 * std::numbers::pi * kFrequency * frame / 44100)));
  };
  for (const auto& [quality, least, most] : {std::tuple(-1, 75, 200), std::tuple(64, 10, 50)}) {
    Recorder recorder(PCM(48000, PCM::kInt16, 1, true));
    recorder.sampleRateConverterQuality = quality;
    ASSERT_EQ(stage.node.AddIOClient(recorder), 0);
    ASSERT_EQ(stage.Start(recorder), 0);
    stage.device.Step(40);
    const std::vector<double> heard(&recorder.samples[2000], &recorder.samples[18000]);
    EXPECT_GT(SignalToNoise(heard, kFrequency / 48000), least) << quality;
    EXPECT_LT(SignalToNoise(heard, kFrequency / 48000), most) << quality;
    stage.Stop(recorder);
    stage.node.RemoveIOClient(recorder);
  }
}

TEST(Recording, TheDevicesOwnFormatComesBitForBit) {
  SteppedNode stage;
  Recorder recorder;
  stage.node.AddIOClient(recorder);
  ASSERT_EQ(stage.Start(recorder), 0);
  stage.device.Step(20);
  ASSERT_GE(recorder.size, size_t{20 * 1024});
  SInt64 start = 0;
  while (TestDevice::InputSignal(start, 0) != recorder.samples[0] ||
         TestDevice::InputSignal(start + 1, 1) != recorder.samples[3]) {
    ASSERT_LT(++start, 1'000'000);
  }
  for (size_t i = 0; i < recorder.size; ++i) {
    ASSERT_EQ(recorder.samples[i], TestDevice::InputSignal(start + i / 2, i % 2)) << i;
  }
  stage.Stop(recorder);
  stage.node.RemoveIOClient(recorder);
}

}  // namespace
