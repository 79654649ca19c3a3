/*
 * Feeds audio files to a stream parser through StreamClient and compares what comes out with the
 * same file read in other ways. Most tests make a file with ffmpeg or sox, cut it into pieces and
 * expect the same packets however it was cut. CopyToHVF turns such a file into an HVF file, so
 * that the parser also meets files written by the AudioFile functions. Further tests cover the
 * order of announced properties, seeking, gaps, tags before the sound, and missing, absurd or
 * damaged data.
 */
#include <numeric>

#include "Quillon/QLString.h"

#include "file/mp4/Recordings.h"
#include "file/stream/StreamClient.h"
#include "support/Damage.h"

namespace {

// The fixed seed gives the same noise on each run. Options for the output and then its path are
// appended, so the blank at the end is needed.
const std::string kSound = "ffmpeg -v error -y -f lavfi -i anoisesrc=d=1:r=44100:a=0.3:seed=1 -ac 2 ";

size_t ByteCount(const std::vector<StreamPacket>& packets) {
  // The start value sets the type of the sum; a plain 0 would add up in an int.
  return std::accumulate(packets.begin(), packets.end(), size_t{0},
                         [](size_t sum, const StreamPacket& packet) { return sum + packet.size(); });
}

/// All packets one behind the other, for formats whose packets others cut differently.
Bytes Join(const std::vector<StreamPacket>& packets) {
  Bytes bytes;
  for (const StreamPacket& packet : packets) bytes.insert(bytes.end(), packet.begin(), packet.end());
  return bytes;
}

struct Sample {
  const char* name;
  const char* options;
  UInt32 format;
};
// Tests pick samples by index, such as 3 for a.m4a and 5 for fragments.mp4, so new ones belong at
// the end. The MP4 samples ask for the movie box in front, because the parser refuses a file whose
// audio comes first.
constexpr Sample kSamples[] = {
    {"a.au", "", kFormatID_LinearPCM},
    {"a.wav", "", kFormatID_LinearPCM},
    {"a.aif", "", kFormatID_LinearPCM},
    {"a.m4a", "-c:a aac -movflags +faststart", kFormatID_AAC},
    {"lossless.m4a", "-c:a alac -movflags +faststart", kFormatID_Lossless},
    {"fragments.mp4", "-c:a aac -movflags +frag_keyframe+empty_moov+default_base_moof -frag_duration 200000",
     kFormatID_AAC},
    {"video.mp4", "-filter_complex 'testsrc=d=1:s=64x64[v]' -map 0:a -map '[v]' -c:a aac -movflags +faststart",
     kFormatID_AAC},
    {"tracks.mp4",
     "-filter_complex 'testsrc=d=1:s=64x64[v]' -map '[v]' -map 0:a -c:a aac -frag_duration 200000 "
     "-movflags +frag_keyframe+empty_moov+default_base_moof+separate_moof",
     kFormatID_AAC},
    {"dolby.mp4", "-c:a ac3 -movflags +faststart", kFormatID_AC3},
};

// The length, such as "-t 0.1 ", must end in a blank, because the sample's options follow it
// directly.
std::string Make(const TemporaryFolder& folder, const Sample& sample, const std::string& length = "") {
  const std::string path = folder / sample.name;
  RunTool(kSound + length + sample.options + " " + path);
  // Changes only files that contain the other name; the rest are written back as they were.
  Rename(path, kLosslessOfPeer, kLossless);
  return path;
}

TEST(ContainerStream, PacketsAreTheSameHoweverTheyCome) {
  const TemporaryFolder folder;
  for (const Sample& sample : kSamples) {
    SCOPED_TRACE(sample.name);
    const std::string path = Make(folder, sample);
    const Bytes file = ReadWholeFile(path);
    const auto packets = ParseInEveryWay(file, 0, [&](StreamClient& client) {
      EXPECT_EQ(client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatID, sample.format);
      EXPECT_EQ(client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).channelsPerFrame, 2u);
      EXPECT_EQ(client.NumberBytes(), ByteCount(client.Packets()));
    });
    const auto expected = PacketsOfFile(path);
    // Comparing with EXPECT_TRUE keeps a failure from printing whole files; the byte counts say
    // enough.
    EXPECT_TRUE(Join(packets) == Join(expected)) << ByteCount(packets) << " of " << ByteCount(expected) << " bytes";
    // Others put several frames of uncompressed sound into a packet.
    EXPECT_TRUE(sample.format == kFormatID_LinearPCM || packets.size() == expected.size()) << packets.size();

    // The same behind a tag.
    Bytes tagged = {'I', 'D', '3', 3, 0, 0, 0, 0, 7, 0x68};
    tagged.resize(10 + 7 * 128 + 0x68);
    const size_t tagSize = tagged.size();
    tagged.insert(tagged.end(), file.begin(), file.end());
    StreamClient client;
    EXPECT_EQ(client.Feed(tagged), 0);
    EXPECT_TRUE(client.Packets() == packets);
    // The data offset counts from the start of the stream, tag included, so it must point at the
    // first packet within the tagged bytes.
    const auto offset = client.Get<SInt64>(kFileProperty_DataOffset);
    EXPECT_TRUE(std::equal(packets[0].begin(), packets[0].end(), tagged.begin() + offset)) << offset << " " << tagSize;
  }
}

/// Puts the packets of a file into an HVF file.
std::string CopyToHVF(const TemporaryFolder& folder, const std::string& path) {
  const OpenFile source = OpenFile::Read(path);
  std::vector<AudioStreamPacketDescription> packets;
  const Bytes audio = source.ReadPackets(&packets);
  OpenFile copy = OpenFile::Create(folder / "copy.hvf", kFileType_HVF,
                                   source.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat));
  UInt32 size, count = static_cast<UInt32>(packets.size());
  // Not every format has a cookie; an error or a size of 0 here just means there is nothing to
  // copy.
  if (AudioFileGetPropertyInfo(source, kFileProperty_MagicCookie, &size, nullptr) == 0 && size != 0) {
    const Bytes cookie = source.GetBytes(kFileProperty_MagicCookie);
    EXPECT_EQ(AudioFileSetProperty(copy, kFileProperty_MagicCookie, size, cookie.data()), 0);
  }
  // Packets of constant size come without descriptions, so their number has to be asked for.
  if (packets.empty()) count = static_cast<UInt32>(source.Get<SInt64>(kFileProperty_NumberPackets));
  EXPECT_EQ(
      AudioFileWritePackets(copy, true, static_cast<UInt32>(audio.size()), packets.data(), 0, &count, audio.data()), 0);
  EXPECT_EQ(AudioFileOptimize(copy), 0);
  EXPECT_EQ(copy.Close(), 0);
  return folder / "copy.hvf";
}

TEST(ContainerStream, ReadsTheSystemsOwnFiles) {
  const TemporaryFolder folder;
  for (const char* name : {"a.wav", "a.m4a"}) {
    SCOPED_TRACE(name);
    const Sample& sample = *std::ranges::find(kSamples, std::string_view(name), &Sample::name);
    const std::string path = Make(folder, sample);
    const std::string copy = CopyToHVF(folder, path);
    const auto packets = ParseInEveryWay(ReadWholeFile(copy));
    // The copy is measured against the file it was made from, so a loss while copying would show
    // up here as well.
    EXPECT_TRUE(Join(packets) == OpenFile::Read(path).ReadPackets());
    EXPECT_EQ(packets.size(), size_t(OpenFile::Read(path).Get<SInt64>(kFileProperty_NumberPackets)));
    RunTool("rm " + copy);
  }
}

TEST(ContainerStream, AnnouncesInOrder) {
  const TemporaryFolder folder;
  const auto copyOf = [&](const char* name) {
    return CopyToHVF(folder, Make(folder, *std::ranges::find(kSamples, std::string_view(name), &Sample::name)));
  };
  const auto announced = [](const std::string& path) {
    StreamClient client;
    EXPECT_EQ(client.Feed(ReadWholeFile(path)), 0);
    std::string text;
    for (const UInt32 property : client.Properties()) {
      // A property is a number made of four letters; the highest byte is the first letter.
      for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(property >> shift);
      text += ' ';
    }
    return text;
  };
  // The order is part of what clients rely on: the data format comes before anything that depends
  // on it, and 'redy' comes last, when all else is known. Fragments announce neither byte nor
  // packet count.
  EXPECT_EQ(announced(Make(folder, kSamples[0])), "ffmt dfmt bcnt doff redy ");
  EXPECT_EQ(announced(Make(folder, kSamples[1])), "ffmt dfmt bcnt doff pcnt redy ");
  EXPECT_EQ(announced(Make(folder, kSamples[2])), "ffmt dfmt bcnt doff pcnt redy ");
  EXPECT_EQ(announced(Make(folder, kSamples[3])), "ffmt dfmt mgic bcnt pcnt psze doff pnfo redy ");
  EXPECT_EQ(announced(Make(folder, kSamples[5])), "ffmt dfmt mgic psze doff redy ");
  EXPECT_EQ(announced(copyOf("a.wav")), "ffmt dfmt bcnt doff redy ");
  RunTool("rm " + folder / "copy.hvf");
  EXPECT_EQ(announced(copyOf("a.m4a")), "ffmt dfmt mgic pnfo psze bcnt doff redy ");
}

TEST(ContainerStream, ReadsSpeechFrames) {
  const TemporaryFolder folder;
  RunTool("sox -n -r 8000 -c 1 " + folder / "a.wav" + " synth 1.3 sine 500 && sox " + folder / "a.wav" + " -t amr-nb " +
          folder / "a.amr");
  const Bytes file = ReadWholeFile(folder / "a.amr");
  const auto packets = ParseInEveryWay(file);
  // The name of the format takes the first 6 bytes; behind it lie only frames.
  Bytes frames(file.begin() + 6, file.end());
  EXPECT_TRUE(Join(packets) == frames);

  // What is no speech frame ends the stream, also for good frames behind the last whole packet.
  Bytes damaged(file.begin(), file.begin() + 6 + 20 * 13);
  damaged.push_back(12 << 3);
  StreamClient client;
  EXPECT_EQ(client.Feed(damaged), kFileStreamError_InvalidFile);
  const size_t before = client.Packets().size();
  // Flush must not bring out anything more once the stream has ended with an error.
  EXPECT_EQ(client.Flush(), 0);
  EXPECT_EQ(client.Packets().size(), before);
}

TEST(ContainerStream, PlaysTheShortestSounds) {
  const TemporaryFolder folder;
  // Twenty samples of 16 bits make 40 bytes. AMR always codes a whole frame of 160 samples, here
  // 13 bytes.
  for (const auto& [name, options, bytes] : {std::tuple{"a.wav", "-b 16 ", 40}, std::tuple{"a.au", "-b 16 ", 40},
                                             std::tuple{"a.aiff", "-b 16 ", 40}, std::tuple{"a.amr-nb", "", 13}}) {
    SCOPED_TRACE(name);
    RunTool("sox -D -r 8000 -n --comment '' -c 1 " + std::string(options) + folder / name + " synth 20s sine 500");
    Bytes file = ReadWholeFile(folder / name);
    // Fewer than 128 bytes are not enough for the parser to give up on an unknown type, so these
    // files test the decision on little data.
    ASSERT_LT(file.size(), 128u);
    EXPECT_EQ(ByteCount(ParseInEveryWay(file)), bytes);
    // A tag with three bytes of content behind its header of ten.
    const Bytes tag = {'I', 'D', '3', 3, 0, 0, 0, 0, 0, 3, 0, 0, 0};
    file.insert(file.begin(), tag.begin(), tag.end());
    EXPECT_EQ(ByteCount(ParseInEveryWay(file)), bytes);
  }
  for (const auto& [bytes, status] : {std::pair{Bytes(), OSStatus{kNoError}},
                                      std::pair{Bytes(20, 'x'), OSStatus{kFileStreamError_UnsupportedFileType}}}) {
    StreamClient client;
    // Twenty unknown bytes are too few to be refused at once; only Flush, which says that nothing
    // more will come, turns them into an error. An empty stream is no error.
    EXPECT_EQ(client.Feed(bytes), 0);
    EXPECT_EQ(client.Flush(), status);
  }
}

TEST(ContainerStream, PlaysRecordingsWithoutSizes) {
  const TemporaryFolder folder;
  Bytes next = ReadWholeFile(Make(folder, kSamples[0]));
  // Bytes 8 to 11 of an AU header hold the size of the sound.
  std::fill_n(next.begin() + 8, 4, 0);
  Bytes wave = ReadWholeFile(Make(folder, kSamples[1]));
  std::fill_n(wave.begin() + 4, 4, 0);
  const Bytes data = {'d', 'a', 't', 'a'};
  // In WAVE the size stands right behind the name of the 'data' chunk. The search finds the header
  // first because the samples come after it. The size of the whole file at byte 4 is cleared
  // above.
  std::fill_n(std::search(wave.begin(), wave.end(), data.begin(), data.end()) + 4, 4, 0);
  // One second of two channels with 16 bits each: the sound must arrive whole although its size
  // reads 0.
  for (const Bytes& file : {next, wave}) EXPECT_EQ(ByteCount(ParseInEveryWay(file)), 44100 * 4u);
}

TEST(ContainerStream, HandsFramesInWAVEOverToTheirParser) {
  const TemporaryFolder folder;
  RunTool(kSound + "-c:a libmp3lame -b:a 128k " + folder / "a.wav");
  const Bytes file = ReadWholeFile(folder / "a.wav");
  const auto packets = ParseInEveryWay(file, 0, [](StreamClient& client) {
    // The file type stays that of the container, while the format is that of the frames inside.
    EXPECT_EQ(client.Get<OSType>(kFileProperty_FileType), OSType{kFileType_WAVE});
    EXPECT_EQ(client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).formatID, kFormatID_MP3);
  });
  // One second at 44100 Hz holds about 38 frames of 1152 samples.
  EXPECT_GT(packets.size(), 30u);
}

TEST(ContainerStream, SeeksToPackets) {
  const TemporaryFolder folder;
  for (const Sample& sample : {kSamples[0], kSamples[1], kSamples[3]}) {
    SCOPED_TRACE(sample.name);
    const Bytes file = ReadWholeFile(Make(folder, sample));
    StreamClient whole;
    EXPECT_EQ(whole.Feed(file), 0);

    StreamClient client;
    SInt64 offset;
    // A value that no seek would give, so that the 0 checked below must have been written by the
    // call.
    UInt32 flags = 99;
    // Before the first bytes nothing is known about where packets lie.
    EXPECT_EQ(AudioFileStreamSeek(client.Stream(), 20, &offset, &flags), kFileStreamError_MoreDataNeeded);
    EXPECT_EQ(client.Feed(ByteSpan(file).first(file.size() / 2)), 0);
    const size_t before = client.Packets().size();
    EXPECT_EQ(AudioFileStreamSeek(client.Stream(), 20, &offset, &flags), 0);
    EXPECT_EQ(flags, 0u);
    // The offset counts from the start of the audio and not of the file, so the data offset is
    // added to find the byte to go on with.
    EXPECT_EQ(client.Feed(ByteSpan(file).subspan(client.Get<SInt64>(kFileProperty_DataOffset) + offset)), 0);
    // Packets from before the seek stay, then everything from packet 20 to the end follows. Half a
    // packet left over from the first feed must not show up in between.
    ASSERT_EQ(client.Packets().size(), before + whole.Packets().size() - 20);
    EXPECT_TRUE(std::equal(whole.Packets().begin() + 20, whole.Packets().end(), client.Packets().begin() + before));
    EXPECT_EQ(AudioFileStreamSeek(client.Stream(), -1, &offset, &flags), kEndOfDataError);
    EXPECT_NE(AudioFileStreamSeek(client.Stream(), INT64_MAX, &offset, &flags), 0);
  }
}

TEST(ContainerStream, GoesOnBehindAGap) {
  const TemporaryFolder folder;
  const std::string pcm = CopyToHVF(folder, Make(folder, kSamples[1]));
  std::vector<Bytes> files = {ReadWholeFile(pcm)};
  RunTool("rm " + pcm);
  files.push_back(ReadWholeFile(CopyToHVF(folder, Make(folder, kSamples[3]))));
  files.push_back(ReadWholeFile(Make(folder, kSamples[3])));
  for (const Bytes& file : files) {
    constexpr SInt64 kCutPacket = 20;
    StreamClient whole;
    EXPECT_EQ(whole.Feed(file), 0);
    AudioBytePacketTranslation place = {0, kCutPacket, 0, 0};
    EXPECT_EQ(whole.Get(kFileProperty_PacketToByte, place), 0);
    // The cut lies one byte into packet 20, so the parser holds the beginning of a packet when the
    // gap is announced.
    const size_t gap = whole.Get<SInt64>(kFileProperty_DataOffset) + place.byte + 1;
    auto expected = whole.Packets();
    // Only the packet at the cut is lost; the parser has to find the start of packet 21 by itself.
    expected.erase(expected.begin() + kCutPacket);

    StreamClient client;
    EXPECT_EQ(client.Feed(ByteSpan(file).first(gap)), 0);
    // No byte is really missing. The flag alone tells the parser to drop what it has begun.
    EXPECT_EQ(client.Feed(ByteSpan(file).subspan(gap), kFileStreamParse_Discontinuity), 0);
    EXPECT_TRUE(client.Packets() == expected) << client.Packets().size() << " of " << expected.size();
  }
}

TEST(ContainerStream, SaysWhenAFileIsNotLaidOutForIt) {
  const TemporaryFolder folder;
  // Without faststart ffmpeg writes the movie box behind the audio, so packets arrive before their
  // places are known.
  RunTool(kSound + "-c:a aac " + folder / "late.m4a");
  StreamClient client;
  EXPECT_EQ(client.Feed(ReadWholeFile(folder / "late.m4a")), kFileStreamError_NotOptimized);

  StreamClient nobody;
  // The 128th byte settles that the type is unknown. The error is reported once, and later bytes
  // are taken without another one.
  EXPECT_EQ(nobody.Feed(Bytes(127, 'x')), 0);
  EXPECT_EQ(nobody.Feed(Bytes(1, 'x')), kFileStreamError_UnsupportedFileType);
  EXPECT_EQ(nobody.Feed(Bytes(100, 'x')), 0);
}

TEST(ContainerStream, RefusesFramesTooLargeToCount) {
  // Four bytes for each of 2^30 channels.
  Bytes file = {'.', 's', 'n', 'd', 0, 0, 0, 24, 0, 0, 1, 0, 0, 0, 0, 5, 0, 0, 0xAC, 0x44, 0x40, 0, 0, 0};
  file.resize(280);
  StreamClient client;
  EXPECT_EQ(client.Feed(file), kFileError_UnsupportedDataFormat);
  EXPECT_THROW(MemoryFile(file).Read(), OSStatus);
}

TEST(ContainerStream, HandsOutLyricsWhileTheyPass) {
  const TemporaryFolder folder;
  RunTool(kSound + folder / "a.au");
  RunTool(
      "/usr/bin/python3 -c \"from mutagen.id3 import ID3, USLT; t = ID3(); t.add(USLT(encoding=3, lang='eng', desc='', "
      "text='la la')); t.save('" +
      folder / "tag" + "', v2_version=4)\"");
  Bytes file = ReadWholeFile(folder / "tag");
  const Bytes sound = ReadWholeFile(folder / "a.au");
  file.insert(file.end(), sound.begin(), sound.end());

  StreamClient client(0, {kFileProperty_Lyrics});
  std::string lyrics;
  // The callback has to be in place before the first Feed, because the lyrics are asked for at the
  // moment they are announced. The text belongs to the caller, so it is copied into a string and
  // then released.
  client.onProperty = [&](UInt32 property) {
    if (property != kFileProperty_Lyrics) return;
    const auto text = client.Get<QLStringRef>(property);
    char buffer[32];
    if (QLStringGetCString(text, buffer, sizeof buffer, kQLEncoding_UTF8)) lyrics = buffer;
    QLRelease(text);
  };
  for (const ByteSpan piece : CutForClient(file, 2)) EXPECT_EQ(client.Feed(piece), 0);
  EXPECT_EQ(lyrics, "la la");
  EXPECT_FALSE(client.Packets().empty());
}

TEST(ContainerStream, DamageEndsInAResult) {
  const TemporaryFolder folder;
  std::vector<std::string> paths;
  for (const Sample& sample : kSamples) paths.push_back(Make(folder, sample, "-t 0.1 "));
  // Index 3 is a.m4a, since the paths follow the order of kSamples.
  paths.push_back(CopyToHVF(folder, paths[3]));
  RunTool("sox -n -r 8000 -c 1 -t amr-nb " + folder / "a.amr" + " synth 0.3 sine 500");
  paths.push_back(folder / "a.amr");
  for (const std::string& path : paths) {
    SCOPED_TRACE(path);
    int way = 0;
    ForDamagedCopies(ReadWholeFile(path), 200, [&](ByteSpan damaged) {
      StreamClient client(0, {kFileProperty_SourceBitDepth});
      // Alternates between ways 2 and 3 of cutting, so that the damage meets different piece
      // borders. Results are not compared: what counts is that the calls return.
      for (const ByteSpan piece : CutForClient(damaged, 2 + way++ % 2)) client.Feed(piece);
      client.Flush();
      SInt64 offset;
      // A seek that works despite the damage is followed by the whole copy, so that the parser
      // also reads on from its new position.
      if (AudioFileStreamSeek(client.Stream(), 3, &offset, nullptr) == 0) client.Feed(damaged);
    });
  }
}

TEST(ContainerStream, DamagedTagsAreNoHindrance) {
  const TemporaryFolder folder;
  RunTool(
      "/usr/bin/python3 -c \"from mutagen.id3 import ID3, PRIV, TIT2, USLT; t = ID3(); t.add(TIT2(encoding=1, "
      "text='abc')); "
      "t.add(PRIV(owner='quorvel.streaming.audioDescription', data=b'aac 1234' * 2)); "
      "t.add(USLT(encoding=1, lang='eng', desc='x', text='la la')); t.save('" +
      folder / "tag" + "', padding=lambda i: 20)\"");
  Bytes file = ReadWholeFile(folder / "tag");
  const Bytes sound = ReadWholeFile(Make(folder, kSamples[0], "-t 0.01 "));
  file.insert(file.end(), sound.begin(), sound.end());
  for (const UInt32 wanted : {UInt32{kFileProperty_Lyrics}, UInt32{FourCC("PRIV")}}) {
    // Only the tag is damaged; the sound behind it is fed unharmed at the end.
    ForDamagedCopies(ByteSpan(file).first(file.size() - sound.size()), 300, [&](ByteSpan damaged) {
      StreamClient client(0, {wanted});
      client.onProperty = [&](UInt32 property) {
        // Each request for the lyrics hands over a text, which would leak through hundreds of
        // copies without the release.
        if (property == kFileProperty_Lyrics) QLRelease(client.Get<QLStringRef>(property));
      };
      for (const ByteSpan piece : CutForClient(damaged, 2)) client.Feed(piece);
      client.Feed(sound);
    });
  }
}

}  // namespace
