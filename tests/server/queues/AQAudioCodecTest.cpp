#include "server/queues/AQAudioCodec.h"

#include <gtest/gtest.h>

#include "support/ToyCodec.h"

namespace {

/// Gives packets one by one.
struct Source {
  static OSStatus Give(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                       AudioStreamPacketDescription** outDescriptions, void* self) {
    auto& source = *static_cast<Source*>(self);
    *ioPackets = source.next < source.packets.size();
    if (*ioPackets == 0) return 0;
    std::vector<UInt8>& packet = source.packets[source.next++];
    ioData->buffers[0] = {2, static_cast<UInt32>(packet.size()), packet.data()};
    source.description = {0, 0, static_cast<UInt32>(packet.size())};
    *outDescriptions = &source.description;
    return 0;
  }
  std::vector<std::vector<UInt8>> packets;
  size_t next = 0;
  AudioStreamPacketDescription description{};
};

class AQAudioCodecTest : public testing::Test {
 protected:
  using Format = HvStreamBasicDescription;

  AQAudioCodecTest() {
    ToyCodec::Prepare();
    ToyCodec::sWishes.listsOutputs = true;
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<UInt8>(i);
    source.packets = ToyCodec::Pack(samples, 2);
  }
  std::unique_ptr<AQAudioCodec> Open(const Format& output) {
    const AudioClassDescription codec = {kComponentType_Decoder, ToyCodec::kFormatID, SONORIX_4CC("test")};
    return std::make_unique<AQAudioCodec>(ToyCodec::kPacketFrames, ToyCodec::Format(44100, 2), output, codec);
  }

  const Format pcm{44100, Format::kInt16, 2, true};
  std::vector<UInt8> samples = std::vector<UInt8>(4 * ToyCodec::kPacketFrames * 10);
  Source source;
};

TEST_F(AQAudioCodecTest, GivesWhatTheCodecMakesOfItsInput) {
  const auto codec = Open(pcm);
  constexpr UInt32 kPacketBytes = 4 * ToyCodec::kPacketFrames;
  std::vector<UInt8> heard;
  for (UInt32 packets = 3; packets != 0;) {
    std::vector<UInt8> part(3 * kPacketBytes);
    AudioBufferList output{1, {{2, static_cast<UInt32>(part.size()), part.data()}}};
    packets = 3;
    ASSERT_EQ(codec->FillComplexBuffer(Source::Give, &source, &packets, &output, nullptr), 0);
    EXPECT_EQ(output.buffers[0].dataByteSize, packets * kPacketBytes);
    heard.insert(heard.end(), part.begin(), part.begin() + packets * kPacketBytes);
  }
  EXPECT_EQ(heard, samples);
}

TEST_F(AQAudioCodecTest, EndsWithACodecThatNeitherTakesNorGives) {
  const auto codec = Open(pcm);
  ToyCodec::sWishes.takesNothing = true;
  std::vector<UInt8> part(400);
  AudioBufferList output{1, {{2, 400, part.data()}}};
  UInt32 frames = 100;
  EXPECT_EQ(codec->FillComplexBuffer(Source::Give, &source, &frames, &output, nullptr), kConverterError_Unspecified);
}

TEST_F(AQAudioCodecTest, RefusesWhatTheCodecDoesNotMake) {
  EXPECT_THROW(Open(Format(44100, Format::kFloat32, 2, true)), OSStatus);
  EXPECT_THROW(AQAudioCodec(8, ToyCodec::Format(44100, 2), pcm, {kComponentType_Codec, ToyCodec::kFormatID, 0}),
               OSStatus);
}

}  // namespace
