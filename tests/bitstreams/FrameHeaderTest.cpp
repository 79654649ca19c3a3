#include <gtest/gtest.h>

#include "bitstreams/AC3Header.h"
#include "bitstreams/ADTSPacket.h"
#include "bitstreams/MPEGPacketParser.h"
#include "file/VBRHeaders.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

using Bytes = std::vector<UInt8>;

struct MPEGCase {
  const char* name;
  const char* encoder;
  UInt32 sampleRate;
  UInt32 channels;
  UInt32 kilobits;
  UInt32 formatID;
  UInt32 framesPerPacket;
};

class MPEGStreams : public testing::TestWithParam<MPEGCase> {};

/// Every frame of an encoder's stream starts where the header before it says.
TEST_P(MPEGStreams, FramesFollowOneAnother) {
  const MPEGCase& expected = GetParam();
  const TemporaryFolder folder;
  RunTool("ffmpeg -v error -f lavfi -i sine=d=1 -ar " + std::to_string(expected.sampleRate) + " -ac " +
          std::to_string(expected.channels) + " -b:a " + std::to_string(expected.kilobits) + "k -c:a " +
          expected.encoder + " " + folder / "a.mp3");
  const Bytes stream = ReadWholeFile(folder / "a.mp3");
  size_t position = 0;
  UInt32 count = 0;
  while (position < stream.size()) {
    const MPEGPacketParser parser(stream.data() + position, static_cast<UInt32>(stream.size() - position));
    ASSERT_TRUE(parser.IsValid()) << "frame " << count;
    const MPEGPacketDesc& frame = parser.Desc();
    EXPECT_EQ(frame.format.sampleRate, expected.sampleRate);
    EXPECT_EQ(frame.format.channelsPerFrame, expected.channels);
    EXPECT_EQ(frame.format.formatID, expected.formatID);
    EXPECT_EQ(frame.format.framesPerPacket, expected.framesPerPacket);
    EXPECT_EQ(frame.bitRate, expected.kilobits * 1000);
    EXPECT_LE(frame.frameSize, frame.maximumFrameSize);
    position += frame.frameSize;
    ++count;
  }
  EXPECT_EQ(position, stream.size());
  EXPECT_GE(count * expected.framesPerPacket, expected.sampleRate);
}

constexpr const char* kLAME = "libmp3lame -write_xing 0 -id3v2_version 0";

INSTANTIATE_TEST_SUITE_P(Encoders, MPEGStreams,
                         testing::Values(MPEGCase{"Layer3", kLAME, 44100, 2, 128, kFormatID_MP3, 1152},
                                         MPEGCase{"Layer3Mono", kLAME, 32000, 1, 64, kFormatID_MP3, 1152},
                                         MPEGCase{"Layer3Half", kLAME, 22050, 2, 56, kFormatID_MP3, 576},
                                         MPEGCase{"Layer3Quarter", kLAME, 11025, 1, 32, kFormatID_MP3, 576},
                                         MPEGCase{"Layer2", "mp2 -f mp2", 48000, 2, 192, kFormatID_MP2, 1152},
                                         MPEGCase{"Layer2Half", "mp2 -f mp2", 24000, 1, 80, kFormatID_MP2, 1152}),
                         [](const auto& info) { return info.param.name; });

TEST(MPEGHeader, FrameSizes) {
  const std::pair<UInt32, UInt32> sizes[] = {
      {0xFFFB9064, 417}, {0xFFFB9264, 418}, {0xFFFF1064, 32}, {0xFFFF1264, 36},  // layer 1 counts in fours
      {0xFFFB0064, 0},   {0xFFFBF064, 0},   {0xFFFB9C64, 0},  {0xFFEB9064, 0},  {0xFFF99064, 0}, {0xFF1B9064, 0},
  };
  for (const auto& [word, size] : sizes) {
    MPEGPacketDesc desc = {};
    EXPECT_EQ(ParseMPEGSyncWord(word, desc) ? desc.frameSize : 0, size) << std::hex << word;
  }
  EXPECT_EQ(MPEGPacketParser("\xFF\xFB\x90", 3).GetFormatID(), 0u);
}

TEST(ADTSPacket, SaysHowManyChannelsAreWhere) {
  struct Case {
    Bytes frame;
    bool isValid;
    UInt32 channels;
    UInt32 layoutTag;
  };
  const Case cases[] = {
      {{0xFF, 0xF1, 0x50, 0x80, 0x02, 0x1F, 0xFC}, true, 2, 0x650002},
      {{0xFF, 0xF1, 0x51, 0xC0, 0x02, 0x1F, 0xFC}, true, 8, 0x7F0008},
      {{0xFF, 0xF1, 0x50, 0x80, 0x02, 0x1F, 0xFD}, false, 0, 0},  // two blocks
      {{0xFF, 0xF3, 0x50, 0x80, 0x02, 0x1F, 0xFC}, false, 0, 0},
      {{0xFF, 0xF1, 0x50, 0x80, 0x00, 0xDF, 0xFC}, false, 0, 0},  // 6 bytes long
      // A program configuration: C, L R, Ls Rs, LFE.
      {{0xFF, 0xF1, 0x50, 0x00, 0x02, 0x9F, 0xFC, 0xA0, 0xA1, 0x00, 0xA0, 0x00, 0x21, 0x10, 0x40, 0x00},
       true,
       6,
       0x7C0006},
  };
  for (const Case& test : cases) {
    ADTSPacketDesc desc = {};
    EXPECT_EQ(ParseADTSPacket(static_cast<UInt32>(test.frame.size()), test.frame.data(), desc, true), test.isValid);
    if (!test.isValid) continue;
    EXPECT_EQ(desc.format.sampleRate, 44100);
    EXPECT_EQ(desc.format.channelsPerFrame, test.channels);
    EXPECT_EQ(desc.channelLayoutTag, test.layoutTag);
  }
}

TEST(AC3, HeaderAndCookieSayTheSame) {
  const Bytes natural = {0x0B, 0x77, 0, 0, 0x1C, 0x40, 0xE1, 0, 0, 0};
  const Bytes exchanged = {0x77, 0x0B, 0, 0, 0x40, 0x1C, 0, 0xE1, 0, 0};
  for (const auto& [header, isNatural] : {std::pair{natural, true}, std::pair{exchanged, false}}) {
    AC3PacketParser parser(header.data(), 10);
    ASSERT_TRUE(parser.IsValid());
    EXPECT_EQ(parser.IsNaturalOrder(), isNatural);
    EXPECT_EQ(parser.GetFrameSize(), 1536u);
    EXPECT_EQ(parser.GetMaximumFrameSize(), 2560u);

    Bytes cookie(11), back(10);
    UInt32 cookieSize = 11, headerSize = 10;
    ASSERT_EQ(parser.GetMagicCookie(cookie.data(), cookieSize), 0);
    EXPECT_EQ(cookie, (Bytes{0, 0, 0, 11, 'd', 'a', 'c', '3', 0x10, 0x3D, 0xC0}));
    AudioStreamBasicDescription description;
    UInt32 layoutTag = 0, bitRate = 0;
    ASSERT_EQ(ParseAC3MP4Cookie(cookie.data(), 11, &description, &layoutTag, &bitRate), 0);
    EXPECT_EQ(description.sampleRate, 48000);
    EXPECT_EQ(description.channelsPerFrame, 6u);
    EXPECT_EQ(layoutTag, 0x7B0006u);
    EXPECT_EQ(bitRate, 384000u);
    ASSERT_EQ(ConvertAC3MP4CookieToAC3Header(cookie.data(), 11, back.data(), &headerSize), 0);
    EXPECT_EQ(back, natural);
  }
  Bytes refused = natural;
  refused[4] = 0xC0;
  EXPECT_EQ(ParseAC3Header(refused.data(), 10), StatusCC("!dat"));
  refused[4] = 38;
  EXPECT_EQ(ParseAC3Header(refused.data(), 10), StatusCC("!dat"));
  EXPECT_EQ(ParseAC3Header(natural.data(), 9), StatusCC("!dat"));
}

TEST(AC3, FramesOfAnEncoderFollowOneAnother) {
  const TemporaryFolder folder;
  struct Case {
    const char* layout;
    UInt32 sampleRate;
    UInt32 layoutTag;
  };
  for (const auto& [layout, sampleRate, layoutTag] :
       {Case{"stereo", 44100, 0x650002}, Case{"5.1", 48000, 0x7B0006}, Case{"2.1", 32000, 0x850003},
        Case{"mono", 44100, 0x640001}, Case{"4.0", 48000, 0x970004}}) {
    SCOPED_TRACE(layout);
    RunTool("ffmpeg -y -v error -f lavfi -i anoisesrc=d=0.5 -af aformat=channel_layouts=" + std::string(layout) +
            " -c:a ac3 -ar " + std::to_string(sampleRate) + " " + folder / "a.ac3");
    const Bytes stream = ReadWholeFile(folder / "a.ac3");
    size_t position = 0;
    while (position < stream.size()) {
      AudioStreamBasicDescription description;
      UInt32 tag = 0, frameSize = 0;
      ASSERT_EQ(ParseAC3Header(stream.data() + position, static_cast<UInt32>(stream.size() - position), &description,
                               &tag, &frameSize),
                0);
      EXPECT_EQ(description.sampleRate, sampleRate);
      EXPECT_EQ(tag, layoutTag);
      position += frameSize;
    }
    EXPECT_EQ(position, stream.size());
  }
}

/// The encoder's own header against what another reader counts.
TEST(VBRHeaders, SayHowLongAnEncodersStreamIs) {
  const TemporaryFolder folder;
  RunTool("sox -n -r 44100 -c 2 " + folder / "a.wav" + " synth 3 sine 440 vol 0.5");
  for (const bool isVariable : {true, false}) {
    RunTool("lame --quiet " + std::string(isVariable ? "-V 4 " : "-b 128 ") + folder / "a.wav" + " " +
            folder / "a.mp3");
    const Bytes stream = ReadWholeFile(folder / "a.mp3");
    const MPEGPacketParser first(stream.data(), 4);
    ASSERT_TRUE(first.IsValid());
    UInt16 seekTable[100] = {};
    XingHeader header = {.seekTable = seekTable};
    bool isLAME = false;
    ASSERT_TRUE(GetMetaHeader(header, stream.data(), first.Desc().frameSize, &isLAME));
    EXPECT_TRUE(isLAME);
    EXPECT_EQ(header.sampleRate, 44100u);
    EXPECT_EQ(header.bytes, stream.size());
    EXPECT_TRUE(std::is_sorted(std::begin(seekTable), std::end(seekTable)));
    EXPECT_GT(seekTable[99], 200);

    AudioFilePacketTableInfo info = {};
    ASSERT_TRUE(GetPacketTableInfoFromLameTag(stream.data(), first.Desc().frameSize, header.tagOffset, info));
    const SInt64 packets = std::stoll(RunTool(
        "ffprobe -v error -count_packets -show_entries stream=nb_read_packets -of csv=p=0 " + folder / "a.mp3"));
    EXPECT_EQ(header.frames, isVariable ? packets : 0);
    EXPECT_EQ(packets * 1152 - info.primingFrames - info.remainderFrames, 3 * 44100);
  }
}

TEST(VBRHeaders, OtherEncodersAndGaplessText) {
  Bytes frame(54);
  const Bytes vbri = {'V', 'B', 'R', 'I', 0, 1, 2, 3, 0, 75, 0, 1, 0, 0, 0, 0, 1, 0};
  std::ranges::copy(vbri, frame.begin() + 36);
  VBRInfo vbr = {};
  ASSERT_TRUE(ParseVBRIPacket(frame.data(), 54, &vbr));
  EXPECT_EQ(vbr.quality, 75u);
  EXPECT_EQ(vbr.bytes, 65536u);
  EXPECT_EQ(vbr.frames, 256u);
  EXPECT_FALSE(ParseVBRIPacket(frame.data(), 40, &vbr));

  AudioFilePacketTableInfo info = {};
  const std::string text = " 00000840 00000100 0000000000100000";
  ASSERT_EQ(ParseOrbixaSMPBData(text.data(), 35, &info), 0);
  EXPECT_EQ(info.primingFrames, 2112);
  EXPECT_EQ(info.remainderFrames, 256);
  EXPECT_EQ(info.validFrames, 1048576);
  EXPECT_EQ(ParseOrbixaSMPBData(text.data(), 34, &info), -1);
  ASSERT_EQ(ParseOrbixaSMPBData(std::string(35, 'z').data(), 35, &info), 0);
  EXPECT_EQ(info.primingFrames, 0);
}

TEST(FrameHeaders, DamagedFramesEndInAResult) {
  Bytes meta(200);
  const Bytes start = {0xFF, 0xFB, 0x90, 0x64};
  std::ranges::copy(start, meta.begin());
  const Bytes tag = {'X', 'i', 'n', 'g', 0, 0, 0, 15};
  std::ranges::copy(tag, meta.begin() + 36);
  const Bytes program = {0xFF, 0xF0, 0x50, 0x00, 0x02, 0x9F, 0xFC, 0,    0,
                         0xA0, 0xA1, 0x00, 0xA0, 0x00, 0x21, 0x10, 0x40, 0x00};
  for (const Bytes& good : {meta, program, Bytes{0x0B, 0x77, 0, 0, 0x1C, 0x40, 0xE1, 0, 0, 0}}) {
    ForDamagedCopies(good, 20000, [](ByteSpan bytes) {
      const auto size = static_cast<UInt32>(bytes.size());
      XingHeader header = {};
      AudioFilePacketTableInfo info;
      VBRInfo vbr;
      ADTSPacketDesc adts;
      MPEGPacketParser(bytes.data(), size);
      GetMetaHeader(header, bytes.data(), size);
      GetPacketTableInfoFromLameTag(bytes.data(), size, header.bytes, info);
      ParseVBRIPacket(bytes.data(), size, &vbr);
      ParseOrbixaSMPBData(reinterpret_cast<const char*>(bytes.data()), size, &info);
      ParseADTSPacket(size, bytes.data(), adts, true);
      AudioStreamBasicDescription description;
      ParseAC3Header(bytes.data(), size, &description);
      ParseAC3MP4Cookie(bytes.data(), size, &description);
    });
  }
}

}  // namespace
