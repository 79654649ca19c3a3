#include <gtest/gtest.h>

#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/ADTSHeader.h"
#include "bitstreams/MP4ESDStream.h"
#include "support/Damage.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

using Bytes = std::vector<UInt8>;

/// A stream with 5.1 channels that lists its elements: in a descriptor, and in a raw frame.
const Bytes kProgramInfo = {5, 12, 0x12, 0x00, 0x05, 0x08, 0x05, 0x00, 0x01, 0x08, 0x80, 0x02, 0x41, 0x42};
const Bytes kProgramFrame = {0xFF, 0xF1, 0x50, 0x20, 0x02, 0x3F, 0xFC, 0xA0, 0xA1,
                             0x00, 0xA0, 0x00, 0x21, 0x10, 0x02, 0x41, 0x42};

/// An elementary-stream descriptor around a decoder-specific info descriptor.
Bytes MakeESDS(const Bytes& specificInfo) {
  ByteWriter esds;
  const auto size = static_cast<UInt8>(specificInfo.size());
  esds.Bytes(Bytes{3, UInt8(18 + size), 0, 1, 0, 4, UInt8(13 + size), 0x40, 0x15, 0, 0x18, 0});
  esds.Zeros(8);
  esds.Bytes(specificInfo);
  return esds.Release();
}

OSStatus Parse(const Bytes& specificInfo, DecoderConfigDescr& config) {
  HvBitStreamReader bits(specificInfo);
  return ACMP4BitStreams::ParseDecoderSpecificBitStream(bits, &config);
}

struct StreamCase {
  const char* name;
  Bytes specificInfo;
  OSStatus status = 0;
  UInt32 formatID = 0;
  Float64 sampleRate = 0;
  UInt32 framesPerPacket = 0;
  UInt32 layoutTag = 0;
  UInt32 channels = 0;
  UInt32 priming = 0;
};

class SpecificInfo : public testing::TestWithParam<StreamCase> {};

TEST_P(SpecificInfo, SaysHowTheStreamIsDecoded) {
  const StreamCase& expected = GetParam();
  DecoderConfigDescr config;
  ASSERT_EQ(Parse(expected.specificInfo, config), expected.status);
  if (expected.status != 0) return;

  AudioStreamBasicDescription description;
  UInt32 layoutTag = 0, priming = 0;
  ASSERT_EQ(ACMP4BitStreams::ASBDFromDecoderConfig(config, description), 0);
  EXPECT_EQ(description.formatID, expected.formatID);
  EXPECT_EQ(description.sampleRate, expected.sampleRate);
  EXPECT_EQ(description.framesPerPacket, expected.framesPerPacket);
  EXPECT_EQ(description.channelsPerFrame, expected.channels);
  EXPECT_EQ(GetChannelLayoutTagFromESD(config, layoutTag), 0);
  EXPECT_EQ(layoutTag, expected.layoutTag);
  EXPECT_EQ(ACMP4BitStreams::DefaultPrimingFromDecoderConfig(config, priming), 0);
  EXPECT_EQ(priming, expected.priming);
}

constexpr OSStatus kBad = ACMP4BitStreams::kBadDescriptor;
INSTANTIATE_TEST_SUITE_P(
    Streams, SpecificInfo,
    testing::Values(
        StreamCase{"LowComplexity", {5, 2, 0x12, 0x10}, 0, kFormatID_AAC, 44100, 1024, 0x650002, 2, 2112},
        StreamCase{
            "WithoutSBR", {5, 5, 0x12, 0x10, 0x56, 0xE5, 0x00}, 0, kFormatID_AAC, 44100, 1024, 0x650002, 2, 2112},
        StreamCase{"ShortFrames", {5, 2, 0x12, 0x14}, 0, kFormatID_AAC, 44100, 960, 0x650002, 2, 2112},
        StreamCase{
            "ExplicitRate", {5, 5, 0x17, 0x80, 0x03, 0xE8, 0x10}, 0, kFormatID_AAC, 2000, 1024, 0x650002, 2, 2112},
        StreamCase{"SevenPointOne", {5, 2, 0x11, 0xB8}, 0, kFormatID_AAC, 48000, 1024, 0x7F0008, 8, 2112},
        StreamCase{
            "SBRBehind", {5, 5, 0x13, 0x90, 0x56, 0xE5, 0xA0}, 0, kFormatID_HEAAC, 44100, 2048, 0x650002, 2, 2112},
        StreamCase{"SBRInFront", {5, 4, 0x2B, 0x92, 0x08, 0x00}, 0, kFormatID_HEAAC, 44100, 2048, 0x650002, 2, 2112},
        StreamCase{"PSInFront", {5, 4, 0xEB, 0x09, 0x88, 0x00}, 0, kFormatID_HEAACv2, 48000, 2048, 0x640001, 2, 2112},
        StreamCase{"ListedElements", kProgramInfo, 0, kFormatID_AAC, 44100, 1024, 0x7C0006, 6, 2112},
        StreamCase{"LowDelay", {5, 3, 0xBA, 0x14, 0x00}, 0, FourCC("aacl"), 44100, 480, 0x650002, 2, 480},
        StreamCase{"EnhancedLowDelay", {5, 4, 0xF8, 0xE8, 0x40, 0x00}, 0, FourCC("aace"), 44100, 512, 0x650002, 2, 256},
        StreamCase{"SBRAtAForeignRate", {5, 5, 0x12, 0x10, 0x56, 0xE5, 0xB0}, kBad},
        StreamCase{"UnsupportedType", {5, 2, 0x0A, 0x10}, kBad},
        StreamCase{"EscapedType", {5, 3, 0xF8, 0x24, 0x20}, kBad},
        StreamCase{"FiveSizeBytes", {5, 0x80, 0x80, 0x80, 0x80, 2, 0x12, 0x10}, kBad},
        StreamCase{"WrongTag", {4, 2, 0x12, 0x10}, kBad}),
    [](const auto& info) { return info.param.name; });

TEST(DecoderConfig, CorePlaysWithoutItsExtension) {
  DecoderConfigDescr config;
  ASSERT_EQ(Parse({5, 5, 0x13, 0x90, 0x56, 0xE5, 0xA0}, config), 0);
  AudioStreamBasicDescription description;
  MakeBaseLevelStreamDescriptionFromESD(config, description);
  EXPECT_EQ(description.formatID, kFormatID_AAC);
  EXPECT_EQ(description.sampleRate, 22050);
  EXPECT_EQ(description.framesPerPacket, 1024u);
  EXPECT_EQ(description.channelsPerFrame, 2u);
}

TEST(DecoderConfig, ReservedTypeIsNotMistakenForAStatus) {
  DecoderConfigDescr config;
  EXPECT_THROW(Parse({5, 2, 0x52, 0x10}, config), std::domain_error);
}

TEST(DecoderConfig, DescriptorHeaderMayHoldAddressDependenceAndClock) {
  const Bytes plain = MakeESDS({5, 2, 0x12, 0x10});
  Bytes full = plain;
  full[1] += 8;
  full[4] = 0xE0;
  const Bytes extra = {0, 9, 3, 'a', 'b', 'c', 0, 7};  // other stream, address, clock stream
  full.insert(full.begin() + 5, extra.begin(), extra.end());

  for (const auto& [esds, offset] : {std::pair{plain, 22u}, std::pair{full, 30u}}) {
    UInt32 size = static_cast<UInt32>(esds.size()), start = 0;
    ASSERT_EQ(ACMP4BitStreams::GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader(esds), size, start), 0);
    EXPECT_EQ(start, offset);
    EXPECT_EQ(size, 2u);
    size = static_cast<UInt32>(esds.size() - 1);
    EXPECT_EQ(ACMP4BitStreams::GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader(esds), size, start), kBad);
  }
}

TEST(DecoderConfig, WritesTheDescriptorOfMP4Files) {
  const DecoderConfigDescr config = {.objectTypeIndication = DecoderConfigDescr::kMPEG4Audio,
                                     .streamType = DecoderConfigDescr::kAudioStream,
                                     .bufferSizeDB = 12288,
                                     .audioObjectType = {2},
                                     .samplingFrequency = MP4SampleRate(44100),
                                     .channelConfiguration = 2};
  Bytes esds;
  ASSERT_EQ(MP4ESDStream::writeESDS(config, esds), 0);
  EXPECT_EQ(esds, (Bytes{0x03, 0x80, 0x80, 0x80, 0x22, 0,    0,    0,    0x04, 0x80, 0x80, 0x80, 0x14,
                         0x40, 0x15, 0,    0x30, 0,    0,    0,    0,    0,    0,    0,    0,    0,
                         0x05, 0x80, 0x80, 0x80, 0x02, 0x12, 0x10, 0x06, 0x80, 0x80, 0x80, 0x01, 0x02}));
  DecoderConfigDescr voice = config;
  voice.objectTypeIndication = DecoderConfigDescr::kQCELPVoice;
  EXPECT_EQ(MP4ESDStream::writeESDS(voice, esds), MP4ESDStream::kNotMPEG4Audio);
}

/// Whatever is read means the same after it was written.
TEST(DecoderConfig, SurvivesWriting) {
  for (const Bytes& specificInfo : {Bytes{5, 5, 0x13, 0x90, 0x56, 0xE5, 0xA0}, Bytes{5, 4, 0x2B, 0x92, 0x08, 0x00},
                                    Bytes{5, 4, 0xEB, 0x09, 0x88, 0x00}, Bytes{5, 3, 0xBA, 0x14, 0x00},
                                    Bytes{5, 4, 0xF8, 0xE8, 0x40, 0x00}, kProgramInfo}) {
    MP4AudioESDS first, second;
    const Bytes esds = MakeESDS(specificInfo);
    HvBitStreamReader bits(esds);
    ASSERT_EQ(ParseESDSBitStream(bits, first), 0);
    Bytes written;
    ASSERT_EQ(MP4ESDStream::writeESDS(first.decoderConfig, written), 0);
    HvBitStreamReader writtenBits(written);
    ASSERT_EQ(ParseESDSBitStream(writtenBits, second), 0);

    AudioStreamBasicDescription before, after;
    UInt32 layoutBefore = 0, layoutAfter = 0;
    EXPECT_EQ(ACMP4BitStreams::ASBDFromDecoderConfig(first.decoderConfig, before), 0);
    EXPECT_EQ(ACMP4BitStreams::ASBDFromDecoderConfig(second.decoderConfig, after), 0);
    EXPECT_EQ(std::memcmp(&before, &after, sizeof before), 0);
    GetChannelLayoutTagFromESD(first.decoderConfig, layoutBefore);
    GetChannelLayoutTagFromESD(second.decoderConfig, layoutAfter);
    EXPECT_EQ(layoutBefore, layoutAfter);
  }
}

/// What an encoder's own files say: the descriptor in an MP4 file and the frame headers of the raw stream.
TEST(DecoderConfig, ReadsWhatAnEncoderWrites) {
  const TemporaryFolder folder;
  const std::string encode = " -c:a aac -ac 6 -ar 32000 ";
  RunTool("ffmpeg -v error -f lavfi -i sine=d=0.2" + encode + folder / "a.mp4" + encode + folder / "a.aac");
  const Bytes file = ReadWholeFile(folder / "a.mp4");
  const Bytes type = {'e', 's', 'd', 's'};
  const auto box = std::search(file.begin(), file.end(), type.begin(), type.end());
  ASSERT_NE(box, file.end());
  HvBitStreamReader bits(ByteSpan(box + 8, file.end()));
  MP4AudioESDS esds;
  ASSERT_EQ(ParseESDSBitStream(bits, esds), 0);

  const Bytes stream = ReadWholeFile(folder / "a.aac");
  DecoderConfigDescr fromHeader;
  UInt32 headerSize = static_cast<UInt32>(stream.size()), payload = 0;
  ASSERT_EQ(ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(stream.data(), headerSize, fromHeader, &payload), 0);
  EXPECT_EQ(headerSize, 7u);
  ADTSHeader second;
  EXPECT_EQ(second.Deserialize(stream.data() + headerSize + payload, 7), 0u);

  for (const DecoderConfigDescr& config : {esds.decoderConfig, fromHeader}) {
    AudioStreamBasicDescription description;
    MakeBaseLevelStreamDescriptionFromESD(config, description);
    EXPECT_EQ(description.sampleRate, 32000);
    EXPECT_EQ(description.channelsPerFrame, 6u);
    EXPECT_EQ(description.framesPerPacket, 1024u);
  }
}

TEST(DecoderConfig, RawFrameMayListItsElements) {
  for (const auto& [given, status] : {std::pair{kProgramFrame.size(), 0}, std::pair{size_t{7}, StatusCC("!dat")}}) {
    DecoderConfigDescr config;
    auto size = static_cast<UInt32>(given);
    ASSERT_EQ(ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(kProgramFrame.data(), size, config), status);
    EXPECT_EQ(ACMP4BitStreams::CalculateChannelConfiguration(config.programConfig), status == 0 ? 6u : 0u);
  }
}

TEST(DecoderConfig, DamagedDescriptorsAndFramesEndInAResult) {
  for (const Bytes& good : {MakeESDS(kProgramInfo),
                            MakeESDS({5, 9, 0xF8, 0xE8, 0x51, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD}), kProgramFrame}) {
    ForDamagedCopies(good, 20000, [](ByteSpan bytes) {
      try {
        MP4AudioESDS esds;
        HvBitStreamReader bits(bytes);
        AudioStreamBasicDescription description;
        if (ParseESDSBitStream(bits, esds) == 0) {
          ACMP4BitStreams::ASBDFromDecoderConfig(esds.decoderConfig, description);
          Bytes written;
          MP4ESDStream::writeESDS(esds.decoderConfig, written);
        }
        UInt32 size = static_cast<UInt32>(bytes.size()), offset = 0;
        if (ACMP4BitStreams::GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader(bytes), size, offset) == 0) {
          ASSERT_LE(offset + UInt64{size}, bytes.size());
        }
        size = static_cast<UInt32>(bytes.size());
        ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(bytes.data(), size, esds.decoderConfig);
      } catch (const std::domain_error&) {
        // a reserved value
      }
    });
  }
}

struct HeaderCase {
  const char* name;
  Bytes bytes;
  UInt32 reason;
  UInt32 frameLength = 0;
};

class ADTSHeaders : public testing::TestWithParam<HeaderCase> {};

TEST_P(ADTSHeaders, AreAcceptedOrRefusedWithAReason) {
  const auto& [name, bytes, reason, frameLength] = GetParam();
  UInt32 size = static_cast<UInt32>(bytes.size());
  EXPECT_EQ(ADTSHeader().Deserialize(bytes.data(), size), reason);
  EXPECT_EQ(ACMP4BitStreams::GetADTSPacketSize(bytes.data(), size), frameLength);
}

INSTANTIATE_TEST_SUITE_P(
    Headers, ADTSHeaders,
    testing::Values(HeaderCase{"Plain", {0xFF, 0xF1, 0x50, 0x80, 0x02, 0x1F, 0xFC}, 0, 16},
                    HeaderCase{"WithCRC", {0xFF, 0xF0, 0x50, 0x80, 0x02, 0x1F, 0xFC, 1, 2}, 0, 16},
                    HeaderCase{"CRCMissing", {0xFF, 0xF0, 0x50, 0x80, 0x02, 0x1F, 0xFC}, FourCC("buff")},
                    HeaderCase{"Short", {0xFF, 0xF1, 0x50, 0x80, 0x02, 0x1F}, FourCC("buff")},
                    HeaderCase{"FrameWithoutPayload", {0xFF, 0xF1, 0x50, 0x80, 0x00, 0xFF, 0xFC}, FourCC("buff")},
                    HeaderCase{"NoSync", {0xFF, 0xE1, 0x50, 0x80, 0x02, 0x1F, 0xFC}, FourCC("sync")},
                    HeaderCase{"MPEGLayer", {0xFF, 0xF3, 0x50, 0x80, 0x02, 0x1F, 0xFC}, FourCC("layr")},
                    HeaderCase{"LTPInMPEG2", {0xFF, 0xF9, 0xD0, 0x80, 0x02, 0x1F, 0xFC}, FourCC("prof")},
                    HeaderCase{"LTPInMPEG4", {0xFF, 0xF1, 0xD0, 0x80, 0x02, 0x1F, 0xFC}, 0, 16},
                    HeaderCase{"HighestRate", {0xFF, 0xF1, 0x40, 0x80, 0x02, 0x1F, 0xFC}, FourCC("rate")}),
    [](const auto& info) { return info.param.name; });

TEST(ADTSHeaderWriter, WritesOnlyFramesThatFit) {
  MutableADTSHeader header(44100, 2, false, true, 1, false);
  Bytes out(7);
  UInt32 size = 7;
  EXPECT_FALSE(header.Serialize(out.data(), size));
  EXPECT_FALSE(header.SetPayloadFrameLength(8185));
  EXPECT_TRUE(header.SetPayloadFrameLength(8184));
  EXPECT_TRUE(header.SetPayloadFrameLength(371));
  ASSERT_TRUE(header.Serialize(out.data(), size));
  EXPECT_EQ(out, (Bytes{0xFF, 0xF9, 0x50, 0xA0, 0x2F, 0x40, 0x00}));
  EXPECT_FALSE(header.Serialize(out.data(), --size));
  EXPECT_THROW(MutableADTSHeader(44000, 2, false, true, 1, false), std::domain_error);
}

}  // namespace
