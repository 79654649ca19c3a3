#include "kernels/Q15Kernels.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <vector>

namespace {

using testing::Each;
using testing::ElementsAre;
using Samples = std::vector<SInt16>;

constexpr SInt16 kLowest = -32768;
constexpr SInt16 kHighest = 32767;

TEST(Q15Kernels, HoldResultsInRangeWhereverTheyStand) {
  struct Case {
    SInt16 a, b;
    SInt16 sum, difference, product;
  };
  for (const Case& test : {Case{20000, 20000, kHighest, 0, 12207},
                           {kLowest, kLowest, kLowest, 0, kHighest},
                           {kLowest, kHighest, -1, kLowest, -32767},
                           {-1, 1, 0, -2, -1},
                           {16384, 16384, kHighest, 0, 8192}}) {
    for (const UInt32 count : {1, 8, 21}) {
      SCOPED_TRACE(testing::Message() << test.a << ", " << test.b << ", " << count);
      const Samples a(count, test.a);
      const Samples b(count, test.b);
      const Samples c(count, test.b);
      const auto result = [&](auto kernel) {
        Samples run = a;
        kernel(run.data());
        return run;
      };
      EXPECT_THAT(result([&](SInt16* run) { VADD_Q15_ARM(run, b.data(), run, count); }), Each(test.sum));
      EXPECT_THAT(result([&](SInt16* run) { VSUB_Q15_ARM(run, b.data(), run, count); }), Each(test.difference));
      EXPECT_THAT(result([&](SInt16* run) { VMUL_Q15_ARM(run, b.data(), run, count); }), Each(test.product));
      EXPECT_THAT(result([&](SInt16* run) { VMULR_Q15_ARM(run, &b.back(), run, count); }), Each(test.product));
      EXPECT_THAT(result([&](SInt16* run) { VSMUL_Q15_ARM(run, test.b, run, count); }), Each(test.product));
      const SInt32 multiplied = std::clamp<SInt32>(test.product + test.b, kLowest, kHighest);
      EXPECT_THAT(result([&](SInt16* run) { VMA_Q15_ARM(run, b.data(), c.data(), run, count); }), Each(multiplied));
    }
  }
  const Samples a{1 << 14, 1 << 13};
  const Samples b{4, 8};
  Samples backwards(2);
  VMULR_Q15_ARM(a.data(), &b[1], backwards.data(), 2);
  EXPECT_THAT(backwards, ElementsAre(4, 1));
}

TEST(Q15Kernels, AddUpSquares) {
  SInt32 sum;
  SVESQ_Q15_ARM(Samples(13, kLowest).data(), 13, &sum, 5);
  EXPECT_EQ(sum, 13 << 26);
  SVESQ_Q15_ARM(Samples(13, 3).data(), 13, &sum, 5);
  EXPECT_EQ(sum, 6);  // 18 / 16 for each pair, 9 / 16 for the last one
  SVESQ_Q15_ARM(Samples(24, kLowest).data(), 24, &sum, 1);
  EXPECT_EQ(sum, 0x7FFFFFFF);
}

TEST(Q15Kernels, AddMonoToBothChannels) {
  const Samples mono{100, kHighest, -5};
  Samples stereo{1, 2, 3, -1, kLowest, 0};
  MonoStereoInterleaveAccumulate_Q15_ARM(mono.data(), stereo.data(), -1);
  MonoStereoInterleaveAccumulate_Q15_ARM(mono.data(), stereo.data(), 3);
  EXPECT_THAT(stereo, ElementsAre(101, 102, kHighest, 32766, kLowest, -5));
}

/// Rows that each let one sample through: row r the one at tap r.
Samples PickingTable(UInt32 phases, UInt32 taps) {
  Samples table(phases * taps);
  for (UInt32 phase = 0; phase < phases; ++phase) table[phase * taps + phase] = 16384;
  return table;
}

TEST(Q15Kernels, StepThroughTheRowsOfATable) {
  Samples history(64);
  for (size_t i = 0; i < history.size(); ++i) history[i] = static_cast<SInt16>(2000 * i);
  const auto at = [](int index) { return static_cast<SInt16>(1000 * index); };
  const Samples table = PickingTable(4, 8);

  Samples output(5);
  UInt32 phase = 3;
  Mono8CoefsUpsampler_Q15_ARM(history.data(), table.data(), output.data(), 5, 1, 4, 3, &phase);
  EXPECT_THAT(output, ElementsAre(at(3), at(1 + 2), at(2 + 1), at(3 + 0), at(3 + 3)));
  EXPECT_EQ(phase, 2u);
  Mono8CoefsUpsampler_Q15_ARM(history.data(), table.data(), output.data(), 0, 1, 4, 3, &phase);
  EXPECT_EQ(phase, 2u);

  output.assign(5, 0);
  Mono8CoefsIntUpsampler_Q15_ARM(history.data(), table.data(), output.data(), 3, 2, 4, &phase);
  EXPECT_THAT(output, ElementsAre(at(2), 0, at(3), 0, at(1 + 0)));
  EXPECT_EQ(phase, 1u);

  Mono8CoefsDownsampler_Q15_ARM(history.data(), table.data(), output.data(), 5, 4, 2, 1, &phase);
  EXPECT_THAT(output, ElementsAre(at(1), at(2 + 2), at(4 + 3), at(7 + 0), at(9 + 1)));
  EXPECT_EQ(phase, 2u);

  phase = 0;
  MonoNCoefsUpsampler_Q15_ARM(history.data(), PickingTable(4, 4).data(), output.data(), 5, 1, 4, 2, 4, &phase);
  EXPECT_THAT(output, ElementsAre(at(0), at(2), at(1 + 0), at(1 + 2), at(2 + 0)));

  output.assign(6, 0);
  phase = 2;
  Stereo8CoefsUpsampler_Q15_ARM(history.data(), table.data(), output.data(), 3, 4, 3, &phase);
  EXPECT_THAT(output, ElementsAre(at(4), at(5), at(2 + 2), at(3 + 2), at(4 + 0), at(5 + 0)));
  EXPECT_EQ(phase, 3u);
}

}  // namespace
