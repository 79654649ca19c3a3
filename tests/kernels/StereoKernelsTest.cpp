#include "kernels/StereoKernels.h"

#include <gmock/gmock.h>

#include <array>

namespace {

using ::testing::ElementsAreArray;

TEST(StereoKernels, PutSamplesSideBySide) {
  constexpr UInt32 kFrames = 19;  // whole vectors and a rest
  std::array<SInt16, kFrames> left, right;
  std::array<SInt32, kFrames> mono32;
  std::array<SInt16, 2 * kFrames + 1> expected{}, doubled{}, stereo{};
  std::array<SInt32, 2 * kFrames + 1> expected32{}, stereo32{};
  for (UInt32 i = 0; i < kFrames; ++i) {
    left[i] = expected[2 * i] = static_cast<SInt16>(i * 4321);
    right[i] = expected[2 * i + 1] = static_cast<SInt16>(~i);
    mono32[i] = expected32[2 * i] = expected32[2 * i + 1] = static_cast<SInt32>(i * 987654321);
  }
  StereoInterleave16_ARM(left.data(), right.data(), stereo.data(), kFrames);
  EXPECT_THAT(stereo, ElementsAreArray(expected));
  UpmixMonoToStereoInterleaved32_ARM(mono32.data(), stereo32.data(), kFrames);
  EXPECT_THAT(stereo32, ElementsAreArray(expected32));
  UpmixMonoToStereoInterleaved16_ARM(left.data(), doubled.data(), kFrames);
  for (UInt32 i = 0; i < kFrames; ++i) EXPECT_EQ(doubled[2 * i] + doubled[2 * i + 1], 2 * left[i]);
}

}  // namespace
