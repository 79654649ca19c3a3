#include "AudioConverter/resampler/FilterKernels.h"

#include <gtest/gtest.h>

#include <algorithm>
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
      for (UInt32 tap = 0; tap < taps; ++tap) rows.push_back(static_cast<SInt16>(random() % 6000 - 2000));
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
  for (const UInt32 taps : {8, 16}) {
    for (const UInt32 frames : {1, 7, 8, 61}) {
      SCOPED_TRACE(testing::Message() << taps << " taps, " << frames << " frames");
      const Job job(frames, taps);

      std::vector<SInt16> shorts(job.samples.size());
      std::transform(job.samples.begin(), job.samples.end(), shorts.begin(),
                     [](SInt32 sample) { return static_cast<SInt16>(sample >> 16); });
      std::vector<SInt16> output16(frames + kSlack);
      const auto filter16 = taps == 8 ? kernels.filter16With8Taps : kernels.filter16With16Taps;
      filter16(shorts.data(), job.positions.data(), job.rows.data(), frames, output16.data());

      std::vector<SInt16> high(job.samples.size());
      std::vector<SInt16> low(job.samples.size());
      kernels.split32(job.samples.data(), 1, static_cast<UInt32>(job.samples.size()), high.data(), low.data());
      std::vector<SInt32> output32(frames + kSlack);
      const auto filter32 = taps == 8 ? kernels.filter32With8Taps : kernels.filter32With16Taps;
      filter32(high.data(), low.data(), job.positions.data(), job.rows.data(), frames, output32.data());

      for (UInt32 i = 0; i < frames; ++i) {
        ASSERT_EQ(output16[i], std::clamp<SInt64>(job.Sum(i, 16), -32768, 32767)) << i;
        ASSERT_EQ(output32[i], job.Sum(i, 0)) << i;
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
    kernels.filter32With8Taps(high.data(), low.data(), positions.data(), rows.data(), 1, output);
    EXPECT_GT(output[0] / (value / 1000), 990) << value;
  }
}

}  // namespace
