/*
 * Puts questions to the property functions of AudioFormat and checks status, size and content of
 * the answers. Asked brings a buffer of a chosen size, for answers that are refused or cut short;
 * Ask first inquires the size and expects the answer to fill it exactly. The tests go from
 * malformed questions to translations between tags, bitmaps and layouts, and on to mixing
 * matrices, whose size depends on two layouts.
 */
#include "Sonorix/AudioFormat.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "format/Ask.h"
#include "format/Layouts.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

TEST(AudioFormat, ChecksTheQuestionBeforeItAnswers) {
  const UInt32 stereo = kChannelLayoutTag_Stereo;
  // The low 16 bits of a tag count its channels. 0x650002 is a layout for two, but there is none
  // with the same upper half for three.
  const UInt32 unknownTag = 0x650003;
  // With nothing in the low bits this tag stands for zero channels, so its layout is only the head
  // of 12 bytes.
  const UInt32 noChannels = kChannelLayoutTag_DiscreteInOrder;
  const TestLayout described = TestLayout::Labels({1, 2});
  const AudioChannelLayout* pair[] = {described.get(), described.get()};
  // A layout takes 12 bytes and 20 more for each description, so stereo needs 52 and a room of 51
  // is refused. Some specifiers contain zero bytes, so their length comes from specifierSize and
  // not from the string. Where "nchm" gets 12 bytes and a room of 8, both sizes are wrong and the
  // error is the one for the room.
  const struct {
    const char* property;
    UInt32 specifierSize;
    const void* specifier;
    UInt32 room;
    OSStatus status;
  } cases[] = {
      {"none", 0, nullptr, 4, kFormatError_PropertyNotSupported},
      {"nchm", described.Size(), described.get(), 4, 0},
      {"nchm", described.Size() - 1, described.get(), 4, kFormatError_BadSpecifierSize},
      {"nchm", 12, described.get(), 8, kFormatError_BadPropertySize},
      {"cmpt", 12, described.get(), 4, kFormatError_BadSpecifierSize},
      {"bmtg", 4, &stereo, 4, 0},
      {"bmtg", 8, &stereo, 8, kFormatError_BadSpecifierSize},
      {"bmtg", 4, nullptr, 4, -50},
      {"bmtg", 4, &unknownTag, 4, kFormatError_UnsupportedFormat},
      {"cmpl", 4, &stereo, 51, kFormatError_BadPropertySize},
      {"cmpl", 4, &unknownTag, 52, kFormatError_UnknownFormat},
      {"cmpl", 4, &noChannels, 12, 0},
      {"chmp", sizeof pair, pair, 4, kFormatError_BadPropertySize},
      {"mmap", sizeof pair, pair, 12, kFormatError_BadPropertySize},
      {"isfi", 8, "\0\0\0\10samr", 3, kFormatError_BadPropertySize},
      {"isfi", 7, "\0\0\0\10sam", 4, kFormatError_BadSpecifierSize},
      {"id3s", 9, "ID3", 4, kFormatError_BadSpecifierSize},
      {"id3s", 10, "ID3\3\0\0\0\0\0\0", 4, kFormatError_Unspecified},
  };
  for (const auto& [property, specifierSize, specifier, room, status] : cases) {
    SCOPED_TRACE(testing::Message() << property << " with " << specifierSize << " into " << room);
    // Items of one byte make the buffer exactly as large as the room.
    const Asked<UInt8> asked(SONORIX_4CC(property), specifierSize, specifier, room);
    EXPECT_EQ(asked.status, status);
    // A refused question must leave the buffer untouched, so the filling of 0xEE has to be there
    // still.
    if (status != 0) {
      EXPECT_THAT(asked.items, testing::Each(0xEE));
    }
  }
  UInt32 size = 0;
  EXPECT_EQ(AudioFormatGetProperty(kFormatProperty_BitmapForTag, 4, &stereo, &size, nullptr), -50);
  EXPECT_EQ(AudioFormatGetPropertyInfo(kFormatProperty_BitmapForTag, 4, &stereo, nullptr), -50);
  // This property answers with its status alone, so it needs neither a size nor a buffer.
  EXPECT_EQ(AudioFormatGetProperty(kFormatProperty_ValidateChannelLayout, described.Size(), described.get(), nullptr,
                                   nullptr),
            0);
}

TEST(AudioFormat, TranslatesLayouts) {
  // The tag has six channels and the bitmap six bits set; both describe the same layout.
  const UInt32 two = 2, tag = 0x790006, bitmap = 0x3F;
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_TagsForNumberOfChannels, 4, &two),
              ElementsAre(0x650002, 0x660002, 0x670002, 0x680002, 0x690002, 0x6A0002, 0x950002));
  const Asked<UInt32> firstTwo(kFormatProperty_TagsForNumberOfChannels, 4, &two, 8);
  EXPECT_THAT(firstTwo.items, ElementsAre(0x650002, 0x660002));
  // Only two of the seven tags fit into 8 bytes, yet the size tells what the full list needs: 7 *
  // 4 = 28.
  EXPECT_EQ(firstTwo.size, 28u);

  const auto byTag = Ask<UInt8>(kFormatProperty_ChannelLayoutForTag, 4, &tag);
  // 12 + 6 * 20 bytes. The answer is read as bytes because the length of a layout varies with its
  // descriptions.
  ASSERT_EQ(byTag.size(), 132u);
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_TagForChannelLayout, byTag.size(), byTag.data()), ElementsAre(tag));
  const auto byBitmap = Ask<UInt8>(kFormatProperty_ChannelLayoutForBitmap, 4, &bitmap);
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_TagForChannelLayout, byBitmap.size(), byBitmap.data()), ElementsAre(tag));
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_BitmapForTag, 4, &tag), ElementsAre(bitmap));
}

TEST(AudioFormat, MixesIntoBuffersOfTheRightSizeOnly) {
  const TestLayout stereo = TestLayout::Tag(kChannelLayoutTag_Stereo);
  const TestLayout surround = TestLayout::Tag(0x790006);
  // The source comes first and the destination second. The map has one entry for each stereo
  // channel, naming the source channel it takes; the matrix has 6 * 2 = 12 gains.
  const AudioChannelLayout* pair[] = {surround.get(), stereo.get()};
  EXPECT_THAT(Ask<SInt32>(kFormatProperty_ChannelMap, sizeof pair, pair), ElementsAre(0, 1));
  EXPECT_EQ(Ask<Float32>(kFormatProperty_MatrixMixMap, sizeof pair, pair).size(), 12u);
  // A balance of -1 is fully left, so the left channel keeps its gain of 1 and the right one gets
  // 0.
  const AudioBalanceFade balance = {-1, 0, kBalanceFade_Linear, stereo.get()};
  EXPECT_THAT(Ask<Float32>(kFormatProperty_BalanceFade, sizeof balance, &balance), ElementsAre(1, 0));
  // An azimuth of -30 degrees is the place of the left stereo speaker, so it alone gets the sound.
  const AudioPanningInfo panning = {kPanningMode_VectorBased, kChannelFlag_Spherical, {-30, 0, 1}, 1, stereo.get()};
  EXPECT_THAT(Ask<Float32>(kFormatProperty_PanningMatrix, sizeof panning, &panning), ElementsAre(1, 0));

  // 32768 channels each: the size of the matrix would wrap around to 0 in 32 bits.
  const TestLayout discrete = TestLayout::Tag(kChannelLayoutTag_DiscreteInOrder | 0x8000);
  const AudioChannelLayout* huge[] = {discrete.get(), discrete.get()};
  // 32768 * 32768 * 4 is exactly 2 to the power of 32. With a room of 0, a size that had wrapped
  // around would seem to fit.
  EXPECT_EQ(Asked<Float32>(kFormatProperty_MatrixMixMap, sizeof huge, huge, 0).status, kFormatError_BadPropertySize);
  UInt32 size = 0;
  EXPECT_EQ(AudioFormatGetPropertyInfo(kFormatProperty_MatrixMixMap, sizeof huge, huge, &size),
            kFormatError_BadPropertySize);
  const AudioChannelLayout* missing[] = {stereo.get(), nullptr};
  EXPECT_EQ(Asked<SInt32>(kFormatProperty_ChannelMap, sizeof missing, missing, 8).status, -50);
}
