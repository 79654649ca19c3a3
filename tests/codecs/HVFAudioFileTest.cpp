#include "support/AudioFiles.h"

#include <gtest/gtest.h>

namespace {

/// High-efficiency AAC in stereo at 44100 Hz, on top of plain AAC at half the rate.
constexpr UInt8 kLayeredCookie[] = {0x03, 27, 0, 0, 0,    0x04, 19, 0x40, 0x15, 0,    0,    0,    0,    0, 0,
                                    0,    0,  0, 0, 0x00, 0x05, 5,  0x13, 0x90, 0x56, 0xE5, 0xA0, 0x06, 1, 2};

TEST(HVFAudioFile, DescribesTheLayerThatEveryDecoderKnows) {
  const AudioStreamBasicDescription format{44100, SONORIX_4CC("aach"), 0, 0, 2048, 0, 2, 0, 0};
  MemoryFile disk;
  OpenFile file = disk.Create(kFileType_HVF, format);
  ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_MagicCookie, sizeof kLayeredCookie, kLayeredCookie), kNoError);
  const std::vector<UInt8> packets = NoiseBytes(100 * 50);
  std::vector<AudioStreamPacketDescription> descriptions;
  for (UInt32 i = 0; i < 100; ++i) descriptions.push_back({i * 50, 0, 50});
  UInt32 count = 100;
  ASSERT_EQ(AudioFileWritePackets(file, true, 5000, descriptions.data(), 0, &count, packets.data()), kNoError);
  ASSERT_EQ(file.Set(kFileProperty_PacketTableInfo, AudioFilePacketTableInfo{202'388, 2112, 300}), kNoError);
  ASSERT_EQ(file.Close(), kNoError);

  file = disk.Read();
  const auto layer = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
  EXPECT_EQ(layer.formatID, SONORIX_4CC("aac "));
  EXPECT_EQ(layer.sampleRate, 22050);
  EXPECT_EQ(layer.framesPerPacket, 1024);
  const auto frames = file.Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
  EXPECT_EQ(frames.validFrames, 101'194);
  EXPECT_EQ(frames.primingFrames, 1056);
  EXPECT_EQ(frames.remainderFrames, 150);
  EXPECT_EQ(file.ReadPackets(), packets);

  const std::vector<UInt8> list = file.GetBytes(kFileProperty_FormatList);
  ASSERT_EQ(list.size(), 2 * sizeof(AudioFormatListItem));
  const auto* items = reinterpret_cast<const AudioFormatListItem*>(list.data());
  EXPECT_EQ(items[0].format.formatID, SONORIX_4CC("aach"));
  EXPECT_EQ(items[0].format.sampleRate, 44100);
  EXPECT_EQ(items[1].format.formatID, SONORIX_4CC("aac "));
}

}  // namespace
