#include <gtest/gtest.h>

#include "file/formats/Chunks.h"
#include "platform/runtime/QLRef.h"
#include "support/AudioFiles.h"
#include "support/Files.h"
#include "utility/IeeeExtended.h"

using namespace std::string_literals;

namespace {

std::vector<UInt8> AIFFChunk(const char* id, ByteSpan data, std::optional<UInt32> size = {}) {
  return MakeChunk(/*isBigEndian=*/true, id, data, size);
}

std::vector<UInt8> Common(UInt16 bits, UInt32 frames, std::string_view compression = "") {
  ByteWriter common;
  common.Be16(2);
  common.Be32(frames);
  common.Be16(bits);
  UInt8 rate[10];
  ConvertToIeeeExtended(44100, rate);
  common.Bytes(rate);
  common.Bytes(compression.data(), compression.size());
  return AIFFChunk("COMM", common.Span());
}

std::vector<UInt8> Sound(ByteSpan audio, UInt32 offset = 0, std::optional<UInt32> size = {}) {
  ByteWriter sound;
  sound.Be32(offset);
  sound.Be32(0);
  sound.Bytes(audio);
  return AIFFChunk("SSND", sound.Span(), size);
}

MemoryFile Aiff(std::initializer_list<std::vector<UInt8>> chunks, const char* formType = "AIFF",
                std::optional<UInt32> size = {}) {
  ByteWriter container;
  container.Bytes(formType, 4);
  for (const std::vector<UInt8>& chunk : chunks) container.Bytes(chunk);
  return MemoryFile(AIFFChunk("FORM", container.Span(), size));
}

TEST(AIFFAudioFile, ReadsWhatIsThere) {
  struct Case {
    const char* what;
    MemoryFile content;
    OSStatus status;
    size_t audioStart = 0;  // in the noise
    size_t audioSize = 0;
    UInt32 flags = kBigEndianInteger;
  };
  const std::vector<UInt8> noise = NoiseBytes(1002);
  const std::vector<UInt8> audio(noise.begin(), noise.begin() + 40);
  const std::vector<UInt8> common = Common(16, 10);
  std::vector<UInt8> withoutPadding = AIFFChunk("ANNO", Characters("abcde"));
  withoutPadding.pop_back();
  std::vector<UInt8> orderAtom(22);
  orderAtom[21] = 1;
  for (Case& test : std::vector<Case>{
           {"a recording that was cut off", Aiff({common, Sound(noise, 0, 1'000'000)}), kNoError, 0, 1000},
           {"a container that was never finished", Aiff({common, Sound(noise, 0, 1008)}, "AIFF", 50), kNoError, 0,
            1000},
           {"audio data behind an offset", Aiff({common, Sound(audio, 8)}), kNoError, 8, 32},
           {"an offset behind the audio data", Aiff({common, Sound(audio, 100)}), kNoError, 0, 0},
           {"audio data before its format", Aiff({Sound(noise, 0, 2000), common}), kFileError_InvalidFile},
           {"a chunk without a pad byte", Aiff({withoutPadding, common, Sound(audio)}), kNoError, 0, 40},
           {"samples in the other byte order",
            Aiff({Common(24, 6, "in24"), AIFFChunk("wave", orderAtom), Sound(std::span(audio).first(36))}, "AIFC"),
            kNoError, 0, 36, kBigEndianInteger & ~kStreamFormat_BigEndian},
           {"no audio data", Aiff({common}), kFileError_InvalidFile},
           {"no format", Aiff({Sound(audio)}), kFileError_InvalidFile},
           {"MPEG audio", Aiff({Common(16, 10, "ms\0\x55"s), Sound(audio)}, "AIFC"), kFileError_UnsupportedDataFormat},
       }) {
    SCOPED_TRACE(test.what);
    try {
      const OpenFile file = test.content.Read();
      EXPECT_EQ(test.status, kNoError);
      EXPECT_EQ(file.ReadPackets(), std::vector(&noise[test.audioStart], &noise[test.audioStart + test.audioSize]));
      EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatFlags, test.flags);
    } catch (OSStatus status) {
      EXPECT_EQ(status, test.status);
    }
  }
}

TEST(AIFFAudioFile, RepairsARecordingThatWasCutOffWhenItIsEdited) {
  MemoryFile content = Aiff({Common(16, 0), Sound(NoiseBytes(1000), 0, 1'000'000)});
  OpenFile file = content.Edit();
  EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 9000, NoiseBytes(9000).data()), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  file = content.Read();
  EXPECT_EQ(file.ReadPackets(), NoiseBytes(1000));
  UInt32 notes = 0;
  EXPECT_EQ(AudioFileCountUserData(file, FourCC("note"), &notes), kNoError);
  EXPECT_EQ(notes, 1);
}

TEST(AIFFAudioFile, MovesAudioThatStartsAnywhereInItsChunk) {
  for (const UInt32 offset : {8, 7}) {
    SCOPED_TRACE(offset);
    MemoryFile content = Aiff({Common(16, 10), Sound(NoiseBytes(1000), offset)});
    const std::vector<UInt8> audio = content.Read().ReadPackets();
    OpenFile file = content.Edit();
    EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 9000, NoiseBytes(9000).data()), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
    EXPECT_EQ(content.Read().ReadPackets(), audio);
  }
  EXPECT_THROW(Aiff({Common(16, 10), Sound(NoiseBytes(40), 0xF0000000)}).Edit(), OSStatus);
}

TEST(AIFFAudioFile, CollectsTexts) {
  const std::vector<UInt8> tag = Characters(
      "ID3\3\0\0\0\0\0\x37"
      "TALB\0\0\0\6\0\0\0Album"
      "USLT\0\0\0\x1D\0\0\0eng\0Row, row, row your boat.\0"s);
  MemoryFile content =
      Aiff({AIFFChunk("NAME", Characters("Söng")), AIFFChunk("AUTH", Characters("Ada\0"s)),
            AIFFChunk("ANNO", Characters("First")), AIFFChunk("COMT", Characters("\0\1\0\0\0\0\0\0\0\6Second"s)),
            AIFFChunk("ID3 ", tag), Common(16, 1), Sound({})});
  const OpenFile file = content.Read();
  const std::map<std::string, std::string> info = GetInfo(file);
  EXPECT_EQ(info, (std::map<std::string, std::string>{{"title", "Söng"},
                                                      {"artist", "Ada"},
                                                      {"album", "Album"},
                                                      {"comments", "First\n\nSecond"},
                                                      {"approximate duration in seconds", "0"}}));
  const QLRef lyrics = QLRef::Adopt(file.Get<QLStringRef>(kFileProperty_Lyrics));
  EXPECT_EQ(QLStringGetLength(lyrics), 24);
}

TEST(AIFFAudioFile, KeepsMarkersLayoutsAndCookies) {
  MemoryFile content;
  OpenFile file = content.Create(kFileType_AIFC, LinearPCM(44100, 2, 16, kBigEndianInteger));
  const std::string longName(300, 'x');
  EXPECT_EQ(SetMarkers(file, {{1, 9.6, "Größe"}, {-7, 4e9, longName}, {3, -1, ""}}), kNoError);
  struct {
    AudioChannelLayout layout;
    AudioChannelDescription second;
  } layout{{kChannelLayoutTag_UseDescriptions, 0, 2, {{kChannelLabel_Right, 0, {1, 2, 3}}}},
           {kChannelLabel_Left, 0, {4, 5, 6}}};
  EXPECT_EQ(file.Set(kFileProperty_ChannelLayout, layout.layout), kFileError_BadPropertySize);
  EXPECT_EQ(file.Set(kFileProperty_ChannelLayout, layout), kNoError);
  const auto mono = AudioChannelLayout{kChannelLayoutTag_Mono, 0, 0, {}};
  EXPECT_EQ(file.Set(kFileProperty_ChannelLayout, mono), kParameterError);
  ASSERT_EQ(file.WritePackets(0, 10, NoiseBytes(40)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  file = content.Read();
  EXPECT_EQ(GetMarkers(file), (std::vector<Marker>{{1, 10, "Größe"}, {-7, 4e9, longName.substr(0, 255)}, {3, 0, "?"}}));
  const std::vector<UInt8> found = file.GetBytes(kFileProperty_ChannelLayout);
  EXPECT_EQ(found, std::vector(reinterpret_cast<UInt8*>(&layout), reinterpret_cast<UInt8*>(&layout + 1)));
  EXPECT_EQ(file.ReadPackets(), NoiseBytes(40));
}

TEST(AIFFAudioFile, GrowsWithoutTheChunksThatAnApplicationRemoved) {
  MemoryFile content;
  OpenFile file = content.Create(kFileType_AIFF, LinearPCM(44100, 2, 16, kBigEndianInteger));
  EXPECT_EQ(AudioFileRemoveUserData(file, FourCC("COMM"), 0), kNoError);
  EXPECT_EQ(file.WritePackets(0, 10, NoiseBytes(40)), kNoError);
  EXPECT_EQ(file.Close(), kNoError);
  EXPECT_THROW(content.Read(), OSStatus);
}

TEST(AIFFAudioFile, KeepsCompressedPackets) {
  const TemporaryFolder folder;
  const std::string path = folder / "bursts.aiff";
  RunTool("ffmpeg -v error -f lavfi -i sine=r=48000:d=1 -c:a ac3 -f spdif " + path + ".raw");
  const std::vector<UInt8> bursts = ReadWholeFile(path + ".raw");
  const AudioStreamBasicDescription format{48000, FourCC("cac3"), 12, 6144, 1536, 0, 1, 0, 0};
  OpenFile file = OpenFile::Create(path, kFileType_AIFF, format);
  ASSERT_EQ(file.WritePackets(0, static_cast<UInt32>(bursts.size() / 6144), bursts), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  EXPECT_EQ(RunTool("soxi -V1 -s " + path), std::to_string(bursts.size() / 4) + "\n");
  file = OpenFile::Read(path);
  const auto found = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
  EXPECT_EQ(std::memcmp(&found, &format, sizeof format), 0);
  EXPECT_EQ(file.ReadPackets(), bursts);
  EXPECT_EQ(file.Get<AudioChannelLayout>(kFileProperty_ChannelLayout).layoutTag, UInt32{kChannelLayoutTag_Mono});
  EXPECT_EQ(file.GetBytes(kFileProperty_MagicCookie).size(), 11);
}

}  // namespace
