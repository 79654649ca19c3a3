#include "QueueServerRig.h"
#include "Sonorix/AudioCodec.h"
#include "codecs/AC3Packer.h"
#include "units/framework/AudioComponentPluginMgr.h"

namespace {

/// Coded sound goes out as another program packs it, though not all packets of a buffer are decoded at once.
TEST_F(QueueServerRig, PassesAC3OnToADigitalOutput) {
  constexpr UInt32 kBurstBytes = 6144;
  const TemporaryFolder folder;
  RunTool("cd " + folder.Path().string() +
          " && ffmpeg -v error -f lavfi -i sine=r=48000:d=1 -ac 2 -c:a ac3 -b:a 192k sound.ac3"
          " && ffmpeg -v error -i sound.ac3 -c copy -f spdif sound.raw");
  const std::vector<UInt8> coded = ReadWholeFile(folder / "sound.ac3");
  std::vector<UInt8> expected = ReadWholeFile(folder / "sound.raw");

  RegisterAC3Packer();
  // Without a decoder for it, nobody would call the output one for AC-3.
  AudioComponentPluginMgr::Instance().Register({kComponentType_Decoder, kFormatID_AC3, SONORIX_4CC("test"), 0, 0},
                                               nullptr, 1, [](auto*) -> AudioComponentPlugInInterface* { return {}; });
  const AudioStreamBasicDescription plain = TestDevice::PCMFormat(48000);
  device.SetStreams({plain, TestDevice::CodedFormat()}, {plain});
  device.SetBufferFrames(1536);

  constexpr UInt32 kPacketBytes = 768;
  const AudioStreamBasicDescription format = {48000, kFormatID_AC3, 0, 0, 1536, 0, 2, 0, 0};
  AudioQueueRef queue = nullptr;
  const auto ignore = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
  ASSERT_EQ(AudioQueueNewOutput(&format, ignore, nullptr, nullptr, nullptr, kQueueFlag_PassThrough, &queue), 0);
  std::vector<AudioStreamPacketDescription> packets;
  for (UInt32 at = 0; at < coded.size(); at += kPacketBytes) packets.push_back({at, 0, kPacketBytes});
  AudioQueueBufferRef buffer = nullptr;
  ASSERT_EQ(AudioQueueAllocateBuffer(queue, coded.size(), &buffer), 0);
  std::copy(coded.begin(), coded.end(), static_cast<UInt8*>(buffer->data));
  buffer->byteSize = coded.size();
  // Packets cannot be cut.
  ASSERT_EQ(AudioQueueEnqueueBufferWithParameters(queue, buffer, packets.size(), packets.data(), 100, 100, 0, nullptr,
                                                  nullptr, nullptr),
            0);
  UInt32 prepared = 0;
  EXPECT_EQ(AudioQueuePrime(queue, 100, &prepared), 0);
  EXPECT_EQ(prepared % 1536, 0u);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue, nullptr); }), 0);
  const auto heard = [&] {
    const auto output = device.Output<UInt8>(1);
    const auto first = std::find_if(output.begin(), output.end(), [](UInt8 byte) { return byte != 0; });
    return std::vector<UInt8>(first, output.end());
  };
  EXPECT_TRUE(Eventually([&] {
    device.Step();
    return heard().size() >= expected.size();
  }));
  ASSERT_EQ(expected.size() % kBurstBytes, 0u);
  std::vector<UInt8> sound = heard();
  sound.resize(expected.size());
  EXPECT_TRUE(sound == expected);
  device.StepUntilReturned([&] { return AudioQueueDispose(queue, true); });
}

}  // namespace
