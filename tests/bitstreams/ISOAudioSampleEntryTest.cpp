#include "bitstreams/ISOAudioSampleEntry.h"

#include <gtest/gtest.h>

#include "utility/ByteWriter.h"

namespace {

using Bytes = std::vector<UInt8>;

Bytes MakeEntry(UInt32 size, UInt32 format) {
  Bytes entry(size);
  for (UInt32 i = 0; i < size; ++i) entry[i] = static_cast<UInt8>(i);
  if (size >= 8) {
    StoreBig<UInt32>(entry.data(), size);
    StoreBig<UInt32>(entry.data() + 4, format);
  }
  return entry;
}

struct EntryCase {
  UInt32 format;
  UInt32 entrySize;
  OSStatus status;
  UInt32 cookieSize;
  UInt32 cookieStart;
};

TEST(SampleEntry, GivesTheCookieOfEachFormat) {
  constexpr OSStatus kWhat = StatusCC("what");
  const EntryCase cases[] = {
      {FourCC("mp4a"), 87, 0, 39, 48},  {FourCC("mp4a"), 40, 0, 0, 0},       {kFormatID_AC3, 47, 0, 11, 36},
      {kFormatID_AC3, 36, 0, 0, 0},     {kFormatID_Lossless, 72, 0, 24, 48}, {kFormatID_Lossless, 60, kWhat, 0, 0},
      {kFormatID_AMR, 52, kWhat, 0, 0}, {FourCC("twos"), 36, 0, 0, 0},       {FourCC("mp4a"), 7, kWhat, 0, 0},
  };
  for (const EntryCase& test : cases) {
    SCOPED_TRACE(HvX4CCString(test.format).get());
    const Bytes entry = MakeEntry(test.entrySize, test.format);
    Bytes cookie(64);
    UInt32 size = 64;
    ASSERT_EQ(GetMagicCookieFromISOSampleEntry(entry.data(), test.entrySize, &size, cookie.data()), test.status);
    if (test.status != 0) continue;
    ASSERT_EQ(size, test.cookieSize);
    EXPECT_TRUE(std::equal(cookie.begin(), cookie.begin() + size, entry.begin() + test.cookieStart));
    if (size > 0) {
      --size;
      EXPECT_EQ(GetMagicCookieFromISOSampleEntry(entry.data(), test.entrySize, &size, cookie.data()), StatusCC("!siz"));
    }
  }
}

TEST(SampleEntry, BuildsTheCookieOfAMR) {
  Bytes entry = MakeEntry(53, kFormatID_AMR);
  const Bytes damr = {0, 0, 0, 17, 'd', 'a', 'm', 'r', 'a', 'b', 'c', 'd', 0, 0x81, 0xFF, 0, 1};
  std::ranges::copy(damr, entry.begin() + 36);
  Bytes cookie(47);
  UInt32 size = 47;
  ASSERT_EQ(GetMagicCookieFromISOSampleEntry(entry.data(), 53, &size, cookie.data()), 0);
  EXPECT_EQ(cookie, (Bytes{0,   0,   0,   12,   'f',  'r', 'm', 'a', 's', 'a', 'm', 'r', 0,   0,   0,   10,
                           'e', 'n', 'd', 'a',  0,    0,   0,   0,   0,   17,  's', 'a', 'm', 'r', 'a', 'b',
                           'c', 'd', 0,   0x81, 0xFF, 0,   1,   0,   0,   0,   8,   0,   0,   0,   0}));
}

TEST(SampleEntry, LosslessCookieTakesTheLayoutAlong) {
  Bytes entry = MakeEntry(96, kFormatID_Lossless);
  StoreBig<UInt32>(entry.data() + 76, FourCC("chan"));
  Bytes cookie(48);
  UInt32 size = 48;
  ASSERT_EQ(GetMagicCookieFromISOSampleEntry(entry.data(), 96, &size, cookie.data()), 0);
  EXPECT_TRUE(std::ranges::equal(cookie, std::span(entry).subspan(48)));

  ByteWriter writer;
  writer.Be32(4096);
  writer.Bytes(Bytes{0, 24, 40, 10, 14, 2, 0, 255});
  writer.Be32(9000);
  writer.Be32(800000);
  writer.Be32(44100);
  AudioStreamBasicDescription description;
  UInt32 bitRate = 0;
  FillASBDFromVRTQSpecificConfig(ReadVRTQSpecificConfig(writer.Data()), description, bitRate);
  EXPECT_EQ(description.formatFlags, 3u);
  EXPECT_EQ(description.framesPerPacket, 4096u);
  EXPECT_EQ(description.channelsPerFrame, 2u);
  EXPECT_EQ(description.sampleRate, 44100);
  EXPECT_EQ(bitRate, 800000u);
}

}  // namespace
