/*
 * Checks the movie box that NUMovieBox writes: by its size, by reading it back with
 * MP4Parser_PacketProvider, and by letting ffmpeg and ffprobe read it. Packets go in through
 * AddPacket with offset, size and number of frames; Serialize then joins them with the format and
 * gapless numbers it is given. The sample entry is either 36 zero bytes, where its content does
 * not matter, or comes from a file that ffmpeg encoded.
 */
#include "file/mp4/boxes/NUMovieBox.h"

#include <gtest/gtest.h>

#include "file/mp4/boxes/MP4PacketProvider.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

using Bytes = std::vector<UInt8>;

TEST(NUMovieBox, EmptyMovieHasItsFixedSize) {
  const Bytes entry(36);
  const NUMovieBox::Movie movie = {.packetsPerChunk = 1, .sampleEntry = entry};
  EXPECT_EQ(NUMovieBox(0).Serialize(movie).size(), 478u);
  NUMovieBox::Movie gapless = movie;
  // The numbers are valid, priming and remainder frames, in this order. Giving them makes the box
  // 90 bytes longer, 568 in all.
  gapless.gaplessInfo = {1000, 2112, 0};
  EXPECT_EQ(NUMovieBox(0).Serialize(gapless).size(), 478u + 90u);
}

/// A file around an encoder's packets is a file that other readers accept and decode.
TEST(NUMovieBox, OtherReadersPlayTheMovie) {
  const TemporaryFolder folder;
  RunTool("ffmpeg -v error -f lavfi -i sine=d=2:f=1000:r=44100 -c:a aac " + folder / "source.m4a");
  const Bytes source = ReadWholeFile(folder / "source.m4a");
  const auto track = FindMP4AudioTracks(*FindMP4Box(source, FourCC("moov"))).at(0);
  const MP4Parser_PacketProvider provider(track);
  const auto description =
      FindMP4Box(track.Children(), {FourCC("mdia"), FourCC("minf"), FourCC("stbl"), FourCC("stsd")});

  // The new file begins with the source's first box, followed by an 'mdat' header of 8 bytes, so
  // the audio starts 8 bytes behind that first box.
  const ByteSpan type = MP4BoxWalk(source).Next()->bytes;
  const UInt64 dataOffset = type.size() + 8;
  NUMovieBox writer(0);
  ByteWriter file;
  file.Bytes(type);
  file.Be32(static_cast<UInt32>(provider.GetNumBytes() + 8));
  file.Be32(FourCC("mdat"));
  for (UInt64 packet = 0; packet < provider.GetNumPackets(); ++packet) {
    const auto [offset, size] = provider.Packets().Find(packet);
    // The offset is taken before the packet's bytes are appended, while the size of the file is
    // still the place where the packet begins. It is noted 100 too high, which MovePackets(-100)
    // must undo for every packet, or the decoder below would read the wrong bytes.
    writer.AddPacket(file.Size() + 100, size, 1024);
    file.Bytes(ByteSpan(source).subspan(offset, size));
  }
  writer.MovePackets(-100);
  ASSERT_EQ(writer.Packets().Find(0).offset, dataOffset);
  const SInt64 frames = 2 * 44100;
  const UInt64 totalFrames = writer.GetTotalFrames();
  // The remainder is what the packets hold beyond priming and sound: 88 packets, for example, hold
  // 90112 frames and leave 90112 - 88200 - 1024 = 888. In 'stsd' the sample entry stands behind 8
  // bytes of version, flags and entry count.
  file.Bytes(writer.Serialize({.timeScale = 44100,
                               .duration = frames,
                               .sampleRate = 44100,
                               .packetsPerChunk = 22,
                               .sampleEntry = description->Payload().subspan(8),
                               .gaplessInfo = {{frames, 1024, static_cast<SInt32>(totalFrames - frames - 1024)}}}));
  WriteWholeFile(folder / "made.m4a", file.Span());

  const MP4Parser_PacketProvider made(FindMP4AudioTracks(*FindMP4Box(file.Span(), FourCC("moov"))).at(0));
  EXPECT_EQ(made.GetNumPackets(), provider.GetNumPackets());
  AudioFilePacketTableInfo info;
  ASSERT_TRUE(made.GetPacketTableInfo(info, 44100));
  EXPECT_EQ(info.primingFrames, 1024);
  EXPECT_EQ(info.validFrames, frames);

  const std::string decode = "ffmpeg -v error -xerror -i ";
  RunTool(decode + folder / "source.m4a" + " -f s16le " + folder / "source.raw");
  EXPECT_EQ(RunTool(decode + folder / "made.m4a" + " -f s16le " + folder / "made.raw"), "");
  // Equal samples show that packets, decoder settings and trimming all came through.
  EXPECT_EQ(ReadWholeFile(folder / "made.raw"), ReadWholeFile(folder / "source.raw"));
}

TEST(NUMovieBox, KeepsTheLengthOfRecordingsOverADay) {
  const TemporaryFolder folder;
  RunTool("ffmpeg -v error -f lavfi -i sine=d=1:r=48000 -c:a aac " + folder / "source.m4a");
  const Bytes source = ReadWholeFile(folder / "source.m4a");
  const auto description = FindMP4Box(
      source, {FourCC("moov"), FourCC("trak"), FourCC("mdia"), FourCC("minf"), FourCC("stbl"), FourCC("stsd")});
  // The suffix makes the product 64 bits wide, since 5,184,000,000 does not fit into an int.
  // Divided by 1024 it gives 5,062,500 packets, whose frames are again too many for 32 bits.
  constexpr UInt32 kPackets = 30 * 3600 * 48000ll / 1024;
  NUMovieBox writer(1);
  for (UInt32 packet = 0; packet < kPackets; ++packet) writer.AddPacket(packet, 1, 1024);
  const auto frames = static_cast<SInt64>(writer.GetTotalFrames());
  const Bytes movie = writer.Serialize({.timeScale = 48000,
                                        .duration = static_cast<UInt64>(frames),
                                        .sampleRate = 48000,
                                        .packetsPerChunk = 22,
                                        .sampleEntry = description->Payload().subspan(8),
                                        .gaplessInfo = {{frames - 2112 - 100, 2112, 100}}});
  const MP4Parser_PacketProvider track(FindMP4AudioTracks(*FindMP4Box(movie, FourCC("moov"))).at(0));
  AudioFilePacketTableInfo info;
  ASSERT_TRUE(track.GetPacketTableInfo(info, 48000));
  EXPECT_EQ(info.validFrames, frames - 2112 - 100);
  EXPECT_EQ(info.primingFrames, 2112);

  WriteWholeFile(folder / "long.m4a", movie);
  const std::string seconds =
      RunTool("ffprobe -v quiet -show_entries format=duration -of csv=p=0 " + folder / "long.m4a");
  EXPECT_NEAR(std::stod(seconds), 30 * 3600, 1);
}

TEST(NUMovieBox, OffsetsAreLongWhenTheAudioEndsBeyondFourGigabytes) {
  const Bytes entry(36);
  // The last packet starts below 4 GiB in both cases. With 99 bytes it ends at 2^32 - 1, with 100
  // bytes at 2^32, so the choice of table depends on the end of the audio and not on the last
  // offset.
  for (const auto& [lastSize, type] : {std::pair{99u, FourCC("stco")}, std::pair{100u, FourCC("co64")}}) {
    NUMovieBox writer(0);
    writer.AddPacket(0x100000000 - 200, 100, 1024);
    writer.AddPacket(0x100000000 - 100, lastSize, 576);
    const Bytes movie = writer.Serialize({.packetsPerChunk = 1, .sampleEntry = entry});
    const auto table =
        FindMP4Box(movie, {FourCC("moov"), FourCC("trak"), FourCC("mdia"), FourCC("minf"), FourCC("stbl")});
    ASSERT_TRUE(table);
    EXPECT_TRUE(FindMP4Box(table->Children(), type));
    EXPECT_EQ(writer.GetTotalFrames(), 1600u);
  }
}

}  // namespace
