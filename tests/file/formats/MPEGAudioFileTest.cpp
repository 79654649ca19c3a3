#include <numeric>

#include "file/formats/FrameFiles.h"
#include "utility/HvQLCollections.h"

namespace {

std::string MakeMP3(const TemporaryFolder& folder, const std::string& options, const std::string& seconds = "3.4") {
  const std::string path = folder / "a.mp3";
  RunTool("sox -R -n -r 44100 -c 2 " + folder / "a.wav" + " synth " + seconds + " pinknoise vol 0.5 && lame --quiet " +
          options + " " + folder / "a.wav" + " " + path);
  return path;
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
    std::vector<UInt32> sizes;
    EXPECT_EQ(ReadInPieces(path, sizes), audio);
    EXPECT_EQ(sizes, expected);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), expected.size());
    expectBitRate();
  }
}

TEST(MPEGAudioFile, ReadsTheLengthOfOtherStreams) {
  struct Case {
    const char* name;
    const char* options;
    OSType fileType;
    UInt32 formatID;
    UInt32 bitRate;
  };
  const TemporaryFolder folder;
  for (const Case& test : {
           // The frame that tells the length has a bit rate of its own.
           Case{"constant.mp3", "-b:a 128k", kFileType_MP3, kFormatID_MP3, 128'000},
           Case{"variable.mp3", "-q:a 0", kFileType_MP3, kFormatID_MP3, 0},
           Case{"a.mp2", "-b:a 192k", kFileType_MP2, kFormatID_MP2, 192'000},
           Case{"layer2.mp3", "-b:a 192k -f mp2", kFileType_MP3, kFormatID_MP2, 192'000},
       }) {
    SCOPED_TRACE(test.name);
    const std::string path = folder / test.name;
    RunTool("ffmpeg -v error -f lavfi -i sine=d=2 -ar 44100 -ac 2 " + std::string(test.options) + " " + path);
    const OpenFile file = OpenFile::Read(path);
    EXPECT_EQ(file.Get<OSType>(kFileProperty_FileType), test.fileType);
    EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatID, test.formatID);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 2, 0.1);
    if (test.bitRate > 0) {
      EXPECT_EQ(file.Get<UInt32>(kFileProperty_BitRate), test.bitRate);
    }
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), ProbePackets(path).size());
  }
}

TEST(MPEGAudioFile, BelievesOnlyLengthsThatAreTold) {
  const TemporaryFolder folder;
  const std::vector<UInt8> audio = ReadWholeFile(MakeMP3(folder, "-t -b 128 --resample 48"));
  constexpr UInt32 kFrame = 384;
  const auto count = static_cast<UInt32>(audio.size() / kFrame);
  const auto frame = [&](const char* name, std::vector<std::pair<size_t, UInt32>> fields) {
    std::vector<UInt8> bytes(audio.begin(), audio.begin() + 4);
    bytes.resize(kFrame);
    std::copy_n(name, 4, &bytes[36]);
    for (const auto& [position, value] : fields) StoreBig<UInt32>(&bytes[position], value);
    return bytes;
  };
  struct Case {
    const char* what;
    std::vector<UInt8> firstFrame;
    UInt32 packets;
  };
  for (const Case& test : {
           Case{"counts with the frame itself", frame("VBRI", {{46, (count + 1) * kFrame}, {50, count + 1}}), count},
           Case{"no frames", frame("VBRI", {{46, count * kFrame}}), count + 1},
           Case{"nothing", frame("Xing", {}), count + 1},
           Case{"only bytes", frame("Info", {{40, 2}, {44, (count + 1) * kFrame}}), count},
           Case{"only frames", frame("Xing", {{40, 1}, {44, count}}), count},
       }) {
    SCOPED_TRACE(test.what);
    std::vector<UInt8> content = test.firstFrame;
    content.insert(content.end(), audio.begin(), audio.end());
    MemoryFile disk(content);
    const OpenFile file = disk.Read();
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), test.packets);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), test.packets * kFrame);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_BitRate), 128'000u);
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), test.packets * 0.024, 1e-9);
  }
}

std::string InfoText(const OpenFile& file, const char* key) {
  const QLRef info = QLRef::Adopt(file.Get<QLDictionaryRef>(kFileProperty_InfoDictionary));
  QLStringRef text = nullptr;
  char characters[100] = "";
  if (HvDictionary(info).GetString(key, text))
    QLStringGetCString(text, characters, sizeof characters, kQLEncoding_UTF8);
  return characters;
}

TEST(MPEGAudioFile, ReadsTags) {
  const TemporaryFolder folder;
  const std::string path = MakeMP3(folder, "-V 3 --add-id3v2 --tt Title --ta Artist");
  RunTool(R"(/usr/bin/python3 -c "
from mutagen.id3 import COMM, ID3, USLT
tag = ID3(')" +
          path + R"(')
tag.add(COMM(encoding=3, lang='eng', desc='', text='A comment'))
tag.add(COMM(encoding=0, lang='eng', desc='OrbxSMPB', text=' 00000000 00000840 00000100 0000000000024000'))
tag.add(USLT(encoding=3, lang='eng', desc='', text='La la la'))
tag.save(v1=2)
")");
  const OpenFile file = OpenFile::Read(path);
  EXPECT_EQ(InfoText(file, "title"), "Title");
  EXPECT_EQ(InfoText(file, "artist"), "Artist");
  EXPECT_EQ(InfoText(file, "comments"), "A comment");
  EXPECT_EQ(InfoText(file, "approximate duration in seconds").substr(0, 3), "3.4");
  const auto lyrics = QLRef::Adopt(file.Get<QLStringRef>(kFileProperty_Lyrics));
  EXPECT_EQ(QLStringGetLength(lyrics), 8);
  // What a media store tells of the silence counts more than what the encoder tells.
  const auto table = file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
  EXPECT_EQ(table.primingFrames, 0x840);
  EXPECT_EQ(table.remainderFrames, 0x100);
  EXPECT_EQ(table.validFrames, 0x24000);

  std::vector<UInt8> whole = ReadWholeFile(path);
  std::vector<UInt8> tag = file.GetBytes(kFileProperty_ID3Tag);
  ASSERT_GT(tag.size(), 200u);
  EXPECT_TRUE(std::equal(tag.begin(), tag.end(), whole.begin()));

  // Another program put a second tag before the first. What looks like frames in its picture is none.
  for (size_t i = tag.size() - 100; i < tag.size(); i += 10) StoreBig<UInt32>(&tag[i], 0xFFFB9064);
  for (int i = 0; i < 2; ++i) whole.insert(whole.begin(), tag.begin(), tag.end());
  MemoryFile twice(whole);
  EXPECT_EQ(twice.Read().Get<SInt64>(kFileProperty_NumberPackets), file.Get<SInt64>(kFileProperty_NumberPackets));
}

TEST(MPEGAudioFile, ReadsAllOfFilesThatWereJoined) {
  const TemporaryFolder folder;
  // What looks like frames in the second one's picture is none.
  std::vector<UInt8> tag = {'I', 'D', '3', 3, 0, 0, 0, 0, 78, 16};
  for (int i = 0; i < 1000; ++i) tag.insert(tag.end(), {0xFF, 0xFB, 0x90, 0x64, 0, 0, 0, 0, 0, 0});
  const std::vector<UInt8> damagedTag = {'I', 'D', '3', 3, 0, 0, 0x7F, 0x7F, 0x7F, 0x7F};
  std::vector<UInt8> foreignTag = {'A', 'P', 'E', 'T', 'A', 'G', 'E', 'X', 0xD0, 7, 0, 0, 0x10, 0x27, 0, 0, 1};
  foreignTag.resize(32);
  foreignTag[23] = 0xA0;
  foreignTag.insert(foreignTag.end(), tag.begin() + 10, tag.end());
  for (const char* options : {"-V 3", "-b 128 --id3v1-only --tt Title"}) {
    const std::vector<UInt8> part = ReadWholeFile(MakeMP3(folder, options));
    const auto count = MemoryFile(part).Read().Get<SInt64>(kFileProperty_NumberPackets);
    for (const auto& between : {tag, damagedTag, foreignTag}) {
      SCOPED_TRACE(testing::Message() << options << ", " << between.size() << " bytes");
      std::vector<UInt8> joined = part;
      joined.insert(joined.end(), between.begin(), between.end());
      joined.insert(joined.end(), part.begin(), part.end());
      WriteWholeFile(folder / "joined.mp3", joined);
      const auto expected = static_cast<size_t>(2 * count + 1);  // one frame tells a length
      EXPECT_EQ(OpenFile::Read(folder / "joined.mp3").Get<UInt64>(kFileProperty_NumberPackets), expected);
      std::vector<UInt32> sizes;
      ReadInPieces(folder / "joined.mp3", sizes);
      EXPECT_EQ(sizes.size(), expected);
    }
  }
}

TEST(MPEGAudioFile, IsKnownByItsNameWhereItWasCut) {
  const TemporaryFolder folder;
  const std::vector<UInt8> whole = ReadWholeFile(MakeMP3(folder, "-t -b 128"));
  // The rest of a frame comes first, with what looks like a header of AC-3.
  std::vector<UInt8> cut = {0x0B, 0x77, 0, 0, 0x08, 0x40, 0x40};
  cut.resize(100);
  cut.insert(cut.end(), whole.begin(), whole.end());
  WriteWholeFile(folder / "cut.mp3", cut);
  EXPECT_EQ(OpenFile::Read(folder / "cut.mp3").Get<OSType>(kFileProperty_FileType), kFileType_MP3);
}

TEST(MPEGAudioFile, WritesWhatOtherProgramsRead) {
  const TemporaryFolder folder;
  const std::string path = folder / "written.mp3";
  for (const char* options : {"-t -V 3", "-t -b 128 --resample 48"}) {
    SCOPED_TRACE(options);
    const PacketStream stream(MakeMP3(folder, options));
    const auto count = static_cast<UInt32>(stream.packets.size());
    OpenFile file = OpenFile::Create(path, kFileType_MP3, stream.format, kNewFile_EraseExisting);
    const UInt8 tag[] = "ID3\3\0\0\0\0\0\x14TIT2\0\0\0\6\0\0\0Title\0\0\0\0";
    ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_ID3Tag, sizeof tag - 1, tag), kNoError);
    ASSERT_EQ(stream.Write(file, 0, 0, 50), kNoError);
    ASSERT_EQ(stream.Write(file, 50, 50, count - 50), kNoError);
    EXPECT_EQ(stream.Write(file, 5, 5, 1), kFileError_InvalidPacket);
    EXPECT_EQ(AudioFileSetProperty(file, kFileProperty_ID3Tag, sizeof tag - 1, tag), kFileError_Unspecified);
    ASSERT_EQ(file.Close(), kNoError);

    EXPECT_EQ(ProbePackets(path), SizesOf(stream.packets));
    const Float64 seconds = count * stream.format.framesPerPacket / stream.format.sampleRate;
    EXPECT_NEAR(std::stod(RunTool("ffprobe -v error -show_entries format=duration -of csv=p=0 " + path)), seconds,
                0.03);
    EXPECT_EQ(RunTool("ffprobe -v error -show_entries format_tags=title -of csv=p=0 " + path), "Title\n");
    RunTool("ffmpeg -v error -xerror -i " + path + " -f null -");

    const OpenFile again = OpenFile::Read(path);
    EXPECT_EQ(again.Get<SInt64>(kFileProperty_NumberPackets), count);
    EXPECT_EQ(again.ReadPackets(), stream.bytes);
  }
}

TEST(MPEGAudioFile, RewritesPacketsOfOneSize) {
  const TemporaryFolder folder;
  PacketStream stream(MakeMP3(folder, "-t -b 128 --resample 48"));
  const auto count = static_cast<UInt32>(stream.packets.size());
  stream.format.bytesPerPacket = 384;
  OpenFile file = OpenFile::Create(folder / "new.mp3", kFileType_MP3, stream.format);
  ASSERT_EQ(file.WritePackets(0, count, stream.bytes), kNoError);
  ASSERT_EQ(file.WritePackets(0, 1, std::span(stream.bytes).first(384)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(std::filesystem::file_size(folder / "new.mp3"), (count + 1) * 384);  // one frame tells the length
  EXPECT_EQ(ProbePackets(folder / "new.mp3"), SizesOf(stream.packets));
  EXPECT_EQ(OpenFile::Read(folder / "new.mp3").Get<SInt64>(kFileProperty_NumberPackets), count);
}

TEST(MPEGAudioFile, StartsWithSoundWhereNobodyKnowsInformationFrames) {
  const TemporaryFolder folder;
  RunTool("ffmpeg -v error -f lavfi -i sine=d=1 -c:a mp2 " + folder / "a.mp2");
  const PacketStream stream(folder / "a.mp2");
  OpenFile file = OpenFile::Create(folder / "new.mp2", kFileType_MP2, stream.format);
  ASSERT_EQ(stream.Write(file, 0, 0, static_cast<UInt32>(stream.packets.size())), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(ReadWholeFile(folder / "new.mp2"), stream.bytes);
}

TEST(MPEGAudioFile, AddsAudioBeforeTheTagAtTheEnd) {
  const TemporaryFolder folder;
  for (const char* options : {"-V 3 --id3v1-only --tt Title", "-t -b 64 --id3v1-only --tt Title"}) {
    SCOPED_TRACE(options);
    const std::string path = MakeMP3(folder, options);
    const PacketStream stream(path);
    const auto count = static_cast<UInt32>(stream.packets.size());
    std::vector<UInt32> sizes = SizesOf(stream.packets);
    const auto expectFile = [&] {
      EXPECT_EQ(ProbePackets(path), sizes);
      const OpenFile file = OpenFile::Read(path);
      EXPECT_EQ(InfoText(file, "title"), "Title");
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), sizes.size());
      EXPECT_EQ(file.GetBytes(kFileProperty_ID3Tag).size(), 128u);
    };

    OpenFile file = OpenFile::Edit(path);
    ASSERT_EQ(stream.Write(file, count, 20, 1), kNoError);
    EXPECT_EQ(InfoText(file, "title"), "Title");
    ASSERT_EQ(file.Close(), kNoError);
    sizes.push_back(sizes[20]);
    expectFile();

    OpenFile longer = OpenFile::Edit(path);
    ASSERT_EQ(longer.Set<SInt64>(kFileProperty_NumberPackets, 30), kNoError);
    ASSERT_EQ(longer.Close(), kNoError);
    sizes.resize(30);
    expectFile();
  }
}

TEST(MPEGAudioFile, RefusesPacketsOutsideTheGivenBytes) {
  const TemporaryFolder folder;
  const PacketStream stream(MakeMP3(folder, "-t -b 128"));
  OpenFile file = OpenFile::Create(folder / "new.mp3", kFileType_MP3, stream.format);
  for (const AudioStreamPacketDescription& packet :
       {AudioStreamPacketDescription{0, 0, 419}, {-1, 0, 10}, {400, 0, 100}, {SInt64{1} << 62, 0, 1}}) {
    UInt32 count = 1;
    EXPECT_EQ(AudioFileWritePackets(file, true, 418, &packet, 0, &count, stream.bytes.data()),
              kFileError_InvalidPacket);
    EXPECT_EQ(count, 0u);
  }
  // Too small for the encoder's header.
  const AudioStreamPacketDescription small{0, 0, 24};
  UInt32 count = 1;
  EXPECT_EQ(AudioFileWritePackets(file, true, 24, &small, 0, &count, stream.bytes.data()), kNoError);

  AudioStreamBasicDescription layer2 = stream.format;
  layer2.formatID = kFormatID_MP2;
  try {
    OpenFile::Create(folder / "layer2.mp3", kFileType_MP3, layer2);
    FAIL();
  } catch (OSStatus status) {
    EXPECT_EQ(status, kFileError_UnsupportedDataFormat);
  }
}

TEST(MPEGAudioFile, ReadsFromStorageThatCannotTellItsSize) {
  const TemporaryFolder folder;
  const std::string path = MakeMP3(folder, "-t -b 128");
  MemoryFile content(ReadWholeFile(path));
  const OpenFile file = content.ReadToTheEnd(kFileType_MP3);
  EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 3.4, 0.1);
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), ProbePackets(path).size());
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), content.bytes.size());
}

TEST(MPEGAudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  ReadDamagedCopies(MakeMP3(folder, "-V 9 --add-id3v2 --tt Title", "0.5"));
  ReadDamagedCopies(MakeMP3(folder, "-t -V 9 --id3v1-only --tt Title", "0.2"));
}

}  // namespace
