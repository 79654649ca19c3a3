/*
 * Checks how channel layouts count their channels, share their record and are validated when they
 * come as raw memory. The count comes from the tag, the bitmap or the descriptions. Copies of a
 * holder refer to the same record, which lives as long as one of them needs it.
 */
#include <gtest/gtest.h>

#include <memory>

#include "utility/HvAudioChannelLayout.h"

namespace {

TEST(ChannelLayout, CountsChannels) {
  AudioChannelLayout layout{};
  EXPECT_EQ(HvAudioChannelLayout::NumberChannels(layout), 0u);
  layout.layoutTag = kChannelLayoutTag_Stereo;
  EXPECT_EQ(HvAudioChannelLayout::NumberChannels(layout), 2u);
  layout.layoutTag = kChannelLayoutTag_UseBitmap;
  // Each set bit is one channel, and 0x3F has six.
  layout.channelBitmap = 0x3F;
  EXPECT_EQ(HvAudioChannelLayout::NumberChannels(layout), 6u);
  EXPECT_EQ(HvAudioChannelLayout(3, false).NumberChannels(), 3u);
}

TEST(ChannelLayout, HoldersShareOneRecordAndOutliveEachOther) {
  auto first = std::make_unique<HvAudioChannelLayout>(5u, true);
  HvAudioChannelLayout second(*first);
  EXPECT_EQ(&first->Layout(), &second.Layout());
  first.reset();
  EXPECT_EQ(second.Tag(), 0x760005u);

  // Assigning a holder its own record must not free the record before it is taken over.
  second = &second.Layout();
  EXPECT_EQ(second.Tag(), 0x760005u);
  second = nullptr;
  EXPECT_EQ(second.Size(), 12u);
  EXPECT_FALSE(second == HvAudioChannelLayout(5u, true));
}

TEST(ChannelLayout, OnlyWholeLayoutsFromOutsideAreTaken) {
  UInt32 layout[8] = {};
  EXPECT_FALSE(IsWholeChannelLayout(layout, 11));
  EXPECT_TRUE(IsWholeChannelLayout(layout, 12));
  layout[2] = 1;
  EXPECT_FALSE(IsWholeChannelLayout(layout, 31));
  EXPECT_TRUE(IsWholeChannelLayout(layout, 32));
  // 12 + 4 would pass as 16 bytes, so the size has to be computed in more than 32 bits.
  layout[2] = 0x0CCCCCCD;  // times 20 is 4 in 32 bits
  EXPECT_FALSE(IsWholeChannelLayout(layout, 32));
}

}  // namespace
