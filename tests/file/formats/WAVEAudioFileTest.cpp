#include <gtest/gtest.h>

#include <algorithm>

#include "file/formats/Chunks.h"
#include "support/AudioFiles.h"
#include "support/Files.h"

using namespace std::string_literals;

namespace {

std::vector<UInt8> WAVEChunk(const char* id, ByteSpan data, std::optional<UInt32> size = {}) {
  return MakeChunk(/*isBigEndian=*/false, id, data, size);
}

std::vector<UInt8> Format(UInt16 tag, UInt32 sampleRate, UInt16 channels, UInt16 bits, ByteSpan more = {}) {
  ByteWriter format;
  format.Le16(tag);
  format.Le16(channels);
  format.Le32(sampleRate);
  format.Le32(0);
  format.Le16(static_cast<UInt16>(channels * bits / 8));
  format.Le16(bits);
  format.Bytes(more);
  return WAVEChunk("fmt ", format.Span());
}

MemoryFile Wave(std::initializer_list<std::vector<UInt8>> chunks, const char* container = "RIFF") {
  ByteWriter file;
  file.Bytes(container, 4);
  file.Le32(0);
  file.Bytes("WAVE", 4);
  for (const std::vector<UInt8>& chunk : chunks) file.Bytes(chunk);
  return MemoryFile(file.Release());
}

TEST(WAVEAudioFile, ReadsWhatIsThere) {
  const std::vector<UInt8> stereo = Format(1, 44100, 2, 16);
  ByteWriter sizes;
  sizes.Le64(0);
  sizes.Le64(UINT64_MAX);
  sizes.Zeros(12);
  struct Case {
    const char* what;
    MemoryFile content;
    OSStatus status;
    SInt64 bytes = 0;
    Float64 sampleRate = 44100;
  };
  for (Case& test : std::vector<Case>{
           {"a recording that was cut off", Wave({stereo, WAVEChunk("data", NoiseBytes(1002), 1'000'000)}), kNoError,
            1000},
           {"one with packets of 6 bytes",
            Wave({Format(1, 44100, 2, 24), WAVEChunk("data", NoiseBytes(1003), 1'000'000)}), kNoError, 1002},
           {"one whose recorder told no sizes", Wave({stereo, WAVEChunk("data", NoiseBytes(1002), 0)}), kNoError, 1000},
           {"one whose format comes last", Wave({WAVEChunk("data", NoiseBytes(40)), stereo}), kNoError, 40},
           {"a large file with an endless size",
            Wave({WAVEChunk("ds64", sizes.Span()), stereo, WAVEChunk("data", NoiseBytes(40))}, "RF64"), kNoError, 40},
           {"a rate with its sign spread", Wave({Format(1, 0xFFFFAC44, 2, 16), WAVEChunk("data", NoiseBytes(40))}),
            kNoError, 40},
           {"a chunk behind the audio data that was cut off",
            Wave({stereo, WAVEChunk("data", NoiseBytes(40)), WAVEChunk("LIST", NoiseBytes(4), 90)}), kNoError, 40},
           {"no audio data", Wave({stereo}), kFileError_InvalidFile},
           {"no format", Wave({WAVEChunk("data", NoiseBytes(40))}), kFileError_InvalidFile},
           {"an unknown format", Wave({Format(0x161, 44100, 2, 16), WAVEChunk("data", NoiseBytes(40))}),
            kFileError_UnsupportedDataFormat},
           {"an unknown kind of extension", Wave({Format(0xFFFE, 44100, 2, 16, NoiseBytes(24)), WAVEChunk("data", {})}),
            kFileError_UnsupportedDataFormat},
           {"MPEG audio without frames", Wave({Format(0x55, 44100, 2, 0), WAVEChunk("data", NoiseBytes(40))}),
            kFileError_InvalidFile},
       }) {
    SCOPED_TRACE(test.what);
    try {
      const OpenFile file = test.content.Read();
      EXPECT_EQ(test.status, kNoError);
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), test.bytes);
      EXPECT_EQ(file.ReadPackets().size(), test.bytes);
      EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).sampleRate, 44100);
    } catch (OSStatus status) {
      EXPECT_EQ(status, test.status);
    }
  }
}

TEST(WAVEAudioFile, DoesNotEditWhatItCouldDamage) {
  const std::vector<UInt8> format = Format(1, 44100, 2, 16);
  MemoryFile growing = Wave({format, WAVEChunk("data", NoiseBytes(40), 50)});
  MemoryFile large = Wave({WAVEChunk("ds64", NoiseBytes(28)), format, WAVEChunk("data", NoiseBytes(40))}, "RF64");
  EXPECT_THROW(growing.Edit(), OSStatus);
  EXPECT_THROW(large.Edit(), OSStatus);
}

TEST(WAVEAudioFile, AppendsToRecordingsWithoutSizes) {
  const std::vector<UInt8> audio = NoiseBytes(400);
  MemoryFile content = Wave({Format(1, 44100, 2, 16), WAVEChunk("data", std::span(audio).first(360), 0)});
  OpenFile file = content.Edit();
  EXPECT_EQ(file.WritePackets(90, 10, std::span(audio).last(40)), kNoError);
  EXPECT_EQ(file.Close(), kNoError);
  EXPECT_EQ(content.Read().ReadPackets(), audio);
}

TEST(WAVEAudioFile, KeepsMarkersAndOtherTexts) {
  const std::vector<UInt8> audio = NoiseBytes(40);
  MemoryFile content = Wave({Format(1, 44100, 2, 16), WAVEChunk("data", audio),
                             WAVEChunk("LIST", Characters("adtlltxt\3\0\0\0abc\0labl\7\0\0\0\1\0\0\0old"s)),
                             // The writer did not pad the first text.
                             WAVEChunk("LIST", Characters("INFOIART\3\0\0\0AbaINAM\5\0\0\0S\xF6ng\0"s))});
  const std::vector<Marker> markers = {{1, 9, "nový"}, {-7, 3, ""}, {3, 0, "Größe"}, {4, 5, "新"}};
  {
    OpenFile file = content.Edit();
    EXPECT_TRUE(GetMarkers(file).empty());
    EXPECT_EQ(SetMarkers(file, markers), kNoError);
    EXPECT_EQ(file.Close(), kNoError);
  }
  const OpenFile file = content.Read();
  EXPECT_EQ(GetMarkers(file), markers);
  EXPECT_EQ(GetInfo(file), (std::map<std::string, std::string>{
                               {"approximate duration in seconds", "0"}, {"artist", "Aba"}, {"title", "Söng"}}));
  EXPECT_EQ(file.ReadPackets(), audio);
  EXPECT_NE(std::ranges::search(content.bytes, "ltxt\3\0\0\0abc"s).size(), 0);

  AudioFileMarkerList roomForOne;
  UInt32 size = sizeof roomForOne;
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_MarkerList, &size, &roomForOne), kNoError);
  EXPECT_EQ(roomForOne.numberMarkers, 1);
  QLRelease(roomForOne.markers[0].name);
}

TEST(WAVEAudioFile, FindsTextsOfCarelessWriters) {
  const std::string longText(65, 'a');
  for (const auto& [what, list, title] : {
           std::tuple{"any pad byte", "INFOIART\3\0\0\0Abax"s + "INAM\5\0\0\0S\xF6ng\0x"s, "Söng"s},
           std::tuple{"no pad byte and a size that looks like a letter",
                      "INFOIART\3\0\0\0Aba"s + "INAM\x41\0\0\0"s + longText, longText},
           std::tuple{"UTF-8", "INFOIART\3\0\0\0Aba\0"s + "INAM\5\0\0\0Söng"s, "Söng"s},
           std::tuple{"a byte without a character", "INFOIART\3\0\0\0Aba\0"s + "INAM\4\0\0\0\x81\x80!\0"s, "\uFFFD€!"s},
       }) {
    SCOPED_TRACE(what);
    MemoryFile content =
        Wave({Format(1, 44100, 2, 16), WAVEChunk("data", NoiseBytes(40)), WAVEChunk("LIST", Characters(list))});
    const std::map<std::string, std::string> info = GetInfo(content.Read());
    EXPECT_EQ(info.at("artist"), "Aba");
    EXPECT_EQ(info.contains("title") ? info.at("title") : "", title);
  }
}

TEST(WAVEAudioFile, TellsOtherProgramsTheSpeakers) {
  const TemporaryFolder folder;
  const std::string path = folder / "surround.wav";
  OpenFile file = OpenFile::Create(path, kFileType_WAVE, LinearPCM(48000, 6, 16, kLittleEndianInteger));
  ASSERT_EQ(file.WritePackets(0, 100, NoiseBytes(1200)), kNoError);
  AudioChannelLayout layout{kChannelLayoutTag_Stereo, 0, 0, {}};
  EXPECT_EQ(file.Set(kFileProperty_ChannelLayout, layout), kParameterError);
  layout = {kChannelLayoutTag_UseBitmap, 0x3F, 0, {}};
  EXPECT_EQ(file.Set(kFileProperty_ChannelLayout, layout), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(RunTool("ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 " + path), "5.1\n");
  const OpenFile again = OpenFile::Read(path);
  EXPECT_EQ(again.Get<AudioChannelLayout>(kFileProperty_ChannelLayout).channelBitmap, 0x3F);
  EXPECT_EQ(again.ReadPackets(), NoiseBytes(1200));
}

TEST(WAVEAudioFile, FindsCompressedAudio) {
  struct Case {
    const char* command;
    UInt32 formatID;
    UInt32 packetSize;
    size_t cookieSize;
  };
  const TemporaryFolder folder;
  const std::string path = folder / "compressed.wav";
  for (const Case& test : {
           Case{"ffmpeg -v error -y -f lavfi -i sine=r=48000:d=2 -c:a libmp3lame -b:a 128k -write_xing 0 $FILE\n"
                "ffmpeg -v error -y -i $FILE -map 0:a -c copy -f data $FILE.raw",
                kFormatID_MP3, 384, 0},
           Case{"ffmpeg -v error -y -f lavfi -i sine=r=48000:d=1 -ac 2 -c:a ac3 -f spdif $FILE.raw\n"
                "sox -r 48000 -c 2 -b 16 -e signed -t raw $FILE.raw $FILE",
                FourCC("cac3"), 6144, 11},
       }) {
    SCOPED_TRACE(test.command);
    RunTool("FILE=" + path + "\n" + test.command);
    const OpenFile file = OpenFile::Read(path);
    const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    EXPECT_EQ(format.formatID, test.formatID);
    EXPECT_EQ(format.sampleRate, 48000);
    EXPECT_EQ(format.bytesPerPacket, test.packetSize);
    EXPECT_EQ(file.ReadPackets(), ReadWholeFile(path + ".raw"));
    if (test.cookieSize) {
      EXPECT_EQ(file.GetBytes(kFileProperty_MagicCookie).size(), test.cookieSize);
    }
  }
}

}  // namespace
