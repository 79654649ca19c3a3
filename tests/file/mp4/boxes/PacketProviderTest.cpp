/*
 * Checks how MP4Parser_PacketProvider turns the tables of a track into packet positions, and how
 * the box readers below it treat odd headers. One group of tests lets ffmpeg write files in
 * several layouts and compares each packet with ffprobe. Another builds tracks by hand from
 * MakeBox and Numbers, with TrackCase as a good track in which a test replaces single tables. The
 * last test damages real files and accepts either a status or positions that lie within the file.
 * In fragmented files the provider first reads the track and then takes each fragment through
 * AddTrackFragment, in file order.
 */
#include "file/mp4/boxes/MP4PacketProvider.h"

#include <gtest/gtest.h>

#include <sstream>

#include "support/Damage.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

using Bytes = std::vector<UInt8>;

/// All packets of a file's first audio track, fragments included, as a file object would find them.
MP4Parser_PacketProvider ReadFirstTrack(ByteSpan file) {
  const auto movie = FindMP4Box(file, FourCC("moov"));
  const std::vector<MP4Box> tracks = movie ? FindMP4AudioTracks(*movie) : std::vector<MP4Box>();
  // An empty list stands for a missing movie as well as for a movie without audio, so both end in
  // the same status.
  if (tracks.empty()) throw kMalformedBox;
  MP4Parser_PacketProvider provider(tracks[0], file.size());
  MP4BoxWalk walk(file);
  while (const auto box = walk.Next()) {
    if (box->type != FourCC("moof")) continue;
    for (const MP4Box& track : MP4MovieFragment::Read(*box).trackFragments) {
      // A fragment names its track by number only, and a file may hold fragments of video too;
      // those are passed over.
      if (ReadMP4TrackFragmentID(track) == provider.GetTrackID()) {
        // The second argument is the place of the 'moof' box in the file, from which run offsets
        // count unless the fragment gives a base of its own.
        provider.AddTrackFragment(track, static_cast<UInt64>(box->bytes.data() - file.data()));
      }
    }
  }
  return provider;
}

class Muxers : public testing::TestWithParam<const char*> {};

/// Another reader finds every packet at the same place.
TEST_P(Muxers, PacketsLieWhereTheFileSays) {
  const TemporaryFolder folder;
  RunTool("ffmpeg -v error -f lavfi -i testsrc=d=3:s=64x64:r=10 -f lavfi -i sine=d=3:f=500 -ac 2 -ar 48000 -c:a aac " +
          std::string(GetParam()) + " " + folder / "a.mp4");
  const Bytes file = ReadWholeFile(folder / "a.mp4");
  const MP4Parser_PacketProvider track = ReadFirstTrack(file);
  EXPECT_EQ(track.GetASBD().formatID, kFormatID_AAC);
  EXPECT_EQ(track.GetASBD().sampleRate, 48000);
  EXPECT_EQ(track.GetChannelLayoutTag(), UInt32{kChannelLayoutTag_Stereo});
  EXPECT_NEAR(track.GetDurationInSeconds(), 3.0, 0.1);

  std::istringstream expected(RunTool("ffprobe -v error -select_streams a -show_entries packet=size,pos -of csv=p=0 " +
                                      folder / "a.mp4" + " | tr , ' '"));
  // The counters live outside the loop because the totals are compared after it: packet ends as
  // the number of lines that ffprobe printed.
  UInt64 packet = 0, bytes = 0, size = 0, offset = 0;
  for (; expected >> size >> offset; ++packet) {
    const auto found = track.Packets().Find(packet);
    ASSERT_EQ(found.offset, offset) << packet;
    ASSERT_EQ(found.size, size) << packet;
    EXPECT_LE(size, track.GetMaximumPacketSize());
    bytes += size;
  }
  // Guards against an empty answer from ffprobe, with which the loop would check nothing. Three
  // seconds make about 140 packets of 1024 frames.
  EXPECT_GT(packet, 100u);
  EXPECT_EQ(track.GetNumPackets(), packet);
  EXPECT_EQ(track.GetNumBytes(), bytes);
  EXPECT_THROW(track.Packets().Find(packet), OSStatus);

  const auto header = FindMP4Box(file, {FourCC("moov"), FourCC("mvhd")});
  AudioFilePacketTableInfo info;
  // Not every layout needs to carry gapless information, so it is checked only where the provider
  // finds some.
  if (track.GetPacketTableInfo(info, MP4MovieHeaderBox::Read(header.value()).timeScale)) {
    EXPECT_EQ(info.primingFrames, 1024);
    EXPECT_EQ(info.validFrames, 3 * 48000);
  }

  // Runs cover the track without a gap, and each lies in one piece.
  for (UInt64 start = 0; start < packet;) {
    const auto run = track.Packets().FindRun(start, 7);
    ASSERT_GE(run.packets, 1u);
    ASSERT_LE(run.packets, 7u);
    // If the run lies in one piece, the end of its last packet is the start of its first plus the
    // bytes of the run. A gap inside would make the two differ.
    const auto last = track.Packets().Find(start + run.packets - 1);
    EXPECT_EQ(last.offset + last.size, track.Packets().Find(start).offset + run.bytes);
    start += run.packets;
  }
}

// The layouts put the movie box behind or before the audio, mix video between the audio chunks,
// and write fragments that state their data offsets in different ways.
INSTANTIATE_TEST_SUITE_P(Layouts, Muxers,
                         testing::Values("-map 1:a", "-map 1:a -movflags faststart", "-map 0:v -map 1:a -c:v mpeg4",
                                         "-map 1:a -movflags frag_keyframe+empty_moov -frag_duration 500000",
                                         "-map 0:v -map 1:a -c:v mpeg4 -g 5 -movflags frag_keyframe+default_base_moof",
                                         "-map 1:a -movflags empty_moov+omit_tfhd_offset -frag_duration 300000",
                                         "-map 1:a -movflags empty_moov+separate_moof -frag_duration 300000"));

/// Builds boxes inside one another.
Bytes MakeBox(const char (&type)[5], const Bytes& payload) {
  // The size in a box header counts the header itself, hence the 8. The type is an array of five
  // because a literal of four letters ends in a zero, which is not written.
  ByteWriter box;
  box.Be32(static_cast<UInt32>(payload.size() + 8));
  box.Bytes(type, 4);
  box.Bytes(payload);
  return box.Release();
}

Bytes operator+(const Bytes& left, const Bytes& right) {
  ByteWriter both;
  both.Bytes(left);
  both.Bytes(right);
  return both.Release();
}

// Writes 32-bit big-endian numbers. In most boxes below the first one holds version and flags.
Bytes Numbers(std::initializer_list<UInt32> numbers) {
  ByteWriter writer;
  for (const UInt32 number : numbers) writer.Be32(number);
  return writer.Release();
}

// A track whose nine packets of 100 bytes lie in three chunks at 1000, 2000 and 3000. The chunk
// runs read: from chunk 1 on four packets each, from chunk 3 on one, so 4 + 4 + 1. Tests replace
// single members before they call Read; assigning {} brings all of them back.
struct TrackCase {
  Bytes chunkOffsets = MakeBox("stco", Numbers({0, 3, 1000, 2000, 3000}));
  Bytes chunkRuns = MakeBox("stsc", Numbers({0, 2, 1, 4, 1, 3, 1, 1}));
  Bytes sizes = MakeBox("stsz", Numbers({0, 100, 9}));
  // One edit: 3000 units of the movie's time scale long, starting at media time 160, at normal
  // speed.
  Bytes edits = MakeBox("edts", MakeBox("elst", Numbers({0, 1, 3000, 160, 0x10000})));
  // The 'roll' description is two bytes long and holds 0xFFFF, a distance of -1: one packet of
  // pre-roll. The other two bytes only fill up the number.
  Bytes groups = MakeBox("sbgp", Numbers({0, FourCC("roll"), 0})) +
                 MakeBox("sgpd", Numbers({0x01000000, FourCC("roll"), 2, 1, 0xFFFF0000}));

  Bytes Make() const {
    const Bytes damr = {0, 0, 0, 17, 'd', 'a', 'm', 'r', 'a', 'b', 'c', 'd', 0, 0x81, 0xFF, 0, 1};
    const Bytes entry = MakeBox("samr", Bytes(28) + damr);
    const Bytes table = MakeBox("stsd", Numbers({0, 1}) + entry) + chunkOffsets + chunkRuns + sizes + groups;
    const Bytes media = MakeBox("hdlr", Numbers({0, 0, FourCC("soun")})) + MakeBox("minf", MakeBox("stbl", table));
    return MakeBox("trak", MakeBox("tkhd", Numbers({0, 0, 0, 5})) + edits + MakeBox("mdia", media));
  }
  MP4Parser_PacketProvider Read(UInt64 fileSize = 1 << 20) const {
    // These bytes are gone once Read returns, so the tests rely on a provider that keeps no view
    // into them.
    const Bytes track = Make();
    return MP4Parser_PacketProvider(*MP4BoxWalk(track).Next(), fileSize);
  }
};

TEST(PacketProvider, FindsPacketsThroughChunkRuns) {
  const MP4Parser_PacketProvider track = TrackCase().Read();
  EXPECT_EQ(track.GetNumPackets(), 9u);
  EXPECT_EQ(track.Packets().Find(0).offset, 1000u);
  // Packet 5 is the second one in chunk 2, so 2000 + 100.
  EXPECT_EQ(track.Packets().Find(5).offset, 2100u);
  EXPECT_EQ(track.Packets().Find(8).offset, 3000u);
  // A run ends with its chunk: the first holds four packets, 400 bytes, and the next chunk does
  // not follow at 1400.
  EXPECT_EQ(track.Packets().FindRun(0, 8).bytes, 400u);
  EXPECT_EQ(track.Packets().FindRun(2, 8).packets, 2u);
  // The answer is the first packet that starts at the offset or behind it. Packet 5 starts at
  // 2100, one byte too early, so it is packet 6; behind the last start it is the number of
  // packets.
  EXPECT_EQ(track.Packets().FindOffset(0, 2101), 6u);
  EXPECT_EQ(track.Packets().FindOffset(0, 3001), 9u);
  EXPECT_EQ(track.GetMagicCookie().size(), 47u);
}

TEST(PacketProvider, GaplessEditNeedsAPreRollAndMedia) {
  // 9 packets of 160 frames; the edit starts at 160 and lasts 3000 units.
  AudioFilePacketTableInfo info;
  TrackCase track;
  ASSERT_TRUE(track.Read().GetPacketTableInfo(info, 24000));
  EXPECT_EQ(info.primingFrames, 160);
  // 3000 units at 24000 a second are 0.125 seconds, or 1000 frames at 8000 Hz. Of 9 * 160 = 1440
  // frames, 1440 - 160 - 1000 = 280 remain.
  EXPECT_EQ(info.validFrames, 1000);
  EXPECT_EQ(info.remainderFrames, 280);
  // Without a time scale the length of the edit means nothing, so all frames behind the priming
  // count as valid: 1440 - 160.
  ASSERT_TRUE(track.Read().GetPacketTableInfo(info, 0));
  EXPECT_EQ(info.validFrames, 1280);

  // A media time of -1 marks an empty edit, which plays no media and so tells nothing about
  // priming.
  track.edits = MakeBox("edts", MakeBox("elst", Numbers({0, 1, 3000, 0xFFFFFFFF, 0x10000})));
  EXPECT_FALSE(track.Read().GetPacketTableInfo(info, 24000));
  track = {};
  track.groups = {};
  EXPECT_FALSE(track.Read().GetPacketTableInfo(info, 24000));
}

TEST(PacketProvider, CountsThatTheFileCannotHoldCostNothing) {
  TrackCase track;
  // A common size of 0 announces a size for each packet, but only one of the 2^32 - 1 sizes is
  // there.
  track.sizes = MakeBox("stsz", Numbers({0, 0, 0xFFFFFFFF, 100}));
  EXPECT_THROW(track.Read(), OSStatus);
  track.sizes = MakeBox("stsz", Numbers({0, 1, 0xFFFFFFFF}));
  track.chunkRuns = MakeBox("stsc", Numbers({0, 0xFFFFFFFF, 1, 0xFFFFFFFF, 1}));
  // The first chunk starts at 1000, so a file of 4000 bytes has room for 3000 packets of one byte,
  // whatever the tables claim.
  EXPECT_EQ(track.Read(4000).GetNumPackets(), 3000u);
  track.chunkRuns = MakeBox("stsc", Numbers({0, 1, 1, 0, 1}));
  EXPECT_EQ(track.Read().GetNumPackets(), 0u);
}

TEST(PacketProvider, SumsAndOffsetsBeyondFourGigabytes) {
  TrackCase track;
  track.sizes = MakeBox("stsz", Numbers({0, 0x40000000, 9}));
  track.chunkRuns = MakeBox("stsc", Numbers({0, 1, 1, 9, 1}));
  track.chunkOffsets = MakeBox("co64", Numbers({0, 1, 1, 0}));
  const MP4Parser_PacketProvider provider = track.Read(UInt64{1} << 40);
  EXPECT_EQ(provider.GetNumBytes(), 9 * UInt64{0x40000000});
  // The chunk starts at 2^32, and eight packets of 1 GiB lie before the last one: 0x100000000 +
  // 0x200000000.
  EXPECT_EQ(provider.Packets().Find(8).offset, 0x300000000u);
  // Three packets make 3 GiB. A fourth would bring the run to 2^32 bytes, more than a 32-bit count
  // can hold.
  EXPECT_EQ(provider.Packets().FindRun(0, 9).packets, 3u);
}

TEST(PacketProvider, FragmentSizesComeFromTheRunFirst) {
  MP4Parser_PacketProvider track = TrackCase().Read(10000);
  // The flags 0x301 announce a data offset, 120, and then a duration and a size for each packet.
  const Bytes sized = MakeBox("trun", Numbers({0x301, 3, 120, 1024, 11, 1024, 12, 1024, 13}));
  const Bytes plain = MakeBox("trun", Numbers({0, 2}));
  // Promises 1000 sizes and brings one. The run adds no packet and does not move the place where
  // the next run starts.
  const Bytes cutShort = MakeBox("trun", Numbers({0x200, 1000, 5}));
  const Bytes traf = MakeBox("traf", MakeBox("tfhd", Numbers({0x38, 5, 1024, 371, 0})) + sized + cutShort + plain);
  track.AddTrackFragment(*MP4BoxWalk(traf).Next(), 5000);
  ASSERT_EQ(track.GetNumPackets(), 14u);
  // The first run starts at 5000 + 120 and its packets follow one another by their own sizes. The
  // plain run goes on at 5143 + 13 = 5156 with the default size of 371 from 'tfhd'.
  const std::pair<UInt64, UInt32> expected[] = {{5120, 11}, {5131, 12}, {5143, 13}, {5156, 371}, {5527, 371}};
  for (UInt64 i = 0; i < 5; ++i) {
    EXPECT_EQ(track.Packets().Find(9 + i).offset, expected[i].first);
    EXPECT_EQ(track.Packets().Find(9 + i).size, expected[i].second);
  }
  EXPECT_EQ(track.Packets().FindRun(9, 100).packets, 5u);
  // The durations of 1024 in the fragment do not count; each packet has the 160 frames of its
  // format.
  EXPECT_EQ(track.GetTotalFrames(), 14 * 160u);

  const Bytes explicitBase = MakeBox(
      "traf", MakeBox("tfhd", Numbers({0x11, 5, 0, 8000, 100})) + MakeBox("trun", Numbers({1, 0xFFFFFFFF, 16})));
  track.AddTrackFragment(*MP4BoxWalk(explicitBase).Next(), 5000);
  // The base of 8000 replaces the place of the fragment, so the run starts at 8016. Up to the
  // file's end at 10000 there is room for 19 whole packets of 100 bytes, although the run claims
  // 2^32 - 1.
  EXPECT_EQ(track.GetNumPackets(), 14u + 19u);
  EXPECT_EQ(track.Packets().Find(14).offset, 8016u);
}

TEST(MP4Box, HeadersOfAllForms) {
  // A size of 1 means that the real size follows the type as a 64-bit number, which makes the
  // header 16 bytes long.
  const Bytes large = Numbers({1, FourCC("mdat"), 0, 40}) + Bytes(24);
  EXPECT_EQ(MP4BoxHeader::Read(large, 1000).size, 40u);
  EXPECT_EQ(MP4BoxHeader::Read(large, 1000).headerSize, 16u);
  const Bytes cut = Numbers({1000, FourCC("mdat")});
  // The second argument is the room that is left. A box that claims more is cut down to it and
  // marked as not whole.
  EXPECT_EQ(MP4BoxHeader::Read(cut, 500).size, 500u);
  EXPECT_FALSE(MP4BoxHeader::Read(cut, 500).isWhole);
  const Bytes user = Numbers({28, FourCC("uuid"), 1, 2, 3, 4, 5});
  // A 'uuid' box has 16 more bytes of type behind the usual 8.
  EXPECT_EQ(MP4BoxHeader::Read(user, 28).headerSize, 24u);
  // A box smaller than its own header would let a walk stand still or step back, so it is refused.
  // The same holds for a 64-bit size below 16.
  for (const UInt32 size : {0u, 7u}) EXPECT_THROW(MP4BoxHeader::Read(Numbers({size, FourCC("free")}), 8), OSStatus);
  EXPECT_THROW(MP4BoxHeader::Read(Numbers({1, FourCC("free"), 0, 15}), 16), OSStatus);

  // Boxes are found behind the flags of a 'meta' box, and without them.
  const Bytes list = MakeBox("ilst", {});
  for (const Bytes& meta : {MakeBox("meta", Numbers({0}) + list), MakeBox("meta", list)}) {
    EXPECT_TRUE(FindMP4Box(meta, {FourCC("meta"), FourCC("ilst")}));
  }
}

TEST(MP4Box, FileTypeIsReadWholeOrNotAtAll) {
  const Bytes box = MakeBox("ftyp", Numbers({FourCC("M4A "), 0, FourCC("M4A "), FourCC("mp42")}));
  const MP4FileTypeBox type = MP4FileTypeBox::Read(*MP4BoxWalk(box).Next());
  EXPECT_EQ(type.majorBrand, FourCC("M4A "));
  EXPECT_EQ(type.compatibleBrands, (std::vector{FourCC("M4A "), FourCC("mp42")}));
  // The box still claims its full size but lacks its last brand.
  const Bytes cut(box.begin(), box.end() - 4);
  EXPECT_THROW(MP4FileTypeBox::Read(*MP4BoxWalk(cut).Next()), OSStatus);
  EXPECT_THROW(MP4FileTypeBox::Read(*MP4BoxWalk(MakeBox("ftyp", Bytes(8))).Next()), OSStatus);
  EXPECT_THROW(MP4FileTypeBox::Read(*MP4BoxWalk(MakeBox("ftyp", Bytes(92))).Next()), OSStatus);
}

TEST(PacketProvider, DamagedMoviesEndInAStatus) {
  const TemporaryFolder folder;
  const std::string encode = "ffmpeg -v error -f lavfi -i sine=d=0.3 -c:a aac -movflags ";
  RunTool(encode + "faststart " + folder / "a.mp4" + "; " + encode + "empty_moov -frag_duration 100000 " +
          folder / "b.mp4");
  for (const char* name : {"a.mp4", "b.mp4"}) {
    Bytes file = ReadWholeFile(folder / name);
    ForDamagedCopies(file, 5000, [](ByteSpan bytes) {
      try {
        const MP4Parser_PacketProvider track = ReadFirstTrack(bytes);
        AudioFilePacketTableInfo info;
        track.GetPacketTableInfo(info, 1000);
        // No packet can be larger than the file, which bounds the sum however the sizes were
        // damaged.
        ASSERT_LE(track.GetNumBytes(), bytes.size() * track.GetNumPackets());
        // The limit of 50 keeps thousands of copies quick even when damage makes the number of
        // packets huge.
        for (UInt64 packet = 0; packet < std::min<UInt64>(track.GetNumPackets(), 50); ++packet) {
          const auto found = track.Packets().Find(packet);
          ASSERT_LE(found.offset + found.size, bytes.size());
          ASSERT_GE(track.Packets().FindRun(packet, 3).packets, 1u);
        }
      } catch (OSStatus) {
      } catch (const std::domain_error&) {
      }
    });
  }
}

}  // namespace
