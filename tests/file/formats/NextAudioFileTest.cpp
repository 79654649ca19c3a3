#include <gtest/gtest.h>

#include "file/formats/Chunks.h"
#include "support/AudioFiles.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

constexpr UInt32 kBigEndianFloat = kStreamFormat_Float | kStreamFormat_BigEndian | kStreamFormat_Packed;

std::vector<UInt8> Header(UInt32 dataLocation, UInt32 dataSize, UInt32 encoding, UInt32 rate, UInt32 channels,
                          size_t fileSize) {
  ByteWriter header;
  header.Bytes(".snd", 4);
  for (const UInt32 field : {dataLocation, dataSize, encoding, rate, channels, 0u}) header.Be32(field);
  std::vector<UInt8> file = header.Release();
  file.resize(fileSize);
  return file;
}

TEST(NextAudioFile, RefusesFormatsThatItCannotTell) {
  const TemporaryFolder folder;
  for (const auto& format : {
           LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed),
           LinearPCM(44100, 2, 12, kBigEndianInteger),
           LinearPCM(44100, 2, 8, kStreamFormat_Packed),
           LinearPCM(44100, 2, 16, kBigEndianFloat),
           AudioStreamBasicDescription{44100, kFormatID_LinearPCM, kBigEndianInteger, 4, 1, 4, 1, 24, 0},
           AudioStreamBasicDescription{44100, kFormatID_ALaw, 0, 1, 1, 1, 1, 8, 0},
       }) {
    try {
      OpenFile::Create(folder / "new.au", kFileType_NeXT, format);
      FAIL();
    } catch (OSStatus status) {
      EXPECT_EQ(status, kFileError_UnsupportedDataFormat);
    }
  }
  EXPECT_FALSE(std::filesystem::exists(folder / "new.au"));
}

TEST(NextAudioFile, ReadsHeadersOfManyWriters) {
  struct Case {
    const char* what;
    std::vector<UInt8> content;
    OSStatus status;
    Float64 sampleRate = 0;
    SInt64 bytes = 0;
    SInt64 packets = 0;
  };
  for (const Case& test : {
           Case{"plain", Header(28, 16000, 3, 8000, 1, 16028), kNoError, 8000, 16000, 8000},
           Case{"a rate with its sign spread", Header(28, 4, 3, 0xFFFFAC44, 1, 32), kNoError, 44100, 4, 2},
           Case{"data up to the end", Header(32, 0xFFFFFFFF, 2, 8000, 1, 1024), kNoError, 8000, 992, 992},
           Case{"no size but data", Header(28, 0, 2, 8000, 1, 1024), kNoError, 8000, 996, 996},
           Case{"neither size nor data", Header(28, 0, 2, 8000, 1, 28), kNoError, 8000},
           Case{"an unknown encoding", Header(28, 4, 23, 8000, 1, 32), kFileError_UnsupportedDataFormat},
           Case{"data up to the end, but starting behind it", Header(2000, 0xFFFFFFFF, 2, 8000, 1, 1024),
                kFileError_InvalidFile},
           Case{"a part of a header", Header(28, 4, 3, 8000, 1, 27), kFileError_InvalidFile},
       }) {
    SCOPED_TRACE(test.what);
    MemoryFile content(test.content);
    try {
      const OpenFile file = content.Read();
      EXPECT_EQ(test.status, kNoError);
      EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).sampleRate, test.sampleRate);
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), test.bytes);
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), test.packets);
    } catch (OSStatus status) {
      EXPECT_EQ(status, test.status);
    }
  }
}

TEST(NextAudioFile, RefusesToGrowBeyondWhatItsHeaderCanTell) {
  const TemporaryFolder folder;
  OpenFile file = OpenFile::Create(folder / "a.au", kFileType_NeXT, LinearPCM(44100, 1, 8, kBigEndianInteger));
  const std::vector<UInt8> audio = NoiseBytes(100);
  ASSERT_EQ(file.WritePackets(0, 100, audio), kNoError);
  UInt32 count = 100;
  EXPECT_EQ(AudioFileWriteBytes(file, true, SInt64{0xFFFFFFFF} - 100, &count, audio.data()), kFileError_TooBig);
  EXPECT_EQ(count, 0u);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(std::filesystem::file_size(folder / "a.au"), 128u);
}

TEST(NextAudioFile, EndsWhereTheFileDoesWhenItIsEdited) {
  MemoryFile content(Header(28, 1'000'000, 2, 8000, 1, 1024));
  OpenFile file = content.Edit();
  ASSERT_EQ(file.WritePackets(996, 4, NoiseBytes(4)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(content.bytes.size(), 1028);
  EXPECT_THROW(MemoryFile(Header(2000, 4, 2, 8000, 1, 1024)).Edit(), OSStatus);
}

TEST(NextAudioFile, KeepsTheAudioOfAProgramThatCrashed) {
  MemoryFile content;
  OpenFile file = content.Create(kFileType_NeXT, LinearPCM(44100, 2, 16, kBigEndianInteger));
  const std::vector<UInt8> audio = NoiseBytes(400);
  ASSERT_EQ(file.WritePackets(0, 90, audio), kNoError);
  MemoryFile left(content.bytes);
  OpenFile again = left.Edit();
  EXPECT_EQ(again.WritePackets(90, 10, std::span(audio).last(40)), kNoError);
  EXPECT_EQ(again.Close(), kNoError);
  EXPECT_EQ(left.Read().ReadPackets(), audio);
}

TEST(NextAudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  const std::string path = folder / "good.au";
  OpenFile file = OpenFile::Create(path, kFileType_NeXT, LinearPCM(44100, 2, 16, kBigEndianInteger));
  ASSERT_EQ(file.WritePackets(0, 100, NoiseBytes(400)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  ReadDamagedCopies(path);
}

}  // namespace
