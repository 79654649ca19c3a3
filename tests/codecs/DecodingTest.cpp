#include <gtest/gtest.h>

#include <algorithm>

#include "Media.h"
#include "support/Damage.h"

namespace {

struct Kind {
  const char* formatID;
  const char* file;
  UInt32 rate;
  UInt32 channels;
  UInt32 bits;  // of the samples that libavcodec has for it
  bool isFloat;
  const char* command;
};

const Kind kKinds[] = {
    {"aac ", "out.m4a", 44100, 2, 32, true, ""},
    {"aac ", "out.m4a", 48000, 6, 32, true, ""},
    {"aac ", "out.m4a", 44100, 3, 32, true, ""},  // these two list their channels in the stream
    {"aac ", "out.m4a", 48000, 7, 32, true, ""},
    {".mp2", "out.mp2", 44100, 2, 16, false, ""},
    {".mp3", "out.mp3", 44100, 2, 32, true, "lame --quiet -V4 in.wav out.mp3"},
    {".mp3", "out.mp3", 22050, 1, 32, true, "lame --quiet in.wav out.mp3"},
    {"qvls", "out.m4a", 44100, 2, 16, false, ""},
    {"ima4", "out.mov", 44100, 2, 16, false, ""},
    {"ac-3", "out.ac3", 48000, 6, 32, true, ""},
    {"samr", "out.amr", 8000, 1, 32, true, "sox in.wav -t amr-nb out.amr"},
    {"ms\0\x02", "out.wav", 44100, 2, 16, false, ""},
    {"ms\0\x11", "out.wav", 44100, 2, 16, false, ""},
};

}  // namespace

TEST(Decoding, GivesWhatLibavcodecGives) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(testing::Message() << kind.formatID << " " << kind.channels << " channels");
    const Media media = MakeMedia(kind.formatID, kind.file, 30000, kind.rate, kind.channels, kind.command);
    const std::vector<Bytes> expected = DecodeDirectly(media);
    const auto samples = LinearPCM(kind.rate, kind.channels, kind.bits, kind.isFloat, expected.size() == 1);
    const AudioConverterRef converter = NewDecoder(media, samples);
    const Converted whole = Decode(converter, media, samples);
    EXPECT_EQ(whole.status, 0);
    EXPECT_TRUE(whole.runs == expected) << whole.runs[0].size() << " " << expected[0].size();

    EXPECT_EQ(AudioConverterReset(converter), 0);
    UInt32 asked = 1;
    EXPECT_TRUE(Decode(converter, media, samples, [&] { return asked = asked * 7 % 5003; }).runs == expected);
    EXPECT_EQ(AudioConverterDispose(converter), 0);
  }
}

TEST(Decoding, PausesInSpeechAreSilent) {
  Media media = MakeMedia("samr", "out.amr", 10000, 8000, 1, "sox in.wav -t amr-nb out.amr");
  const auto samples = LinearPCM(8000, 1, 32, true, true);
  const AudioConverterRef converter = NewDecoder(media, samples);
  Bytes expected = Decode(converter, media, samples).runs[0];
  constexpr size_t kPacketBytes = 160 * sizeof(float);
  expected.insert(expected.begin() + 20 * kPacketBytes, 2 * kPacketBytes, 0);

  const Bytes noise{8 << 3 | 4, 1, 2, 3, 4, 5}, nothing{15 << 3 | 4};
  media.packets.insert(media.packets.begin() + 20, {noise, nothing});
  AudioConverterReset(converter);
  const Converted decoded = Decode(converter, media, samples);
  EXPECT_EQ(decoded.status, 0);
  EXPECT_TRUE(decoded.runs[0] == expected) << decoded.runs[0].size() << " " << expected.size();
  AudioConverterDispose(converter);
}

TEST(Decoding, SaysNothingOfDamageOnStandardError) {
  Media media = MakeMedia("ms\0\x02", "out.wav", 30000);
  for (Bytes& packet : media.packets) std::fill(packet.begin() + 14, packet.end(), 0x88);
  const auto samples = LinearPCM(44100, 2, 16, false, true);
  const AudioConverterRef converter = NewDecoder(media, samples);
  testing::internal::CaptureStderr();
  Decode(converter, media, samples);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  AudioConverterDispose(converter);
}

TEST(Decoding, DropsWhatTheEncoderAddedAndNothingElse) {
  struct Case {
    const char* formatID;
    const char* file;
    UInt32 leading;
    const char* command;
  };
  const Case cases[] = {
      {"aac ", "out.m4a", 1024, ""},
      {".mp3", "out.mp3", 1105, "lame --quiet in.wav out.mp3"},
      {"qvls", "out.m4a", 0, ""},  // its last packet is shorter than the others
  };
  constexpr UInt32 kFrames = 30000;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.formatID);
    const Media media = MakeMedia(c.formatID, c.file, kFrames, 44100, 2, c.command);
    const std::vector<Bytes> everything = DecodeDirectly(media);
    const bool isFloat = media.format.formatID != SONORIX_4CC("qvls");
    const auto samples = LinearPCM(44100, 2, isFloat ? 32 : 16, isFloat, false);
    const auto total = static_cast<UInt32>(media.packets.size() * media.format.framesPerPacket);
    const AudioConverterPrimeInfo prime{c.leading, total - c.leading - kFrames};
    const AudioConverterRef converter = NewDecoder(media, samples);
    ASSERT_EQ(AudioConverterSetProperty(converter, kConverterProperty_PrimeInfo, sizeof prime, &prime), 0);
    for (const UInt32 asked : {1000u, 4096u, 70000u}) {
      const Converted decoded = Decode(converter, media, samples, [=] { return asked; });
      for (size_t i = 0; i < 2; ++i) {
        const auto first = everything[i].begin() + c.leading * samples.bytesPerFrame;
        EXPECT_TRUE(std::ranges::equal(decoded.runs[i], std::span(first, kFrames * samples.bytesPerFrame)))
            << asked << ": " << decoded.runs[i].size() / samples.bytesPerFrame;
      }
      EXPECT_EQ(AudioConverterReset(converter), 0);
    }
    AudioConverterDispose(converter);
  }
}

TEST(Decoding, ArrangesChannelsAsTheApplicationWants) {
  struct Case {
    UInt32 layoutTag;
    std::vector<size_t> order;  // of the channels as a converter gives them by itself
  };
  const Case cases[] = {
      {0x7C0006, {2, 0, 1, 4, 5, 3}},        // C L R Ls Rs LFE
      {0x7F0008, {2, 6, 7, 0, 1, 4, 5, 3}},  // C Lc Rc L R Ls Rs LFE
  };
  for (const Case& c : cases) {
    const auto channels = static_cast<UInt32>(c.order.size());
    const Media media = MakeMedia("aac ", "out.m4a", 10000, 48000, channels);
    const AudioChannelLayout layout{c.layoutTag, 0, 0, {}};
    for (const UInt32 bits : {32u, 16u}) {  // with the codec alone and with more steps behind it
      const auto samples = LinearPCM(48000, channels, bits, bits == 32, false);
      const AudioConverterRef plain = NewDecoder(media, samples);
      const AudioConverterRef arranged = NewDecoder(media, samples);
      ASSERT_EQ(AudioConverterSetProperty(arranged, kConverterProperty_OutputChannelLayout,
                                          offsetof(AudioChannelLayout, channelDescriptions), &layout),
                0);
      const Converted before = Decode(plain, media, samples), after = Decode(arranged, media, samples);
      for (size_t i = 0; i < channels; ++i) EXPECT_TRUE(after.runs[i] == before.runs[c.order[i]]) << bits << " " << i;
      AudioConverterDispose(plain);
      AudioConverterDispose(arranged);
    }
  }
}

TEST(Decoding, DamagedStreamsEnd) {
  for (const Kind& kind : kKinds) {
    if (kind.channels > 2) continue;
    SCOPED_TRACE(kind.formatID);
    Media media = MakeMedia(kind.formatID, kind.file, 10000, kind.rate, kind.channels, kind.command);
    const auto samples = LinearPCM(kind.rate, kind.channels, 16, false, true);
    const AudioConverterRef converter = NewDecoder(media, samples);
    const Media good = media;
    const std::vector<Bytes> expected = Decode(converter, good, samples).runs;
    for (size_t number = 0; number < std::min<size_t>(good.packets.size(), 4); ++number) {
      ForDamagedCopies(good.packets[number], 12, [&](ByteSpan damaged) {
        if (good.format.bytesPerPacket != 0 && damaged.size() != good.format.bytesPerPacket) return;
        media.packets[number].assign(damaged.begin(), damaged.end());
        AudioConverterReset(converter);
        Decode(converter, media, samples);
      });
      media.packets[number] = good.packets[number];
    }
    AudioConverterReset(converter);
    EXPECT_TRUE(Decode(converter, good, samples).runs == expected) << "no trace of the damage";
    AudioConverterDispose(converter);

    ForDamagedCopies(good.cookie, 300, [&](ByteSpan cookie) {
      media.cookie.assign(cookie.begin(), cookie.end());
      AudioConverterRef other = nullptr;
      ASSERT_EQ(AudioConverterNew(&media.format, &samples, &other), 0);
      if (!cookie.empty() && AudioConverterSetProperty(other, kConverterProperty_DecoderCookie,
                                                       static_cast<UInt32>(cookie.size()), cookie.data()) == 0) {
        Decode(other, media, samples);
      }
      AudioConverterDispose(other);
    });
  }
}

TEST(Decoding, AFrameOfARawStreamGivesItsCookieAndFormats) {
  const Media media = MakeMedia("aac ", "out.aac", 10000, 44100, 2, "ffmpeg -v error -i in.wav out.aac");
  const AudioComponentDescription wanted{kComponentType_Decoder, SONORIX_4CC("aac "), 0, 0, 0};
  AudioComponentInstance codec = nullptr;
  ASSERT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &wanted), &codec), 0);
  Bytes cookie;
  for (int i = 0; i < 2; ++i) {
    CodecFrameRequest request{static_cast<UInt32>(media.packets[1].size()), media.packets[1].data(),
                              static_cast<UInt32>(cookie.size()), cookie.empty() ? nullptr : cookie.data()};
    UInt32 size = sizeof request;
    ASSERT_EQ(AudioCodecGetProperty(codec, kCodecProperty_CookieOfADTSFrame, &size, &request), 0);
    cookie.resize(request.magicCookieSize);
  }
  AudioComponentInstanceDispose(codec);

  const AudioFormatInfo info{media.format, cookie.data(), static_cast<UInt32>(cookie.size())};
  AudioFormatListItem items[3] = {};
  UInt32 size = sizeof items;
  ASSERT_EQ(AudioFormatGetProperty(kFormatProperty_FormatList, sizeof info, &info, &size, items), 0);
  ASSERT_EQ(size, sizeof items[0]);
  const AudioFormatListItem& item = items[0];
  EXPECT_EQ(item.format.sampleRate, 44100);
  EXPECT_EQ(item.format.framesPerPacket, 1024u);
  EXPECT_EQ(item.channelLayoutTag, UInt32{kChannelLayoutTag_Stereo});
}

TEST(Decoding, HighEfficiencyFormatsGiveTwiceTheFrames) {
  Media media = MakeMedia("aac ", "out.m4a", 22050, 22050, 1);  // the lower half of the spectrum alone
  media.format.formatID = SONORIX_4CC("aach");
  media.format.sampleRate = 44100;
  media.format.framesPerPacket = 2048;
  const auto samples = LinearPCM(44100, 1, 16, false, true);
  const AudioConverterRef converter = NewDecoder(media, samples);
  const Bytes decoded = Decode(converter, media, samples).runs[0];
  AudioConverterDispose(converter);
  ASSERT_EQ(decoded.size(), media.packets.size() * 2048 * 2);
  int crossings = 0;
  for (size_t i = 8000; i < 8000 + 22050; ++i) {
    crossings += (decoded[2 * i + 1] ^ decoded[2 * i - 1]) >> 7;  // the signs of two samples
  }
  EXPECT_NEAR(crossings, 300, 5) << "in half a second at 300 Hz";
}

TEST(Decoding, FormatsAreCompletedFromWhatIsKnown) {
  struct Case {
    const char* formatID;
    Float64 rate;
    UInt32 packetFrames;
  };
  for (const Case& c : {Case{"aac ", 0, 1024}, {".mp3", 44100, 1152}, {".mp3", 22050, 576}, {"ac-3", 48000, 1536}}) {
    AudioStreamBasicDescription format{.sampleRate = c.rate, .formatID = SONORIX_4CC(c.formatID)};
    UInt32 size = sizeof format;
    EXPECT_EQ(AudioFormatGetProperty(kFormatProperty_FormatInfo, 0, nullptr, &size, &format), 0) << c.formatID;
    EXPECT_EQ(format.framesPerPacket, c.packetFrames) << c.formatID;
  }
  const Media media = MakeMedia("ms\0\x02", "out.wav", 5000);
  AudioStreamBasicDescription format{.formatID = media.format.formatID};
  UInt32 size = sizeof format;
  EXPECT_EQ(AudioFormatGetProperty(kFormatProperty_FormatInfo, static_cast<UInt32>(media.cookie.size()),
                                   media.cookie.data(), &size, &format),
            0);
  EXPECT_EQ(format.bytesPerPacket, media.format.bytesPerPacket);
  EXPECT_EQ(format.framesPerPacket, (media.format.bytesPerPacket / 2 - 7) * 2 + 2);
}
