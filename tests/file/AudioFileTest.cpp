#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "file/AudioFileObjectHandle.h"
#include "support/AudioFiles.h"
#include "support/Files.h"

namespace {

const AudioStreamBasicDescription kStereo =
    LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_Packed);

template <class Open>
OSStatus StatusOf(Open&& open) {
  return CatchStatus(0, 0, [&] {
    open();
    return OSStatus{kNoError};
  });
}

/// A NeXT/Sun file with that much audio.
void WriteFile(const std::string& path, ByteSpan audio) {
  OpenFile file = OpenFile::Create(path, kFileType_NeXT, kStereo, kNewFile_EraseExisting);
  ASSERT_EQ(file.WritePackets(0, static_cast<UInt32>(audio.size() / 4), audio), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
}

TEST(AudioFile, ReadsUpToTheEndOfTheData) {
  const TemporaryFolder folder;
  const std::vector<UInt8> audio = NoiseBytes(1000);
  WriteFile(folder / "a.au", audio);
  const OpenFile file = OpenFile::Read(folder / "a.au");
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsAtEnd), 0u);

  std::vector<UInt8> buffer(1000);
  UInt32 count = 100;
  EXPECT_EQ(AudioFileReadBytes(file, true, 990, &count, buffer.data()), kFileError_EndOfFile);
  EXPECT_EQ(count, 10u);
  EXPECT_TRUE(std::equal(buffer.begin(), buffer.begin() + 10, audio.begin() + 990));
  EXPECT_EQ(file.Get<UInt32>(kFileProperty_IsAtEnd), 1u);
  count = 100;
  EXPECT_EQ(AudioFileReadBytes(file, true, 1000, &count, buffer.data()), kFileError_EndOfFile);
  EXPECT_EQ(count, 0u);

  UInt32 packets = 100;
  UInt32 bytes = 0;
  EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, nullptr, 240, &packets, buffer.data()), kNoError);
  EXPECT_EQ(packets, 10u);
  EXPECT_EQ(bytes, 40u);
  packets = 0xFFFFFFFF;
  EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, nullptr, 0, &packets, buffer.data()), kNoError);
  EXPECT_EQ(packets, 250u);
  // Two packets and a half fit.
  packets = 100;
  bytes = 10;
  EXPECT_EQ(AudioFileReadPacketData(file, true, &bytes, nullptr, 0, &packets, buffer.data()), kNoError);
  EXPECT_EQ(packets, 2u);
  EXPECT_EQ(bytes, 8u);
}

TEST(AudioFile, TellsWhatIsWrongWithACall) {
  const TemporaryFolder folder;
  WriteFile(folder / "a.au", NoiseBytes(100));
  const OpenFile file = OpenFile::Read(folder / "a.au");
  UInt32 count = 4;
  UInt8 buffer[8] = {};
  AudioStreamBasicDescription format = kStereo;
  EXPECT_EQ(AudioFileWritePackets(file, true, 4, nullptr, 0, &count, buffer), kFileError_Permissions);
  EXPECT_EQ(file.Set(kFileProperty_DataFormat, format), kFileError_Permissions);
  EXPECT_EQ(AudioFileReadBytes(file, true, -1, &count, buffer), kParameterError);
  UInt32 size = sizeof format - 1;
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_DataFormat, &size, &format), kFileError_BadPropertySize);
  EXPECT_EQ(AudioFileGetProperty(file, FourCC("none"), &size, &format), kFileError_UnsupportedProperty);
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_MagicCookie, &size, &format), kFileError_UnsupportedProperty);

  const OpenFile edited = OpenFile::Edit(folder / "a.au");
  count = 1;
  EXPECT_EQ(AudioFileWritePackets(edited, true, 4, nullptr, -1, &count, buffer), kFileError_InvalidPacket);
  count = 1;
  EXPECT_EQ(AudioFileWritePackets(edited, true, 4, nullptr, 26, &count, buffer), kFileError_InvalidPacket);

  EXPECT_EQ(StatusOf([&] { OpenFile::Read(folder / "missing.au"); }), kFileError_FileNotFound);
  EXPECT_EQ(StatusOf([&] { OpenFile::Create(folder / "a.au", kFileType_NeXT, kStereo); }), kFileError_FileExists);
  EXPECT_EQ(StatusOf([&] { OpenFile::Create(folder / "no/a.au", kFileType_NeXT, kStereo); }), kFileError_FileNotFound);
  WriteWholeFile(folder / "empty.au", {});
  EXPECT_EQ(StatusOf([&] { OpenFile::Read(folder / "empty.au"); }), kFileError_InvalidFile);
  WriteWholeFile(folder / "text.txt", NoiseBytes(50));
  EXPECT_EQ(StatusOf([&] { OpenFile::Read(folder / "text.txt"); }), kFileError_UnsupportedFileType);
  ASSERT_EQ(mkfifo((folder / "pipe.wav").c_str(), 0600), 0);
  for (const std::string& path : {folder.Path().string(), folder / "pipe.wav", std::string("/dev/zero")}) {
    EXPECT_EQ(StatusOf([&] { OpenFile::Read(path); }), kFileError_UnsupportedFileType) << path;
  }
  EXPECT_EQ(AudioFileClose(nullptr), kFileError_NotOpen);
}

TEST(AudioFile, CanBeCreatedWhenThereIsRoomAgain) {
  const TemporaryFolder folder;
  {
    const FullDisk disk(10);
    EXPECT_EQ(StatusOf([&] { OpenFile::Create(folder / "a.au", kFileType_NeXT, kStereo); }), kFileError_Position);
  }
  EXPECT_EQ(StatusOf([&] { OpenFile::Create(folder / "a.au", kFileType_NeXT, kStereo); }), kNoError);
}

TEST(AudioFile, KeepsAFileThatAnUnsupportedFormatWasToReplace) {
  const TemporaryFolder folder;
  WriteFile(folder / "a.au", NoiseBytes(100));
  const std::vector<UInt8> before = ReadWholeFile(folder / "a.au");
  AudioStreamBasicDescription unsupported = kStereo;
  unsupported.formatID = kFormatID_ALaw;
  EXPECT_EQ(StatusOf([&] { OpenFile::Create(folder / "a.au", kFileType_NeXT, unsupported, kNewFile_EraseExisting); }),
            kFileError_UnsupportedDataFormat);
  EXPECT_EQ(ReadWholeFile(folder / "a.au"), before);

  MemoryFile memory(before);
  EXPECT_EQ(StatusOf([&] { memory.Create(kFileType_NeXT, unsupported); }), kFileError_UnsupportedDataFormat);
  EXPECT_EQ(memory.bytes, before);
}

TEST(AudioFile, FindsTheFormatBehindTags) {
  const TemporaryFolder folder;
  const std::vector<UInt8> audio = NoiseBytes(100);
  WriteFile(folder / "a.au", audio);
  std::vector<UInt8> tagged = {'I', 'D', '3', 3, 0, 0, 0, 0, 1, 2};
  tagged.resize(tagged.size() + 130);
  tagged.insert(tagged.end(), {'T', 'A', 'G'});
  tagged.resize(tagged.size() + 125);
  const std::vector<UInt8> file = ReadWholeFile(folder / "a.au");
  tagged.insert(tagged.end(), file.begin(), file.end());
  // NeXT/Sun files have no tags: their reader is found, and then refuses what is no header.
  EXPECT_EQ(StatusOf([&] { MemoryFile(tagged).Read(); }), kFileError_UnsupportedDataFormat);
}

TEST(AudioFile, IsOpenedWhateverItsNameSays) {
  const TemporaryFolder folder;
  for (const char* name : {"song.mp3", "song.aac", "song.wav", "song"}) {
    SCOPED_TRACE(name);
    WriteFile(folder / name, NoiseBytes(100));
    EXPECT_EQ(OpenFile::Read(folder / name).Get<OSType>(kFileProperty_FileType), kFileType_NeXT);
  }
}

TEST(AudioFile, LosesNothingThatFitOnTheDisk) {
  const TemporaryFolder folder;
  const std::vector<UInt8> audio = NoiseBytes(100'000);
  for (const bool callbacks : {false, true}) {
    SCOPED_TRACE(callbacks);
    MemoryFile memory;
    memory.largestTransfer = 5000;
    OpenFile file =
        callbacks ? memory.Create(kFileType_NeXT, kStereo) : OpenFile::Create(folder / "a.au", kFileType_NeXT, kStereo);
    ASSERT_EQ(file.WritePackets(0, 10'000, std::span(audio).first(40'000)), kNoError);
    {
      constexpr size_t kRoom = 70'002;
      const FullDisk disk(kRoom);
      memory.capacity = kRoom;
      UInt32 packets = 15'000;
      EXPECT_EQ(AudioFileWritePackets(file, true, 60'000, nullptr, 10'000, &packets, audio.data() + 40'000),
                kFileError_Position);
      EXPECT_EQ(packets, (kRoom - 28) / 4 - 10'000);
      EXPECT_EQ(file.Close(), kNoError);
    }
    const OpenFile again = callbacks ? memory.Read() : OpenFile::Read(folder / "a.au");
    const std::vector<UInt8> kept = again.ReadPackets();
    EXPECT_EQ(kept.size(), (70'002 - 28) / 4 * 4u);
    EXPECT_TRUE(std::equal(kept.begin(), kept.end(), audio.begin()));
  }
}

TEST(AudioFile, TakesWhatAnApplicationHasAtHandUntilThereIsNoMore) {
  const std::vector<UInt8> audio = NoiseBytes(1000);
  MemoryFile memory;
  memory.largestTransfer = 7;
  OpenFile file = memory.Create(kFileType_NeXT, kStereo);
  ASSERT_EQ(file.WritePackets(0, 250, audio), kNoError);
  ASSERT_EQ(file.Close(), kNoError);
  EXPECT_EQ(memory.Read().ReadPackets(), audio);
}

TEST(AudioFile, KeepsItsHeaderRightWhileItIsWritten) {
  MemoryFile memory;
  OpenFile file = memory.Create(kFileType_NeXT, kStereo);
  ASSERT_EQ(file.Set(kFileProperty_DeferSizeUpdates, UInt32{0}), kNoError);
  const std::vector<UInt8> audio = NoiseBytes(400);
  ASSERT_EQ(file.WritePackets(0, 100, audio), kNoError);
  EXPECT_EQ(MemoryFile(memory.bytes).Read().Get<SInt64>(kFileProperty_NumberPackets), 100);
  EXPECT_EQ(file.Set(kFileProperty_NumberPackets, SInt64{101}), kFileError_UnsupportedOperation);
  ASSERT_EQ(file.Set(kFileProperty_NumberPackets, SInt64{60}), kNoError);
  EXPECT_EQ(MemoryFile(memory.bytes).Read().Get<SInt64>(kFileProperty_NumberBytes), 240);
  ASSERT_EQ(file.Set(kFileProperty_NumberBytes, SInt64{80}), kNoError);
  EXPECT_EQ(memory.bytes.size(), 28u + 80);
}

TEST(AudioFile, StaysOpenUntilItCanBeFinished) {
  const TemporaryFolder folder;
  AudioFileID file = nullptr;
  struct Storage {
    std::vector<UInt8> bytes;
    bool fails = false;
  } storage;
  const auto write = [](void* client, SInt64 position, UInt32 count, const void* buffer, UInt32*) -> OSStatus {
    auto& self = *static_cast<Storage*>(client);
    if (self.fails) return -1234;
    self.bytes.resize(std::max(self.bytes.size(), size_t(position) + count));
    std::copy_n(static_cast<const UInt8*>(buffer), count, self.bytes.begin() + position);
    return kNoError;
  };
  // Without a callback for the size of the file, and with a write callback that does not count.
  ASSERT_EQ(
      AudioFileInitializeWithCallbacks(&storage, nullptr, write, nullptr, nullptr, kFileType_NeXT, &kStereo, 0, &file),
      kNoError);
  UInt32 packets = 10;
  ASSERT_EQ(AudioFileWritePackets(file, true, 40, nullptr, 0, &packets, NoiseBytes(40).data()), kNoError);
  storage.fails = true;
  EXPECT_EQ(AudioFileClose(file), -1234);
  storage.fails = false;
  EXPECT_EQ(AudioFileClose(file), kNoError);
  EXPECT_EQ(AudioFileClose(file), kFileError_NotOpen);
  EXPECT_EQ(MemoryFile(storage.bytes).Read().Get<SInt64>(kFileProperty_NumberPackets), 10);
}

TEST(AudioFile, IsGoneWhenNothingIsLeftToFinish) {
  struct Unfinished : AudioFileObject {
    using AudioFileObject::AudioFileObject;
    bool IsDataFormatSupported(const AudioStreamBasicDescription&) override { return true; }
    void OpenFromDataSource() override {}
    void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override {}
    void Close() override {
      AudioFileObject::Close();
      throw OSStatus{-1234};
    }
  };
  const auto* handle = new AudioFileObjectHandle(std::make_unique<Unfinished>(FourCC("test")));
  const AudioFileID file = handle->GetRef();
  EXPECT_EQ(AudioFileClose(file), -1234);
  EXPECT_EQ(AudioFileClose(file), kFileError_NotOpen);
}

TEST(AudioFileThreads, ShareFilesUntilTheyAreClosed) {
  const TemporaryFolder folder;
  const std::vector<UInt8> audio = NoiseBytes(100'000);
  WriteFile(folder / "a.au", audio);
  const QLURLRef url = QLURLCreateWithFilePath((folder / "a.au").c_str(), false);
  for (int round = 0; round < 20; ++round) {
    AudioFileID file = nullptr;
    ASSERT_EQ(AudioFileOpenURL(url, kFilePermission_Read, 0, &file), kNoError);
    std::atomic<int> running = 0;
    std::vector<std::thread> readers;
    for (int reader = 0; reader < 4; ++reader) {
      readers.emplace_back([&, reader] {
        std::vector<UInt8> buffer(400);
        for (SInt64 packet = reader * 1000;; packet = (packet + 100) % 24'000) {
          UInt32 packets = 100;
          const OSStatus status = AudioFileReadPackets(file, true, nullptr, nullptr, packet, &packets, buffer.data());
          ++running;
          if (status == kFileError_NotOpen) return;
          ASSERT_EQ(status, kNoError);
          ASSERT_TRUE(std::equal(buffer.begin(), buffer.end(), audio.begin() + packet * 4));
        }
      });
    }
    while (running < 100) std::this_thread::yield();
    EXPECT_EQ(AudioFileClose(file), kNoError);
    for (std::thread& reader : readers) reader.join();
  }
  QLRelease(url);
}

}  // namespace
