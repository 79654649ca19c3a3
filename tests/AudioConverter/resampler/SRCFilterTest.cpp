#include "AudioConverter/resampler/SRCFilter.h"

#include <gtest/gtest.h>

TEST(SRCFilter, IsSharedAndForgottenWhenManyAreUnused) {
  constexpr UInt32 kTaps = 32;
  const std::shared_ptr<const SRCFilter> used = SRCFilter::Get(3, 2, kTaps);
  const std::weak_ptr<const SRCFilter> unused = SRCFilter::Get(5, 2, kTaps);
  EXPECT_EQ(SRCFilter::Get(5, 2, kTaps), unused.lock());
  for (UInt32 rate = 7; rate < 107; rate += 2) SRCFilter::Get(rate, 2, kTaps);
  EXPECT_TRUE(unused.expired());
  EXPECT_EQ(SRCFilter::Get(3, 2, kTaps), used);
}
