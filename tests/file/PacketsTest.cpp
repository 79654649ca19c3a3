#include <gtest/gtest.h>

#include "file/AudioFileObject.h"
#include "support/AudioFiles.h"

namespace {

constexpr UInt32 kFramesInPacket = 1024;

/// The simplest format with packets that vary in size: each follows a byte that tells its size.
class SizedPackets : public AudioFileObject {
 public:
  SizedPackets() : AudioFileObject(FourCC("test")) {}

  SInt64 ListedPackets() const { return mPacketTable ? mPacketTable->size() : 0; }

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription&) override { return true; }
  void OpenFromDataSource() override {
    SetDataFormat({44100, FourCC("test"), 0, 0, kFramesInPacket, 0, 1, 0, 0});
    SetNumBytes(mDataSource->GetSize());
  }
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override {}
  void ScanForPackets(SInt64 packetCount, DataSource* source) override {
    DataSource& from = source ? *source : *mDataSource;
    while (ListedPackets() < packetCount) {
      UInt8 size = 0;
      const SInt64 start = EndOfPackets() + 1;
      if (from.ReadBytes(start - 1, {&size, 1}) == 0 || start + size > from.GetSize()) return;
      AppendPacket({start, 0, size});
      SetNumPackets(ListedPackets());
    }
  }
};

/// 100 packets of 1 to 100 bytes, each filled with its size.
std::vector<UInt8> HundredPackets() {
  std::vector<UInt8> bytes;
  for (int size = 1; size <= 100; ++size) bytes.insert(bytes.end(), size + 1, static_cast<UInt8>(size));
  return bytes;
}

template <class Source>
std::unique_ptr<SizedPackets> Open(Source&& source) {
  auto file = std::make_unique<SizedPackets>();
  file->DoOpen(std::forward<Source>(source), kFilePermission_Read);
  return file;
}

TEST(VariablePackets, AreReadWhileTheyAreFound) {
  const std::vector<UInt8> content = HundredPackets();
  const auto file = Open(std::make_unique<Buffer_DataSource>(content));
  std::vector<UInt8> buffer(300);
  AudioStreamPacketDescription packets[100];
  SInt64 next = 0;
  while (true) {
    auto bytes = static_cast<UInt32>(buffer.size());
    UInt32 count = 100;
    file->ReadPacketData(true, bytes, packets, next, count, buffer.data());
    if (count == 0) break;
    for (UInt32 i = 0; i < count; ++i) {
      const auto size = static_cast<UInt8>(next + i + 1);
      ASSERT_EQ(packets[i].dataByteSize, size);
      ASSERT_LE(packets[i].startOffset + size, bytes);
      ASSERT_EQ(buffer[packets[i].startOffset], size);
      ASSERT_EQ(buffer[packets[i].startOffset + size - 1], size);
    }
    next += count;
  }
  EXPECT_EQ(next, 100);
}

TEST(VariablePackets, StandCloseTogetherInTheBufferAndEndWithTheLastWholeOne) {
  std::vector<UInt8> content = HundredPackets();
  content.pop_back();
  const auto file = Open(std::make_unique<Buffer_DataSource>(content));
  std::vector<UInt8> buffer(5050);
  AudioStreamPacketDescription packets[100];
  UInt32 bytes = 0;
  UInt32 count = 100;
  file->ReadPackets(true, bytes, packets, 0, count, buffer.data());
  EXPECT_EQ(count, 99u);
  EXPECT_EQ(bytes, 99u * 100 / 2);
  EXPECT_EQ(packets[98].startOffset, 98 * 99 / 2);
  EXPECT_EQ(buffer[98 * 99 / 2], 99);
}

TEST(VariablePackets, TranslateBetweenPacketsFramesAndBytes) {
  const std::vector<UInt8> content = HundredPackets();
  const auto file = Open(std::make_unique<Buffer_DataSource>(content));
  const auto ask = [&](UInt32 property, auto record) {
    UInt32 size = sizeof record;
    file->GetProperty(property, size, &record);
    return record;
  };
  using Bytes = AudioBytePacketTranslation;
  EXPECT_THROW(ask(kFileProperty_PacketToByte, Bytes{0, 5, 0, 0}), OSStatus);
  UInt32 bytes = 0;
  UInt32 count = 10;
  AudioStreamPacketDescription packets[10];
  file->ReadPackets(true, bytes, packets, 0, count, nullptr);

  EXPECT_EQ(ask(kFileProperty_PacketToFrame, AudioFileFrameTranslation{0, 7, 0}).frame, 7 * kFramesInPacket);
  EXPECT_EQ(ask(kFileProperty_PacketToByte, Bytes{0, 2, 0, 0}).byte, 1 + 1 + 1 + 2 + 1);
  const Bytes inside = ask(kFileProperty_ByteToPacket, Bytes{7, 0, 0, 0});
  EXPECT_EQ(inside.packet, 2);
  EXPECT_EQ(inside.byteOffsetInPacket, 1u);
  EXPECT_EQ(inside.flags, 0u);
  // 10 packets take 65 bytes with their sizes.
  const Bytes beyond = ask(kFileProperty_ByteToPacket, Bytes{65 * 3 + 1, 0, 0, 0});
  EXPECT_EQ(beyond.packet, 30);
  EXPECT_EQ(beyond.flags, UInt32{kBytePacketTranslation_IsEstimate});
  EXPECT_EQ(ask(kFileProperty_PacketToByte, Bytes{0, 100, 0, 0}).byte, 650);
}

/// Packets without anything between them, as most formats write them.
class PackedPackets : public AudioFileObject {
 public:
  PackedPackets() : AudioFileObject(FourCC("test")) {}

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription&) override { return true; }
  void OpenFromDataSource() override {}
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override {}
};

/// A store with room for so many bytes.
class SmallDisk : public DataSource {
 public:
  SmallDisk(std::vector<UInt8>& content, size_t capacity) : mContent(content), mCapacity(capacity) {}

  bool CanRead() const override { return true; }
  bool CanWrite() const override { return true; }
  SInt64 GetSize() override { return static_cast<SInt64>(mContent.size()); }
  void SetSize(SInt64 size) override { mContent.resize(size); }

 private:
  size_t Read(SInt64, std::span<UInt8>, bool) override { return 0; }
  size_t Write(SInt64 position, ByteSpan bytes, bool) override {
    const size_t count = std::min(bytes.size(), mCapacity - std::min<size_t>(position, mCapacity));
    mContent.resize(std::max(mContent.size(), position + count));
    std::copy_n(bytes.begin(), count, mContent.begin() + position);
    return count;
  }

  std::vector<UInt8>& mContent;
  size_t mCapacity;
};

TEST(VariablePackets, AreAppendedAsDescribedUntilTheDiskIsFull) {
  std::vector<UInt8> content;
  PackedPackets file;
  file.DoInitialize(std::make_unique<SmallDisk>(content, 17), {44100, FourCC("test"), 0, 0, 1024, 0, 1, 0, 0}, 0);
  const char text[] = "abcdefghijklmnopqrstuvwxyz";
  const auto write = [&](std::vector<AudioStreamPacketDescription> packets, SInt64 start, UInt32& written) -> OSStatus {
    written = static_cast<UInt32>(packets.size());
    return CatchStatus(0, 0, [&] {
      file.WritePackets(true, 26, packets.data(), start, written, text);
      return OSStatus{kNoError};
    });
  };
  UInt32 written = 0;
  // In any order, with gaps and with bytes used twice.
  EXPECT_EQ(write({{4, 0, 3}, {7, 0, 2}, {0, 0, 1}, {4, 0, 2}}, 0, written), kNoError);
  EXPECT_EQ(written, 4u);
  EXPECT_EQ(std::string(content.begin(), content.end()), "efghiaef");

  EXPECT_EQ(write({{0, 0, 3}}, 3, written), kFileError_InvalidPacket);
  EXPECT_EQ(write({{0, 0, 3}, {24, 0, 3}}, 4, written), kFileError_InvalidPacket);
  EXPECT_EQ(write({{-1, 0, 3}}, 4, written), kFileError_InvalidPacket);
  EXPECT_EQ(content.size(), 8u);

  // Two packets of four still fit.
  EXPECT_EQ(write({{0, 0, 4}, {4, 0, 4}, {8, 0, 4}, {12, 0, 4}}, 4, written), kFileError_Position);
  EXPECT_EQ(written, 2u);
  EXPECT_EQ(file.GetNumPackets(), 6);
  EXPECT_EQ(file.GetNumBytes(), 16);
  EXPECT_EQ(std::string(content.begin() + 8, content.begin() + 16), "abcdefgh");

  const SInt64 packets = 5;
  file.SetProperty(kFileProperty_NumberPackets, sizeof packets, &packets);
  EXPECT_EQ(file.GetNumBytes(), 12);
  const SInt64 bytes = 11;
  file.SetProperty(kFileProperty_NumberBytes, sizeof bytes, &bytes);
  EXPECT_EQ(file.GetNumPackets(), 4);
  EXPECT_EQ(file.GetNumBytes(), 8);
}

}  // namespace
