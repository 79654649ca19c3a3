/*
 * Checks the texts that describe objects and formats for people. HvCopyObjectDescription finds an
 * object by its reference or address and returns what its PrintObject writes. HvFormatter puts
 * component descriptions and layouts into one line, and WriteLinesIndented indents text on its way
 * to a file.
 */
#include "Sonorix/HvShow.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "Sonorix/AudioUnit.h"
#include "utility/HvFormatter.h"
#include "utility/OpaqueObject.h"
#include "utility/Status.h"

namespace {

struct Noisy : TOpaqueObject<struct OpaqueNoisy*, Noisy> {
  std::string text = std::string(5000, 'x');
  void PrintObject(FILE* file) override { std::fputs(text.c_str(), file); }
};

std::string DescriptionOf(const void* object) {
  // The odd starting value shows that the length is set even when the description is empty.
  UInt32 length = 99;
  char* text = HvCopyObjectDescription(object, &length);
  const std::string copy = text;
  EXPECT_EQ(copy.size(), length);
  // The text belongs to the caller and is released with free.
  std::free(text);
  return copy;
}

TEST(HvShow, DescribesObjectsByReferenceAndByAddress) {
  // Kept beyond the inner block to show that the reference of a destroyed object gives an empty
  // text and no access to the old memory.
  OpaqueNoisy* stale;
  {
    Noisy noisy;
    stale = noisy.GetRef();
    EXPECT_EQ(DescriptionOf(stale), noisy.text);
    // The cast matters: the look-up gets an untyped pointer, and the address of the HvPrint part
    // may differ from that of the whole object.
    EXPECT_EQ(DescriptionOf(static_cast<HvPrint*>(&noisy)), noisy.text);
    noisy.text = "";
    EXPECT_EQ(DescriptionOf(stale), "");
  }
  EXPECT_EQ(DescriptionOf(stale), "");
  EXPECT_EQ(DescriptionOf(nullptr), "");
}

TEST(HvFormatter, DescribesInOneLine) {
  const AudioComponentDescription lowPass{kComponentType_EffectUnit, FourCC("lpas"), kComponentManufacturer_Quorvel, 0,
                                          0};
  EXPECT_STREQ(HvFormatter(lowPass), "aufx/lpas/qvrl");
  // Codes that are not printable appear in hex, and the two flag fields are written only when they
  // are not both zero.
  EXPECT_STREQ(HvFormatter(AudioComponentDescription{1, 0, 0, 2, 0}), "0x00000001/0x00000000/0x00000000/0x2/0x0");

  EXPECT_STREQ(HvFormatter(HvAudioChannelLayout(kChannelLayoutTag_Stereo)), "layout: tag=0x650002");
  EXPECT_STREQ(HvFormatter(HvAudioChannelLayout()), "NULL layout");
  const AudioChannelLayout described{kChannelLayoutTag_UseDescriptions, 0, 1, {{.channelLabel = 42}}};
  EXPECT_STREQ(HvFormatter(&described), "layout: tag=0x0, 1 channel descriptions [42]");

  EXPECT_STREQ(HvFormatter::InitHvShowable(nullptr, "AudioConverterRef"), "NULL AudioConverterRef");
}

TEST(WriteLinesIndented, LeavesTheLastLineAsItIs) {
  char text[64] = {};
  FILE* file = fmemopen(text, sizeof text, "w");
  WriteLinesIndented(file, "one\ntwo", "  ");
  WriteLinesIndented(file, "", "  ");
  // The stream is buffered, so the text is complete only after closing.
  std::fclose(file);
  EXPECT_STREQ(text, "  one\n  two");
}

}  // namespace
