#include "format/ID3Dictionary.h"

#include <gtest/gtest.h>

#include <chrono>

#include "format/Ask.h"
#include "platform/runtime/QLObject.h"
#include "support/Damage.h"
#include "utility/ByteWriter.h"
#include "utility/HvQLCollections.h"

namespace {

using Frame = std::pair<const char*, std::string>;

std::vector<UInt8> Tag(const std::vector<Frame>& frames) {
  ByteWriter body;
  for (const auto& [id, payload] : frames) {
    body.Be32(SONORIX_4CC(id));
    body.Be32(payload.size());
    body.Be16(0);
    body.Bytes(payload.data(), payload.size());
  }
  ByteWriter tag;
  tag.Bytes("ID3\3\0\0", 6);
  for (const int shift : {21, 14, 7, 0}) tag.U8(body.Size() >> shift & 0x7F);
  tag.Bytes(body.Span());
  return tag.Release();
}

const std::vector<Frame> kSong = {
    {"TIT2", {"\0A song", 7}},
    {"USLT", {"\0engfirst\0la la", 15}},
    {"USLT", {"\0engsecond\0lo lo", 16}},
};

}  // namespace

TEST(ID3Dictionary, KeepsFramesThatOccurSeveralTimes) {
  const std::vector<UInt8> tag = Tag(kSong);
  const auto references = Ask<QLDictionaryRef>(kFormatProperty_ID3TagDictionary, tag.size(), tag.data());
  ASSERT_EQ(references.size(), 1u);
  const QLRef dictionary = QLRef::Adopt(references[0]);

  const HvDictionary frames(dictionary);
  EXPECT_EQ(frames.Size(), 2u);
  QLStringRef text = nullptr;
  EXPECT_TRUE(frames.GetString("TIT2", text));
  EXPECT_EQ(QLUTF8(text), "A song");
  for (const auto& [identifier, lyrics] : {std::pair{"first", "la la"}, {"second", "lo lo"}}) {
    QLDictionaryRef byIdentifier = nullptr, lines = nullptr;
    ASSERT_TRUE(frames.GetDictionary("USLT", byIdentifier));
    ASSERT_TRUE(HvDictionary(byIdentifier).GetDictionary(identifier, lines)) << identifier;
    EXPECT_TRUE(HvDictionary(lines).GetString("text", text));
    EXPECT_EQ(QLUTF8(text), lyrics);
  }
}

TEST(ID3Dictionary, ManyFramesDoNotHoldItUp) {
  const std::vector<UInt8> tag = Tag(std::vector<Frame>(300'000, {"PCNT", "\1"}));
  const auto start = std::chrono::steady_clock::now();
  const auto references = Ask<QLDictionaryRef>(kFormatProperty_ID3TagDictionary, tag.size(), tag.data());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  ASSERT_EQ(references.size(), 1u);
  QLRelease(references[0]);
}

TEST(ID3Dictionary, GivesNothingRatherThanNonsense) {
  const std::vector<UInt8> tag = Tag(kSong);
  EXPECT_EQ(Asked<QLDictionaryRef>(kFormatProperty_ID3TagDictionary, 9, tag.data(), 8).status,
            kFormatError_BadSpecifierSize);
  EXPECT_EQ(Asked<QLDictionaryRef>(kFormatProperty_ID3TagDictionary, tag.size(), tag.data(), 4).status,
            kFormatError_BadPropertySize);
  const std::vector<UInt8> padding = Tag({{"\0\0\0\0", ""}, {"\0\0\0\0", ""}});
  EXPECT_EQ(Asked<QLDictionaryRef>(kFormatProperty_ID3TagDictionary, padding.size(), padding.data(), 8).status,
            kFormatError_Unspecified);

  ForDamagedCopies(tag, 1000, [](ByteSpan damaged) {
    const Asked<QLDictionaryRef> asked(kFormatProperty_ID3TagDictionary, damaged.size(), damaged.data(), 8);
    if (asked.status == 0) QLRelease(asked.items.at(0));
  });
}
