#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "support/AudioFiles.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

constexpr UInt32 kInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
constexpr AudioStreamBasicDescription kAAC{44100, FourCC("aac "), 0, 0, 1024, 0, 2, 0, 0};
/// Packets that vary in frames, too.
constexpr AudioStreamBasicDescription kSpeech{16000, FourCC("test"), 0, 0, 0, 0, 1, 0, 0};

/// What an application knows to be in a file.
struct Content {
  std::vector<std::vector<UInt8>> packets;
  std::vector<UInt32> frames;  // of each packet, where they vary
  std::map<OSType, std::vector<UInt8>> userData;

  void KeepPackets(size_t count) {
    packets.resize(count);
    frames.resize(count);
  }
};

OSStatus Append(AudioFileID file, Content& content, const std::vector<std::vector<UInt8>>& packets,
                const std::vector<UInt32>& frames) {
  std::vector<UInt8> buffer;
  std::vector<AudioStreamPacketDescription> descriptions;
  for (size_t i = 0; i < packets.size(); ++i) {
    // Every third is not next to the one before it.
    buffer.resize(buffer.size() + (i % 3 == 2 ? 5 : 0));
    descriptions.push_back({static_cast<SInt64>(buffer.size()), frames[i], static_cast<UInt32>(packets[i].size())});
    buffer.insert(buffer.end(), packets[i].begin(), packets[i].end());
  }
  buffer.push_back(0);
  auto count = static_cast<UInt32>(packets.size());
  const OSStatus status = AudioFileWritePackets(file, true, static_cast<UInt32>(buffer.size()), descriptions.data(),
                                                static_cast<SInt64>(content.packets.size()), &count, buffer.data());
  EXPECT_EQ(status == kNoError, count == packets.size());
  content.packets.insert(content.packets.end(), packets.begin(), packets.begin() + count);
  content.frames.insert(content.frames.end(), frames.begin(), frames.begin() + count);
  return status;
}

std::vector<UInt8> ReadUserData(AudioFileID file, OSType id) {
  UInt32 size = 0;
  if (AudioFileGetUserDataSize(file, id, 0, &size) != kNoError || size == 0) return {};
  std::vector<UInt8> data(size);
  EXPECT_EQ(AudioFileGetUserData(file, id, 0, &size, data.data()), kNoError);
  return data;
}

/// The file may have more.
void ExpectPackets(const OpenFile& file, const Content& content) {
  std::vector<AudioStreamPacketDescription> found;
  std::vector<UInt8> audio;
  if (!content.packets.empty()) audio = file.ReadPackets(&found);
  ASSERT_GE(found.size(), content.packets.size());
  for (size_t i = 0; i < content.packets.size(); ++i) {
    const std::span packet = std::span(audio).subspan(found[i].startOffset, found[i].dataByteSize);
    ASSERT_TRUE(std::ranges::equal(packet, content.packets[i])) << "packet " << i;
    ASSERT_EQ(found[i].variableFramesInPacket, content.frames[i]);
  }
}

void ExpectContent(const OpenFile& file, const Content& content) {
  ASSERT_NO_FATAL_FAILURE(ExpectPackets(file, content));
  ASSERT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), content.packets.size());
  for (const auto& [id, data] : content.userData) ASSERT_EQ(ReadUserData(file, id), data) << HvX4CCString(id).get();
}

struct Edits {
  AudioStreamBasicDescription format;
  UInt32 flags;
  size_t spareBytes;  // on the disk, beyond what the file takes when an edit starts
  SInt64 badWrites;   // one of so many breaks off
};

class HVFAudioFileEdits : public testing::TestWithParam<Edits> {};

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
  std::optional<OpenFile> file = disk.Create(kFileType_HVF, format, flags);
  Content content;
  int failures = 0;
  Content finished;  // when the file was last closed
  for (int step = 0; step < 600; ++step) {
    SCOPED_TRACE(step);
    if (spareBytes) disk.capacity = disk.bytes.size() + below(spareBytes);
    if (badWrites) disk.writesBeforeFailure = below(badWrites);
    const OSType id = FourCC("abc0") + below(4);
    std::vector<UInt8> data;
    OSStatus status = kNoError;
    switch (below(8)) {
      case 0:
      case 1:
        data = noise(below(3) ? below(40) : below(9000));
        status = AudioFileSetUserData(*file, id, 0, data.size(), data.data());
        if (status == kNoError) content.userData[id] = data;
        break;
      case 2:
        if (content.userData.contains(id)) status = AudioFileRemoveUserData(*file, id, 0);
        if (status == kNoError) content.userData.erase(id);
        break;
      case 3:
        status = AudioFileOptimize(*file);
        break;
      case 4: {
        SInt64 count = content.packets.size() - below(content.packets.size() / 4 + 1);
        status = file->Set(kFileProperty_NumberPackets, count);
        content.KeepPackets(file->Get<SInt64>(kFileProperty_NumberPackets));
        break;
      }
      default: {
        std::vector<std::vector<UInt8>> packets;
        std::vector<UInt32> frames;
        for (int i = below(20); i >= 0; --i) {
          packets.push_back(noise(below(20) ? below(400) : 0));
          frames.push_back(format.framesPerPacket == 0 ? below(100'000) : 0);
        }
        status = Append(*file, content, packets, frames);
      }
    }
    disk.writesBeforeFailure = std::numeric_limits<SInt64>::max();
    failures += status != kNoError;
    if (status != kNoError && content.userData.contains(id) && badWrites) {
      // It was being written when the disk failed.
      while (AudioFileRemoveUserData(*file, id, 0) == kNoError) continue;
      content.userData.erase(id);
    }
    // The program may end here.
    finished.KeepPackets(std::min(finished.packets.size(), content.packets.size()));
    if (!finished.packets.empty()) {
      MemoryFile left(disk.bytes);
      ASSERT_NO_FATAL_FAILURE(ExpectPackets(left.Read(), finished)) << "after a crash";
    }
    if (below(4) == 0) {
      if (AudioFileClose(*file) != kNoError) {
        ++failures;
        disk.capacity = std::numeric_limits<size_t>::max();
        ASSERT_EQ(AudioFileClose(*file), kNoError);
      }
      file.emplace(disk.Edit());
      finished = content;
    }
    ASSERT_NO_FATAL_FAILURE(ExpectContent(*file, content));
  }
  EXPECT_EQ(failures > 0, spareBytes > 0 || badWrites > 0);
  EXPECT_GT(content.packets.size(), 100);
}

INSTANTIATE_TEST_SUITE_P(, HVFAudioFileEdits,
                         testing::Values(Edits{kAAC, 0, 0, 0}, Edits{kSpeech, kNewFile_NoPageAlignment, 0, 0},
                                         Edits{kSpeech, 0, 4000, 0}, Edits{kAAC, kNewFile_NoPageAlignment, 4000, 0},
                                         Edits{kAAC, 0, 0, 20}));

}  // namespace
