/*
 * Checks that audio files pass between this library and ffmpeg, ffprobe, sox and libsndfile
 * without a changed byte, and that the library's own files stay readable after edits, failed
 * writes, crashes and damage. The usual path is to write NoiseBytes through an OpenFile, close it,
 * open the result again and compare the packets read with the bytes written. Tests that need
 * outside tools work on paths in a TemporaryFolder. Those that must cut, patch or limit the bytes
 * use a MemoryFile, whose contents can be copied while a file is still open on it. The Containers
 * tests run once each for WAVE, AIFF and AIFC.
 */
#include <gtest/gtest.h>

#include "support/AudioFiles.h"
#include "support/Files.h"

// Files of linear PCM and companded samples, ours and other programs'.

using namespace std::string_literals;

namespace {

// Integer formats carry the signed flag here. A row that passes kStreamFormat_Packed alone
// therefore asks for unsigned samples, which is how the tables describe 8-bit WAVE audio.
constexpr UInt32 kLittle = kStreamFormat_SignedInteger | kStreamFormat_Packed;
constexpr UInt32 kLittleFloat = kStreamFormat_Float | kStreamFormat_Packed;
constexpr UInt32 kBig = kLittle | kStreamFormat_BigEndian;
constexpr UInt32 kBigFloat = kLittleFloat | kStreamFormat_BigEndian;

// Borrows the layout of 8-bit PCM, since mu-law and A-law also take one byte a sample, and then
// replaces only the format ID. The flags stay 0 because sign and byte order mean nothing for these
// codes.
AudioStreamBasicDescription Companded(UInt32 formatID, Float64 sampleRate, UInt32 channels) {
  AudioStreamBasicDescription format = LinearPCM(sampleRate, channels, 8, 0);
  format.formatID = formatID;
  return format;
}

/// The audio data as another program finds it in the file.
std::vector<UInt8> AudioDataOf(const std::string& path) {
  // Copying the stream instead of decoding it keeps the stored bytes, byte order included, so
  // callers can compare them directly with what was written. The -y lets a second call for the
  // same path replace the earlier .raw file.
  RunTool("ffmpeg -v error -y -i " + path + " -map 0:a -c copy -f data " + path + ".raw");
  return ReadWholeFile(path + ".raw");
}

TEST(OtherPrograms, ReadOurFiles) {
  struct Case {
    OSType fileType;
    const char* extension;
    AudioStreamBasicDescription format;
    const char* codec;
  };
  const TemporaryFolder folder;
  // The length must divide evenly by the packet size of each row below, or the bytes left over
  // would make the comparisons fail. The largest packet is 6 channels of 4 bytes, and 24,000 / 24
  // gives 1,000 whole packets.
  const std::vector<UInt8> audio = NoiseBytes(24'000);
  for (const Case& test : {
           Case{kFileType_NeXT, "au", Companded(kFormatID_MuLaw, 8000, 2), "pcm_mulaw"},
           Case{kFileType_NeXT, "au", LinearPCM(44100, 1, 8, kBig), "pcm_s8"},
           Case{kFileType_NeXT, "au", LinearPCM(44100, 2, 16, kBig), "pcm_s16be"},
           Case{kFileType_NeXT, "au", LinearPCM(48000, 2, 24, kBig), "pcm_s24be"},
           Case{kFileType_NeXT, "au", LinearPCM(96000, 1, 32, kBig), "pcm_s32be"},
           Case{kFileType_NeXT, "au", LinearPCM(44100, 2, 32, kBigFloat), "pcm_f32be"},
           Case{kFileType_NeXT, "au", LinearPCM(44100, 1, 64, kBigFloat), "pcm_f64be"},
           Case{kFileType_AIFF, "aiff", LinearPCM(11025, 1, 8, kBig), "pcm_s8"},
           Case{kFileType_AIFF, "aiff", LinearPCM(44100, 2, 16, kBig), "pcm_s16be"},
           Case{kFileType_AIFF, "aiff", LinearPCM(48000, 2, 24, kBig), "pcm_s24be"},
           Case{kFileType_AIFF, "aiff", LinearPCM(192000, 6, 32, kBig), "pcm_s32be"},
           Case{kFileType_AIFC, "aifc", Companded(kFormatID_MuLaw, 8000, 2), "pcm_mulaw"},
           Case{kFileType_AIFC, "aifc", Companded(kFormatID_ALaw, 8000, 1), "pcm_alaw"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 1, 8, kStreamFormat_Packed), "pcm_u8"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 2, 16, kBig), "pcm_s16be"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 2, 24, kBig), "pcm_s24be"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 2, 32, kBig), "pcm_s32be"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 2, 32, kBigFloat), "pcm_f32be"},
           Case{kFileType_AIFC, "aifc", LinearPCM(44100, 1, 64, kBigFloat), "pcm_f64be"},
           Case{kFileType_WAVE, "wav", Companded(kFormatID_MuLaw, 8000, 2), "pcm_mulaw"},
           Case{kFileType_WAVE, "wav", Companded(kFormatID_ALaw, 8000, 1), "pcm_alaw"},
           Case{kFileType_WAVE, "wav", LinearPCM(11025, 1, 8, kStreamFormat_Packed), "pcm_u8"},
           Case{kFileType_WAVE, "wav", LinearPCM(44100, 2, 16, kLittle), "pcm_s16le"},
           Case{kFileType_WAVE, "wav", LinearPCM(48000, 2, 24, kLittle), "pcm_s24le"},
           Case{kFileType_WAVE, "wav", LinearPCM(192000, 6, 32, kLittle), "pcm_s32le"},
           Case{kFileType_WAVE, "wav", LinearPCM(44100, 2, 32, kLittleFloat), "pcm_f32le"},
           Case{kFileType_WAVE, "wav", LinearPCM(44100, 1, 64, kLittleFloat), "pcm_f64le"},
       }) {
    SCOPED_TRACE(std::string(test.extension) + " " + test.codec);
    const std::string path = folder / "ours." + test.extension;
    OpenFile file = OpenFile::Create(path, test.fileType, test.format, kNewFile_EraseExisting);
    // For 16-bit stereo this is 24,000 / 4 = 6,000 packets.
    const auto packets = static_cast<UInt32>(audio.size() / test.format.bytesPerPacket);
    ASSERT_EQ(file.WritePackets(0, packets, audio), kNoError);
    ASSERT_EQ(file.Close(), kNoError);

    // Expects one line such as "pcm_s16be,44100,2". The rate goes through int because
    // std::to_string of a double would add decimals.
    EXPECT_EQ(RunTool("ffprobe -v error -show_entries stream=codec_name,sample_rate,channels -of csv=p=0 " + path),
              std::string(test.codec) + "," + std::to_string(static_cast<int>(test.format.sampleRate)) + "," +
                  std::to_string(test.format.channelsPerFrame) + "\n");
    EXPECT_EQ(AudioDataOf(path), audio);
    // libsndfile, as floats.
    EXPECT_EQ(RunTool("sox -V1 -t sndfile " + path + " -t f32 - | wc -c"),
              std::to_string(packets * test.format.channelsPerFrame * 4) + "\n");

    const OpenFile again = OpenFile::Read(path);
    EXPECT_EQ(again.Get<SInt64>(kFileProperty_NumberPackets), packets);
    EXPECT_EQ(again.ReadPackets(), audio);
  }
}

TEST(OtherPrograms, WriteWhatWeReadAndEdit) {
  struct Case {
    const char* extension;
    const char* command;  // writes $FILE
    AudioStreamBasicDescription format;
    // The status expected when the file is opened for editing. Rows that set it describe files
    // that must still be readable but must refuse the edit.
    OSStatus edit = kNoError;
  };
  const TemporaryFolder folder;
  for (const Case& test : {
           // The 8-bit mono rows ask for 1001 samples, so their audio has an odd number of bytes
           // and the chunk needs a pad byte after it. Rows that pipe through cat keep the writer
           // from seeking back to fill in sizes in the header; the two WAVE rows of that kind can
           // be read but not edited, while the AIFF one can be edited.
           Case{"wav", "sox -n -r 8000 -c 1 -b 8 $FILE synth 1001s sine 440",
                LinearPCM(8000, 1, 8, kStreamFormat_Packed)},
           Case{"wav", "sox -n -r 44100 -c 2 -b 16 $FILE synth 0.1 sine 440", LinearPCM(44100, 2, 16, kLittle)},
           Case{"wav", "sox -n -r 48000 -c 2 -b 24 $FILE synth 0.1 sine 440", LinearPCM(48000, 2, 24, kLittle)},
           Case{"wav", "sox -n -r 48000 -c 6 -b 32 $FILE synth 0.1 sine 440", LinearPCM(48000, 6, 32, kLittle)},
           Case{"wav", "sox -n -c 1 -e float -b 32 $FILE synth 0.1 sine 440", LinearPCM(48000, 1, 32, kLittleFloat)},
           Case{"wav", "sox -n -r 8000 -c 1 -e a-law $FILE synth 0.1 sine 440", Companded(kFormatID_ALaw, 8000, 1)},
           Case{"wav", "sox -n -r 8000 -c 2 -e u-law $FILE synth 0.1 sine 440", Companded(kFormatID_MuLaw, 8000, 2)},
           Case{"wav", "ffmpeg -f lavfi -i sine=d=0.1 -c:a pcm_f64le $FILE", LinearPCM(44100, 1, 64, kLittleFloat)},
           Case{"aiff", "sox -n -r 8000 -c 1 -b 8 $FILE synth 1001s sine 440", LinearPCM(8000, 1, 8, kBig)},
           Case{"aiff", "sox -n -r 44100 -c 2 -b 16 $FILE synth 0.1 sine 440", LinearPCM(44100, 2, 16, kBig)},
           Case{"aiff", "sox -n -r 44100 -c 2 -b 24 $FILE synth 0.1 sine 440", LinearPCM(44100, 2, 24, kBig)},
           Case{"aifc", "sox -n -c 1 -e float -b 32 $FILE synth 0.1 sine 440", LinearPCM(48000, 1, 32, kBigFloat)},
           Case{"aiff", "ffmpeg -f lavfi -i sine=d=0.1 -c:a pcm_alaw $FILE", Companded(kFormatID_ALaw, 44100, 1)},
           Case{"aiff", "ffmpeg -f lavfi -i sine=d=0.1 -c:a pcm_s16le $FILE", LinearPCM(44100, 1, 16, kLittle),
                kFileError_Permissions},
           Case{"aiff", "sox -n -b 16 -t aiff - synth 0.1 sine 440 | cat > $FILE", LinearPCM(48000, 1, 16, kBig)},
           Case{"wav", "ffmpeg -f lavfi -i sine=d=0.1 -rf64 always $FILE", LinearPCM(44100, 1, 16, kLittle),
                kFileError_Permissions},
           Case{"wav", "ffmpeg -f lavfi -i sine=d=0.1 -f wav - | cat > $FILE", LinearPCM(44100, 1, 16, kLittle),
                kFileError_InvalidFile},
           Case{"wav", "sox -n -b 16 -t wav - synth 0.1 sine 440 | cat > $FILE", LinearPCM(48000, 1, 16, kLittle),
                kFileError_InvalidFile},
       }) {
    SCOPED_TRACE(test.command);
    const std::string path = folder / "theirs." + test.extension;
    // Rows share a name when they share an extension, and the ffmpeg commands here have no -y, so
    // a file left by an earlier row would stop them from writing.
    std::filesystem::remove(path);
    // The assignment needs a line of its own. As a prefix to the command it would come too late,
    // because the shell expands $FILE in the arguments before such an assignment takes effect.
    RunTool("FILE=" + path + "\n" + test.command);
    // Taken before the edit, so that the same bytes can be expected at the end, whether the edit
    // was accepted or refused.
    const std::vector<UInt8> audio = AudioDataOf(path);
    {
      // The block ends the life of this reader before the same path is opened for editing.
      const OpenFile file = OpenFile::Read(path);
      const auto format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
      // Compares the whole description at once, so a wrong flag or packet size fails as surely as
      // a wrong sample rate.
      EXPECT_EQ(std::memcmp(&format, &test.format, sizeof format), 0);
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), audio.size());
      EXPECT_EQ(file.ReadPackets(), audio);
    }

    // An odd size, so that the added chunk needs padding too.
    const std::vector<UInt8> note = NoiseBytes(5001);
    try {
      OpenFile file = OpenFile::Edit(path);
      EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, note.size(), note.data()), kNoError);
      EXPECT_EQ(file.Close(), kNoError);
      // Reached only if the file could be opened for editing, so this fails for a row that
      // expected a refusal.
      EXPECT_EQ(test.edit, kNoError);
    } catch (OSStatus status) {
      // Edit reports a refusal by throwing its status. An unexpected one fails here as well,
      // because the row then holds kNoError.
      EXPECT_EQ(status, test.edit);
    }
    EXPECT_EQ(AudioDataOf(path), audio);
  }
}

TEST(OtherPrograms, WriteTagsThatWeRead) {
  const TemporaryFolder folder;
  const std::map<std::string, std::string> all = {{"title", "Song"},        {"artist", "Ada"},   {"genre", "Folk"},
                                                  {"comments", "Odd text"}, {"copyright", "No"}, {"album", "Album"}};
  struct Case {
    const char* extension;
    const char* options;
    std::vector<const char*> keys;
  };
  // Each row lists just the tags to look for in that kind of file. The command writes all six each
  // time, but a plain AIFF row, for example, expects no artist, genre or album.
  for (const Case& test : {
           Case{"wav", "", {"title", "artist", "genre", "comments", "copyright"}},
           Case{"aiff", "", {"title", "comments", "copyright"}},
           Case{"aiff", "-write_id3v2 1", {"title", "artist", "genre", "album", "copyright"}},
       }) {
    SCOPED_TRACE(std::string(test.extension) + test.options);
    const std::string path = folder / "tagged." + test.extension;
    RunTool(
        "ffmpeg -v error -y -f lavfi -i sine=d=0.1 -metadata title=Song -metadata artist=Ada -metadata genre=Folk "
        "-metadata comment='Odd text' -metadata copyright=No -metadata album=Album " +
        std::string(test.options) + " " + path);
    std::map<std::string, std::string> info = GetInfo(OpenFile::Read(path));
    // Indexing adds an empty string for a tag that was not found, so a missing tag shows up as a
    // mismatch and the remaining keys are still checked.
    for (const char* key : test.keys) EXPECT_EQ(info[key], all.at(key)) << key;
  }
}

TEST(NewFiles, LeaveTheOldOneWhenTheyCannotHoldTheFormat) {
  struct Case {
    const char* what;
    OSType fileType;
    AudioStreamBasicDescription format;
  };
  // The rows written out in full give bytes per packet, frames per packet, bytes per frame,
  // channels and bits in that order. "4, 1, 4, 1, 24" is thus one channel whose 24-bit samples
  // each sit in 4 bytes.
  for (const Case& test : {
           Case{"compressed frames", kFileType_WAVE, {44100, kFormatID_MP3, 0, 0, 1152, 0, 2, 0, 0}},
           Case{"the other byte order", kFileType_WAVE, LinearPCM(44100, 2, 16, kBig)},
           Case{"more channels than the header can count", kFileType_WAVE, LinearPCM(44100, 70'000, 8, kLittle)},
           Case{"samples with padding", kFileType_WAVE, {44100, kFormatID_LinearPCM, kLittle, 4, 1, 4, 1, 24, 0}},
           Case{"the other byte order", kFileType_AIFF, LinearPCM(44100, 2, 16, kLittle)},
           Case{"the other byte order", kFileType_AIFC, LinearPCM(44100, 2, 16, kLittle)},
           Case{"floating point", kFileType_AIFF, LinearPCM(44100, 2, 32, kBigFloat)},
           Case{"unsigned samples", kFileType_AIFC, LinearPCM(44100, 2, 16, kBig & ~kStreamFormat_SignedInteger)},
           Case{"samples with padding", kFileType_AIFC, {44100, kFormatID_LinearPCM, kBig, 4, 1, 4, 1, 24, 0}},
       }) {
    SCOPED_TRACE(test.what);
    // The ten bytes stand for an older file. Create has to reject the format before it erases or
    // writes anything, and the comparison below relies on NoiseBytes giving the same bytes for the
    // same length.
    MemoryFile file(NoiseBytes(10));
    EXPECT_THROW(file.Create(test.fileType, test.format), OSStatus);
    EXPECT_EQ(file.bytes, NoiseBytes(10));
  }
}

TEST(Chunks, AreThoseThatTheFileHas) {
  const std::vector<UInt8> audio = NoiseBytes(400);
  struct Case {
    OSType fileType;
    AudioStreamBasicDescription format;
    std::vector<UInt8> layoutChunk;  // only the start of it
  };
  // Each chunk start claims 0xFF000000 bytes of content, in the byte order and size width of its
  // container, but only two bytes follow. The reader must not count such a chunk, nor let it
  // disturb the audio before it.
  for (const Case& test : {
           Case{kFileType_HVF, LinearPCM(44100, 2, 16, kBig), {'c', 'h', 'a', 'n', 0, 0, 0, 0, 0xFF, 0, 0, 0, 0, 0}},
           Case{kFileType_AIFF, LinearPCM(44100, 2, 16, kBig), {'C', 'H', 'A', 'N', 0xFF, 0, 0, 0, 0, 0}},
           Case{kFileType_WAVE, LinearPCM(44100, 2, 16, kLittle), {'c', 'u', 'e', ' ', 0, 0, 0, 0xFF, 0, 0}},
       }) {
    SCOPED_TRACE(HvX4CCString(static_cast<SInt32>(test.fileType)).get());
    MemoryFile content;
    OpenFile file = content.Create(test.fileType, test.format, kNewFile_NoPageAlignment);
    ASSERT_EQ(file.WritePackets(0, 100, audio), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
    content.bytes.insert(content.bytes.end(), test.layoutChunk.begin(), test.layoutChunk.end());
    // Overwrites the overall size that follows the first four characters of AIFF and WAVE files,
    // so the file claims 0x7F7F7F7F bytes. Equal bytes give the same number in either byte order.
    // For kFileType_HVF the count is 0 and nothing changes.
    std::fill_n(content.bytes.begin() + 4, test.fileType == kFileType_HVF ? 0 : 4, 0x7F);

    file = content.ReadToTheEnd();
    // Starts at 1 so that the 0 expected below must have been stored by the call.
    UInt32 count = 1;
    EXPECT_EQ(AudioFileCountUserData(file, LoadBig<UInt32>(test.layoutChunk.data()), &count), kNoError);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(file.ReadPackets(), audio);
  }
}

// The parameter of the Containers tests. The formats must keep 4-byte packets, because the tests
// have fixed numbers in them, such as 5,000 packets for 20,000 bytes.
struct FileKind {
  OSType fileType;
  AudioStreamBasicDescription format;
};
class Containers : public testing::TestWithParam<FileKind> {};
INSTANTIATE_TEST_SUITE_P(, Containers,
                         testing::Values(FileKind{kFileType_WAVE, LinearPCM(44100, 2, 16, kLittle)},
                                         FileKind{kFileType_AIFF, LinearPCM(44100, 2, 16, kBig)},
                                         FileKind{kFileType_AIFC, LinearPCM(44100, 2, 16, kBig)}));

TEST_P(Containers, CanBeEditedBehindATag) {
  for (const UInt8 oddByte : {0, 1}) {
    SCOPED_TRACE(oddByte);
    std::vector<UInt8> audio = NoiseBytes(20'000);
    MemoryFile content;
    OpenFile file = content.Create(GetParam().fileType, GetParam().format);
    ASSERT_EQ(file.WritePackets(0, 5000, audio), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
    std::vector<UInt8> tag{'I', 'D', '3', 3, 0, 0, 0, 0, 7, oddByte};
    // An ID3 size has seven bits in each byte, so the bytes 7 and oddByte mean 7 * 128 + oddByte,
    // or 896 and 897. With its 10-byte header the tag takes 906 or 907 bytes, which puts the
    // container at an even or an odd position.
    tag.resize(tag.size() + 7 * 128 + oddByte, 1);
    content.bytes.insert(content.bytes.begin(), tag.begin(), tag.end());

    const std::vector<Marker> markers = {{1, 9, "one"}, {2, 20, "two"}};
    file = content.Edit();
    EXPECT_EQ(SetMarkers(file, markers), kNoError);
    EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 6000, audio.data()), kNoError);
    EXPECT_EQ(file.WritePackets(5000, 1000, std::span(audio).first(4000)), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
    audio.insert(audio.end(), audio.begin(), audio.begin() + 4000);

    file = content.Read();
    EXPECT_EQ(file.ReadPackets(), audio);
    EXPECT_EQ(GetMarkers(file), markers);
    // Audio starts on a 4,096-byte boundary counted from the start of the whole file, tag
    // included. Behind a tag of 907 bytes it lies one byte earlier, at 4,095 for instance, since
    // its distance from the start of the container must stay even: 4,095 - 907 = 3,188.
    EXPECT_EQ((file.Get<SInt64>(kFileProperty_DataOffset) + oddByte) % 4096, 0);
    EXPECT_TRUE(std::equal(tag.begin(), tag.end(), content.bytes.begin()));
  }
}

TEST_P(Containers, KeepTheAudioOfAProgramThatCrashed) {
  for (const UInt32 flags : {0, int{kNewFile_NoPageAlignment}}) {
    MemoryFile content;
    const OpenFile file = content.Create(GetParam().fileType, GetParam().format, flags);
    // The bytes must form a readable, empty file as soon as Create returns. The file is never
    // closed in this loop, so each copy of the bytes shows what a crash at that moment would
    // leave.
    EXPECT_EQ(MemoryFile(content.bytes).Read().ReadPackets().size(), 0);
    ASSERT_EQ(file.WritePackets(0, 5000, NoiseBytes(20'000)), kNoError);
    // Without the last byte 19,999 remain, and 19,999 / 4 leaves 4,999 whole packets. The broken
    // one must not be counted.
    MemoryFile left(content.bytes);
    left.bytes.pop_back();
    EXPECT_EQ(left.Read().Get<SInt64>(kFileProperty_NumberPackets), 4999);

    // Starts again from all the bytes, to show that a file never closed can also be extended:
    // packet 5000 must land right behind the old audio.
    left.bytes = content.bytes;
    OpenFile again = left.Edit();
    EXPECT_EQ(again.WritePackets(5000, 1, std::vector<UInt8>{1, 2, 3, 4}), kNoError);
    EXPECT_EQ(again.Close(), kNoError);
    std::vector<UInt8> audio = NoiseBytes(20'000);
    audio.insert(audio.end(), {1, 2, 3, 4});
    EXPECT_EQ(left.Read().ReadPackets(), audio);
  }
}

TEST_P(Containers, StayWholeWhereverAWriteBreaksOff) {
  const std::vector<UInt8> audio = NoiseBytes(20'000);
  const std::vector<Marker> before = {{1, 9, "one"}, {2, 20, "two"}};
  const std::vector<Marker> after = {{2, 21, "two and a half"}, {1, 8, std::string(200, 'x')}};
  MemoryFile original;
  OpenFile file = original.Create(GetParam().fileType, GetParam().format, kNewFile_NoPageAlignment);
  ASSERT_EQ(file.WritePackets(0, 5000, audio), kNoError);
  ASSERT_EQ(SetMarkers(file, before), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  bool hasFailed = true;
  // Each round allows one more write than the last before failure sets in, so the break comes at
  // each write in turn. The loop ends with the first round in which nothing fails.
  for (int goodWrites = 0; hasFailed; ++goodWrites) {
    SCOPED_TRACE(goodWrites);
    MemoryFile content(original.bytes);
    file = content.Edit();
    // Set after Edit, so that only the changes and the closing count against the limit.
    content.writesBeforeFailure = goodWrites;
    const OSStatus marked = SetMarkers(file, after);
    const OSStatus arranged = file.Set(kFileProperty_ChannelLayout, AudioChannelLayout{kChannelLayoutTag_Stereo});
    AudioStreamBasicDescription slower = GetParam().format;
    slower.sampleRate = 22050;
    const OSStatus slowed = file.Set(kFileProperty_DataFormat, slower);
    // Any status other than kNoError is nonzero and asks for another round. Close is then repeated
    // until it succeeds, so what is read below is a properly finished file, not one left by a
    // crash.
    hasFailed = marked || arranged || slowed;
    while (file.Close() != kNoError) hasFailed = true;

    file = content.Read();
    EXPECT_EQ(file.ReadPackets(), audio);
    const std::vector<Marker> markers = GetMarkers(file);
    // After a failure either the old or the new markers may be found, and both sets have two.
    // After a success they must be exactly the new ones.
    EXPECT_TRUE(marked ? markers.size() == 2 : markers == after);
    EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).sampleRate, slowed ? 44100 : 22050);
  }
}

TEST_P(Containers, CanBeReadWhenAWriteFailsAndTheProgramThenCrashes) {
  const std::vector<UInt8> audio = NoiseBytes(400);
  MemoryFile original;
  OpenFile file = original.Create(GetParam().fileType, GetParam().format, kNewFile_NoPageAlignment);
  ASSERT_EQ(file.WritePackets(0, 100, audio), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  bool hasFailed = true;
  for (int goodWrites = 0; hasFailed; ++goodWrites) {
    SCOPED_TRACE(goodWrites);
    MemoryFile content(original.bytes);
    const OpenFile edited = content.Edit();
    content.writesBeforeFailure = goodWrites;
    hasFailed = AudioFileSetUserData(edited, FourCC("note"), 0, 6, "A note") != kNoError;
    // Reads a copy taken while the edit is still open, so Close has had no chance to put anything
    // right.
    EXPECT_EQ(MemoryFile(content.bytes).Read().ReadPackets(), audio);
  }
}

TEST_P(Containers, StayAsTheyAreWhenTheDiskHasNoRoomToMoveTheAudio) {
  const std::vector<UInt8> audio = NoiseBytes(20'000);
  MemoryFile content;
  OpenFile file = content.Create(GetParam().fileType, GetParam().format, kNewFile_NoPageAlignment);
  ASSERT_EQ(file.WritePackets(0, 5000, audio), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  const std::vector<UInt8> before = content.bytes;

  file = content.Edit();
  // Room for the 6,000 bytes of the note and a chunk header of 8, yet the request must still fail,
  // because the audio cannot be moved within what is left.
  content.capacity = before.size() + 6100;
  EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 6000, audio.data()), kFileError_Position);
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsOptimized), 1u) << "audio can still be added";
  ASSERT_EQ(file.Close(), kNoError);
  // Compared after Close, so neither the failed call nor the closing may leave a trace, not even
  // extra length at the end.
  EXPECT_EQ(content.bytes, before);
}

TEST_P(Containers, SurviveDamage) {
  const TemporaryFolder folder;
  const std::string path = folder / "good";
  OpenFile file = OpenFile::Create(path, GetParam().fileType, GetParam().format, kNewFile_NoPageAlignment);
  ASSERT_EQ(SetMarkers(file, {{1, 9, "one"}, {2, 20, "two"}}), kNoError);
  ASSERT_EQ(file.Set(kFileProperty_ChannelLayout, AudioChannelLayout{kChannelLayoutTag_Stereo}), kNoError);
  // The s suffix keeps the zero bytes inside the literals, where a plain C string would end at the
  // first. The sizes within are consistent: in the ID3 data, 0x10 covers a 10-byte frame header
  // and 6 bytes of content, a zero and "Album". The chunks thus start out well formed, and the
  // damage comes later.
  for (const auto& [id, data] :
       {std::pair{FourCC("COMT"), "\0\1\0\0\0\0\0\0\0\6Second"s}, std::pair{FourCC("LIST"), "INFOINAM\5\0\0\0Song\0"s},
        std::pair{FourCC("ID3 "), "ID3\3\0\0\0\0\0\x10TALB\0\0\0\6\0\0\0Album"s}}) {
    ASSERT_EQ(AudioFileSetUserData(file, id, 1, static_cast<UInt32>(data.size()), data.data()), kNoError);
  }
  ASSERT_EQ(file.WritePackets(0, 100, NoiseBytes(400)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  ReadDamagedCopies(path);
}

TEST_P(Containers, EndBeforeTheirSizesDo) {
  constexpr SInt64 kLimit = 0xFFFFFFFF;
  const TemporaryFolder folder;
  const std::string path = folder / "large";
  OpenFile file = OpenFile::Create(path, GetParam().fileType, GetParam().format);
  // The file is full of holes and takes no room.
  const SInt64 last = kLimit / 4096 * 4096 - 4096;
  const std::vector<UInt8> packet = {1, 2, 3, 4};
  const auto write = [&](SInt64 start) {
    // Set anew for each call, because the function takes the count through a pointer.
    UInt32 count = 4;
    return AudioFileWriteBytes(file, true, start, &count, packet.data());
  };
  EXPECT_EQ(write(last), kNoError);
  // With audio that begins at byte 4,096, this packet would end at 4,294,967,300, just past
  // kLimit. The one before ends 4,096 bytes lower and fits, but leaves too little room for the
  // 10,000-byte note.
  EXPECT_EQ(write(last + 4096), kFileError_TooBig);
  const std::vector<UInt8> note(10'000);
  EXPECT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 10'000, note.data()), kFileError_TooBig);
  ASSERT_EQ(file.Close(), kNoError);

  file = OpenFile::Read(path);
  // The refused packet and note must not have changed the length of the audio.
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), last + 4);
  std::vector<UInt8> found(4);
  UInt32 bytes = 4, packets = 1;
  EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, nullptr, last / 4, &packets, found.data()), kNoError);
  EXPECT_EQ(found, packet);
}

}  // namespace
