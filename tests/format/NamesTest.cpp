/*
 * Checks the wording of names for formats, channels and channel layouts, along two paths. The
 * first tests call the C++ functions directly and compare their strings, with StatusOf turning a
 * failed question into a status. The last test sends the same kinds of question through the
 * property interface, where the specifier arrives as bytes with a size and the answer is a string
 * object that the caller must release.
 */
#include <gtest/gtest.h>

#include "format/Ask.h"
#include "format/ChannelNames.h"
#include "format/FormatNames.h"
#include "format/Layouts.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"
#include "utility/Status.h"

namespace {

/// The status for a question that has no name.
template <class Ask>
OSStatus StatusOf(Ask&& ask) {
  // The naming functions return strings, so a failure has to leave ask() as an exception, which
  // CatchStatus turns into a status. kNoError is reached only when nothing was thrown.
  return CatchStatus(0, 0, [&] {
    ask();
    return kNoError;
  });
}

}  // namespace

TEST(FormatNames, SayWhatIsKnownOfAFormat) {
  // The three zeros after the flags are the packet and frame sizes, which these names don't depend
  // on.
  const auto name = [](const char* id, UInt32 flags, UInt32 channels, UInt32 bits, Float64 rate) {
    return AudioFormatProperty_FormatName({rate, SONORIX_4CC(id), flags, 0, 0, 0, channels, bits, 0});
  };
  EXPECT_EQ(name("lpcm", kStreamFormat_SignedInteger, 2, 16, 44100),
            "Linear PCM, 16 bit little-endian signed integer, 2 channels, 44100 Hz");
  EXPECT_EQ(name("lpcm", kStreamFormat_Float | kStreamFormat_BigEndian, 1, 32, 48000),
            "Linear PCM, 32 bit big-endian floating point, 1 channels, 48000 Hz");
  // Zero means not known: without bits the whole part about the sample kind is left out, not
  // written as "0 bit".
  EXPECT_EQ(name("lpcm", 0, 2, 0, 22050.5), "Linear PCM, 2 channels, 22050.5 Hz");
  EXPECT_EQ(name("aac ", 0, 0, 0, 0), "AAC");
  EXPECT_EQ(name("ulaw", 0, 0, 0, 0), "\u03BC-Law 2:1");
  // The ID has a zero byte inside, so all four characters count and not just those before the
  // terminator. The case of the first two letters chooses between two names for the same number.
  EXPECT_EQ(name("ms\0\x55", 0, 0, 0, 0), "MPEG Layer 3");
  EXPECT_EQ(name("MS\0\x55", 0, 0, 0, 0), "MPEGLAYER3");
  EXPECT_EQ(StatusOf([&] { name("ms\0\1", 0, 0, 0, 0); }), kFormatError_UnsupportedFormat);
  EXPECT_EQ(StatusOf([&] { name("none", 0, 0, 0, 0); }), kFormatError_UnsupportedFormat);
}

TEST(ChannelNames, OfLabels) {
  // The coordinates are filled in for each label, but only the flags bring them into the name.
  const auto name = [](UInt32 label, UInt32 flags = 0) {
    return AudioFormatProperty_ChannelName({label, flags, {30, 0.5, 2}});
  };
  EXPECT_EQ(name(kChannelLabel_LeftSurround), "Left Surround");
  EXPECT_EQ(AudioFormatProperty_ChannelShortName(kChannelLabel_LeftSurround), "Ls");
  EXPECT_EQ(name(kChannelLabel_Discrete0 + 7), "Discrete-7");
  EXPECT_EQ(AudioFormatProperty_ChannelShortName(kChannelLabel_Discrete0 + 7), "Discrete-7");
  EXPECT_EQ(name(kChannelLabel_Unknown), "Unknown");
  // The first two coordinates are angles and the third is a distance, which gets its unit from the
  // meters flag. Rectangular coordinates without that flag are bare numbers.
  EXPECT_EQ(name(kChannelLabel_Unknown, kChannelFlag_Spherical | kChannelFlag_Meters),
            "Unknown (30\u00B0, 0.5\u00B0, 2m)");
  EXPECT_EQ(name(kChannelLabel_Unknown, kChannelFlag_Rectangular), "Unknown (30, 0.5, 2)");
  EXPECT_EQ(StatusOf([&] { name(kChannelLabel_ByCoordinates); }), kFormatError_UnknownFormat);
}

TEST(ChannelNames, OfLayouts) {
  const struct {
    TestLayout layout;
    const char* name;
    const char* simpleName;
  } cases[] = {
      {TestLayout::Tag(0x790006), "5.1 (L R C LFE Ls Rs)", "5.1"},
      {TestLayout::Tag(kChannelLayoutTag_StereoHeadphones), "Stereo Headphones", "Stereo"},
      {TestLayout::Tag(0x930001), "1 Discrete Channel", "1 Discrete Channel"},
      {TestLayout::Tag(0x930000), "0 Discrete Channels", "0 Discrete Channels"},
      {TestLayout::Bitmap(3), "Stereo (L R)", "Stereo"},
      {TestLayout::Bitmap(4), "Center", "Center"},
      {TestLayout::Bitmap(1 | 8), "1.1 (L LFE)", "1.1"},
      {TestLayout::Labels({1, 2, kChannelLabel_LFE2}), "2.1 (L R LFE2)", "2.1"},
      {TestLayout::Labels({}), "0 Channels (Discrete)", "0 Channels (Discrete)"},
      {TestLayout::Labels({400, 400}), "2 Channels (Discrete)", "2 Channels (Discrete)"},
      {TestLayout::Labels({0x10004, 0x10005, 0x10006}), "3 Channels (Discrete 4-6)", "3 Channels (Discrete 4-6)"},
      {TestLayout::Labels({0x10004, 0x10006}), "2.0 (Discrete-4 Discrete-6)", "2.0"},
  };
  // A simple name drops the list of speakers. Discrete labels in sequence shrink to a range, as
  // 0x10004 to 0x10006 do to "4-6"; with a gap, as in 4 and 6, they are listed one by one.
  for (const auto& [layout, name, simpleName] : cases) {
    EXPECT_EQ(AudioFormatProperty_ChannelLayoutName(layout), name);
    EXPECT_EQ(AudioFormatProperty_ChannelLayoutSimpleName(layout), simpleName);
  }
  EXPECT_EQ(StatusOf([] { AudioFormatProperty_ChannelLayoutName(TestLayout::Tag(0xFFFF0002)); }),
            kFormatError_UnknownFormat);
}

TEST(Names, AreAnsweredAsStrings) {
  const auto ask = [](UInt32 propertyID, UInt32 size, const void* specifier) {
    // Adopt takes over the reference that came with the answer, so the string is released once its
    // text is copied out.
    return QLUTF8(QLRef::Adopt(Ask<QLStringRef>(propertyID, size, specifier).at(0)));
  };
  const AudioStreamBasicDescription format = {.formatID = SONORIX_4CC("ac-3")};
  const AudioChannelDescription channel = {kChannelLabel_Unknown, kChannelFlag_Rectangular, {1, 2, 3}};
  const TestLayout layout = TestLayout::Tag(kChannelLayoutTag_Quadraphonic);
  EXPECT_EQ(ask(kFormatProperty_FormatName, sizeof format, &format), "AC3");
  EXPECT_EQ(ask(kFormatProperty_ChannelName, sizeof channel, &channel), "Unknown (1, 2, 3)");
  // The label is the first field, so four bytes of the same description are a valid specifier, and
  // the coordinates behind them must not be read.
  EXPECT_EQ(ask(kFormatProperty_ChannelName, sizeof(UInt32), &channel), "Unknown") << "a label alone";
  EXPECT_EQ(ask(kFormatProperty_ChannelShortName, sizeof channel, &channel), "?");
  EXPECT_EQ(ask(kFormatProperty_ChannelLayoutName, layout.Size(), layout.get()), "Quadraphonic");
  EXPECT_EQ(ask(kFormatProperty_ChannelLayoutSimpleName, layout.Size(), layout.get()), "Quadraphonic");
  // 12 bytes are neither a label alone nor a whole description.
  EXPECT_EQ(Asked<QLStringRef>(kFormatProperty_ChannelName, 12, &channel, 8).status, kFormatError_BadSpecifierSize);
}
