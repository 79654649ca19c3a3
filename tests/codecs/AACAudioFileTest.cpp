#include <numeric>

#include "file/formats/FrameFiles.h"

namespace {

constexpr UInt32 kHeader = 7;

std::string MakeAAC(const TemporaryFolder& folder, const std::string& options) {
  const std::string path = folder / "a.aac";
  RunTool("ffmpeg -v error -y -f lavfi -i anoisesrc=d=2:a=0.5 -c:a aac " + options + " " + path);
  return path;
}

/// What another reader decodes.
std::string HashOfSamples(const std::string& path) {
  return RunTool("ffmpeg -v error -xerror -i " + path + " -f md5 -");
}

TEST(AACAudioFile, ReadsWhatAnEncoderWrites) {
  struct Case {
    const char* options;
    Float64 sampleRate;
    UInt32 channels;
  };
  const TemporaryFolder folder;
  for (const Case& test : {Case{"-ar 44100 -ac 2 -b:a 128k", 44100, 2}, Case{"-ar 22050 -ac 1 -b:a 32k", 22050, 1},
                           Case{"-ar 48000 -ac 6 -b:a 256k", 48000, 6}}) {
    SCOPED_TRACE(test.options);
    const std::string path = MakeAAC(folder, test.options);
    std::vector<UInt32> expected = ProbePackets(path);
    for (UInt32& size : expected) size -= kHeader;

    const OpenFile file = OpenFile::Read(path);
    const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    EXPECT_EQ(format.formatID, SONORIX_4CC("aac "));
    EXPECT_EQ(format.sampleRate, test.sampleRate);
    EXPECT_EQ(format.channelsPerFrame, test.channels);
    EXPECT_EQ(format.framesPerPacket, 1024u);
    EXPECT_EQ(file.Get<AudioChannelLayout>(kFileProperty_ChannelLayout).layoutTag & 0xFFFF, test.channels);
    EXPECT_GT(file.GetBytes(kFileProperty_MagicCookie).size(), 10u);
    EXPECT_GE(file.GetBytes(kFileProperty_FormatList).size(), sizeof(AudioFormatListItem));
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 2, 0.5);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), expected.size());
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_MaximumPacketSize), *std::ranges::max_element(expected));
    EXPECT_LE(*std::ranges::max_element(expected), file.Get<UInt32>(kFileProperty_PacketSizeUpperBound));
    std::vector<UInt32> sizes;
    ReadInPieces(path, sizes);
    EXPECT_EQ(sizes, expected);
  }
}

TEST(AACAudioFile, ReadsRecordingsOfRadio) {
  const TemporaryFolder folder;
  const std::string path = MakeAAC(folder, "-ar 44100 -ac 2");
  const std::vector<UInt8> whole = ReadWholeFile(path);
  const auto packets = static_cast<SInt64>(ProbePackets(path).size());
  std::vector<UInt8> tagged = {'I', 'D', '3', 4, 0, 0, 0, 0, 0, 63};  // a live stream comes in pieces like this
  tagged.resize(tagged.size() + 63);
  tagged.insert(tagged.end(), whole.begin(), whole.end());
  std::vector<UInt8> pieces = tagged;
  pieces.insert(pieces.end(), tagged.begin(), tagged.end());
  const std::vector<UInt8> cut(whole.begin() + 100, whole.end());
  for (const auto& [content, expected] : {std::pair{tagged, packets}, {pieces, 2 * packets}, {cut, packets - 1}}) {
    WriteWholeFile(folder / "radio.aac", content);
    EXPECT_EQ(OpenFile::Read(folder / "radio.aac").Get<SInt64>(kFileProperty_NumberPackets), expected);
  }
}

TEST(AACAudioFile, ReadsHeadersAlongWhereThereIsRoom) {
  constexpr AudioStreamBasicDescription kFormat{
      .sampleRate = 44100, .formatID = SONORIX_4CC("aac "), .framesPerPacket = 1024, .channelsPerFrame = 2};
  const std::vector<UInt8> audio = NoiseBytes(1000);
  for (const UInt32 secondSize : {200, 300}) {
    SCOPED_TRACE(secondSize);
    MemoryFile disk;
    OpenFile created = disk.Create(kFileType_ADTS, kFormat);
    const AudioStreamPacketDescription written[] = {{0, 0, 300}, {300, 0, secondSize}, {600, 0, 300}};
    UInt32 count = 3;
    ASSERT_EQ(AudioFileWritePackets(created, true, 1000, written, 0, &count, audio.data()), kNoError);
    ASSERT_EQ(created.Close(), kNoError);

    const OpenFile file = disk.Read();
    ASSERT_EQ(file.Get<UInt32>(kFileProperty_MaximumPacketSize), 300u);
    std::vector<UInt8> buffer(900);
    std::vector<AudioStreamPacketDescription> packets(3);
    UInt32 bytes = 0;
    ASSERT_EQ(AudioFileReadPackets(file, true, &bytes, packets.data(), 0, &count, buffer.data()), kNoError);
    ASSERT_EQ(count, 3u);
    EXPECT_EQ(bytes, 600 + secondSize + (secondSize < 300 ? 2 * kHeader : 0));
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(packets[i].dataByteSize, written[i].dataByteSize);
      EXPECT_EQ(std::memcmp(&buffer[packets[i].startOffset], &audio[written[i].startOffset], packets[i].dataByteSize),
                0);
    }
    count = 1;
    EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, packets.data(), 3, &count, buffer.data()), kNoError);
    EXPECT_EQ(count, 0u);
    count = 1;
    EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, packets.data(), 4, &count, buffer.data()),
              kFileError_InvalidPacket);
  }
}

TEST(AACAudioFile, WritesAHeaderBeforeEveryPacket) {
  const TemporaryFolder folder;
  for (const char* options : {"-ar 44100 -ac 2 -b:a 128k", "-ar 48000 -ac 6 -b:a 256k"}) {
    SCOPED_TRACE(options);
    const std::string original = MakeAAC(folder, options);
    const PacketStream stream(original);
    const auto count = static_cast<UInt32>(stream.packets.size());
    const std::string path = folder / "new.aac";
    OpenFile created = OpenFile::Create(path, kFileType_ADTS, stream.format, kNewFile_EraseExisting);
    ASSERT_EQ(stream.Write(created, 0, 0, 20), kNoError);
    EXPECT_EQ(stream.Write(created, 0, 0, 1), kFileError_InvalidPacket);
    ASSERT_EQ(created.Close(), kNoError);

    OpenFile longer = OpenFile::Edit(path);
    ASSERT_EQ(stream.Write(longer, 20, 20, count - 20), kNoError);
    EXPECT_EQ(longer.Get<SInt64>(kFileProperty_NumberPackets), count);
    ASSERT_EQ(longer.Close(), kNoError);
    EXPECT_EQ(ProbePackets(path), ProbePackets(original));
    EXPECT_EQ(HashOfSamples(path), HashOfSamples(original));
  }
}

TEST(AACAudioFile, WritesPacketsThatFitInAFrame) {
  MemoryFile disk;
  const AudioStreamBasicDescription format{
      .sampleRate = 44100, .formatID = SONORIX_4CC("aac "), .framesPerPacket = 1024, .channelsPerFrame = 2};
  OpenFile file = disk.Create(kFileType_ADTS, format);
  const std::vector<UInt8> audio(9000, 0x5A);
  const AudioStreamPacketDescription packets[] = {{10, 0, 300}, {400, 0, 250}, {700, 0, 8185}, {0, 0, 1}};
  UInt32 count = 4;
  EXPECT_EQ(AudioFileWritePackets(file, true, 9000, packets, 0, &count, audio.data()), kFileError_InvalidPacket);
  EXPECT_EQ(count, 2u);
  ASSERT_EQ(file.Close(), kNoError);
  ASSERT_EQ(disk.bytes.size(), 564u);
  const std::vector<UInt8> header = {0xFF, 0xF9, 0x50, 0xA0, 0x26, 0x60, 0x00};
  EXPECT_TRUE(std::ranges::equal(header, std::span(disk.bytes).first(kHeader)));
}

TEST(AACAudioFile, TellsWhyItCannotBeOpened) {
  const TemporaryFolder folder;
  std::vector<UInt8> fast = ReadWholeFile(MakeAAC(folder, "-ar 96000 -ac 2"));
  std::vector<UInt8> good = ReadWholeFile(MakeAAC(folder, "-ar 44100 -ac 2"));
  std::vector<UInt8> scalable = good;
  scalable[2] |= 0xC0;  // profile 3
  struct Case {
    const char* what;
    std::vector<UInt8> content;
    OSStatus status;
  };
  for (const Case& test : {
           Case{"a part of a header", {good.begin(), good.begin() + 8}, kFileError_Unspecified},
           Case{"a part of a frame", {good.begin(), good.begin() + 20}, kFileError_Unspecified},
           Case{"a rate that such files cannot tell", fast, SONORIX_4CC("rate")},
           Case{"another profile", scalable, -1},
       }) {
    SCOPED_TRACE(test.what);
    WriteWholeFile(folder / "bad.aac", test.content);
    try {
      OpenFile::Read(folder / "bad.aac", kFileType_ADTS);
      FAIL();
    } catch (OSStatus status) {
      EXPECT_EQ(status, test.status);
    }
  }
}

TEST(AACAudioFile, IsNotMadeAtRatesThatNobodyCouldRead) {
  const std::pair<Float64, OSStatus> cases[] = {
      {88200, kNoError}, {96000, kFileError_UnsupportedDataFormat}, {50000, kFileError_UnsupportedDataFormat}};
  for (const auto& [rate, expected] : cases) {
    OSStatus status = kNoError;
    try {
      MemoryFile().Create(
          kFileType_ADTS,
          {.sampleRate = rate, .formatID = SONORIX_4CC("aac "), .framesPerPacket = 1024, .channelsPerFrame = 2});
    } catch (OSStatus refused) {
      status = refused;
    }
    EXPECT_EQ(status, expected) << rate;
  }
}

TEST(AACAudioFile, CountsThePacketsBeforeADamagedOne) {
  const TemporaryFolder folder;
  const std::string path = MakeAAC(folder, "-ar 44100 -ac 2");
  const std::vector<UInt32> frames = ProbePackets(path);
  MemoryFile disk(ReadWholeFile(path));
  const size_t tenth = std::accumulate(frames.begin(), frames.begin() + 10, size_t{0});
  disk.bytes[tenth + 6] |= 1;  // two blocks in one frame
  const OpenFile file = disk.Read();
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), 10);
  UInt32 count = 10;
  std::vector<UInt8> buffer(20000);
  EXPECT_EQ(AudioFileReadPackets(file, true, nullptr, nullptr, 0, &count, buffer.data()), kNoError);
  EXPECT_EQ(count, 10u);
}

TEST(AACAudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  ReadDamagedCopies(MakeAAC(folder, "-t 0.1 -ar 44100 -ac 1 -b:a 32k"));
}

}  // namespace
