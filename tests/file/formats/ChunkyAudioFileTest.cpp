/*
 * Edits chunked audio files at random and compares them with a simple model in memory, while the
 * disk runs full or writes break off. A minimal subclass of ChunkyAudioFile supplies the container
 * format: it lists the chunks on opening and finds the audio, and the base class does the edits
 * under test. After each step audio and user data must equal the model, sometimes after closing
 * and reopening. The last tests open handmade containers with bytes before the audio, with user
 * data behind it or with a wrong size.
 */
#include "file/formats/ChunkyAudioFile.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "support/AudioFiles.h"

namespace {

constexpr OSType kContainer = FourCC("CONT");
constexpr OSType kSound = FourCC("SOUN");
constexpr OSType kFiller = FourCC("FLLR");
constexpr AudioStreamBasicDescription kBytes{8000, kFormatID_LinearPCM, kStreamFormat_Packed, 1, 1, 1, 1, 8, 0};

/// The smallest container: its audio chunk starts with the number of bytes before the audio data.
class TestFile : public ChunkyAudioFile {
 public:
  explicit TestFile(bool isBigEndian) : ChunkyAudioFile(FourCC("test"), {kContainer, kSound, 12, isBigEndian}) {}

  SInt64 DataOffset() const { return mDataOffset; }
  const ChunkList& Chunks() const { return mChunks; }

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription&) override { return true; }
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override { WriteNewFile(FourCC("none"), {}); }
  void UpdateSize() override { UpdateChunkSizes(); }
  void OpenFromDataSource() override {
    const ChunkInfo container = ReadChunkHeader(0).value();
    mChunks.push_back(container);
    // The first chunk follows the container's id, size and type of four bytes each. A chunk that
    // cannot be read or reaches beyond the container ends the list, and what is behind it stays
    // unlisted.
    for (SInt64 position = 12; position < container.End();) {
      const std::optional<ChunkInfo> chunk = ReadChunkHeader(position);
      if (!chunk || chunk->End() > container.End()) break;
      mChunks.push_back(*chunk);
      position = chunk->End();
      // Each chunk overwrites this, so it ends up true only if the audio is the last chunk.
      mIsOptimized = chunk->id == kSound;
      if (!mIsOptimized) continue;
      // A chunk's size counts from its id on. With 3 bytes before the audio the header takes 12 +
      // 3 = 15 bytes, and a chunk of 20 bytes leaves 5 of audio.
      const SInt64 headerSize = 12 + ByteReader(ReadChunkData(*chunk)).Be32();
      mDataOffset = chunk->offset + headerSize;
      SetNumBytes(chunk->size - headerSize);
    }
    SetDataFormat(kBytes);
  }
};

std::vector<UInt8> ReadAudio(TestFile& file) {
  std::vector<UInt8> audio(file.GetNumBytes());
  // A short read shrinks the result, so the comparison with the model fails.
  if (!audio.empty()) audio.resize(file.ReadBytes(true, 0, audio.size(), audio.data()));
  return audio;
}

using UserData = std::map<OSType, std::vector<UInt8>>;

UserData ReadUserData(TestFile& file) {
  UserData all;
  for (const ChunkInfo& chunk : file.Chunks()) {
    if (chunk.id == kContainer || chunk.id == kSound || chunk.id == kFiller) continue;
    std::vector<UInt8>& data = all[chunk.id];
    EXPECT_TRUE(data.empty()) << "twice in the file";
    UInt32 size = file.GetUserDataSize(chunk.id, 0);
    data.resize(size);
    if (size) file.GetUserData(chunk.id, 0, size, data.data());
  }
  return all;
}

struct ChunkyEdits {
  bool isBigEndian;
  UInt32 flags;
  size_t spareBytes;     // on the disk, beyond what the file takes when an edit starts
  SInt64 badWrites = 0;  // one of so many breaks off
};

class ChunkyAudioFileEdits : public testing::TestWithParam<ChunkyEdits> {};

TEST_P(ChunkyAudioFileEdits, LoseNeitherAudioNorChunks) {
  // The fixed seed repeats the same edits in every run.
  std::mt19937 random(7);
  const auto below = [&](UInt32 limit) { return random() % limit; };
  const auto noise = [&](size_t size) {
    std::vector<UInt8> bytes(size);
    std::generate(bytes.begin(), bytes.end(), random);
    return bytes;
  };

  MemoryFile disk;
  auto file = std::make_unique<TestFile>(GetParam().isBigEndian);
  file->DoInitialize(disk.Source(), kBytes, GetParam().flags);
  std::vector<UInt8> audio;
  UserData userData;

  int failures = 0;
  for (int step = 0; step < 600; ++step) {
    disk.capacity = GetParam().spareBytes ? disk.bytes.size() + below(GetParam().spareBytes) : disk.capacity;
    // With just four ids the edits soon meet chunks that exist.
    const OSType id = FourCC("abc0") + below(4);
    const std::vector<UInt8> bytes = noise(below(3) ? below(40) : below(6000));
    const UserData before = userData;
    if (GetParam().badWrites) disk.writesBeforeFailure = below(GetParam().badWrites);
    try {
      switch (below(6)) {
        case 0:
        case 1:
        case 2:
          // The model changes first; if the call throws, the handler below finds out which state
          // the file has.
          userData[id] = bytes;
          file->SetUserData(id, 0, bytes.size(), bytes.data());
          break;
        case 3:
          if (userData.erase(id)) file->RemoveUserData(id, 0);
          break;
        case 4: {
          if (bytes.empty()) break;
          // This puts the audio behind the other chunks before it may grow.
          file->DoOptimize();
          UInt32 count = bytes.size();
          const SInt64 start = below(audio.size() + 1);
          try {
            file->WriteBytes(true, start, count, bytes.data());
          } catch (OSStatus) {
            ++failures;
          }
          // After a failed write count tells how many bytes were written, and the model takes over
          // just these. The start is at most the old size, so no gap arises.
          audio.resize(std::max<size_t>(audio.size(), start + count));
          std::copy_n(bytes.begin(), count, audio.begin() + start);
          break;
        }
        case 5: {
          // At least half of the audio stays: of 100 bytes, 50 to 100.
          const SInt64 count = audio.size() - below(audio.size() / 2 + 1);
          try {
            file->SetProperty(kFileProperty_NumberBytes, sizeof count, &count);
          } catch (OSStatus) {
            ++failures;
          }
          ASSERT_TRUE(file->GetNumBytes() == count || file->GetNumBytes() == static_cast<SInt64>(audio.size()));
          audio.resize(file->GetNumBytes());
          break;
        }
      }
    } catch (OSStatus) {
      ++failures;
      // Removing chunks below writes, too, so the disk has to work again first.
      disk.writesBeforeFailure = std::numeric_limits<SInt64>::max();
      if (GetParam().badWrites) {
        // What was being written may be there or not.
        userData.erase(id);
        while (file->CountUserData(id) > 0) file->RemoveUserData(id, 0);
      }
      // Otherwise either the old or the new data is there.
      if (ReadUserData(*file) == before) userData = before;
    }
    disk.writesBeforeFailure = std::numeric_limits<SInt64>::max();
    if (below(4) == 0) {
      // Closing may have to write, so it gets all the room it needs. Reopening then shows what is
      // on the disk and not just in memory.
      disk.capacity = std::numeric_limits<size_t>::max();
      file->DoClose();
      file = std::make_unique<TestFile>(GetParam().isBigEndian);
      file->DoOpen(disk.Source(), kFilePermission_ReadWrite);
    }
    ASSERT_EQ(ReadAudio(*file), audio) << "step " << step;
    ASSERT_EQ(ReadUserData(*file), userData) << "step " << step;
  }
  // Failures must occur exactly where the parameters provoke them, otherwise the limits were not
  // put to the test.
  EXPECT_EQ(failures > 0, GetParam().spareBytes > 0 || GetParam().badWrites > 0);

  disk.capacity = std::numeric_limits<size_t>::max();
  file->DoOptimize();
  EXPECT_TRUE(GetParam().flags || file->DataOffset() % 4096 == 0) << file->DataOffset();
  EXPECT_EQ(file->Chunks().back().id, kSound);
}

INSTANTIATE_TEST_SUITE_P(, ChunkyAudioFileEdits,
                         testing::Values(ChunkyEdits{true, 0, 0}, ChunkyEdits{false, kNewFile_NoPageAlignment, 0},
                                         ChunkyEdits{true, kNewFile_NoPageAlignment, 8000}, ChunkyEdits{false, 0, 8000},
                                         ChunkyEdits{true, 0, 0, 20}));

/// A file as another program may have written it.
MemoryFile Foreign(UInt32 soundSize, std::vector<UInt8> sound, std::vector<UInt8> after = {}) {
  ByteWriter bytes;
  bytes.Be32(kContainer);
  // The size covers the type, the header of the audio chunk and both contents.
  bytes.Be32(static_cast<UInt32>(4 + 8 + sound.size() + after.size()));
  bytes.Be32(FourCC("none"));
  bytes.Be32(kSound);
  bytes.Be32(soundSize);
  bytes.Bytes(sound);
  bytes.Bytes(after);
  return MemoryFile(bytes.Release());
}

TEST(ChunkyAudioFile, KeepsAudioBehindAnOffset) {
  MemoryFile disk = Foreign(4 + 3 + 5, {0, 0, 0, 3, 9, 9, 9, 1, 2, 3, 4, 5}, {'n', 'o', 't', 'e', 0, 0, 0, 2, 7, 8});
  TestFile file(true);
  file.DoOpen(disk.Source(), kFilePermission_ReadWrite);
  const SInt64 count = 4;
  file.SetProperty(kFileProperty_NumberBytes, sizeof count, &count);
  file.DoOptimize();
  EXPECT_EQ(ReadAudio(file), (std::vector<UInt8>{1, 2, 3, 4}));
  EXPECT_EQ(ReadUserData(file), (UserData{{FourCC("note"), {7, 8}}}));
}

TEST(ChunkyAudioFile, HidesTheContainerFromApplications) {
  MemoryFile disk = Foreign(4, {0, 0, 0, 0}, {'n', 'o', 't', 'e', 0, 0, 0, 2, 7, 8});
  TestFile file(true);
  file.DoOpen(disk.Source(), kFilePermission_ReadWrite);
  OSType ids[8];
  UInt32 size = sizeof ids;
  file.GetProperty(kFileProperty_ChunkIDs, size, ids);
  EXPECT_EQ(std::vector(ids, ids + size / sizeof *ids), (std::vector<OSType>{kSound, FourCC("note")}));

  UInt8 byte;
  size = 1;
  file.GetUserData(kContainer, 0, size, &byte);
  EXPECT_EQ(size, 0);
  EXPECT_THROW(file.CountUserData(kContainer), OSStatus);
  EXPECT_THROW(file.SetUserData(kContainer, 0, 1, &byte), OSStatus);
  EXPECT_THROW(file.RemoveUserData(kContainer, 0), OSStatus);
}

TEST(ChunkyAudioFile, KeepsWhatABrokenRecorderLeft) {
  // The recorder had no time to write the size of its audio data.
  const std::vector<UInt8> audio(1000, 0xEE);
  std::vector<UInt8> sound(4);
  sound.insert(sound.end(), audio.begin(), audio.end());
  // The size 4 covers just the offset word, so the file opens with no audio. The bytes 0xEE behind
  // it make no chunk that fits the container, yet the new chunk must not overwrite them.
  MemoryFile disk = Foreign(4, sound);
  TestFile file(true);
  file.DoOpen(disk.Source(), kFilePermission_ReadWrite);
  file.SetUserData(FourCC("note"), 0, 3, "abc");
  file.DoClose();
  EXPECT_EQ(std::vector(disk.bytes.end() - 1000, disk.bytes.end()), audio);
}

}  // namespace
