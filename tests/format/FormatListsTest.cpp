#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "Sonorix/AudioCodec.h"
#include "format/Ask.h"
#include "units/framework/AudioComponentPluginMgr.h"

using testing::ElementsAre;

namespace {

/// A codec that only knows formats.
struct FormatExpert : AudioComponentPlugInInterface {
  struct Knowledge {
    std::vector<AudioFormatListItem> list;
    std::vector<AudioStreamBasicDescription> outputs;
    UInt32 framesPerPacket = 0;  // for completing descriptions; 0 when it cannot
  };
  static inline std::map<std::pair<OSType, OSType>, Knowledge> sKnowledge;

  const Knowledge& knowledge;

  static void Register(OSType type, OSType subtype, const Knowledge& knowledge) {
    sKnowledge[{type, subtype}] = knowledge;
    AudioComponentPluginMgr::Instance().Register({type, subtype, SONORIX_4CC("test"), 0, 0}, nullptr, 1, Open);
  }

 private:
  using Self = AudioComponentPlugInInterface;

  static AudioComponentPlugInInterface* Open(const AudioComponentDescription* description) {
    const Self methods = {[](Self*, AudioComponentInstance) { return OSStatus{0}; },
                          [](Self* self) {
                            delete static_cast<FormatExpert*>(self);
                            return OSStatus{0};
                          },
                          Find, nullptr};
    return new FormatExpert{methods, sKnowledge.at({description->type, description->subtype})};
  }
  static AudioComponentMethod Find(SInt16 selector) {
    return selector == kCodecSelector_GetPropertyInfo ? reinterpret_cast<AudioComponentMethod>(GetSize)
           : selector == kCodecSelector_GetProperty   ? reinterpret_cast<AudioComponentMethod>(Get)
                                                      : nullptr;
  }
  static OSStatus GetSize(Self* self, UInt32 propertyID, UInt32* outSize, UInt8*) {
    const Knowledge& knowledge = static_cast<FormatExpert*>(self)->knowledge;
    switch (propertyID) {
      case kCodecProperty_FormatList:
        *outSize = knowledge.list.size() * sizeof(AudioFormatListItem);
        return 0;
      case kCodecProperty_OutputFormatsForInput:
        *outSize = knowledge.outputs.size() * sizeof(AudioStreamBasicDescription);
        return knowledge.outputs.empty() ? kCodecError_UnknownProperty : 0;
      default:
        *outSize = sizeof(AudioFormatInfo);
        return knowledge.framesPerPacket ? 0 : kCodecError_UnknownProperty;
    }
  }
  static OSStatus Get(Self* self, UInt32 propertyID, UInt32* ioSize, void* data) {
    const Knowledge& knowledge = static_cast<FormatExpert*>(self)->knowledge;
    if (propertyID == kCodecProperty_FormatList) {
      if (!static_cast<const CodecFormatListRequest*>(data)->magicCookie) return kCodecError_BadData;
      std::memcpy(data, knowledge.list.data(), *ioSize);
    } else if (propertyID == kCodecProperty_OutputFormatsForInput) {
      std::memcpy(data, knowledge.outputs.data(), *ioSize);
    } else {
      static_cast<AudioFormatInfo*>(data)->format.framesPerPacket = knowledge.framesPerPacket;
    }
    return 0;
  }
};

constexpr UInt32 kItemSize = sizeof(AudioFormatListItem);
constexpr UInt8 kCookie[] = {1, 2, 3};

AudioFormatListItem Item(const char* format, Float64 rate, UInt32 channels) {
  return {{.sampleRate = rate, .formatID = SONORIX_4CC(format), .channelsPerFrame = channels}, 0};
}

AudioFormatInfo Info(const char* format) {
  return {{.sampleRate = 32000, .formatID = SONORIX_4CC(format), .channelsPerFrame = 2}, kCookie, sizeof kCookie};
}

std::vector<Float64> Rates(const std::vector<AudioFormatListItem>& items) {
  std::vector<Float64> rates;
  for (const AudioFormatListItem& item : items) rates.push_back(Float64{item.format.sampleRate});
  return rates;
}

/// Completes a description in place.
OSStatus Complete(AudioStreamBasicDescription& format, UInt32 cookieSize = 0, const void* cookie = nullptr) {
  UInt32 size = sizeof format;
  return AudioFormatGetProperty(kFormatProperty_FormatInfo, cookieSize, cookie, &size, &format);
}

}  // namespace

TEST(FormatLists, JoinWhatDecoderAndEncoderKnow) {
  FormatExpert::Register(kComponentType_Decoder, SONORIX_4CC("two1"),
                         {{Item("two1", 48000, 2), Item("two1", 0, 0)}, {}, 0});
  FormatExpert::Register(kComponentType_Encoder, SONORIX_4CC("two1"), {{Item("two1", 8000, 1)}, {}, 0});
  const AudioFormatInfo info = Info("two1");
  const auto ask = [&](size_t room) {
    return Asked<AudioFormatListItem>(kFormatProperty_FormatList, sizeof info, &info, room);
  };

  const auto all = Ask<AudioFormatListItem>(kFormatProperty_FormatList, sizeof info, &info);
  EXPECT_THAT(Rates(all), ElementsAre(48000, 32000, 8000)) << "what the codec leaves open is that of the stream";
  EXPECT_EQ(all[1].format.channelsPerFrame, 2u);

  EXPECT_THAT(Rates(ask(kItemSize).items), ElementsAre(48000)) << "one item is the first";
  EXPECT_THAT(Rates(ask(2 * kItemSize).items), ElementsAre(48000, 32000)) << "no room for the encoder's";
  EXPECT_EQ(ask(kItemSize - 1).status, kFormatError_BadPropertySize);

  AudioFormatInfoForCodec named = {info, {kComponentType_Encoder, SONORIX_4CC("two1"), SONORIX_4CC("test")}};
  EXPECT_THAT(Rates(Ask<AudioFormatListItem>(kFormatProperty_FormatList, sizeof named, &named)), ElementsAre(8000));
  named.codec.manufacturer = SONORIX_4CC("none");
  EXPECT_EQ(Asked<UInt8>(kFormatProperty_FormatList, sizeof named, &named, 440).status, kFormatError_NoCodec);
}

TEST(FormatLists, AreRefusedWithoutAnAnswer) {
  FormatExpert::Register(kComponentType_Decoder, SONORIX_4CC("thr1"),
                         {{Item("thr1", 1, 1), Item("thr1", 2, 1), Item("thr1", 3, 1)}, {}, 0});
  const auto status = [](const AudioFormatInfo& info, UInt32 size, size_t room) {
    return Asked<UInt8>(kFormatProperty_FormatList, size, &info, room).status;
  };
  constexpr UInt32 kInfoSize = sizeof(AudioFormatInfo);
  EXPECT_EQ(status(Info("thr1"), kInfoSize, 2 * kItemSize), kFormatError_BadPropertySize);
  EXPECT_EQ(status(Info("thr1"), 40, 440), kFormatError_BadSpecifierSize);
  EXPECT_EQ(status(Info("none"), kInfoSize, 440), kFormatError_NoCodec);
  EXPECT_EQ(status(Info("mp4a"), kInfoSize, 440), kFormatError_UnknownFormat) << "the cookie is no descriptor";
  EXPECT_EQ(Asked<UInt8>(kFormatProperty_FormatList, 0, nullptr, 440).status, kFormatError_Unspecified);
}

TEST(FormatLists, OutputFormatsOfACodec) {
  const std::vector<AudioStreamBasicDescription> outputs = {Item("lpcm", 44100, 2).format,
                                                            Item("lpcm", 22050, 2).format};
  FormatExpert::Register(kComponentType_Decoder, SONORIX_4CC("out1"), {{}, outputs, 0});
  const AudioFormatInfo info = Info("out1");
  const auto rates = [&] {
    return Rates(Ask<AudioFormatListItem>(kFormatProperty_OutputFormatList, sizeof info, &info));
  };
  EXPECT_THAT(rates(), ElementsAre(44100, 22050));
  FormatExpert::Register(kComponentType_Encoder, SONORIX_4CC("out1"), {{}, {}, 0});
  EXPECT_THAT(rates(), ElementsAre(44100, 22050)) << "the encoder cannot tell";
}

TEST(FormatLists, TheFirstPlayableFormat) {
  const auto ask = [](const std::vector<AudioFormatListItem>& items) {
    return Asked<UInt32>(kFormatProperty_FirstPlayableFormat, items.size() * kItemSize, items.data(), 4);
  };
  EXPECT_THAT(ask({Item("none", 8000, 1), Item("alaw", 8000, 1)}).items, ElementsAre(1));
  EXPECT_THAT(ask({Item("lpcm", 8000, 1)}).items, ElementsAre(0));
  const auto none = ask({Item("aach", 96000, 2), Item("none", 8000, 1)});
  EXPECT_EQ(none.status, kFormatError_UnsupportedFormat);
  EXPECT_THAT(none.items, ElementsAre(0xFFFFFFFF));
}

TEST(FormatInfo, CompletesDescriptions) {
  constexpr UInt32 kPacked = kStreamFormat_SignedInteger | kStreamFormat_Packed;
  struct Case {
    const char* format;
    UInt32 flags, channels, bits;
    OSStatus status;
    UInt32 packetBytes, packetFrames, frameBytes;
  };
  const Case cases[] = {
      {"lpcm", kPacked, 2, 16, 0, 4, 1, 4},
      {"lpcm", kPacked | kStreamFormat_NonInterleaved, 2, 16, 0, 2, 1, 2},
      {"lpcm", kPacked, 2, 12, kFormatError_UnsupportedFormat, 0, 0, 0},
      {"lpcm", kPacked, 0x80000000, 16, kFormatError_UnsupportedFormat, 0, 0, 0},
      {"ulaw", 0, 2, 0, 0, 2, 1, 2},
      {"ima4", 0, 1, 0, 0, 34, 64, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.format << " " << c.bits);
    AudioStreamBasicDescription format = {.sampleRate = 44100,
                                          .formatID = SONORIX_4CC(c.format),
                                          .formatFlags = c.flags,
                                          .channelsPerFrame = c.channels,
                                          .bitsPerChannel = c.bits};
    EXPECT_EQ(Complete(format), c.status);
    EXPECT_EQ(format.bytesPerPacket, c.packetBytes);
    EXPECT_EQ(format.framesPerPacket, c.packetFrames);
    EXPECT_EQ(format.bytesPerFrame, c.frameBytes);
  }
}

TEST(FormatInfo, AsksTheCodecAndThenItsList) {
  FormatExpert::Register(kComponentType_Codec, SONORIX_4CC("cmp1"), {{}, {}, 1152});
  AudioStreamBasicDescription format = {.formatID = SONORIX_4CC("cmp1")};
  EXPECT_EQ(Complete(format), 0);
  EXPECT_EQ(format.framesPerPacket, 1152u);

  FormatExpert::Register(kComponentType_Decoder, SONORIX_4CC("cmp2"), {{Item("cmp2", 11025, 1)}, {}, 0});
  format = {.formatID = SONORIX_4CC("cmp2")};
  EXPECT_EQ(Complete(format, sizeof kCookie, kCookie), 0);
  EXPECT_EQ(format.sampleRate, 11025);
}

TEST(FormatFacts, WhatCanBeCodedAndHow) {
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_DecodableFormats, 0, nullptr),
              testing::IsSupersetOf({SONORIX_4CC("lpcm"), SONORIX_4CC("alaw"), SONORIX_4CC("ulaw")}));
  EXPECT_EQ(Asked<UInt32>(kFormatProperty_EncodableFormats, 0, nullptr, 4).status, kFormatError_BadPropertySize);

  const UInt32 alaw = SONORIX_4CC("alaw"), none = SONORIX_4CC("none");
  const AudioStreamBasicDescription format = {.formatID = alaw};
  EXPECT_EQ(Ask<AudioClassDescription>(kFormatProperty_Decoders, 4, &alaw).at(0).subtype, alaw);
  EXPECT_EQ(Ask<AudioValueRange>(kFormatProperty_EncodeSampleRates, 4, &alaw).size(), 1u);
  EXPECT_THAT(Ask<SInt32>(kFormatProperty_EncodeNumberChannels, sizeof format, &format), ElementsAre(-1));
  EXPECT_EQ(Asked<UInt8>(kFormatProperty_EncodeBitRates, 5, &alaw, 64).status, kFormatError_UnsupportedFormat);
  EXPECT_EQ(Asked<UInt8>(kFormatProperty_EncodeBitRates, 4, &alaw, 64).status, kFormatError_PropertyNotSupported);

  EXPECT_THAT(Ask<UInt32>(kFormatProperty_FormatIsVBR, 4, &alaw), ElementsAre(0));
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_FormatIsVBR, sizeof format, &format), ElementsAre(0));
  EXPECT_EQ(Asked<UInt32>(kFormatProperty_FormatIsVBR, 4, &none, 4).status, kFormatError_UnsupportedFormat);
  EXPECT_EQ(Asked<UInt32>(kFormatProperty_FormatIsVBR, 12, &format, 4).status, kFormatError_BadSpecifierSize);
  const UInt32 encrypted = SONORIX_4CC("zach"), open = SONORIX_4CC("pach");
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_FormatIsEncrypted, 4, &encrypted), ElementsAre(1));
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_FormatIsEncrypted, 4, &open), ElementsAre(0));
}
