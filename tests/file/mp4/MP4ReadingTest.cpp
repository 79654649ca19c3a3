#include <gmock/gmock.h>

#include "file/mp4/Recordings.h"

namespace {

using testing::Pair;

struct Recording {
  std::string path;
  OSType fileType;
  UInt32 formatID;
  SInt64 validFrames;  // 0: the file does not tell
  SInt32 primingFrames;
  bool isOptimized = false;
};

TEST(MP4Reading, GivesEveryPacketOfWhateverWroteTheFile) {
  const TemporaryFolder folder;
  const std::string stereo = "-map 0 -ac 2 -c:a aac ";
  const Recording recordings[] = {
      {Record(folder, "plain.m4a", stereo), kFileType_M4A, kFormatID_AAC, 132300, 1024},
      {Record(folder, "fast.mp4", stereo + "-movflags faststart"), kFileType_MP4, kFormatID_AAC, 132300, 1024, true},
      {Record(folder, "fragments.mp4", stereo + "-movflags empty_moov -frag_duration 500000"), kFileType_MP4,
       kFormatID_AAC, 132032, 2112},
      {Record(folder, "video.mp4", "-map 2 -map 0 -map 1 -c:v mpeg4 -c:a aac"), kFileType_MP4, kFormatID_AAC, 132300,
       1024},
      {Record(folder, "video.m4a", "-map 2 -map 0 -c:v mpeg4 -c:a aac -brand 'M4V '"), kFileType_M4A, kFormatID_AAC,
       132032, 2112},
      {Record(folder, "surround.mp4", "-map 0 -ac 6 -c:a ac3"), kFileType_MP4, kFileType_AC3, 0, 0},
      {RecordLossless(folder), kFileType_M4A, kFormatID_Lossless, 132300, 0},
      {RecordAMR(folder), kFileType_3GP, kFormatID_AMR, 0, 0},
  };
  for (const Recording& recording : recordings) {
    SCOPED_TRACE(recording.path);
    const OpenFile file = OpenFile::Read(recording.path);
    EXPECT_EQ(file.Get<OSType>(kFileProperty_FileType), recording.fileType);
    const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    EXPECT_EQ(format.formatID, recording.formatID);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsOptimized), recording.isOptimized);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsAtEnd), 0u);

    const std::vector<Bytes> expected = PacketsByPeer(recording.path);
    EXPECT_GE(expected.size(), 30u);
    EXPECT_EQ(PacketsOf(file), expected);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsAtEnd), 1u);
    EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), static_cast<SInt64>(expected.size()));

    if (recording.validFrames != 0) {
      const auto info = file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
      EXPECT_EQ(info.validFrames, recording.validFrames);
      EXPECT_EQ(info.primingFrames, recording.primingFrames);
    } else {
      EXPECT_THROW(file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo), OSStatus);
    }
    EXPECT_NEAR(file.Get<Float64>(kFileProperty_EstimatedDuration), 3, 0.05);
    const SInt64 bytes = file.Get<SInt64>(kFileProperty_NumberBytes);
    EXPECT_NEAR(file.Get<UInt32>(kFileProperty_BitRate), bytes * 8 / 3, bytes / 5);
    EXPECT_FALSE(file.GetBytes(kFileProperty_FormatList).empty());
    EXPECT_EQ(file.GetBytes(kFileProperty_ChannelLayout).size(), sizeof(AudioChannelLayout));
  }
}

TEST(MP4Reading, FillsABufferWithWholePackets) {
  const TemporaryFolder folder;
  const std::string path = Record(folder, "a.mp4", "-map 0 -c:a aac -movflags empty_moov -frag_duration 300000");
  const std::vector<Bytes> expected = PacketsByPeer(path);
  const OpenFile file = OpenFile::Read(path);
  Bytes buffer(1000);
  std::vector<AudioStreamPacketDescription> descriptions(50);
  for (SInt64 packet = 0; packet < static_cast<SInt64>(expected.size());) {
    UInt32 packets = 50;
    auto bytes = static_cast<UInt32>(buffer.size());
    ASSERT_EQ(AudioFileReadPacketData(file, false, &bytes, descriptions.data(), packet, &packets, buffer.data()), 0);
    ASSERT_GE(packets, 1u);
    UInt32 end = 0;
    for (UInt32 i = 0; i < packets; ++i, ++packet) {
      EXPECT_EQ(descriptions[i].startOffset, end);
      end += descriptions[i].dataByteSize;
      ASSERT_TRUE(std::equal(expected[packet].begin(), expected[packet].end(),
                             buffer.begin() + descriptions[i].startOffset, buffer.begin() + end));
    }
    EXPECT_EQ(bytes, end);
  }
  for (const SInt64 start : {SInt64{0}, static_cast<SInt64>(expected.size())}) {
    UInt32 packets = 5;
    UInt32 bytes = 10;
    EXPECT_EQ(AudioFileReadPacketData(file, false, &bytes, descriptions.data(), start, &packets, buffer.data()), 0);
    EXPECT_EQ(packets, 0u);
    EXPECT_EQ(bytes, 0u);
  }
}

TEST(MP4Reading, ReadsTheTrackThatIsChosen) {
  const TemporaryFolder folder;
  const std::string path = Record(folder, "a.mp4", "-map 2 -map 0 -map 1 -c:v mpeg4 -c:a:0 aac -c:a:1 ac3");
  const OpenFile file = OpenFile::Read(path);
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_AudioTrackCount), 2u);
  for (const UInt32 track : {1u, 0u}) {
    ASSERT_EQ(file.Set(kFileProperty_UseAudioTrack, track), kNoError);
    EXPECT_EQ(file.Get<UInt32>(kFileProperty_UseAudioTrack), track);
    EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatID,
              track ? kFormatID_AC3 : kFormatID_AAC);
    EXPECT_EQ(PacketsOf(file), PacketsByPeer(path, static_cast<int>(track)));
  }
  EXPECT_EQ(file.Set(kFileProperty_UseAudioTrack, UInt32{2}), kFileError_Unspecified);
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_UseAudioTrack), 0u);
}

/// Writes tags with another program.
constexpr const char* kTagger = R"(
import sys
from mutagen.mp4 import MP4, MP4Cover, MP4FreeForm
file = MP4(sys.argv[1])
file['\xa9nam'] = 'T\u00eftle \u20ac'
file['\xa9ART'] = 'Somebody'
file['\xa9wrt'] = 'Composer'
file['\xa9gen'] = 'Homemade'
file['trkn'] = [(3, 12)]
file['tmpo'] = [120]
file['cprt'] = 'Nobody'
file['covr'] = [MP4Cover(b'\x89PNG picture', MP4Cover.FORMAT_PNG)]
file['----:quorvel.Orbixa:OrbxSMPB'] = MP4FreeForm(b' 00000000 00000840 00000120 0000000000002710' + b' 00000000' * 8)
file['----:quorvel.Orbixa:OrbxNORM'] = MP4FreeForm(b''.join(b' %08X' % n for n in range(10, 17)) + b' FFFFFFFF 00000012')
file.save()
)";

TEST(MP4Reading, ReadsWhatATaggerWrites) {
  const TemporaryFolder folder;
  // Without an edit list the tags tell what is gapless.
  const std::string path = Record(folder, "a.m4a", "-map 0 -ac 2 -c:a aac -use_editlist 0");
  RunTool("/usr/bin/python3 - " + path + " <<'END'" + kTagger + "END");
  const OpenFile file = OpenFile::Read(path);
  const Texts expected = {{"title", "T\u00eftle \u20ac"}, {"artist", "Somebody"},   {"composer", "Composer"},
                          {"genre", "Homemade"},          {"track number", "3/12"}, {"tempo", "120"},
                          {"copyright", "Nobody"}};
  EXPECT_THAT(TextsOf(file, kFileProperty_InfoDictionary), testing::IsSupersetOf(expected));
  const QLRef artwork = QLRef::Adopt(file.Get<QLDataRef>(kFileProperty_AlbumArtwork));
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(QLDataGetBytePtr(artwork)), QLDataGetLength(artwork)),
            "\x89PNG picture");
  const auto info = file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
  EXPECT_EQ(info.validFrames, 10000);
  EXPECT_EQ(info.primingFrames, 2112);
  EXPECT_EQ(info.remainderFrames, 288);
  EXPECT_THAT(
      TextsOf(file, kFileProperty_SoundCheckDictionary),
      testing::ElementsAre(Pair("sc ave perceived power coeff", "10 11"), Pair("sc max perceived power coeff", "12 13"),
                           Pair("sc max perceived power msec", "14 15"), Pair("sc peak amplitude", "16 -1"),
                           Pair("sc peak amplitude msec", "18 0")));
}

TEST(MP4Reading, RefusesFilesWithoutTheirAudio) {
  const TemporaryFolder folder;
  const std::string path = Record(folder, "a.mp4", "-map 0 -c:a aac -movflags faststart");
  const Bytes file = ReadWholeFile(path);
  const auto statusOf = [](const Bytes& bytes) {
    try {
      MemoryFile(bytes).Read();
      return OSStatus{kNoError};
    } catch (OSStatus status) {
      return status;
    }
  };
  Bytes changed = file;
  changed.insert(changed.end(), {0, 0, 0, 3, 'j', 'u', 'n', 'k', 1, 2, 3});
  EXPECT_EQ(statusOf(changed), kNoError);
  changed = file;
  changed.resize(file.size() - 100);
  EXPECT_EQ(statusOf(changed), kFileError_InvalidFile);
  const std::string video = Record(folder, "video.mp4", "-map 2 -c:v mpeg4");
  EXPECT_EQ(statusOf(ReadWholeFile(video)), kFileError_InvalidFile);
  EXPECT_THROW(OpenFile::Edit(path), OSStatus);
}

TEST(MP4Reading, DamagedFilesDoNoHarm) {
  const TemporaryFolder folder;
  ReadDamagedCopies(Record(folder, "a.m4a", "-map 0 -t 0.3 -c:a aac -movflags faststart -metadata title=Title"));
  ReadDamagedCopies(Record(folder, "a.mp4", "-map 0 -t 0.3 -c:a aac -movflags empty_moov -frag_duration 100000"));
  ReadDamagedCopies(Record(folder, "b.mp4", "-map 0 -t 0.3 -c:a ac3"), 200);
  ReadDamagedCopies(RecordLossless(folder), 100);
  ReadDamagedCopies(RecordAMR(folder), 100);
}

}  // namespace
