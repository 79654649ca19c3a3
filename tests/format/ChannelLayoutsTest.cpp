#include "format/ChannelLayouts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "format/Layouts.h"
#include "utility/Status.h"

using testing::ElementsAre;

namespace {

std::vector<UInt32> LabelsOf(const AudioChannelLayout& layout) {
  std::vector<UInt32> labels;
  for (const AudioChannelDescription& channel : ChannelsOfLayout(layout)) labels.push_back(channel.channelLabel);
  return labels;
}

}  // namespace

TEST(ChannelLayouts, EveryTagAgreesWithItsChannels) {
  std::set<UInt32> tags;
  for (const ChannelLayoutRecord& layout : AllChannelLayouts()) {
    SCOPED_TRACE(testing::Message() << std::hex << layout.tag);
    EXPECT_TRUE(tags.insert(layout.tag >> 16).second);
    const TestLayout byTag = TestLayout::Tag(layout.tag);
    const std::vector<UInt32> labels = LabelsOf(byTag);
    EXPECT_EQ(AudioFormatProperty_NumberOfChannelsForLayout(byTag), labels.size());
    EXPECT_EQ(std::ranges::count(labels, kChannelLabel_Unused), 0);
    EXPECT_THAT(AudioFormatProperty_TagsForNumberOfChannels(labels.size()), testing::Contains(layout.tag));

    // Several arrangements share their labels; the first of them answers.
    const UInt32 found = AudioFormatProperty_TagForChannelLayout(TestLayout::Labels(labels));
    EXPECT_LE(found, layout.tag);
    EXPECT_EQ(LabelsOf(TestLayout::Tag(found)), labels);

    if (const UInt32 bitmap = AudioFormatProperty_BitmapForLayoutTag(layout.tag)) {
      EXPECT_EQ(AudioFormatProperty_LayoutTagForBitmap(bitmap), layout.tag);
      EXPECT_EQ(AudioFormatProperty_NumberOfChannelsForLayout(TestLayout::Bitmap(bitmap)), labels.size());
      EXPECT_EQ(AudioFormatProperty_GetABitmapForCompare(TestLayout::Labels(labels)), bitmap);
    }
  }
  EXPECT_EQ(tags.size(), 82u);
}

TEST(ChannelLayouts, BitmapsWithTags) {
  const std::pair<UInt32, UInt32> pairs[] = {{3, 0x650002},  {4, 0x640001},   {11, 0x850003},  {51, 0x840004},
                                             {63, 0x790006}, {255, 0x7E0008}, {267, 0x860004}, {319, 0x7D0007},
                                             {12, 0x10000},  {0, 0x10000}};
  for (const auto& [bitmap, tag] : pairs) EXPECT_EQ(AudioFormatProperty_LayoutTagForBitmap(bitmap), tag) << bitmap;
  EXPECT_EQ(AudioFormatProperty_BitmapForLayoutTag(kChannelLayoutTag_Binaural), 0u);
  EXPECT_EQ(AudioFormatProperty_BitmapForLayoutTag(kChannelLayoutTag_Quadraphonic), 0u);
}

TEST(ChannelLayouts, ExpandsEveryForm) {
  EXPECT_THAT(LabelsOf(TestLayout::Bitmap(1 | 2 | 1 << 20)), ElementsAre(1, 2, kChannelLabel_Unknown));
  EXPECT_THAT(LabelsOf(TestLayout::Tag(0x930003)), ElementsAre(0x10000, 0x10001, 0x10002));

  const auto quadraphonic = ChannelsOfLayout(TestLayout::Tag(kChannelLayoutTag_Quadraphonic));
  EXPECT_EQ(quadraphonic[0].channelFlags, UInt32{kChannelFlag_Spherical});
  EXPECT_THAT(quadraphonic[0].coordinates, ElementsAre(-45, 0, 1));
  const auto surround = ChannelsOfLayout(TestLayout::Tag(0x790006));
  EXPECT_THAT(surround[4].coordinates, ElementsAre(-110, 0, 1));
  EXPECT_EQ(surround[3].channelFlags, 0u) << "an LFE stands nowhere";

  EXPECT_EQ(AudioFormatProperty_NumberOfChannelsForLayout(TestLayout::Tag(0xFFFF0005)), 5u);
  EXPECT_THROW(ChannelsOfLayout(TestLayout::Tag(0xFFFF0005)), OSStatus);
  EXPECT_THROW(AudioFormatProperty_NumberOfChannelsForLayout(TestLayout::Tag(0x650003)), OSStatus);
}

TEST(ChannelLayouts, FindsTheTagOfDescribedChannels) {
  const struct {
    std::vector<UInt32> labels;
    UInt32 tag;
  } cases[] = {
      {{kChannelLabel_Center}, kChannelLayoutTag_Mono},
      {{1, kChannelLabel_HeadphonesRight}, kChannelLayoutTag_Stereo},
      {{kChannelLabel_HeadphonesLeft, kChannelLabel_HeadphonesRight}, kChannelLayoutTag_StereoHeadphones},
      {{1, 2, 5, 6}, kChannelLayoutTag_Quadraphonic},
      {{0x10000, 0x10001}, 0x930002},
      {{2, 1}, kChannelLayoutTag_UseDescriptions},
      {{}, 0x930000},
  };
  for (const auto& [labels, tag] : cases) {
    EXPECT_EQ(AudioFormatProperty_TagForChannelLayout(TestLayout::Labels(labels)), tag)
        << testing::PrintToString(labels);
  }
}

TEST(ChannelLayouts, ValidatesLayoutsFromOutside) {
  const auto validate = [](const TestLayout& layout, UInt32 size) {
    return CatchStatus(0, 0, [&] {
      AudioFormatProperty_ValidateChannelLayout(layout.get(), size);
      return kNoError;
    });
  };
  TestLayout stereo = TestLayout::Labels({1, 2});
  EXPECT_EQ(validate(stereo, stereo.Size()), 0);
  EXPECT_EQ(validate(stereo, stereo.Size() - 1), kParameterError);
  stereo->layoutTag = kChannelLayoutTag_Stereo;
  EXPECT_EQ(validate(stereo, stereo.Size()), 0);
  stereo->layoutTag = kChannelLayoutTag_MidSide;
  EXPECT_EQ(validate(stereo, stereo.Size()), kParameterError);
  stereo->layoutTag = kChannelLayoutTag_Mono;
  EXPECT_EQ(validate(stereo, stereo.Size()), kParameterError);
  stereo->layoutTag = kChannelLayoutTag_UseBitmap;
  stereo->channelBitmap = 3;
  EXPECT_EQ(validate(stereo, stereo.Size()), 0);
  stereo->channelBitmap = 5;
  EXPECT_EQ(validate(stereo, stereo.Size()), kParameterError);
  stereo->numberChannelDescriptions = 0x0CCCCCCD;  // 20 bytes each wrap around in 32 bits
  EXPECT_EQ(validate(stereo, stereo.Size()), kParameterError);

  EXPECT_EQ(validate(TestLayout::Tag(kChannelLayoutTag_Stereo), 12), 0);
  EXPECT_EQ(validate(TestLayout::Tag(0x650003), 12), kFormatError_UnknownFormat);
  for (const UInt32 label : {19u, 100u, 303u, 0x20000u}) {
    EXPECT_EQ(validate(TestLayout::Labels({label}), 32), kFormatError_UnknownFormat) << label;
  }
}
