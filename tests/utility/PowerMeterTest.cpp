/*
 * Checks the levels that a power meter derives from blocks of samples. The same sine is fed in as
 * float, 16-bit and 8.24 fixed-point samples and must read alike. Further tests follow the fall of
 * the displayed and the held peak through silence, and feed in samples at the limits of their
 * types.
 */
#include "utility/PowerMeter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

namespace {

constexpr SInt32 kBlock = 512;

TEST(PowerMeter, EveryFormatReadsTheSameLevels) {
  // A sine of half of full scale, as the second of two interleaved channels.
  std::vector<float> floats(2 * 44100);
  std::vector<SInt16> shorts(floats.size());
  std::vector<SInt32> fixed(floats.size());
  // The first channel stays silent, so a meter that ignored the stride would show a lower average.
  // At 441 Hz a period is 100 frames.
  for (size_t i = 1; i < floats.size(); i += 2) {
    const double value = 0.5 * std::sin(2 * std::numbers::pi * 441 * static_cast<double>(i / 2) / 44100);
    floats[i] = static_cast<float>(value);
    shorts[i] = static_cast<SInt16>(value * 32768);
    fixed[i] = static_cast<SInt32>(value * (1 << 24));
  }
  PowerMeter meters[3];
  meters[0].Process(&floats[1], 2, 44100);
  meters[1].Process_Int16(&shorts[1], 2, 44100);
  meters[2].Process_Int32(&fixed[1], 2, 44100);
  for (const PowerMeter& meter : meters) {
    EXPECT_NEAR(meter.DisplayedPeak(), 0.5, 0.001);
    EXPECT_NEAR(meter.HeldPeak(), 0.5, 0.001);
    // The average of a sine is scaled to read like its peak; the plain RMS would be 0.354.
    EXPECT_NEAR(meter.DisplayedAverage(), 0.5, 0.1);  // the mean covers only a part of a period
    EXPECT_EQ(meter.SampleRate(), 44100);
  }
}

TEST(PowerMeter, PeaksFallSlowly) {
  const std::vector<float> loud(kBlock, 1.0f), silent(kBlock, 0.0f);
  PowerMeter meter;
  meter.SetSampleRate(44100);
  meter.Process(loud.data(), 1, kBlock);
  SInt32 frames = 0;
  // The loop feeds 78 blocks, 39,936 silent frames, through which the held peak does not move.
  for (; frames + kBlock < 40000; frames += kBlock) {
    meter.Process(silent.data(), 1, kBlock);
    ASSERT_EQ(meter.HeldPeak(), 1);
  }
  // The displayed peak falls by 60 dB, a factor of 0.001, in 1.24 seconds.
  EXPECT_NEAR(meter.DisplayedPeak(), std::pow(0.001, frames / (44100 * 1.24)), 1e-6);
  meter.Process(silent.data(), 1, kBlock);
  // The hold ends within this block, and the peak falls for the whole block at 60 dB in 2.5
  // seconds, to about 0.968.
  EXPECT_NEAR(meter.HeldPeak(), std::pow(0.001, kBlock / (44100 * 2.5)), 1e-6);

  meter.SetNoSmoothing(true);
  meter.Process(silent.data(), 1, kBlock);
  EXPECT_EQ(meter.DisplayedPeak(), 0);
  meter.ProcessSilence(1);
  EXPECT_EQ(meter.HeldPeak(), 0);
}

TEST(PowerMeter, SurvivesExtremeSamples) {
  PowerMeter meter;
  const float infinite[] = {std::numeric_limits<float>::infinity(), 0};
  meter.Process(infinite, 1, 2);
  EXPECT_TRUE(meter.SawInfinity());
  EXPECT_FALSE(meter.SawNaN());
  EXPECT_EQ(meter.DisplayedPeak(), 1);

  meter.Reset();
  // -2^31 / 2^24 is -128. Its magnitude does not fit in SInt32, so it cannot be formed by negating
  // the sample in that type.
  const std::vector<SInt32> hot(kBlock, std::numeric_limits<SInt32>::min());
  meter.Process_Int32(hot.data(), 1, kBlock);
  EXPECT_EQ(meter.DisplayedPeak(), 128);
  EXPECT_EQ(meter.DisplayedAverage(), 128);
}

}  // namespace
