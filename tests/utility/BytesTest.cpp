/*
 * Checks the low-level handling of bytes, bits and number ranges. What a writer produced is read
 * back in both byte orders, bit fields are read across byte borders, and numbers that do not fit a
 * type are held at its limits.
 */
#include <gtest/gtest.h>

#include <limits>

#include "platform/Saturate.h"
#include "utility/ByteWriter.h"
#include "utility/HvBitStreamReader.h"

namespace {

TEST(Bytes, ReadsBackWhatWasWrittenAndNothingBeyond) {
  ByteWriter writer;
  writer.Be16(0x1234);
  writer.Le32(0x89ABCDEF);
  writer.Big<Float64>(1.5);
  // The patch replaces the four bytes of the Le32, so reading them in little-endian order gives
  // 0x04030201.
  writer.PatchBe32(2, 0x01020304);

  ByteReader reader(writer.Span(), StatusCC("chk?"));
  EXPECT_EQ(reader.Be16(), 0x1234);
  EXPECT_EQ(reader.Le32(), 0x04030201u);
  EXPECT_EQ(reader.Sub(8).Big<Float64>(), 1.5);
  EXPECT_THROW(reader.U8(), OSStatus);
  // Adding this to the position would wrap around to one byte earlier, so the length must be
  // compared with what is left. The failed calls do not move the reader.
  EXPECT_THROW(reader.Skip(~UInt64{0}), OSStatus);
  EXPECT_TRUE(reader.AtEnd());
}

TEST(Bytes, BitFieldsCrossBytesAndEndInZeros) {
  const UInt8 bytes[] = {0xA5, 0xFF, 0x00, 0x12, 0x34, 0x56, 0x80};
  HvBitStreamReader bits(bytes, sizeof bytes);
  EXPECT_EQ(bits.ReadBits(3), 5u);
  // Five bits are left of 0xA5, then come three whole bytes and the top three bits of 0x34.
  EXPECT_EQ(bits.ReadBits(32), 0x2FF80091u);
  EXPECT_EQ(bits.ReadBits(0), 0u);
  bits.AlignToByte();
  EXPECT_EQ(bits.ReadBits(12), 0x568u);
  EXPECT_EQ(bits.BitsLeft(), 4u);
  // Missing bits read as zeros instead of throwing; only a width above 32 is refused.
  EXPECT_EQ(bits.ReadBits(32), 0u);
  EXPECT_THROW(bits.ReadBits(33), OSStatus);
}

TEST(Bytes, NumbersOutOfRangeStopAtTheEnds) {
  EXPECT_EQ(SaturateTo<SInt32>(3e9), std::numeric_limits<SInt32>::max());
  EXPECT_EQ(SaturateTo<SInt32>(-3e9f), std::numeric_limits<SInt32>::min());
  EXPECT_EQ(SaturateTo<UInt32>(-0.5), 0u);
  EXPECT_EQ(SaturateTo<SInt64>(9.3e18), std::numeric_limits<SInt64>::max());
  EXPECT_EQ(SaturateTo<SInt16>(std::numeric_limits<double>::quiet_NaN()), 0);
  EXPECT_EQ(SaturateTo<SInt32>(-2.9), -2);
  EXPECT_EQ(ClipTo<SInt16>(40000), 32767);
}

}  // namespace
