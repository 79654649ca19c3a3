#include "format/ChannelMixing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "format/ChannelLayouts.h"
#include "format/Layouts.h"
#include "utility/Status.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::Pointwise;

namespace {

constexpr UInt32 kSurround51 = 0x790006;  // L R C LFE Ls Rs
constexpr Float32 kHalfPower = 0.70710677f;

std::vector<Float32> Mix(UInt32 inputTag, UInt32 outputTag) {
  return AudioFormatProperty_MatrixMixMap(TestLayout::Tag(inputTag), TestLayout::Tag(outputTag));
}

std::vector<Float32> Pan(UInt32 mode, UInt32 flags, std::array<Float32, 3> at, const AudioChannelLayout& layout) {
  std::vector<Float32> gains(AudioFormatProperty_NumberOfChannelsForLayout(layout));
  AudioFormatProperty_PanningMatrix({mode, flags, {at[0], at[1], at[2]}, 1, &layout}, gains);
  return gains;
}

std::vector<Float32> Balance(Float32 balance, Float32 fade, UInt32 type, const AudioChannelLayout& layout) {
  std::vector<Float32> gains(AudioFormatProperty_NumberOfChannelsForLayout(layout));
  AudioFormatProperty_BalanceFade({balance, fade, type, &layout}, gains);
  return gains;
}

}  // namespace

TEST(ChannelMap, EveryLayoutMapsOntoItself) {
  for (const ChannelLayoutRecord& record : AllChannelLayouts()) {
    const TestLayout layout = TestLayout::Tag(record.tag);
    const std::vector<SInt32> map = AudioFormatProperty_ChannelMap(layout, layout);
    ASSERT_EQ(map.size(), record.Labels().size());
    for (size_t i = 0; i < map.size(); ++i) {
      const SInt32 expected = record.labels[i] == kChannelLabel_ByCoordinates ? -1 : i;
      EXPECT_EQ(map[i], expected) << std::hex << record.tag;
    }
  }
}

TEST(ChannelMap, FindsTheInputOfEachOutput) {
  const auto map = [](const TestLayout& input, const TestLayout& output) {
    return AudioFormatProperty_ChannelMap(input, output);
  };
  const TestLayout mono = TestLayout::Tag(kChannelLayoutTag_Mono);
  const TestLayout stereo = TestLayout::Tag(kChannelLayoutTag_Stereo);
  EXPECT_THAT(map(mono, TestLayout::Tag(kSurround51)), ElementsAre(0, 0, 0, 0, 0, 0));
  EXPECT_THAT(map(stereo, mono), ElementsAre(0));
  EXPECT_THAT(map(stereo, TestLayout::Tag(0x7B0006)), ElementsAre(0, -1, 1, -1, -1, -1));
  EXPECT_THAT(map(TestLayout::Labels({1, 2, 1}), stereo), ElementsAre(2, 1)) << "the last of equal inputs";
  // The octagon's wide pair is the surround pair of a layout with a rear pair.
  EXPECT_THAT(map(TestLayout::Tag(kChannelLayoutTag_Octagonal), TestLayout::Tag(0x900008)),
              ElementsAre(4, 0, 1, 6, 7, 2, 3, 5));
  EXPECT_THROW(map(TestLayout::Labels({1, 2}), TestLayout::Tag(0x950002)), OSStatus);
  EXPECT_THROW(map(TestLayout::Labels({kChannelLabel_Mono}), stereo), OSStatus);
}

TEST(MatrixMixMap, SpeakersReachThemselvesUnchanged) {
  for (const ChannelLayoutRecord& record : AllChannelLayouts()) {
    SCOPED_TRACE(testing::Message() << std::hex << record.tag);
    switch (record.tag) {
      case kChannelLayoutTag_MidSide:
      case kChannelLayoutTag_AmbisonicBFormat:
      case kChannelLayoutTag_Cube:
      case 0x910010:
      case 0x920015:
        EXPECT_THROW(Mix(record.tag, record.tag), OSStatus);
        continue;
    }
    const std::vector<Float32> matrix = Mix(record.tag, record.tag);
    const size_t channels = record.Labels().size();
    ASSERT_EQ(matrix.size(), channels * channels);
    for (size_t i = 0; i < matrix.size(); ++i) EXPECT_EQ(matrix[i], i % (channels + 1) == 0) << i;
  }
}

TEST(MatrixMixMap, FoldsDownToFewerSpeakers) {
  constexpr Float32 h = kHalfPower;
  const struct {
    const char* what;
    UInt32 input, output;
    std::vector<Float32> matrix;
  } cases[] = {
      {"5.1 to stereo", kSurround51, kChannelLayoutTag_Stereo, {1, 0, 0, 1, h, h, 0, 0, h, 0, 0, h}},
      {"stereo to mono", kChannelLayoutTag_Stereo, kChannelLayoutTag_Mono, {h, h}},
      {"mono to stereo", kChannelLayoutTag_Mono, kChannelLayoutTag_Stereo, {h, h}},
      {"centre pairs",
       0x7E0008,
       kChannelLayoutTag_Stereo,
       {1, 0, 0, 1, h, h, 0, 0, h, 0, 0, h, 0.8660254f, 0.5f, 0.5f, 0.8660254f}},
      {"matrix stereo to mono", kChannelLayoutTag_MatrixStereo, kChannelLayoutTag_Mono, {1, 1}},
      {"only the matrix pair feeds stereo",
       kChannelLayoutTag_SMPTEDTV,
       kChannelLayoutTag_Stereo,
       {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 1}},
      {"mid-side to stereo", kChannelLayoutTag_MidSide, kChannelLayoutTag_Stereo, {h, h, h, -h}},
      {"stereo to mid-side", kChannelLayoutTag_Stereo, kChannelLayoutTag_MidSide, {h, h, h, -h}},
      {"mono to mid-side", kChannelLayoutTag_Mono, kChannelLayoutTag_MidSide, {1, 0}},
      {"ambisonic to mono", kChannelLayoutTag_AmbisonicBFormat, kChannelLayoutTag_Mono, {1, 0, 0, 0}},
      {"ambisonic to 5.0", kChannelLayoutTag_AmbisonicBFormat, 0x750005, {0.169f,  0.169f,  0.1635f, 0.4563f,  0.4563f,
                                                                          0.2238f, 0.2238f, 0.2591f, -0.3533f, -0.3533f,
                                                                          -0.25f,  0.25f,   0,       -0.433f,  0.433f,
                                                                          0,       0,       0,       0,        0}},
  };
  for (const auto& [what, input, output, matrix] : cases) EXPECT_EQ(Mix(input, output), matrix) << what;
  EXPECT_THROW(Mix(kChannelLayoutTag_AmbisonicBFormat, kChannelLayoutTag_Stereo), OSStatus);
  EXPECT_THROW(Mix(0x930002, 0x930002), OSStatus) << "discrete channels have no speakers";
}

TEST(MatrixMixMap, LayoutsMixAlikeInEveryForm) {
  const TestLayout stereo = TestLayout::Tag(kChannelLayoutTag_Stereo);
  const auto expected = Mix(kSurround51, kChannelLayoutTag_Stereo);
  EXPECT_EQ(AudioFormatProperty_MatrixMixMap(TestLayout::Bitmap(0x3F), stereo), expected);
  EXPECT_EQ(AudioFormatProperty_MatrixMixMap(TestLayout::Labels({1, 2, 3, 4, 5, 6}), TestLayout::Bitmap(3)), expected);

  // The WAVE files of films have the surround speakers at the sides, and in 7.1 others behind them.
  EXPECT_EQ(AudioFormatProperty_MatrixMixMap(TestLayout::Bitmap(0x60F), stereo), expected);
  const TestLayout surround = TestLayout::Tag(kSurround51);
  EXPECT_EQ(AudioFormatProperty_MatrixMixMap(TestLayout::Bitmap(0x63F), surround),
            AudioFormatProperty_MatrixMixMap(TestLayout::Labels({1, 2, 3, 4, 33, 34, 5, 6}), surround));
  constexpr UInt32 kSides71 = 0xA20008;
  EXPECT_EQ(AudioFormatProperty_MatrixMixMap(TestLayout::Tag(kSides71), surround),
            AudioFormatProperty_MatrixMixMap(TestLayout::Labels({1, 3, 2, 33, 34, 4, 5, 6}), surround));
}

TEST(PanningMatrix, PlacesTheSourceBetweenTwoSpeakers) {
  const auto pan = [](Float32 azimuth, UInt32 tag) {
    return Pan(kPanningMode_VectorBased, kChannelFlag_Spherical, {azimuth, 0, 1}, TestLayout::Tag(tag));
  };
  EXPECT_THAT(pan(0, kSurround51), ElementsAre(0, 0, 1, 0, 0, 0));
  EXPECT_THAT(pan(15, kChannelLayoutTag_Stereo),
              Pointwise(FloatNear(1e-6f), {std::cos(0.375 * M_PI), std::sin(0.375 * M_PI)}));
  for (int azimuth = -360; azimuth <= 360; azimuth += 5) {
    Float32 power = 0;
    for (const Float32 gain : pan(azimuth, kSurround51)) power += gain * gain;
    EXPECT_NEAR(power, 1, 1e-5) << azimuth;
  }
  EXPECT_THROW(pan(361, kSurround51), OSStatus);
  EXPECT_THROW(pan(NAN, kSurround51), OSStatus);
  EXPECT_THROW(pan(0, kChannelLayoutTag_MidSide), OSStatus);
}

TEST(PanningMatrix, PicksUpASoundField) {
  const auto pan = [](UInt32 flags, std::array<Float32, 3> at, const TestLayout& layout) {
    return Pan(kPanningMode_SoundField, flags, at, layout);
  };
  const TestLayout ambisonic = TestLayout::Tag(kChannelLayoutTag_AmbisonicBFormat);
  const auto near = [](std::vector<Float32> gains) { return Pointwise(FloatNear(1e-6f), gains); };
  EXPECT_THAT(pan(kChannelFlag_Spherical, {-90, 0, 1}, ambisonic), near({kHalfPower, 0, 1, 0}));
  EXPECT_THAT(pan(kChannelFlag_Spherical, {90, 0, 1}, ambisonic), near({kHalfPower, 0, -1, 0}));
  EXPECT_THAT(pan(kChannelFlag_Spherical, {-90, 0, 1}, TestLayout::Tag(kChannelLayoutTag_Stereo)), near({1, 0}));
  EXPECT_THAT(pan(kChannelFlag_Rectangular, {0, 0, 0}, ambisonic), near({2 * kHalfPower, 0, 0, 0}))
      << "a source where the listener is has no direction";

  TestLayout quadraphonic = TestLayout::Labels({1, 2, 5, 6});
  const auto expected = pan(kChannelFlag_Spherical, {-45, 0, 1}, quadraphonic);
  for (int i = 0; i < 4; ++i) {
    const Float32 azimuth[] = {-30, 30, -110, 110};
    quadraphonic->channelDescriptions[i].channelFlags = kChannelFlag_Spherical;
    quadraphonic->channelDescriptions[i].coordinates[0] = azimuth[i];
  }
  EXPECT_EQ(pan(kChannelFlag_Spherical, {-45, 0, 1}, quadraphonic), expected) << "no distance is the usual one";
}

TEST(BalanceFade, WeighsSidesAndEnds) {
  const TestLayout stereo = TestLayout::Tag(kChannelLayoutTag_Stereo);
  const TestLayout surround = TestLayout::Tag(kSurround51);
  const auto near = [](std::vector<Float32> gains) { return Pointwise(FloatNear(1e-6f), gains); };
  constexpr Float32 kRoot2 = 1.4142135f;
  EXPECT_THAT(Balance(0, 0, kBalanceFade_EqualPower, stereo), ElementsAre(1, 1));
  EXPECT_THAT(Balance(-1, 0, kBalanceFade_EqualPower, stereo), near({kRoot2, 0}));
  EXPECT_THAT(Balance(2, 0, kBalanceFade_EqualPower, stereo), near({0, kRoot2}));
  EXPECT_THAT(Balance(0.25f, 0, kBalanceFade_Linear, stereo), ElementsAre(0.75f, 1));
  EXPECT_THAT(Balance(0, -1, kBalanceFade_Linear, stereo), ElementsAre(1, 1)) << "nothing to fade to";
  EXPECT_THAT(Balance(0.5f, -0.75f, kBalanceFade_Linear, surround), ElementsAre(0.125f, 0.25f, 0.25f, 1, 0.5f, 1));
  EXPECT_THROW(Balance(0, 0, 2, stereo), OSStatus);
  EXPECT_THROW(Balance(0, 0, 0, TestLayout::Tag(0x930041)), OSStatus);
}
