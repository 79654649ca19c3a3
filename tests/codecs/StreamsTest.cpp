#include "file/stream/StreamClient.h"

#include "Media.h"

namespace {

Bytes MakeAAC(const TemporaryFolder& folder) {
  WriteTones(folder / "in.wav", 30000, 44100, 2);
  RunTool("cd " + folder.Path().string() + " && ffmpeg -v error -i in.wav -c:a aac a.aac");
  return ReadWholeFile(folder / "a.aac");
}

/// A tag with a private frame of an owner.
Bytes MakeTag(const std::string& owner, const Bytes& data) {
  const auto size = static_cast<UInt8>(owner.size() + 1 + data.size());
  Bytes tag = {'I', 'D', '3', 4, 0, 0, 0, 0, 0, static_cast<UInt8>(size + 10), 'P', 'R', 'I', 'V', 0, 0, 0, size, 0, 0};
  tag.insert(tag.end(), owner.begin(), owner.end());
  tag.push_back(0);
  tag.insert(tag.end(), data.begin(), data.end());
  return tag;
}

}  // namespace

TEST(AACStreams, AskTheDecoderForCookieAndFormats) {
  const TemporaryFolder folder;
  const Bytes file = MakeAAC(folder);
  const auto packets = ParseInEveryWay(file, 0, [](StreamClient& client) {
    const UInt32 announced[] = {kFileProperty_FileType,   kFileProperty_MagicCookie,
                                kFileProperty_FormatList, kFileProperty_DataFormat,
                                kFileProperty_DataOffset, kFileStreamProperty_ReadyToProducePackets};
    EXPECT_TRUE(std::ranges::equal(client.Properties(), announced));
    EXPECT_EQ(client.Get<AudioFormatListItem>(kFileProperty_FormatList).format.formatID, SONORIX_4CC("aac "));
    UInt32 size = 0;
    EXPECT_EQ(AudioFileStreamGetPropertyInfo(client.Stream(), kFileProperty_MagicCookie, &size, nullptr), 0);
    EXPECT_GT(size, 20u);
  });
  std::vector<StreamPacket> expected = PacketsOfFile(folder / "a.aac");
  for (StreamPacket& packet : expected) packet.erase(packet.begin(), packet.begin() + 7);
  EXPECT_TRUE(packets == expected);
}

TEST(AACStreams, BelieveTheCodecHeaderInFrontOfThem) {
  const TemporaryFolder folder;
  const Bytes frames = MakeAAC(folder);
  const Bytes header = {'a', 'a', 'c', 'h', 0x12, 0x34, 1, 5, 0x13, 0x90, 0x56, 0xE5, 0xA0};  // on top of 22050 Hz
  const auto feed = [&](StreamClient& client, const std::string& owner) {
    Bytes file = MakeTag(owner, header);
    file.insert(file.end(), frames.begin(), frames.end());
    for (const ByteSpan piece : CutForClient(file, 2)) EXPECT_EQ(client.Feed(piece), 0);
    return client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatID;
  };
  StreamClient client(0, {kFileStreamProperty_PrivateData});
  EXPECT_EQ(feed(client, "quorvel.streaming.audioDescription"), SONORIX_4CC("aach"));
  EXPECT_EQ(client.Get<AudioChannelLayout>(kFileProperty_ChannelLayout).layoutTag, UInt32{kChannelLayoutTag_Stereo});
  UInt32 layoutSize = 0;
  EXPECT_EQ(AudioFileStreamGetPropertyInfo(client.Stream(), kFileProperty_ChannelLayout, &layoutSize, nullptr), 0);
  EXPECT_EQ(layoutSize, sizeof(AudioChannelLayout));
  AudioFormatListItem items[4];
  UInt32 size = sizeof items[0];
  EXPECT_EQ(AudioFileStreamGetProperty(client.Stream(), kFileProperty_FormatList, &size, items),
            kFileStreamError_BadPropertySize);
  size = sizeof items;
  EXPECT_EQ(AudioFileStreamGetProperty(client.Stream(), kFileProperty_FormatList, &size, items), 0);
  EXPECT_EQ(size, 2 * sizeof items[0]);
  EXPECT_EQ(items[0].format.formatID, SONORIX_4CC("aach"));
  UInt8 cookie[100];
  UInt32 told = 0;
  EXPECT_EQ(AudioFileStreamGetPropertyInfo(client.Stream(), kFileProperty_MagicCookie, &told, nullptr), 0);
  size = sizeof cookie;
  EXPECT_EQ(AudioFileStreamGetProperty(client.Stream(), kFileProperty_MagicCookie, &size, cookie), 0);
  EXPECT_EQ(size, told);
  EXPECT_FALSE(client.Packets().empty());

  StreamClient others(0, {kFileStreamProperty_PrivateData});
  EXPECT_EQ(feed(others, "somebody.else"), SONORIX_4CC("aac "));
  StreamClient incurious;
  EXPECT_EQ(feed(incurious, "quorvel.streaming.audioDescription"), SONORIX_4CC("aac "));
}
