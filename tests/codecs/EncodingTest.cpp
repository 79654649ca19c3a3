#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <random>

#include "Media.h"

namespace {

constexpr UInt32 kFrames = 50000;

/// Another tone for each channel, interleaved.
std::vector<SInt16> Tones(UInt32 channels, Float64 rate) {
  std::vector<SInt16> samples(kFrames * channels);
  for (size_t i = 0; i < samples.size(); ++i) {
    // The third channel of six may be one for low tones only.
    const Float64 frequency = 60 + 200 * ((i % channels + 3) % 6);
    samples[i] = static_cast<SInt16>(8000 * std::sin(2 * std::numbers::pi * frequency * (i / channels) / rate));
  }
  return samples;
}

struct Source {
  std::vector<SInt16> samples;
  UInt32 channels;
  UInt32 frames = kFrames;
  UInt32 next = 0;

  static OSStatus Read(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData, AudioStreamPacketDescription**,
                       void* self) {
    auto& source = *static_cast<Source*>(self);
    *ioPackets = std::min({*ioPackets, source.frames - source.next, 777u});
    ioData->buffers[0].data = source.samples.data() + source.next * source.channels;
    ioData->buffers[0].dataByteSize = *ioPackets * source.channels * 2;
    source.next += *ioPackets;
    return 0;
  }
};

Bytes AskBytes(AudioConverterRef converter, UInt32 propertyID) {
  UInt32 size = 0;
  if (AudioConverterGetPropertyInfo(converter, propertyID, &size, nullptr) != 0) return {};
  Bytes value(size);
  EXPECT_EQ(AudioConverterGetProperty(converter, propertyID, &size, value.data()), 0);
  return value;
}

/// The cookie in the form of libavcodec.
Bytes ExtraOf(const CodecRow& row, const Bytes& cookie) {
  if (row.cookie == CookieForm::kLosslessConfig) {
    Bytes extra(12);
    extra.insert(extra.end(), cookie.begin(), cookie.end());
    return extra;
  }
  constexpr UInt8 kSpecificInfo[] = {5, 0x80, 0x80, 0x80};
  const auto info = std::search(cookie.begin(), cookie.end(), std::begin(kSpecificInfo), std::end(kSpecificInfo));
  return info == cookie.end() ? Bytes() : Bytes(info + 5, info + 5 + info[4]);
}

Float64 SampleAt(const Bytes& run, size_t index, bool isFloat) {
  if (isFloat) {
    Float32 value;
    std::memcpy(&value, &run[index * sizeof value], sizeof value);
    return value * 32768;
  }
  SInt16 value;
  std::memcpy(&value, &run[index * sizeof value], sizeof value);
  return value;
}

std::vector<Bytes> EncodeAll(AudioConverterRef converter, Source& source) {
  std::vector<Bytes> packets;
  UInt32 count;
  do {
    AudioStreamPacketDescription descriptions[5];
    count = 5;
    Bytes block(300000);
    AudioBufferList list{1, {{source.channels, static_cast<UInt32>(block.size()), block.data()}}};
    EXPECT_EQ(AudioConverterFillComplexBuffer(converter, Source::Read, &source, &count, &list, descriptions), 0);
    for (UInt32 i = 0; i < count; ++i) {
      const auto start = block.begin() + descriptions[i].startOffset;
      packets.emplace_back(start, start + descriptions[i].dataByteSize);
    }
  } while (count != 0);
  return packets;
}

}  // namespace

TEST(Encoding, LibavcodecDecodesThePacketsToTheSamplesThatWentIn) {
  struct Case {
    const char* formatID;
    Float64 rate;
    UInt32 channels;
    bool isFloat;
    Float64 decibels;  // of the signal above the error
  };
  const Case cases[] = {{"aac ", 44100, 2, true, 20},   {"aac ", 48000, 6, true, 20},  {"qvls", 44100, 2, false, 300},
                        {"qvls", 48000, 6, false, 300}, {"ima4", 44100, 2, false, 25}, {"ac-3", 48000, 6, true, 20},
                        {"aac ", 44100, 3, true, 20},   {"ac-3", 48000, 3, true, 20}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.formatID << " " << c.channels << " channels");
    const AudioStreamBasicDescription samples = LinearPCM(c.rate, c.channels, 16, false, true);
    Media media;
    media.format.formatID = SONORIX_4CC(c.formatID);
    media.format.sampleRate = c.rate;
    media.format.channelsPerFrame = c.channels;
    AudioConverterRef converter = nullptr;
    ASSERT_EQ(AudioConverterNew(&samples, &media.format, &converter), 0);
    UInt32 size = sizeof media.format;
    ASSERT_EQ(AudioConverterGetProperty(converter, kConverterProperty_DestinationFormat, &size, &media.format), 0);
    media.extra = ExtraOf(RowOf(c.formatID), AskBytes(converter, kConverterProperty_EncoderCookie));

    for (int round = 0; round < 2; ++round) {
      Source source{Tones(c.channels, c.rate), c.channels};
      media.packets = EncodeAll(converter, source);

      AudioConverterPrimeInfo prime{};
      size = sizeof prime;
      ASSERT_EQ(AudioConverterGetProperty(converter, kConverterProperty_PrimeInfo, &size, &prime), 0);
      EXPECT_EQ(media.packets.size() * media.format.framesPerPacket,
                kFrames + prime.leadingFrames + prime.trailingFrames);

      const std::vector<Bytes> decoded = DecodeDirectly(media);
      for (UInt32 channel = 0; channel < c.channels; ++channel) {
        Float64 signal = 0, error = 0;
        for (UInt32 frame = 0; frame < kFrames; ++frame) {
          const Float64 sample = source.samples[frame * c.channels + channel];
          const Float64 difference = SampleAt(decoded[channel], prime.leadingFrames + frame, c.isFloat) - sample;
          signal += sample * sample;
          error += difference * difference;
        }
        EXPECT_GT(10 * std::log10(signal / (error + 1e-30)), c.decibels) << channel;
      }
      EXPECT_EQ(AudioConverterReset(converter), 0);
    }
    AudioConverterDispose(converter);
  }
}

TEST(Encoding, KeepsTheLastFrames) {
  struct Case {
    const char* formatID;
    UInt32 channels;
    UInt32 frames;
  };
  std::vector<Case> cases = {{"ac-3", 2, 5 * 1536}};  // the encoder is 256 frames late
  // In lossless packets so short there is hardly room for a header.
  for (UInt32 channels = 1; channels <= 8; ++channels) {
    for (UInt32 more = 1; more <= 3; ++more) cases.push_back({"qvls", channels, 4096 + more});
  }
  for (const auto& [formatID, channels, frames] : cases) {
    SCOPED_TRACE(testing::Message() << formatID << " " << channels << " channels, " << frames << " frames");
    const AudioStreamBasicDescription samples = LinearPCM(48000, channels, 16, false, true);
    Media media;
    media.format = {.sampleRate = 48000, .formatID = SONORIX_4CC(formatID), .channelsPerFrame = channels};
    AudioConverterRef converter = nullptr;
    ASSERT_EQ(AudioConverterNew(&samples, &media.format, &converter), 0);
    media.extra = ExtraOf(RowOf(formatID), AskBytes(converter, kConverterProperty_EncoderCookie));
    Source source{std::vector<SInt16>(frames * channels), channels, frames};
    std::minstd_rand noise;
    for (SInt16& sample : source.samples) sample = static_cast<SInt16>(noise());
    media.packets = EncodeAll(converter, source);

    AudioConverterPrimeInfo prime{};
    UInt32 size = sizeof prime;
    ASSERT_EQ(AudioConverterGetProperty(converter, kConverterProperty_PrimeInfo, &size, &prime), 0);
    const UInt32 packetFrames = SONORIX_4CC(formatID) == kFormatID_AC3 ? 1536 : 4096;
    EXPECT_EQ(media.packets.size() * packetFrames, prime.leadingFrames + frames + prime.trailingFrames);
    if (SONORIX_4CC(formatID) == kFormatID_Lossless) {
      const std::vector<Bytes> decoded = DecodeDirectly(media);
      SInt16 last;
      std::memcpy(&last, &decoded[0][(frames - 1) * sizeof last], sizeof last);
      EXPECT_TRUE(std::ranges::count(std::span(source.samples).last(channels), last) != 0);
    }
    AudioConverterDispose(converter);
  }
}

TEST(Encoding, WorksAtTheBitRateThatIsSet) {
  const AudioStreamBasicDescription samples = LinearPCM(44100, 2, 16, false, true);
  const AudioStreamBasicDescription coded{.sampleRate = 44100, .formatID = SONORIX_4CC("aac "), .channelsPerFrame = 2};
  AudioConverterRef converter = nullptr;
  ASSERT_EQ(AudioConverterNew(&samples, &coded, &converter), 0);
  UInt32 bitRate = 96000, size = sizeof bitRate;
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_BitRate, size, &bitRate), 0);
  bitRate = 0;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_BitRate, &size, &bitRate), 0);
  EXPECT_EQ(bitRate, 96000u);
  bitRate = 1;
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_BitRate, size, &bitRate), kCodecError_BadData);
  EXPECT_EQ(AskBytes(converter, kConverterProperty_AvailableBitRates).size(), sizeof(AudioValueRange));
  AudioConverterDispose(converter);
}

TEST(Encoding, TellsInWhichLayoutTheFormatHasItsChannels) {
  const struct {
    const char* formatID;
    UInt32 channels, tag;
  } cases[] = {{"aac ", 6, 0x790006}, {"qvls", 8, 0x7E0008}};
  for (const auto& [formatID, channels, tag] : cases) {
    const AudioStreamBasicDescription coded{.formatID = SONORIX_4CC(formatID), .channelsPerFrame = channels};
    UInt32 tags[8] = {}, size = sizeof tags;
    EXPECT_EQ(AudioFormatGetProperty(kFormatProperty_EncodeChannelLayouts, sizeof coded, &coded, &size, tags), 0);
    EXPECT_EQ(size, sizeof tags[0]);
    EXPECT_EQ(tags[0], tag) << formatID;
  }
}

TEST(Encoding, GoesOnWhenNoiseFollowsSilence) {
  for (const UInt32 channels : {1u, 2u}) {
    const AudioStreamBasicDescription samples = LinearPCM(8000, channels, 16, false, true);
    const AudioStreamBasicDescription coded{
        .sampleRate = 8000, .formatID = SONORIX_4CC("aac "), .channelsPerFrame = channels};
    AudioConverterRef converter = nullptr;
    ASSERT_EQ(AudioConverterNew(&samples, &coded, &converter), 0);
    Source source{std::vector<SInt16>(kFrames * channels), channels};
    std::minstd_rand noise;
    for (size_t i = 0; i < source.samples.size(); ++i) {
      if (i / 7000 % 2 != 0) source.samples[i] = static_cast<SInt16>(noise());
    }
    EXPECT_EQ(EncodeAll(converter, source).size(), (kFrames + 1024 + 1023) / 1024);
    AudioConverterDispose(converter);
  }
}

TEST(Encoding, PutsTheChannelsOfTheApplicationWhereTheFormatHasThem) {
  const AudioStreamBasicDescription samples = LinearPCM(48000, 6, 16, false, true);
  Media media;
  media.format = {.sampleRate = 48000, .formatID = SONORIX_4CC("qvls"), .channelsPerFrame = 6};
  AudioConverterRef converter = nullptr;
  ASSERT_EQ(AudioConverterNew(&samples, &media.format, &converter), 0);
  const AudioChannelLayout layout{0x7C0006, 0, 0, {}};  // C L R Ls Rs LFE
  ASSERT_EQ(AudioConverterSetProperty(converter, kConverterProperty_InputChannelLayout,
                                      offsetof(AudioChannelLayout, channelDescriptions), &layout),
            0);
  media.extra = ExtraOf(RowOf("qvls"), AskBytes(converter, kConverterProperty_EncoderCookie));
  Source source{Tones(6, 48000), 6};
  media.packets = EncodeAll(converter, source);
  AudioConverterDispose(converter);

  const std::vector<Bytes> decoded = DecodeDirectly(media);  // L R C LFE Ls Rs
  constexpr UInt32 kSources[] = {1, 2, 0, 5, 3, 4};
  for (UInt32 channel = 0; channel < 6; ++channel) {
    for (UInt32 frame = 0; frame < kFrames; frame += 997) {
      ASSERT_EQ(SampleAt(decoded[channel], frame, false), source.samples[frame * 6 + kSources[channel]]) << channel;
    }
  }
}

TEST(Encoding, TakesAndGivesChannelsInABufferEach) {
  const AudioStreamBasicDescription samples = LinearPCM(44100, 2, 16, false, false);
  const AudioStreamBasicDescription coded{.sampleRate = 44100, .formatID = SONORIX_4CC("ima4"), .channelsPerFrame = 2};
  for (const OSType type : {kComponentType_Encoder, kComponentType_Decoder}) {
    const bool isDecoder = type == kComponentType_Decoder;
    const AudioComponentDescription wanted{type, coded.formatID, 0, 0, 0};
    AudioComponentInstance codec = nullptr;
    ASSERT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &wanted), &codec), 0);
    ASSERT_EQ(AudioCodecInitialize(codec, isDecoder ? &coded : &samples, isDecoder ? &samples : &coded, nullptr, 0), 0);
    SInt16 left[64] = {};
    UInt32 bytes = sizeof left, packets = isDecoder ? 1 : 64, produced = 0;
    EXPECT_EQ(isDecoder ? AudioCodecProduceOutputPackets(codec, left, &bytes, &packets, nullptr, &produced)
                        : AudioCodecAppendInputData(codec, left, &bytes, &packets, nullptr),
              kCodecError_BadData)
        << "the right channel is missing";
    AudioComponentInstanceDispose(codec);
  }
}
