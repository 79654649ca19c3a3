/*
 * Checks how stream formats are compared, recognised and described. PCM builds linear formats from
 * raw flags, so the tests can combine bits that the normal constructors would not. Comparison
 * skips fields that make no difference to the samples, recognition sorts formats into the common
 * working ones and the rest, and AsString writes a format in a long or a brief form.
 */
#include "utility/HvStreamBasicDescription.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Description = HvStreamBasicDescription;

Description PCM(UInt32 flags, UInt32 bits, UInt32 channels, UInt32 frameBytes) {
  // A packet is one frame, so both have the same size. For deinterleaved formats frameBytes counts
  // one channel only.
  return {44100, kFormatID_LinearPCM, frameBytes, 1, frameBytes, channels, bits, flags};
}

TEST(StreamDescription, ComparisonIgnoresWhatMeansNothing) {
  const Description mono8 = PCM(0x8, 8, 1, 1);
  const Description mono16 = PCM(0x8, 16, 1, 2);
  // The flag bits are 0x1 float, 0x2 big-endian, 0x4 signed integer, 0x8 packed and 0x20
  // deinterleaved. So 0x2A differs from 0x8 in byte order and interleaving, which only matters
  // once a sample has more than one byte or there are several channels.
  const struct {
    const char* what;
    Description left, right;
    bool equal;
  } cases[] = {
      {"unspecified equals anything", Description(), PCM(0xC, 16, 2, 4), true},
      {"sign of float samples", PCM(0x9, 32, 2, 8), PCM(0xD, 32, 2, 8), true},
      {"byte order and interleaving of 8-bit mono", mono8, PCM(0x2A, 8, 1, 1), true},
      {"byte order of 16-bit mono", mono16, PCM(0x2A, 16, 1, 2), false},
      {"interleaving of stereo", PCM(0xC, 16, 2, 4), PCM(0x2C, 16, 2, 4), false},
      {"flags of compressed formats are plain numbers", Description(0, kFormatID_AAC, 0, 0, 0, 0, 0, 1),
       Description(0, kFormatID_AAC, 0, 0, 0, 0, 0, 2), false},
      {"channel count", PCM(0xC, 16, 2, 4), PCM(0xC, 16, 1, 4), false},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(test.left == test.right, test.equal) << test.what;
    // Equality must hold in both directions, also when only one side leaves fields unspecified.
    EXPECT_EQ(test.right == test.left, test.equal) << test.what;
  }
}

TEST(StreamDescription, RecognisesWorkingFormats) {
  for (const auto format : {Description::kFloat32, Description::kInt16, Description::kFixed824}) {
    for (const bool interleaved : {false, true}) {
      Description::CommonPCMFormat found;
      bool foundInterleaved;
      ASSERT_TRUE(Description(48000, format, 2, interleaved).IdentifyCommonPCMFormat(found, &foundInterleaved));
      EXPECT_EQ(found, format);
      EXPECT_EQ(foundInterleaved, interleaved);
    }
  }
  Description::CommonPCMFormat found;
  // Valid PCM that is none of the working formats still returns true, with kOther as the answer.
  EXPECT_TRUE(PCM(0xC, 24, 2, 6).IdentifyCommonPCMFormat(found));
  EXPECT_EQ(found, Description::kOther);
  EXPECT_TRUE(PCM(0xE, 16, 2, 4).IdentifyCommonPCMFormat(found));
  EXPECT_EQ(found, Description::kOther);
  // 8 bytes cannot be divided among 3 channels, so this is no usable PCM. The next case marks its
  // samples as float and as signed integer at once.
  EXPECT_FALSE(PCM(0xC, 16, 3, 8).IdentifyCommonPCMFormat(found));
  EXPECT_FALSE(PCM(0xD, 32, 1, 4).IdentifyCommonPCMFormat(found));
}

TEST(StreamDescription, DescribesItselfInOneLine) {
  char text[256];
  // The fraction bits of fixed-point samples start at bit 7 of the flags: 0xC00 >> 7 is 24, which
  // leaves 8 of the 32 bits and gives "8.24".
  const struct {
    Description format;
    bool brief;
    const char* text;
  } cases[] = {
      {PCM(0xC, 16, 2, 4), false, " 2 ch,  44100 Hz, 'lpcm' (0x0000000C) 16-bit little-endian signed integer"},
      {PCM(0xC, 16, 2, 4), true, " 2 ch,  44100 Hz, Int16, inter"},
      {PCM(0xC, 16, 1, 2), true, " 1 ch,  44100 Hz, Int16"},
      {PCM(0xC0C, 32, 1, 4), false, " 1 ch,  44100 Hz, 'lpcm' (0x00000C0C) 8.24-bit little-endian signed integer"},
      {PCM(0x24, 20, 2, 4), false,
       " 2 ch,  44100 Hz, 'lpcm' (0x00000024) 20-bit little-endian signed integer, unpacked in 4 bytes low-aligned, "
       "deinterleaved"},
      {Description(44100, kFormatID_Lossless, 0, 4096, 0, 2, 0, 3), false,
       " 2 ch,  44100 Hz, 'qvls' (0x00000003) from 24-bit source, 4096 frames/packet"},
  };
  for (const auto& test : cases) EXPECT_STREQ(test.format.AsString(text, sizeof text, test.brief), test.text);

  // A short buffer cuts the text: 10 bytes hold 9 characters and the terminating zero.
  EXPECT_EQ(std::string(PCM(0xC, 16, 2, 4).AsString(text, 10)), " 2 ch,  4");
}

}  // namespace
