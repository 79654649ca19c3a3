/*
 * Checks HVF files byte by byte and through the audio file calls, mostly on disks in memory that
 * can run full or break off. The random test keeps a Content beside the file, applies the same
 * edits to both and compares them after every step, also on a copy of the disk as a crash would
 * leave it. Other tests assemble files from raw chunks; offsets in them follow from a file header
 * of 8 bytes, chunk headers of 12 and a description of 32. The rest covers frame counts, metadata,
 * room before the audio and refused calls.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "file/formats/Chunks.h"
#include "file/formats/FrameFiles.h"
#include "file/mp4/Recordings.h"
#include "utility/ByteWriter.h"

namespace {

// Packets vary in bytes but have 1024 frames each.
constexpr AudioStreamBasicDescription kAAC{44100, kFormatID_AAC, 0, 0, 1024, 0, 2, 0, 0};
/// Packets that vary in frames, too.
constexpr AudioStreamBasicDescription kSpeech{16000, FourCC("test"), 0, 0, 0, 0, 1, 0, 0};

/// What an application knows to be in a file.
struct Content {
  std::vector<std::vector<UInt8>> packets;
  std::vector<UInt32> frames;  // of each packet, where they vary
  std::map<OSType, std::vector<UInt8>> userData;

  // Both lists are read with the same index, so they must keep the same length.
  void KeepPackets(size_t count) {
    packets.resize(count);
    frames.resize(count);
  }
};

OSStatus Append(AudioFileID file, Content& content, const std::vector<std::vector<UInt8>>& packets,
                const std::vector<UInt32>& frames) {
  // The descriptions point into one buffer with gaps. Three packets of 10 bytes start at 0, 10 and
  // 25, so the call has to follow the descriptions and cannot take the buffer as one block.
  std::vector<UInt8> buffer;
  std::vector<AudioStreamPacketDescription> descriptions;
  for (size_t i = 0; i < packets.size(); ++i) {
    // Every third is not next to the one before it.
    buffer.resize(buffer.size() + (i % 3 == 2 ? 5 : 0));
    descriptions.push_back({static_cast<SInt64>(buffer.size()), frames[i], static_cast<UInt32>(packets[i].size())});
    buffer.insert(buffer.end(), packets[i].begin(), packets[i].end());
  }
  // The extra byte keeps the buffer from being empty when all the packets are.
  buffer.push_back(0);
  auto count = static_cast<UInt32>(packets.size());
  const OSStatus status = AudioFileWritePackets(file, true, static_cast<UInt32>(buffer.size()), descriptions.data(),
                                                static_cast<SInt64>(content.packets.size()), &count, buffer.data());
  // Success must mean all packets. After a failure count tells how many were written, and content
  // takes over only those, so that it still matches the file.
  EXPECT_EQ(status == kNoError, count == packets.size());
  content.packets.insert(content.packets.end(), packets.begin(), packets.begin() + count);
  content.frames.insert(content.frames.end(), frames.begin(), frames.begin() + count);
  return status;
}

std::vector<UInt8> ReadUserData(AudioFileID file, OSType id) {
  UInt32 size = 0;
  // A missing chunk and an empty one both give an empty result.
  if (AudioFileGetUserDataSize(file, id, 0, &size) != kNoError || size == 0) return {};
  std::vector<UInt8> data(size);
  EXPECT_EQ(AudioFileGetUserData(file, id, 0, &size, data.data()), kNoError);
  return data;
}

/// The file may have more.
void ExpectPackets(const OpenFile& file, const Content& content) {
  std::vector<AudioStreamPacketDescription> found;
  std::vector<UInt8> audio;
  // Without expected packets nothing is read, and the file may hold whatever it likes.
  if (!content.packets.empty()) audio = file.ReadPackets(&found);
  ASSERT_GE(found.size(), content.packets.size());
  for (size_t i = 0; i < content.packets.size(); ++i) {
    const std::span packet = std::span(audio).subspan(found[i].startOffset, found[i].dataByteSize);
    ASSERT_TRUE(std::ranges::equal(packet, content.packets[i])) << "packet " << i;
    ASSERT_EQ(found[i].variableFramesInPacket, content.frames[i]);
  }
}

void ExpectContent(const OpenFile& file, const Content& content) {
  // A fatal assertion leaves only the function it stands in, so the caller has to ask whether one
  // failed before it goes on.
  ASSERT_NO_FATAL_FAILURE(ExpectPackets(file, content));
  ASSERT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), content.packets.size());
  for (const auto& [id, data] : content.userData) ASSERT_EQ(ReadUserData(file, id), data) << HvX4CCString(id).get();
}

struct HVFEdits {
  AudioStreamBasicDescription format;
  UInt32 flags;
  size_t spareBytes;  // on the disk, beyond what the file takes when an edit starts
  SInt64 badWrites;   // one of so many breaks off
};

class HVFAudioFileEdits : public testing::TestWithParam<HVFEdits> {};

TEST_P(HVFAudioFileEdits, LoseNothing) {
  const auto& [format, flags, spareBytes, badWrites] = GetParam();
  std::mt19937 random(3);
  const auto below = [&](UInt32 limit) { return random() % limit; };
  const auto noise = [&](size_t size) {
    std::vector<UInt8> bytes(size);
    std::ranges::generate(bytes, [&] { return static_cast<UInt8>(random()); });
    return bytes;
  };

  MemoryFile disk;
  OpenFile file = disk.Create(kFileType_HVF, format, flags);
  Content content;
  int failures = 0;
  Content finished;  // when the file was last closed
  for (int step = 0; step < 600; ++step) {
    SCOPED_TRACE(step);
    // The room is measured anew from the present size of the file, so every step can hit the
    // limit, however large the file has become.
    if (spareBytes) disk.capacity = disk.bytes.size() + below(spareBytes);
    if (badWrites) disk.writesBeforeFailure = below(badWrites);
    const OSType id = FourCC("abc0") + below(4);
    std::vector<UInt8> data;
    OSStatus status = kNoError;
    switch (below(8)) {
      case 0:
      case 1:
        data = noise(below(3) ? below(40) : below(9000));
        status = AudioFileSetUserData(file, id, 0, data.size(), data.data());
        // When the disk is full, a failed call must leave the old data in place, so content
        // changes only after a success.
        if (status == kNoError) content.userData[id] = data;
        break;
      case 2:
        if (content.userData.contains(id)) status = AudioFileRemoveUserData(file, id, 0);
        if (status == kNoError) content.userData.erase(id);
        break;
      case 3:
        status = AudioFileOptimize(file);
        break;
      case 4: {
        // Up to a quarter is cut off: of 100 packets, 75 to 100 stay. The count is then asked from
        // the file, since a failed call may have left either state.
        SInt64 count = content.packets.size() - below(content.packets.size() / 4 + 1);
        status = file.Set(kFileProperty_NumberPackets, count);
        content.KeepPackets(file.Get<SInt64>(kFileProperty_NumberPackets));
        break;
      }
      default: {
        std::vector<std::vector<UInt8>> packets;
        std::vector<UInt32> frames;
        // One to 20 packets, and about one in 20 is empty on purpose. Frames are given only where
        // the format does not fix them.
        for (int i = below(20); i >= 0; --i) {
          packets.push_back(noise(below(20) ? below(400) : 0));
          frames.push_back(format.framesPerPacket == 0 ? below(100'000) : 0);
        }
        status = Append(file, content, packets, frames);
      }
    }
    // The checks and the closing below need a disk that works.
    disk.writesBeforeFailure = std::numeric_limits<SInt64>::max();
    failures += status != kNoError;
    if (status != kNoError && content.userData.contains(id) && badWrites) {
      // It was being written when the disk failed.
      while (AudioFileRemoveUserData(file, id, 0) == kNoError) continue;
      content.userData.erase(id);
    }
    // The program may end here.
    finished.KeepPackets(std::min(finished.packets.size(), content.packets.size()));
    if (!finished.packets.empty()) {
      // The copy is opened as it is, while the other file stays open with its sizes perhaps not
      // written yet.
      MemoryFile left(disk.bytes);
      ASSERT_NO_FATAL_FAILURE(ExpectPackets(left.Read(), finished)) << "after a crash";
    }
    if (below(4) == 0) {
      // Closing can fail for lack of room. The file must stay open then, so that a second attempt
      // on a larger disk loses nothing.
      if (AudioFileClose(file) != kNoError) {
        ++failures;
        disk.capacity = std::numeric_limits<size_t>::max();
        ASSERT_EQ(AudioFileClose(file), kNoError);
      }
      file = disk.Edit();
      finished = content;
    }
    ASSERT_NO_FATAL_FAILURE(ExpectContent(file, content));
  }
  // Failures must occur exactly where the parameters provoke them.
  EXPECT_EQ(failures > 0, spareBytes > 0 || badWrites > 0);
  // Guards against a run in which the file stays too small to test much.
  EXPECT_GT(content.packets.size(), 100);
}

// Two runs without failures, two on a disk with little room and one with writes that break off.
// Both kinds of packet table meet a full disk.
INSTANTIATE_TEST_SUITE_P(, HVFAudioFileEdits,
                         testing::Values(HVFEdits{kAAC, 0, 0, 0}, HVFEdits{kSpeech, kNewFile_NoPageAlignment, 0, 0},
                                         HVFEdits{kSpeech, 0, 4000, 0},
                                         HVFEdits{kAAC, kNewFile_NoPageAlignment, 40000, 0}, HVFEdits{kAAC, 0, 0, 20}));

/// Chunks as a file has them.
std::vector<UInt8> MakeFile(const std::vector<std::pair<const char*, std::vector<UInt8>>>& chunks, UInt16 version = 1) {
  // The file header is an id, a version and 16 bits of flags. The chunks follow without padding,
  // each with a size of 64 bits that does not count its own header.
  ByteWriter file;
  file.Bytes("hvff", 4);
  file.Be16(version);
  file.Be16(0);
  for (const auto& [type, body] : chunks) {
    file.Bytes(type, 4);
    file.Be64(body.size());
    file.Bytes(body);
  }
  return file.Release();
}

std::vector<UInt8> Description(UInt32 formatID, UInt32 flags, UInt32 packetBytes, UInt32 packetFrames, UInt32 channels,
                               UInt32 bits) {
  // 8 bytes for the sample rate and six fields of 4 bytes make a body of 32 bytes.
  ByteWriter body;
  body.Big<Float64>(44100);
  for (const UInt32 field : {formatID, flags, packetBytes, packetFrames, channels, bits}) body.Be32(field);
  return body.Release();
}

std::vector<UInt8> PacketTable(SInt64 packets, AudioFilePacketTableInfo info, const std::vector<UInt8>& entries = {}) {
  // The fixed part takes 8 + 8 + 4 + 4 = 24 bytes. The entries behind it are raw bytes, so that
  // tests can break them.
  ByteWriter body;
  body.Be64(packets);
  body.Be64(info.validFrames);
  body.Be32(info.primingFrames);
  body.Be32(info.remainderFrames);
  body.Bytes(entries);
  return body.Release();
}

// Flags of 0 stand for big-endian integers here, and a packet is one frame of 4 bytes. The
// compressed format has no fixed packet size and needs a packet table.
const std::vector<UInt8> kStereo = Description(kFormatID_LinearPCM, 0, 4, 1, 2, 16);
const std::vector<UInt8> kCompressed = Description(kFormatID_AAC, 0, 0, 1024, 2, 0);

TEST(HVFAudioFile, HasRoomForMetadataBeforeTheAudio) {
  MemoryFile disk;
  const std::vector<UInt8> audio = NoiseBytes(4000);
  OpenFile file = disk.Create(kFileType_HVF, LinearPCM(44100, 2, 16, kLittleEndianInteger | kStreamFormat_BigEndian));
  ASSERT_EQ(file.WritePackets(0, 1000, audio), kNoError);
  std::vector<UInt8> soundData(4);
  soundData.insert(soundData.end(), audio.begin(), audio.end());
  // The description ends at 8 + 12 + 32 = 52. The free chunk takes 12 + 4016 bytes up to 4080, and
  // with 12 bytes of header and 4 for the edit count the audio starts at 4096, on a page boundary.
  std::vector<UInt8> expected = MakeFile({{"desc", kStereo}, {"free", std::vector<UInt8>(4016)}, {"data", soundData}});
  std::fill_n(expected.begin() + 4084, 8, 0xFF);  // a recorder that dies here leaves audio up to the end
  EXPECT_EQ(disk.bytes, expected);

  ASSERT_EQ(file.Close(), kNoError);
  soundData[3] = 1;  // the first edit
  EXPECT_EQ(disk.bytes, MakeFile({{"desc", kStereo}, {"free", std::vector<UInt8>(4016)}, {"data", soundData}}));
}

TEST(HVFAudioFile, KeepsLinearFormats) {
  constexpr UInt32 kBig = kStreamFormat_BigEndian;
  constexpr UInt32 kHigh = kStreamFormat_SignedInteger | kStreamFormat_HighAligned;
  AudioStreamBasicDescription wide = LinearPCM(48000, 2, 24, kHigh);
  // Samples of 24 bits in 4 bytes each, so a frame of two channels has 8 bytes. The file must
  // bring back that they are aligned high.
  wide.bytesPerPacket = wide.bytesPerFrame = 8;
  struct Case {
    AudioStreamBasicDescription format;
    UInt32 flagsInFile;
  };
  // In the file 1 marks floating point and 2 little-endian, so little-endian floats have 3. The
  // other flags are not stored like this and must be found again from the sizes.
  for (const Case& test : {Case{LinearPCM(44100, 2, 16, kLittleEndianInteger | kBig), 0},
                           Case{LinearPCM(44100, 2, 16, kLittleEndianInteger), 2},
                           Case{LinearPCM(8000, 1, 32, kStreamFormat_Float | kStreamFormat_Packed), 3},
                           Case{LinearPCM(8000, 1, 64, kStreamFormat_Float | kStreamFormat_Packed | kBig), 1},
                           Case{LinearPCM(48000, 6, 20, kHigh), 2}, Case{wide, 2}}) {
    MemoryFile disk;
    disk.Create(kFileType_HVF, test.format).Close();
    // The flags follow the file header, the chunk header, the sample rate and the format id: 8 +
    // 12 + 8 + 4 = 32.
    EXPECT_EQ(LoadBig<UInt32>(&disk.bytes[32]), test.flagsInFile);
    const auto found = disk.Read().Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    EXPECT_EQ(std::memcmp(&found, &test.format, sizeof found), 0) << found.formatFlags;
  }
  MemoryFile disk;
  // Eight-bit samples without the flag for signed integers are refused.
  EXPECT_THROW(disk.Create(kFileType_HVF, LinearPCM(8000, 1, 8, kStreamFormat_Packed)), OSStatus);
}

TEST(HVFAudioFile, HoldsCompressedRecordings) {
  const TemporaryFolder folder;
  for (const std::string& original : {Record(folder, "aac.m4a", "-map 0 -ac 2 -c:a aac"), RecordLossless(folder)}) {
    SCOPED_TRACE(original);
    const PacketStream recording(original);
    const std::vector<UInt8> cookie = OpenFile::Read(original).GetBytes(kFileProperty_MagicCookie);
    // Copies the cookie and the packets but not which frames are valid. The cookie goes first,
    // before any packet is written.
    const auto write = [&](const std::string& path, OSType fileType, const PacketStream& source) {
      OpenFile file = OpenFile::Create(path, fileType, source.format, kNewFile_EraseExisting);
      ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_MagicCookie, cookie.size(), cookie.data()), kNoError);
      ASSERT_EQ(source.Write(file, 0, 0, source.packets.size()), kNoError);
      ASSERT_EQ(file.Close(), kNoError);
    };
    const std::string ours = folder / "ours.hvf";
    write(ours, kFileType_HVF, recording);
    const PacketStream copy(ours);
    EXPECT_EQ(copy.bytes, recording.bytes);
    EXPECT_EQ(SizesOf(copy.packets), SizesOf(recording.packets));
    EXPECT_EQ(OpenFile::Read(ours).GetBytes(kFileProperty_MagicCookie), cookie);

    // Another program hears the same when the packets have come through our file.
    const std::string back = folder / "back.m4a";
    write(back, kFileType_M4A, copy);
    // Both files get the same renaming, so it cannot make a difference between the two results.
    for (const std::string& path : {original, back}) Rename(path, kLossless, kLosslessOfPeer);
    const auto decode = [](const std::string& path) {
      // The edit list is ignored because the copy was written without packet table info; otherwise
      // ffmpeg might cut different frames from the two. Its output is one hash of all the decoded
      // audio.
      return RunTool("ffmpeg -v error -xerror -ignore_editlist 1 -i " + path + " -f md5 -");
    };
    EXPECT_EQ(decode(back), decode(original));
  }
}

AudioFilePacketTableInfo FramesOf(const OpenFile& file) {
  return file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
}

void ExpectFrames(const OpenFile& file, SInt64 valid, SInt32 priming, SInt32 remainder) {
  const AudioFilePacketTableInfo info = FramesOf(file);
  EXPECT_EQ(info.validFrames, valid);
  EXPECT_EQ(info.primingFrames, priming);
  EXPECT_EQ(info.remainderFrames, remainder);
}

TEST(HVFAudioFile, KnowsWhichFramesAreTheRecording) {
  const std::vector<std::vector<UInt8>> packets(100, NoiseBytes(50));
  const std::vector<UInt32> frames(100);
  MemoryFile disk;
  OpenFile file = disk.Create(kFileType_HVF, kAAC);
  Content content;
  ASSERT_EQ(Append(file, content, packets, frames), kNoError);
  ExpectFrames(file, 102'400, 0, 0);
  // The three numbers must add up to the frames of all packets: 100'000 + 2112 + 288 = 102'400 =
  // 100 * 1024. One frame more is refused.
  EXPECT_EQ(file.Set(kFileProperty_PacketTableInfo, AudioFilePacketTableInfo{100'001, 2112, 288}), kParameterError);
  ASSERT_EQ(file.Set(kFileProperty_PacketTableInfo, AudioFilePacketTableInfo{100'000, 2112, 288}), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  file = disk.Edit();
  ExpectFrames(file, 100'000, 2112, 288);
  EXPECT_DOUBLE_EQ(file.Get<Float64>(kFileProperty_EstimatedDuration), 100'000 / 44100.0);
  // The remainder is part of what is cut off.
  ASSERT_EQ(file.Set(kFileProperty_NumberPackets, SInt64{99}), kNoError);
  // The packet cut off had 1024 frames: the 288 of the remainder and 736 valid ones, which leaves
  // 99'264.
  ExpectFrames(file, 99 * 1024 - 2112, 2112, 0);
  // Append writes behind the packets in content, so content has to forget the last one, too.
  content.KeepPackets(99);
  ASSERT_EQ(Append(file, content, packets, frames), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  ExpectFrames(disk.Read(), 199 * 1024 - 2112, 2112, 0);
}

TEST(HVFAudioFile, CountsTheFramesOfLinearRecordings) {
  // 40 bytes make 10 frames, of which 8 are valid and 2 remain. The packet table of linear audio
  // tells 0 packets, as their number follows from the size.
  MemoryFile disk(
      MakeFile({{"desc", kStereo}, {"pakt", PacketTable(0, {8, 0, 2})}, {"data", std::vector<UInt8>(4 + 40)}}));
  OpenFile file = disk.Edit();
  ExpectFrames(file, 8, 0, 2);
  ASSERT_EQ(file.WritePackets(10, 5, NoiseBytes(20)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  // Five new frames are added to the valid ones, and the remainder stays: 13 + 2 = 15.
  ExpectFrames(disk.Read(), 13, 0, 2);

  file = disk.Edit();
  ASSERT_EQ(file.Set(kFileProperty_PacketTableInfo, AudioFilePacketTableInfo{15, 0, 0}), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  ExpectFrames(disk.Read(), 15, 0, 0);
}

TEST(HVFAudioFile, ReadsWhatIsThere) {
  const std::vector<UInt8> audio(4 + 600, 7);
  struct Case {
    const char* what;
    std::vector<UInt8> file;
    OSStatus status;
    SInt64 packets = 0;
    UInt32 largestPacket = 0;
  };
  // Packet sizes are stored in groups of 7 bits, highest first, and a set top bit tells that more
  // follow. 0x82 0x2C is 2 * 128 + 44 = 300, 0x7F is 127 and 0x81 0x00 is 128.
  const auto compressed = [&](const std::vector<UInt8>& packetTable) {
    return MakeFile({{"desc", kCompressed}, {"pakt", packetTable}, {"data", audio}});
  };
  // The header still tells 600 bytes of audio, but only 500 are there. The size in the header
  // counts, so 150 packets are expected and not 125.
  std::vector<UInt8> cutOff = MakeFile({{"desc", kStereo}, {"data", audio}});
  cutOff.resize(cutOff.size() - 100);
  std::vector<UInt8> openEnd = cutOff;
  // The size of the audio chunk starts at 8 + 44 + 4 = 56. With all bits set the audio reaches to
  // the end of the file, which gives 500 / 4 = 125 packets.
  std::fill_n(openEnd.begin() + 56, 8, 0xFF);
  std::vector<UInt8> hugeChunk = MakeFile({{"desc", kStereo}, {"data", audio}, {"note", {}}});
  // The last chunk is empty, so the file ends with its size, and this is the highest byte of it.
  std::fill_n(hugeChunk.end() - 8, 1, 0x7F);
  std::vector<UInt8> hugeDescription = MakeFile({{"desc", kStereo}, {"data", audio}});
  // Byte 12 is the highest of the description's size, right behind the file header and the chunk's
  // type.
  hugeDescription[12] = 0x7F;
  // Damage behind usable audio is tolerated, while a broken description or packet table is not. A
  // third packet of 0xFFFFFFFF bytes finds no audio and is dropped, so two are left. An empty
  // packet at the very end of the audio still counts.
  for (const Case& test : {
           Case{"only a header", MakeFile({}), kFileError_InvalidFile},
           Case{"another version", MakeFile({{"desc", kStereo}, {"data", audio}}, 2), kFileError_InvalidFile},
           Case{"no description", MakeFile({{"data", audio}}), kFileError_InvalidFile},
           Case{"description beyond all files", hugeDescription, kFileError_InvalidFile},
           Case{"audio first", MakeFile({{"data", audio}, {"desc", kStereo}}), kNoError, 150, 4},
           Case{"cut off", cutOff, kNoError, 150, 4},
           Case{"still being recorded", openEnd, kNoError, 125, 4},
           Case{"chunk beyond all files", hugeChunk, kNoError, 150, 4},
           Case{"packets", compressed(PacketTable(3, {-1, 0, 0}, {0x82, 0x2C, 0x7F, 0x81, 0x00})), kNoError, 3, 300},
           Case{"empty packet last", compressed(PacketTable(3, {-1, 0, 0}, {0x82, 0x2C, 0x82, 0x2C, 0})), kNoError, 3,
                300},
           Case{"fewer packets than told", compressed(PacketTable(3, {-1, 0, 0}, {10, 10})), kFileError_InvalidChunk},
           Case{"size without end", compressed(PacketTable(1, {-1, 0, 0}, {0x81, 0x82, 0x83, 0x84, 0x85, 0x86})),
                kFileError_InvalidPacket},
           Case{"size cut off", compressed(PacketTable(2, {-1, 0, 0}, {10, 0x81})), kFileError_InvalidPacket},
           Case{"packets without audio",
                compressed(PacketTable(3, {-1, 0, 0}, {100, 100, 0x8F, 0xFF, 0xFF, 0xFF, 0x7F})), kNoError, 2, 100},
           Case{"short packet table", compressed(std::vector<UInt8>(23)), kFileError_InvalidChunk},
           Case{"packets in linear audio",
                MakeFile({{"desc", kStereo}, {"pakt", PacketTable(5, {0, 0, 0})}, {"data", audio}}),
                kFileError_InvalidChunk},
       }) {
    SCOPED_TRACE(test.what);
    MemoryFile disk(test.file);
    try {
      const OpenFile file = disk.Read();
      // Reached only when the file opens, so a case that should have failed is reported here.
      EXPECT_EQ(test.status, kNoError);
      EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), test.packets);
      EXPECT_EQ(file.Get<UInt32>(kFileProperty_MaximumPacketSize), test.largestPacket);
    } catch (OSStatus status) {
      EXPECT_EQ(status, test.status);
    }
  }
}

TEST(HVFAudioFile, ContinuesRecordingsThatBrokeOff) {
  const std::vector<UInt8> audio = NoiseBytes(600);
  std::vector<UInt8> soundData(4);
  soundData.insert(soundData.end(), audio.begin(), audio.end());
  for (const bool sizeIsKnown : {false, true}) {
    SCOPED_TRACE(sizeIsKnown);
    MemoryFile disk(MakeFile({{"desc", kStereo}, {"data", soundData}}));
    // Either all bits are set, or the size is 0x0101010101010101, far more than the file has. In
    // both cases the audio must end where the file ends.
    std::fill_n(disk.bytes.begin() + 56, 8, sizeIsKnown ? 0x01 : 0xFF);
    OpenFile file = disk.Edit();
    // There is no room for this before the audio.
    ASSERT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 600, audio.data()), kNoError);
    // The note lies behind the first 600 bytes of audio, so it has to make way before the new
    // packets can follow them.
    ASSERT_EQ(file.WritePackets(150, 150, audio), kNoError);
    ASSERT_EQ(file.Close(), kNoError);

    const OpenFile again = disk.Read();
    std::vector<UInt8> both = audio;
    both.insert(both.end(), audio.begin(), audio.end());
    EXPECT_EQ(again.ReadPackets(), both);
    EXPECT_EQ(ReadUserData(again, FourCC("note")), audio);
  }

  // Nobody knows the packets of this one.
  MemoryFile disk(MakeFile({{"desc", kCompressed}, {"data", soundData}}));
  const std::vector<UInt8> before = disk.bytes;
  Content content;
  OpenFile file = disk.Edit();
  // Without a packet table it is unknown where packets start, so nothing can be appended. The 600
  // bytes of audio must still be there after closing.
  EXPECT_EQ(Append(file, content, {{1, 2, 3}}, {0}), kFileError_InvalidFile);
  file.Close();
  EXPECT_TRUE(std::ranges::equal(std::span(disk.bytes).last(600), audio));
}

TEST(HVFAudioFile, GrowsOverZerosBehindTheAudio) {
  const std::vector<UInt8> audio = NoiseBytes(600);
  std::vector<UInt8> soundData(4);
  soundData.insert(soundData.end(), audio.begin(), audio.begin() + 400);
  MemoryFile disk(MakeFile({{"desc", kStereo}, {"data", soundData}}));
  // The chunks end 100 bytes before the file does.
  disk.bytes.resize(disk.bytes.size() + 100);
  OpenFile file = disk.Edit();
  // Only the description and the audio count as chunks; the zeros are none.
  EXPECT_EQ(file.GetBytes(kFileProperty_ChunkIDs).size(), 2 * sizeof(OSType));
  // These 200 bytes cover the 100 zeros and reach 100 bytes beyond the old end.
  EXPECT_EQ(file.WritePackets(100, 50, std::span(audio).last(200)), kNoError);
  EXPECT_EQ(file.Close(), kNoError);
  EXPECT_EQ(disk.Read().ReadPackets(), audio);
}

TEST(HVFAudioFile, FindsNotesBehindAudioThatBecomesShorter) {
  const std::vector<UInt8> audio = NoiseBytes(600);
  MemoryFile disk;
  OpenFile file = disk.Create(kFileType_HVF, LinearPCM(44100, 1, 24, kLittleEndianInteger), kNewFile_NoPageAlignment);
  ASSERT_EQ(file.Set(kFileProperty_DeferSizeUpdates, UInt32{0}), kNoError);
  const size_t emptySize = disk.bytes.size();
  // Packets have 3 bytes, so there is room for 100 packets and 2 bytes of the next. The failed
  // write must give back these 2 bytes and keep the 300 of whole packets.
  disk.capacity = emptySize + 302;
  ASSERT_EQ(file.WritePackets(0, 200, audio), kFileError_Position);
  EXPECT_EQ(disk.bytes.size(), emptySize + 300) << "a part of a packet is left";
  disk.capacity = std::numeric_limits<size_t>::max();

  ASSERT_EQ(file.Set(kFileProperty_DeferSizeUpdates, UInt32{1}), kNoError);
  ASSERT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 10, audio.data()), kNoError);
  // The audio now ends at 150 bytes, while the note was placed behind 300. Setting the note again
  // must find the old one and replace it.
  ASSERT_EQ(file.Set(kFileProperty_NumberPackets, SInt64{50}), kNoError);
  ASSERT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 20, audio.data()), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  file = disk.Read();
  EXPECT_EQ(ReadUserData(file, FourCC("note")), std::vector(audio.begin(), audio.begin() + 20));
  EXPECT_EQ(file.ReadPackets(), std::vector(audio.begin(), audio.begin() + 150));
}

TEST(HVFAudioFile, CountsItsEdits) {
  // The edit count is the first field of the audio chunk. Its lowest byte is at 8 + 44 + 12 + 3 =
  // 67.
  MemoryFile disk(MakeFile({{"desc", kStereo}, {"data", {0, 0, 0, 7, 1, 2, 3, 4}}}));
  // Opening for edits and closing without one leaves the count alone.
  ASSERT_EQ(disk.Edit().Close(), kNoError);
  EXPECT_EQ(disk.bytes[67], 7);
  OpenFile file = disk.Edit();
  ASSERT_EQ(file.WritePackets(0, 1, NoiseBytes(4)), kNoError);
  ASSERT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 1, "a"), kNoError);
  // Three edits before one close raise the count only by one.
  ASSERT_EQ(file.WritePackets(0, 1, NoiseBytes(4)), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(disk.bytes[67], 8);
}

TEST(HVFAudioFile, MovesMuchAudioOnlyWhenAsked) {
  MemoryFile disk;
  const OpenFile file =
      disk.Create(kFileType_HVF, LinearPCM(44100, 2, 16, kLittleEndianInteger), kNewFile_NoPageAlignment);
  const std::vector<UInt8> second = NoiseBytes(44100 * 4);
  SInt64 seconds = 0;
  const auto add = [&] {
    // Packets are single frames here, so this starts right behind the seconds that are already
    // there. A refused write does not advance the count and can be repeated with the same audio.
    const OSStatus status = file.WritePackets(seconds * 44100, 44100, second);
    if (status == kNoError) ++seconds;
    return status;
  };
  // This has no room before the audio.
  ASSERT_EQ(AudioFileSetUserData(file, FourCC("note"), 0, 1, "a"), kNoError);
  while (seconds < 10) ASSERT_EQ(add(), kNoError);
  // The small note did not hinder the audio from growing, but a chunk of 176'400 bytes does. The
  // next write is refused until the file is optimized, and a write must not do that by itself.
  ASSERT_EQ(AudioFileSetUserData(file, FourCC("long"), 0, static_cast<UInt32>(second.size()), second.data()), kNoError);
  EXPECT_EQ(add(), kFileError_NotOptimized);
  ASSERT_EQ(AudioFileOptimize(file), kNoError);
  EXPECT_EQ(add(), kNoError);
  // Eleven seconds in the end: ten before the long chunk and one after the optimization. The
  // refused one must have left nothing.
  std::vector<UInt8> all;
  while (seconds-- > 0) all.insert(all.end(), second.begin(), second.end());
  EXPECT_EQ(file.ReadPackets(), all);
}

TEST(HVFAudioFile, AppendsOnlyWholePackets) {
  const std::vector<UInt8> bytes = NoiseBytes(100);
  MemoryFile disk;
  const OpenFile file = disk.Create(kFileType_HVF, kAAC);
  const auto write = [&](SInt64 start, std::vector<AudioStreamPacketDescription> packets) {
    auto count = static_cast<UInt32>(packets.size());
    return AudioFileWritePackets(file, true, 100, packets.data(), start, &count, bytes.data());
  };
  // A start of -1 is accepted while the file is empty. With one packet in it, only a start of 1
  // is, so packets can be appended but not replaced.
  EXPECT_EQ(write(-1, {{0, 0, 10}}), kNoError);
  EXPECT_EQ(write(0, {{0, 0, 10}}), kFileError_InvalidPacket);
  EXPECT_EQ(write(-1, {{0, 0, 10}}), kFileError_InvalidPacket);
  // The first packet would end at 105 in a buffer of 100 bytes. The good one behind it must not be
  // written either, as the count at the end shows.
  EXPECT_EQ(write(1, {{95, 0, 10}, {0, 0, 10}}), kFileError_InvalidPacket);
  EXPECT_EQ(write(1, {{-5, 0, 10}}), kFileError_InvalidPacket);
  EXPECT_EQ(write(1, {}), kNoError);
  // This one ends exactly at the end of the buffer.
  EXPECT_EQ(write(1, {{90, 0, 10}}), kNoError);
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), 2);
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberBytes), 20);
}

TEST(HVFAudioFile, ReservesRoomForThePacketTable) {
  MemoryFile disk;
  const OpenFile file = disk.Create(kFileType_HVF, kAAC);
  // The default leaves seven pages of 4096 bytes before the audio. Ten seconds are about 431
  // packets, whose table fits before the first page boundary.
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_DataOffset), 28'672);
  EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, 10.0), kNoError);
  EXPECT_EQ(file.Get<SInt64>(kFileProperty_DataOffset), 4096);
  EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, -1.0), kParameterError);
  EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, std::numeric_limits<Float64>::infinity()), kParameterError);
  // An absurd but finite duration is accepted, yet the reserved room has a limit: the file must
  // stay below 20 MiB.
  EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, 1e300), kNoError);
  EXPECT_LT(disk.bytes.size(), 20 << 20);
  Content content;
  ASSERT_EQ(Append(file, content, {{1, 2, 3}}, {0}), kNoError);
  // Once there are packets the room can no longer be changed, and the refused call must not harm
  // them.
  EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, 20.0), kFileError_UnsupportedOperation);
  ExpectContent(file, content);
}

// The fixed parts up to the arrays, so that each element adds exactly its own size.
constexpr size_t kRegionListHeaderSize = offsetof(AudioFileRegionList, regions);
constexpr size_t kRegionSize = offsetof(AudioFileRegion, markers);

/// A list of regions as an application makes it.
class RegionList {
 public:
  RegionList() : mBytes(kRegionListHeaderSize) {}

  RegionList& Add(UInt32 id, const char* name, const std::vector<Marker>& markers) {
    const size_t start = mBytes.size();
    mBytes.resize(start + kRegionSize + markers.size() * sizeof(AudioFileMarker));
    // Taken only after the resize, which may move the buffer; nothing below resizes it again.
    auto& region = *reinterpret_cast<AudioFileRegion*>(&mBytes[start]);
    region.regionID = id;
    region.flags = 7;
    region.name = Name(name);
    region.numberMarkers = static_cast<UInt32>(markers.size());
    for (size_t i = 0; i < markers.size(); ++i) {
      region.markers[i].markerID = markers[i].id;
      region.markers[i].framePosition = markers[i].position;
      region.markers[i].name = Name(markers[i].name.c_str());
    }
    // The count starts at 0 because the vector fills new bytes with zeros.
    ++reinterpret_cast<AudioFileRegionList*>(mBytes.data())->numberRegions;
    return *this;
  }
  const std::vector<UInt8>& Bytes() const { return mBytes; }

 private:
  // An empty name becomes a null reference. Others are owned by mNames while the list holds bare
  // references to them, so the RegionList must live until its bytes have been used.
  QLStringRef Name(const char* name) {
    if (!*name) return nullptr;
    return mNames.emplace_back(QLRef::Adopt(QLStringCreateWithUTF8(name)));
  }

  std::vector<UInt8> mBytes;
  std::vector<QLRef> mNames;
};

/// One line a region.
std::string GetRegions(const OpenFile& file) {
  const std::vector<UInt8> bytes = file.GetBytes(kFileProperty_RegionList);
  std::ostringstream text;
  // The names in a list belong to whoever asked for it, so each is adopted and released after its
  // text was taken.
  const auto take = [](QLStringRef name) { return HvQLString::GetText(QLRef::Adopt(name), kQLEncoding_UTF8); };
  size_t next = kRegionListHeaderSize;
  for (UInt32 i = reinterpret_cast<const AudioFileRegionList*>(bytes.data())->numberRegions; i > 0; --i) {
    const auto& region = *reinterpret_cast<const AudioFileRegion*>(&bytes[next]);
    text << region.regionID << ' ' << region.flags << ' ' << take(region.name) << ':';
    for (const AudioFileMarker& marker : std::span(region.markers, region.numberMarkers)) {
      text << ' ' << marker.markerID << '@' << marker.framePosition << ' ' << take(marker.name);
    }
    text << '\n';
    // Regions differ in length, so the next one is found only by way of the number of markers in
    // this one.
    next += kRegionSize + region.numberMarkers * sizeof(AudioFileMarker);
  }
  return text.str();
}

OSStatus SetBytes(const OpenFile& file, UInt32 property, const std::vector<UInt8>& bytes) {
  return AudioFileSetProperty(file, property, static_cast<UInt32>(bytes.size()), bytes.data());
}

OSStatus SetInfo(const OpenFile& file, const char* key, const char* value) {
  HvQLDictionary info;
  info.AddString(key, QLRef::Adopt(QLStringCreateWithUTF8(value)));
  return file.Set(kFileProperty_InfoDictionary, info.Get());
}

TEST(HVFAudioFile, KeepsNotesAboutTheRecording) {
  MemoryFile disk;
  OpenFile file = disk.Create(kFileType_HVF, LinearPCM(44100, 6, 16, kLittleEndianInteger));
  // The positions include a fraction and one beyond 32 bits, and the names an empty one and one
  // outside ASCII.
  const std::vector<Marker> markers = {{1, 0.5, "début"}, {2, 1e10, ""}, {9, 100, "end"}};
  ASSERT_EQ(SetMarkers(file, markers), kNoError);
  RegionList regions;
  regions.Add(4, "chorus", {{1, 10, "début"}, {5, 20, "five"}});
  regions.Add(6, "", {{7, 30, "lost with its region's name"}});
  ASSERT_EQ(SetBytes(file, kFileProperty_RegionList, regions.Bytes()), kNoError);
  ASSERT_EQ(SetInfo(file, "title", "Ein schöner Titel"), kNoError);
  // A negative depth stands for floating point and shows up in the info dictionary as F32.
  ASSERT_EQ(file.Set(kFileProperty_SourceBitDepth, SInt32{-32}), kNoError);
  // Six bits for six channels. The 12 bytes are the fixed part, without channel descriptions.
  AudioChannelLayout layout{kChannelLayoutTag_UseBitmap, 0x3F, 0, {}};
  ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_ChannelLayout, 12, &layout), kNoError);
  EXPECT_EQ(AudioFileSetProperty(file, kFileProperty_ChannelLayout, 11, &layout), kFileError_BadPropertySize);
  // Two bits do not match six channels. Neither refused call may replace the layout, which is
  // still 0x3F after reopening.
  layout.channelBitmap = 3;
  EXPECT_EQ(AudioFileSetProperty(file, kFileProperty_ChannelLayout, 12, &layout), kParameterError);
  ASSERT_EQ(file.Close(), kNoError);

  file = disk.Read();
  EXPECT_EQ(GetMarkers(file), markers);
  EXPECT_EQ(GetRegions(file), "4 7 chorus: 1@10 début 5@20 five\n6 7 : 7@30 \n");
  auto info = GetInfo(file);
  EXPECT_EQ(info["title"], "Ein schöner Titel");
  EXPECT_EQ(info["source bit depth"], "F32");
  EXPECT_EQ(file.Get<SInt32>(kFileProperty_SourceBitDepth), -32);
  const std::vector<UInt8> found = file.GetBytes(kFileProperty_ChannelLayout);
  EXPECT_EQ(LoadNative<UInt32>(&found[4]), 0x3F);
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsOptimized), 1) << "all of it fits before the audio";
}

TEST(HVFAudioFile, KeepsListsInTheirBuffers) {
  MemoryFile disk;
  const OpenFile file = disk.Create(kFileType_HVF, LinearPCM(44100, 1, 16, kLittleEndianInteger));
  ASSERT_EQ(SetMarkers(file, {{1, 0, ""}, {2, 0, ""}, {3, 0, ""}}), kNoError);
  RegionList regions;
  regions.Add(4, "", {{1, 10, ""}, {5, 20, ""}});
  ASSERT_EQ(SetBytes(file, kFileProperty_RegionList, regions.Bytes()), kNoError);

  // Room for two of the three markers and 7 bytes more. Only whole markers are returned, and both
  // the size and the number in the list tell what fitted.
  std::vector<UInt8> list(offsetof(AudioFileMarkerList, markers) + 2 * sizeof(AudioFileMarker) + 7);
  auto size = static_cast<UInt32>(list.size());
  ASSERT_EQ(AudioFileGetProperty(file, kFileProperty_MarkerList, &size, list.data()), kNoError);
  EXPECT_EQ(size, list.size() - 7);
  EXPECT_EQ(reinterpret_cast<AudioFileMarkerList*>(list.data())->numberMarkers, 2);
  // Too little even for one marker: the call succeeds but returns nothing.
  list.assign(4, 0);
  size = 4;
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_MarkerList, &size, list.data()), kNoError);
  EXPECT_EQ(size, 0);

  // Unlike markers, regions are not cut to what fits. A list that lacks one byte is refused both
  // on setting and on getting.
  std::vector<UInt8> cut = regions.Bytes();
  cut.resize(cut.size() - 1);
  EXPECT_EQ(SetBytes(file, kFileProperty_RegionList, cut), kFileError_BadPropertySize);
  size = static_cast<UInt32>(cut.size());
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_RegionList, &size, cut.data()), kFileError_BadPropertySize);
}

TEST(HVFAudioFile, SurvivesDamage) {
  const TemporaryFolder folder;
  const std::string linear = folder / "linear.hvf";
  const std::string compressed = folder / "compressed.hvf";
  // Fills a file with many kinds of chunks, so that damage can hit the reader of each. Optimizing
  // and closing must succeed, or the damaged copies would start from a file that was broken
  // before.
  const auto write = [](const std::string& path, const AudioStreamBasicDescription& format) {
    OpenFile file = OpenFile::Create(path, kFileType_HVF, format, kNewFile_NoPageAlignment);
    SetMarkers(file, {{1, 0, "one"}, {2, 0, "two"}});
    RegionList regions;
    regions.Add(4, "region", {{1, 10, "one"}, {5, 20, "five"}});
    SetBytes(file, kFileProperty_RegionList, regions.Bytes());
    SetInfo(file, "title", "Title");
    const AudioChannelLayout layout{kChannelLayoutTag_Mono, 0, 0, {}};
    AudioFileSetProperty(file, kFileProperty_ChannelLayout, 12, &layout);
    const AudioFormatListItem layers[2] = {{format, 1}, {format, 2}};
    AudioFileSetProperty(file, kFileProperty_FormatList, sizeof layers, layers);
    SetBytes(file, kFileProperty_MagicCookie, {1, 2, 3});
    Content content;
    // Only linear audio has a fixed packet size: 100 packets of 2 bytes. The other format takes 20
    // packets of 10 bytes and 100 frames each, which also fills its packet table.
    if (format.bytesPerPacket != 0) {
      file.WritePackets(0, 100, NoiseBytes(200));
    } else {
      Append(file, content, std::vector<std::vector<UInt8>>(20, NoiseBytes(10)), std::vector<UInt32>(20, 100));
    }
    ASSERT_EQ(AudioFileOptimize(file), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
  };
  write(linear, LinearPCM(44100, 1, 16, kLittleEndianInteger));
  write(compressed, kSpeech);
  ReadDamagedCopies(linear);
  ReadDamagedCopies(compressed);
}

}  // namespace
