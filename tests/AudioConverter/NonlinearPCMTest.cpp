/*
 * Runs A-law and mu-law through one-shot conversions to and from 16-bit mono. Fixed pairs pin down
 * single codes, and a round trip over all 256 codes shows that decoding and encoding fit together.
 */
#include <cstring>

#include "Converter.h"

namespace {

const Format kMono(8000, Format::kInt16, 1, true);

Format Coded(UInt32 formatID) { return {8000, formatID, 1, 1, 1, 1, 8, 0}; }

std::vector<SInt16> Decode(UInt32 formatID, const Bytes& codes) {
  Converter converter(Coded(formatID), kMono);
  // One code is one sample, so n bytes of codes become 2n bytes of samples.
  std::vector<SInt16> samples(codes.size());
  UInt32 size = samples.size() * sizeof(SInt16);
  EXPECT_EQ(AudioConverterConvertBuffer(converter, codes.size(), codes.data(), &size, samples.data()), 0);
  return samples;
}

Bytes Encode(UInt32 formatID, const std::vector<SInt16>& samples) {
  Converter converter(kMono, Coded(formatID));
  Bytes codes(samples.size());
  UInt32 size = codes.size();
  EXPECT_EQ(
      AudioConverterConvertBuffer(converter, samples.size() * sizeof(SInt16), samples.data(), &size, codes.data()), 0);
  return codes;
}

TEST(NonlinearPCM, DecodesTheStandardsValues) {
  // A-law has no zero: its smallest values are 8 and -8. Mu-law has two codes for zero, 0xFF and
  // 0x7F.
  EXPECT_EQ(Decode(kFormatID_ALaw, {0xD5, 0x55, 0x2A, 0xAA, 0x80, 0x00}),
            (std::vector<SInt16>{8, -8, -32256, 32256, 5504, -5504}));
  EXPECT_EQ(Decode(kFormatID_MuLaw, {0xFF, 0x7F, 0x00, 0x80, 0xF0, 0x70}),
            (std::vector<SInt16>{0, 0, -32124, 32124, 120, -120}));
}

TEST(NonlinearPCM, EncodesByMagnitude) {
  // The sign is set apart before the step is chosen: -1 falls into the first negative step, 0x55,
  // and -16 begins the second, 0x54.
  EXPECT_EQ(Encode(kFormatID_ALaw, {0, -1, -16, -32768, 32767}), (Bytes{0xD5, 0x55, 0x54, 0x2A, 0xAA}));
  EXPECT_EQ(Encode(kFormatID_MuLaw, {0, -1, -4, -32767, -32768, 32767}), (Bytes{0xFF, 0x7F, 0x7E, 0x02, 0x02, 0x80}));
}

TEST(NonlinearPCM, EveryCodeComesBack) {
  Bytes codes(256);
  for (int i = 0; i < 256; ++i) codes[i] = static_cast<UInt8>(i);
  EXPECT_EQ(Encode(kFormatID_ALaw, Decode(kFormatID_ALaw, codes)), codes);
  Bytes expected = codes;
  // 0x00 decodes to -32124, and the encoder answers that value with 0x02.
  expected[0x00] = 0x02;  // eight zero bits are never sent
  expected[0x7F] = 0xFF;  // there is one zero
  EXPECT_EQ(Encode(kFormatID_MuLaw, Decode(kFormatID_MuLaw, codes)), expected);
}

}  // namespace
