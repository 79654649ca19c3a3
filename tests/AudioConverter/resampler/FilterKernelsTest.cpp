#include "AudioConverter/resampler/FilterKernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace {

constexpr UInt32 kSlack = 8;

/// Samples, rows and positions for some output frames, with random numbers from the whole range.
struct Job {
  Job(UInt32 frameCount, UInt32 tapCount) : frames(frameCount), taps(tapCount) {
    std::mt19937 random(frames * taps);
    for (UInt32 i = 0; i < frames + kSlack; ++i) {
      positions.push_back(i == 0 ? 0 : positions.back() + random() % 3);
      // A row with a gain of about one.
      const SInt32 divisor = std::max<SInt32>(1, taps / 16);
      for (UInt32 tap = 0; tap < taps; ++tap) {
        rows.push_back(static_cast<SInt16>(static_cast<SInt16>(random() % 6000 - 2000) / divisor));
      }
    }
    samples.resize(positions.back() + taps);
    for (SInt32& sample : samples) sample = static_cast<SInt32>(random()) / 4;
    samples[0] = 0x7FFF7FFF;
    samples[1] = -0x7FFFFFFF - 1;
  }

  /// The sum of one output frame, in units of its lowest bit.
  SInt64 Sum(UInt32 frame, int shift) const {
    SInt64 sum = 0;
    for (UInt32 tap = 0; tap < taps; ++tap) {
      sum += SInt64{samples[positions[frame] + tap] >> shift} * rows[frame * taps + tap];
    }
    return sum >> 15;
  }

  UInt32 frames;
  UInt32 taps;
  std::vector<UInt32> positions;
  std::vector<SInt16> rows;
  std::vector<SInt32> samples;
};

TEST(FilterKernels, SumUpTheSamplesTimesTheirTaps) {
  const FilterKernels& kernels = FilterKernels::Get();
  for (const UInt32 taps : {8, 16, 32, 96}) {
    // The sums of long rows lose their lowest bits.
    const SInt64 tolerance16 = taps > 16 ? 1 : 0;
    const SInt64 tolerance32 = taps > 16 ? 9 : 0;
    for (const UInt32 frames : {1, 7, 8, 61}) {
      SCOPED_TRACE(testing::Message() << taps << " taps, " << frames << " frames");
      const Job job(frames, taps);

      std::vector<SInt16> shorts(job.samples.size());
      std::transform(job.samples.begin(), job.samples.end(), shorts.begin(),
                     [](SInt32 sample) { return static_cast<SInt16>(sample >> 16); });
      std::vector<SInt16> output16(frames + kSlack);
      kernels.filter16(shorts.data(), job.positions.data(), job.rows.data(), taps, frames, output16.data());

      std::vector<SInt16> high(job.samples.size());
      std::vector<SInt16> low(job.samples.size());
      kernels.split32(job.samples.data(), 1, static_cast<UInt32>(job.samples.size()), high.data(), low.data());
      std::vector<SInt32> output32(frames + kSlack);
      kernels.filter32(high.data(), low.data(), job.positions.data(), job.rows.data(), taps, frames, output32.data());

      for (UInt32 i = 0; i < frames; ++i) {
        ASSERT_NEAR(output16[i], std::clamp<SInt64>(job.Sum(i, 16), -32768, 32767), tolerance16) << i;
        ASSERT_NEAR(output32[i], job.Sum(i, 0), tolerance32) << i;
      }
    }
  }
}

TEST(FilterKernels, HoldWhatIsFarAboveFullScale) {
  constexpr SInt32 kHighest = 0x7FFFFFFF;
  const std::vector<UInt32> positions(kSlack);
  const std::vector<SInt16> rows(8 * kSlack, 5000);  // a gain of 1.2
  const FilterKernels& kernels = FilterKernels::Get();
  for (const SInt32 value : {kHighest, -kHighest - 1}) {
    const std::vector<SInt32> samples(8 * 3, value);
    std::vector<SInt16> high(8), low(8);
    kernels.split32(samples.data(), 3, 8, high.data(), low.data());
    SInt32 output[kSlack];
    kernels.filter32(high.data(), low.data(), positions.data(), rows.data(), 8, 1, output);
    EXPECT_GT(output[0] / (value / 1000), 990) << value;
  }
}

TEST(FilterKernels, LongRowsHoldTheLoudestSum) {
  constexpr UInt32 kTaps = 96;
  const std::vector<UInt32> positions(kSlack);
  std::vector<SInt16> rows(kTaps * kSlack), samples(kTaps);
  for (UInt32 i = 0; i < rows.size(); ++i) rows[i] = i % 3 == 0 ? -800 : 800;  // magnitudes with a gain of 2.3
  for (const SInt32 sign : {1, -1}) {
    for (UInt32 i = 0; i < kTaps; ++i) samples[i] = static_cast<SInt16>(rows[i] > 0 ? sign * 32767 : sign * -32767);
    SInt16 output[kSlack];
    FilterKernels::Get().filter16(samples.data(), positions.data(), rows.data(), kTaps, 1, output);
    EXPECT_EQ(output[0], sign > 0 ? 32767 : -32768);
  }
}

TEST(FilterKernels, FindTheLineBetweenTwoSamples) {
  constexpr UInt64 kOne = 1 << 24;
  constexpr UInt32 kFrames = 61;
  std::mt19937 random(1);
  std::vector<SInt16> samples(20 * (kFrames + kSlack));
  for (SInt16& sample : samples) sample = static_cast<SInt16>(random());
  samples[0] = 32767;
  samples[1] = -32768;
  for (const UInt64 step : {kOne / 5 + 1, kOne, 2 * kOne - 1, 19 * kOne - 1}) {
    SInt16 output[kFrames + kSlack];
    UInt64 place = kOne - 1;
    FilterKernels::Get().interpolate16(samples.data(), place, step, kFrames, output);
    for (UInt32 i = 0; i < kFrames; ++i, place += step) {
      const SInt16* sample = &samples[place / kOne];
      const double part = static_cast<double>(place % kOne / 512) / 32768;
      ASSERT_EQ(output[i], std::floor(sample[0] + (sample[1] - sample[0]) * part)) << i << ", step " << step;
    }
  }
}

}  // namespace
