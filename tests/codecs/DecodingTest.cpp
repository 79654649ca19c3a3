#include <gtest/gtest.h>

#include <algorithm>

#include "Media.h"

namespace {

struct Kind {
  const char* formatID;
  const char* file;
  UInt32 rate;
  UInt32 channels;
  UInt32 bits;  // of the samples that libavcodec has for it
  bool isFloat;
  const char* command;
};

const Kind kKinds[] = {
    {"aac ", "out.m4a", 44100, 2, 32, true, ""},
    {"aac ", "out.m4a", 48000, 6, 32, true, ""},
    {".mp2", "out.mp2", 44100, 2, 16, false, ""},
    {".mp3", "out.mp3", 44100, 2, 32, true, "lame --quiet -V4 in.wav out.mp3"},
    {".mp3", "out.mp3", 22050, 1, 32, true, "lame --quiet in.wav out.mp3"},
    {"qvls", "out.m4a", 44100, 2, 16, false, ""},
    {"ima4", "out.mov", 44100, 2, 16, false, ""},
    {"ac-3", "out.ac3", 48000, 6, 32, true, ""},
    {"samr", "out.amr", 8000, 1, 32, true, "sox in.wav -t amr-nb out.amr"},
    {"ms\0\x02", "out.wav", 44100, 2, 16, false, ""},
    {"ms\0\x11", "out.wav", 44100, 2, 16, false, ""},
};

}  // namespace

TEST(Decoding, GivesWhatLibavcodecGives) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(testing::Message() << kind.formatID << " " << kind.channels << " channels");
    const Media media = MakeMedia(kind.formatID, kind.file, 30000, kind.rate, kind.channels, kind.command);
    const std::vector<Bytes> expected = DecodeDirectly(media);
    const auto samples = LinearPCM(kind.rate, kind.channels, kind.bits, kind.isFloat, expected.size() == 1);
    const AudioConverterRef converter = NewDecoder(media, samples);
    ASSERT_NE(converter, nullptr);
    const Converted whole = Decode(converter, media, samples);
    EXPECT_EQ(whole.status, 0);
    EXPECT_TRUE(whole.runs == expected) << whole.runs[0].size() << " " << expected[0].size();

    EXPECT_EQ(AudioConverterReset(converter), 0);
    UInt32 asked = 1;
    EXPECT_TRUE(Decode(converter, media, samples, [&] { return asked = asked * 7 % 5003; }).runs == expected);
    EXPECT_EQ(AudioConverterDispose(converter), 0);
  }
}
