/*
 * Builds AMR files from lists of frame types, writes them to a temporary folder and checks how the
 * audio file code groups their 20 ms frames in packets of 15, which makes 2400 samples at 8000 Hz.
 * Sizes, sample counts and durations are asked from freshly opened files and again after the
 * packets were read. Files written from such packets must equal their source byte by byte.
 */
#include <cmath>

#include "file/formats/FrameFiles.h"

namespace {

/// A file of speech frames, each given by its type.
std::vector<UInt8> MakeAMR(const std::vector<UInt8>& types) {
  constexpr UInt8 kSizes[] = {13, 14, 16, 18, 20, 21, 27, 32, 6, 6, 6, 6, 1, 1, 1, 1};
  std::vector<UInt8> file = {'#', '!', 'A', 'M', 'R', '\n'};
  for (const UInt8 type : types) {
    // The type stands above the lowest three bits, so type 7 gives the header byte 0x3C.
    file.push_back(static_cast<UInt8>(type << 3 | 4));
    // The sizes count the header byte, which is there already.
    file.resize(file.size() + kSizes[type] - 1, 0x55);
  }
  return file;
}

std::vector<UInt8> Types(size_t count, std::vector<UInt8> others = {}) {
  std::vector<UInt8> types(count, 7);
  types.insert(types.end(), others.begin(), others.end());
  return types;
}

TEST(AMRAudioFile, GroupsSpeechFramesInPackets) {
  struct Case {
    const char* what;
    std::vector<UInt8> content;
    std::vector<UInt32> packets;
    Float64 seconds;
  };
  std::vector<UInt8> cut = MakeAMR(Types(16));
  // The 16th frame lacks its last byte and must not count, so one packet of 15 * 32 = 480 bytes
  // stays.
  cut.pop_back();
  // 31 frames of 32 bytes make packets of 15, 15 and 1 frames. Type 13 ends the reading, so the
  // two frames behind it do not count.
  for (const Case& test : {
           Case{"whole packets", MakeAMR(Types(30)), {480, 480}, 0.6},
           Case{"a short one at the end", MakeAMR(Types(31)), {480, 480, 32}, 0.62},
           Case{"a short one of two", MakeAMR(Types(25)), {480, 320}, 0.5},
           Case{"a frame that there is not", MakeAMR(Types(20, {13, 7, 7})), {480, 160}, 0.4},
           Case{"all sizes", MakeAMR({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 15}), {186}, 0.26},
           Case{"an end in the last frame", cut, {480}, 0.3},
           Case{"nothing", MakeAMR({}), {}, 0},
       }) {
    SCOPED_TRACE(test.what);
    const TemporaryFolder folder;
    WriteWholeFile(folder / "a.amr", test.content);
    EXPECT_NEAR(OpenFile::Read(folder / "a.amr").Get<Float64>(kFileProperty_EstimatedDuration), test.seconds, 0.05);
    const auto frames = OpenFile::Read(folder / "a.amr").Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
    EXPECT_EQ(frames.validFrames, std::lround(test.seconds * 8000));
    // The last packet counts as a full one: 31 frames have 4960 valid samples and 2240 remaining
    // ones, together 3 * 2400.
    EXPECT_EQ(frames.validFrames + frames.remainderFrames, test.packets.size() * 2400);
    const OpenFile file = OpenFile::Read(folder / "a.amr");
    std::vector<AudioStreamPacketDescription> descriptions;
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_MaximumPacketSize),
              test.packets.empty() ? 0 : *std::ranges::max_element(test.packets));
    if (!test.packets.empty()) file.ReadPackets(&descriptions);
    EXPECT_EQ(SizesOf(descriptions), test.packets);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), test.seconds, 1e-9);
    std::vector<UInt32> sizes;
    ReadInPieces(folder / "a.amr", sizes);
    EXPECT_EQ(sizes, test.packets);
  }
}

TEST(AMRAudioFile, IsWrittenOnce) {
  const TemporaryFolder folder;
  const std::string path = folder / "new.amr";
  WriteWholeFile(folder / "a.amr", MakeAMR(Types(50)));
  PacketStream stream(folder / "a.amr");
  // Without a packet length the first packet tells it.
  for (const UInt32 framesPerPacket : {2400, 0}) {
    stream.format.framesPerPacket = framesPerPacket;
    OpenFile file = OpenFile::Create(path, kFileType_AMR, stream.format, kNewFile_EraseExisting);
    ASSERT_EQ(stream.Write(file, 0, 0, 1), kNoError);
    // 50 frames make four packets, the last with five frames, and last one second.
    ASSERT_EQ(stream.Write(file, 1, 1, 3), kNoError);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 1, 1e-9);
    ASSERT_EQ(file.Close(), kNoError);
    EXPECT_EQ(ReadWholeFile(path), ReadWholeFile(folder / "a.amr"));
    // ffprobe counts single frames, not our packets.
    EXPECT_EQ(ProbePackets(path), std::vector<UInt32>(50, 32));
  }
  try {
    OpenFile::Edit(path);
    FAIL();
  } catch (OSStatus status) {
    EXPECT_EQ(status, kFileError_Permissions);
  }
}

TEST(AMRAudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  WriteWholeFile(folder / "a.amr", MakeAMR(Types(20, {0, 3, 8, 15, 15, 7, 7, 7})));
  ReadDamagedCopies(folder / "a.amr");
}

}  // namespace
