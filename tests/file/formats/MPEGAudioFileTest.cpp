#include <gtest/gtest.h>

#include <numeric>
#include <sstream>

#include "support/AudioFiles.h"
#include "support/Files.h"

namespace {

std::string MakeMP3(const TemporaryFolder& folder, const std::string& options, const std::string& seconds = "3.4") {
  const std::string path = folder / "a.mp3";
  RunTool("sox -n -r 44100 -c 2 " + folder / "a.wav" + " synth " + seconds + " pinknoise vol 0.5 && lame --quiet " +
          options + " " + folder / "a.wav" + " " + path);
  return path;
}

/// The sizes of the packets as another reader sees them.
std::vector<UInt32> ProbePackets(const std::string& path) {
  std::istringstream sizes(RunTool("ffprobe -v error -show_entries packet=size -of csv=p=0 " + path + " | tr -d ,"));
  return {std::istream_iterator<UInt32>(sizes), {}};
}

std::vector<UInt32> SizesOf(const std::vector<AudioStreamPacketDescription>& descriptions) {
  std::vector<UInt32> sizes;
  for (const auto& description : descriptions) sizes.push_back(description.dataByteSize);
  return sizes;
}

TEST(MPEGAudioFile, ReadsTheFilesOfAnEncoder) {
  struct Case {
    const char* options;
    UInt32 bitRate = 0;
    bool hasPacketTable = true;
    bool isEstimate = false;  // until all packets were seen
  };
  const TemporaryFolder folder;
  for (const Case& test : {
           Case{"-V 3 --add-id3v2 --tt Title"},
           Case{"-V 3 --id3v1-only --tt Title"},
           Case{"-b 128", 128'000},
           Case{"-b 128 --resample 48", 128'000},
           Case{"-b 64 --resample 22.05 -m m", 64'000},
           Case{"-t -b 160 --add-id3v2 --tt Title --ta Artist", 160'000, false},
           Case{"-t -V 5 --resample 24", 0, false, true},
       }) {
    SCOPED_TRACE(test.options);
    const std::string path = MakeMP3(folder, test.options);
    const std::vector<UInt32> expected = ProbePackets(path);
    const OpenFile file = OpenFile::Read(path);
    EXPECT_EQ(file.Get<OSType>(kFileProperty_FileType), kFileType_MP3);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsAtEnd), 0u);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 3.4, test.isEstimate ? 1.5 : 0.1);
    const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    const auto expectBitRate = [&] {
      const Float64 seconds = expected.size() * format.framesPerPacket / format.sampleRate;
      const UInt32 average = std::accumulate(expected.begin(), expected.end(), 0u) * 8 / seconds;
      EXPECT_NEAR(file.Get<UInt32>(kFileProperty_BitRate), test.bitRate ? test.bitRate : average,
                  test.bitRate ? 0 : 1000);
    };
    if (!test.isEstimate) expectBitRate();
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), expected.size());
    if (test.hasPacketTable) {
      const auto table = file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
      EXPECT_NEAR(static_cast<Float64>(table.validFrames), 3.4 * format.sampleRate, 1);
      EXPECT_EQ(table.primingFrames, 576);
    }

    std::vector<AudioStreamPacketDescription> descriptions;
    const std::vector<UInt8> audio = file.ReadPackets(&descriptions);
    EXPECT_EQ(SizesOf(descriptions), expected);
    RunTool("ffmpeg -v error -y -i " + path + " -map 0:a -c copy -f data " + path + ".raw");
    EXPECT_EQ(audio, ReadWholeFile(path + ".raw"));
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), expected.size());
    expectBitRate();
  }
}

}  // namespace
