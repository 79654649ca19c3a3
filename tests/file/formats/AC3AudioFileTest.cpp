#include "file/formats/FrameFiles.h"

namespace {

std::vector<UInt8> MakeAC3(const TemporaryFolder& folder, const char* options) {
  RunTool("ffmpeg -v error -y -f lavfi -i anoisesrc=d=1:a=0.5 " + std::string(options) + " " + folder / "a.ac3");
  return ReadWholeFile(folder / "a.ac3");
}

std::vector<UInt8> operator+(std::vector<UInt8> first, const std::vector<UInt8>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

TEST(AC3AudioFile, ReadsTheFramesThatAnotherReaderFinds) {
  const TemporaryFolder folder;
  struct Case {
    const char* options;
    Float64 sampleRate;
    UInt32 channels;
  };
  for (const Case& test : {Case{"-ar 44100 -ac 2 -b:a 192k", 44100, 2}, Case{"-ar 48000 -ac 6 -b:a 448k", 48000, 6}}) {
    SCOPED_TRACE(test.options);
    const std::vector<UInt8> whole = MakeAC3(folder, test.options);
    const std::vector<UInt32> expected = ProbePackets(folder / "a.ac3");
    const OpenFile file = OpenFile::Read(folder / "a.ac3");
    const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    EXPECT_EQ(format.sampleRate, test.sampleRate);
    EXPECT_EQ(format.channelsPerFrame, test.channels);
    EXPECT_EQ(file.Get<AudioChannelLayout>(kFileProperty_ChannelLayout).layoutTag & 0xFFFF, test.channels);
    EXPECT_EQ(file.GetBytes(kFileProperty_MagicCookie).size(), 11u);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 1, 0.05);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), expected.size());
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_MaximumPacketSize), *std::ranges::max_element(expected));
    std::vector<UInt32> sizes;
    EXPECT_EQ(ReadInPieces(folder / "a.ac3", sizes), whole);
    EXPECT_EQ(sizes, expected);

    UInt32 packets = 1;
    std::vector<UInt8> buffer(4000);
    EXPECT_EQ(AudioFileReadPackets(file, true, nullptr, nullptr, expected.size(), &packets, buffer.data()), kNoError);
    EXPECT_EQ(packets, 0u);
    packets = 1;
    EXPECT_EQ(AudioFileReadPackets(file, true, nullptr, nullptr, expected.size() + 1, &packets, buffer.data()),
              kFileError_InvalidPacket);
  }
}

TEST(AC3AudioFile, TakesTheFramesOfOneStreamAmongOtherData) {
  const TemporaryFolder folder;
  const std::vector<UInt8> slow = MakeAC3(folder, "-ar 44100 -ac 2 -b:a 192k");
  const std::vector<UInt8> stream = MakeAC3(folder, "-ar 48000 -ac 2 -b:a 192k");
  constexpr size_t kFrame = 768;
  const SInt64 count = stream.size() / kFrame;
  const std::vector<UInt8> junk(20, 0x0B);
  const std::vector<UInt8> cut(stream.begin(), stream.end() - 1);
  struct Case {
    const char* what;
    std::vector<UInt8> content;
    SInt64 offset;
    SInt64 packets;
  };
  for (const Case& test : {
           Case{"junk before the first frame", junk + stream, 20, count},
           Case{"junk between frames", stream + junk + stream, 0, 2 * count},
           Case{"another sample rate from the middle on", stream + slow, 0, count},
           Case{"an end in the last frame", cut, 0, count - 1},
       }) {
    SCOPED_TRACE(test.what);
    MemoryFile content(test.content);
    const OpenFile file = content.Read();
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_DataOffset), test.offset);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), test.packets);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), test.content.size() - test.offset);
    std::vector<AudioStreamPacketDescription> descriptions;
    const std::vector<UInt8> audio = file.ReadPackets(&descriptions);
    ASSERT_EQ(audio.size(), test.packets * kFrame);
    EXPECT_TRUE(std::equal(stream.end() - kFrame - kFrame, stream.end() - kFrame,
                           audio.begin() + (count - 2) * static_cast<SInt64>(kFrame)));
    AudioBytePacketTranslation second{0, 1, 0, 0};
    UInt32 size = sizeof second;
    EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_PacketToByte, &size, &second), kNoError);
    EXPECT_EQ(second.byte, kFrame);
  }
}

TEST(AC3AudioFile, AppendsFrames) {
  const TemporaryFolder folder;
  MakeAC3(folder, "-ar 44100 -ac 2 -b:a 192k");
  const PacketStream stream(folder / "a.ac3");
  OpenFile created = OpenFile::Create(folder / "new.ac3", kFileType_AC3, stream.format);
  ASSERT_EQ(stream.Write(created, 0, 0, 10), kNoError);
  ASSERT_EQ(created.Close(), kNoError);

  OpenFile longer = OpenFile::Edit(folder / "new.ac3");
  EXPECT_EQ(stream.Write(longer, 1, 10, 5), kFileError_InvalidPacket);
  EXPECT_EQ(stream.Write(longer, -1, 10, 5), kNoError);
  EXPECT_EQ(stream.Write(longer, 15, 15, 5), kNoError);
  EXPECT_EQ(longer.Get<SInt64>(kFileProperty_NumberPackets), 20);
  ASSERT_EQ(longer.Close(), kNoError);

  std::vector<UInt32> expected = SizesOf(stream.packets);
  expected.resize(20);
  EXPECT_EQ(ProbePackets(folder / "new.ac3"), expected);
  RunTool("ffmpeg -v error -xerror -i " + folder / "new.ac3" + " -f null -");
}

TEST(AC3AudioFile, KeepsAnotherStreamBehindIts) {
  const TemporaryFolder folder;
  const std::vector<UInt8> slow = MakeAC3(folder, "-ar 44100 -ac 2 -b:a 192k");
  const PacketStream stream(folder / "a.ac3");
  const std::vector<UInt8> both = slow + MakeAC3(folder, "-ar 48000 -ac 2 -b:a 192k");
  MemoryFile disk(both);
  OpenFile file = disk.Edit();
  const auto count = static_cast<SInt64>(stream.packets.size());
  EXPECT_EQ(stream.Write(file, count, 0, 1), kFileError_NotOptimized);
  EXPECT_EQ(file.Set<SInt64>(kFileProperty_NumberPackets, count - 1), kFileError_NotOptimized);
  EXPECT_EQ(AudioFileOptimize(file), kFileError_UnsupportedOperation);
  EXPECT_EQ(file.Close(), kNoError);
  EXPECT_EQ(disk.bytes, both);
}

TEST(AC3AudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  MakeAC3(folder, "-t 0.2 -ar 48000 -ac 1 -b:a 64k");
  ReadDamagedCopies(folder / "a.ac3");
}

}  // namespace
