#include <gtest/gtest.h>

#include <cstring>

#include "file/ChannelLayoutBytes.h"
#include "file/DataFormats.h"
#include "file/InfoDictionary.h"
#include "file/SourceBitDepth.h"
#include "utility/ByteWriter.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

TEST(DataFormats, AreCompletedFromWhatFilesTell) {
  struct Case {
    const char (&formatID)[5];
    UInt32 bits;
    bool isFloat;
    UInt32 flags;
    UInt32 bytesPerPacket;
    UInt32 framesPerPacket;
    UInt32 bitsPerChannel;
  };
  for (const Case& test :
       {Case{"lpcm", 20, false, 20, 6, 1, 20}, Case{"lpcm", 24, true, 9, 6, 1, 24}, Case{"lpcm", 8, true, 8, 2, 1, 8},
        Case{"lpcm", 16, false, 12, 4, 1, 16}, Case{"in24", 0, false, 0, 6, 1, 24},
        Case{"ima4", 0, false, 0, 68, 64, 0}, Case{"????", 0, false, 0, 0, 0, 0}}) {
    AudioStreamBasicDescription format{};
    std::memcpy(&format.formatID, test.formatID, 4);
    format.formatID = ByteSwap(format.formatID);
    format.sampleRate = 44100;
    format.channelsPerFrame = 2;
    format.bitsPerChannel = test.bits;
    format.formatFlags = 0xFFFF;
    SCOPED_TRACE(test.formatID);
    EXPECT_EQ(FillOutAudioDescription(format, {}, test.isFloat) == kNoError, test.framesPerPacket > 0);
    EXPECT_EQ(format.formatFlags, test.flags);
    EXPECT_EQ(format.bytesPerPacket, test.bytesPerPacket);
    EXPECT_EQ(format.framesPerPacket, test.framesPerPacket);
    EXPECT_EQ(format.bitsPerChannel, test.bitsPerChannel);
    EXPECT_EQ(format.sampleRate, 44100);
  }
}

TEST(ChannelLayoutBytes, CountOnlyDescriptionsThatAreThere) {
  ByteWriter stored;
  for (const UInt32 field : {0u, 0u, 5u}) stored.Be32(field);
  for (UInt32 field = 0; field < 15; ++field) stored.Be32(field);
  std::vector<UInt8> bytes = stored.Release();
  auto* layout = reinterpret_cast<AudioChannelLayout*>(bytes.data());
  AudioChannelLayout_BtoN(layout, static_cast<UInt32>(bytes.size()));
  EXPECT_EQ(layout->numberChannelDescriptions, 3u);
  EXPECT_EQ(layout->channelDescriptions[2].channelLabel, 10u);

  EXPECT_THROW(AudioChannelLayout_NtoB(layout, static_cast<UInt32>(bytes.size() - 1)), OSStatus);
  EXPECT_EQ(layout->numberChannelDescriptions, 3u);
  AudioChannelLayout_NtoB(layout, static_cast<UInt32>(bytes.size()));
  EXPECT_EQ(LoadBig<UInt32>(&layout->channelDescriptions[2].channelLabel), 10u);

  // Room for a part of a description.
  bytes.resize(20);
  StoreBig<UInt32>(bytes.data() + 8, 5);
  AudioChannelLayout_BtoN(reinterpret_cast<AudioChannelLayout*>(bytes.data()), 20);
  EXPECT_EQ(LoadNative<UInt32>(bytes.data() + 8), 0u);
}

TEST(SourceBitDepth, IsReadFromItsText) {
  for (const SInt32 depth : {16, 24, -32, 0}) EXPECT_EQ(SourceBitDepthFromText(TextOfSourceBitDepth(depth)), depth);
  EXPECT_EQ(SourceBitDepthFromText(" i24"), 24);
  EXPECT_EQ(SourceBitDepthFromText("X16"), 0);
  EXPECT_EQ(SourceBitDepthFromText("I"), 0);
}

TEST(InfoDictionary, CollectsComments) {
  HvQLDictionary dictionary;
  for (const char* comment : {"first", "", "second"}) {
    AppendCommentStringToDictionary(dictionary, QLRef::Adopt(QLStringCreateWithUTF8(comment)));
  }
  QLStringRef comments = nullptr;
  ASSERT_TRUE(dictionary.GetString("comments", comments));
  EXPECT_TRUE(QLEqual(comments, QLRef::Adopt(QLStringCreateWithUTF8("first\n\nsecond"))));
}

}  // namespace
