/*
 * Makes short noise files with ffmpeg, feeds them to the stream parser through StreamClient and
 * mostly compares the packets with those that ffprobe lists for the same file. Where the cutting
 * of the input should make no difference, ParseInEveryWay repeats the work with four ways of
 * cutting. Tests that need flags, properties or hooks of their own hold a StreamClient directly.
 * Each test works in its own TemporaryFolder, so no test depends on the files of another.
 */
#include "file/stream/StreamClient.h"
#include "id3/ID3TagBase.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

using Bytes = std::vector<UInt8>;

// The fixed seed gives the same noise in each run, and the check of the bit rate counts on the two
// seconds. Options or a path are appended directly, so the space at the end has to stay.
const char* const kNoise = "ffmpeg -v error -f lavfi -i anoisesrc=d=2:r=44100:a=0.3:seed=1 ";

TEST(FrameStream, PacketsAreTheSameHoweverTheyCome) {
  const TemporaryFolder folder;
  const struct {
    const char* name;
    const char* options;
    UInt32 format;
    Float64 rate;
  } cases[] = {
      {"cbr.mp3", "-b:a 128k", kFormatID_MP3, 44100},
      {"vbr.mp3", "-q:a 4", kFormatID_MP3, 44100},
      {"low.mp3", "-ar 16000 -ac 1 -id3v2_version 0", kFormatID_MP3, 16000},
      {"two.mp2", "-b:a 192k", kFormatID_MP2, 44100},
      {"dolby.ac3", "-ar 48000", kFormatID_AC3, 48000},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    RunTool(kNoise + std::string(test.options) + " " + folder / test.name);
    const Bytes file = ReadWholeFile(folder / test.name);
    // The parser gets only what follows the tag, while PacketsOfFile reads the whole file. That
    // works because the bytes of the packets are compared and not their positions.
    const ByteSpan audio = ByteSpan(file).subspan(ID3Size(file));
    const auto packets = ParseInEveryWay(audio, 0, [&](StreamClient& client) {
      const auto format = client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
      EXPECT_EQ(format.formatID, test.format);
      EXPECT_EQ(format.sampleRate, test.rate);
      EXPECT_EQ(client.Get<UInt32>(kFileStreamProperty_ReadyToProducePackets), 1u);
    });
    EXPECT_TRUE(packets == PacketsOfFile(folder / test.name)) << packets.size();
  }
}

TEST(FrameStream, TellsWhatTheInformationFrameSays) {
  const TemporaryFolder folder;
  for (const std::string quality : {"-q:a 4", "-b:a 128k", "-b:a 320k"}) {
    // Both "-q:a " and "-b:a " are five characters long, so the names become 4.mp3, 128k.mp3 and
    // 320k.mp3.
    const std::string path = folder / quality.substr(5) + ".mp3";
    RunTool(kNoise + quality + " -id3v2_version 0 " + path);
    const Bytes file = ReadWholeFile(path);
    StreamClient client;
    EXPECT_EQ(client.Feed(file), 0);
    const auto bytes = client.Get<SInt64>(kFileProperty_NumberBytes);
    const auto offset = client.Get<SInt64>(kFileProperty_DataOffset);
    EXPECT_EQ(bytes + offset, SInt64(file.size()));
    EXPECT_NEAR(client.Get<SInt64>(kFileProperty_NumberPackets), client.Packets().size(), 1) << quality;
    // The sound lasts two seconds: 32000 bytes of audio, for example, make 32000 * 8 / 2 = 128000
    // bits per second. The result may be off by 8000.
    EXPECT_NEAR(client.Get<UInt32>(kFileProperty_BitRate), bytes * 8 / 2.0, 8000) << quality;
  }
}

TEST(FrameStream, PassesOverJunkAndGaps) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string("-b:a 128k -write_xing 0 -id3v2_version 0 ") + folder / "cbr.mp3");
  const Bytes clean = ReadWholeFile(folder / "cbr.mp3");
  Bytes file(1000, 0);
  // Each 0xFF is followed by a zero, which cannot continue the sync bits of an MPEG header. The
  // last one is at 994, so the byte before the first real frame is zero too and the audio starts
  // at exactly 1000.
  for (size_t i = 0; i < file.size(); i += 7) file[i] = 0xFF;
  file.insert(file.end(), clean.begin(), clean.end());
  const size_t middle = 1000 + clean.size() / 2;
  // Here the 0xFF bytes stand side by side, so the sync bits are found again and again, but the
  // bit rate index that follows them is 15, which no valid header has. The run usually starts
  // inside a frame and spoils it.
  file.insert(file.begin() + middle, 300, 0xFF);

  const auto packets = ParseInEveryWay(file, FourCC("MPG3"), [](StreamClient& client) {
    EXPECT_EQ(client.Get<SInt64>(kFileProperty_DataOffset), 1000);
  });
  // The damage in the middle may cost two packets at most. The 2 is added on the left because the
  // sizes are unsigned and a subtraction could wrap around.
  EXPECT_GE(packets.size() + 2, PacketsOfFile(folder / "cbr.mp3").size());

  // After a gap it waits for frames that follow each other.
  StreamClient client;
  EXPECT_EQ(client.Feed(ByteSpan(clean).first(5000)), 0);
  const size_t before = client.Packets().size();
  // A frame of 128 kbit/s at 44100 Hz takes about 418 bytes, so 24 frames end near 10031 and the
  // new data starts inside the next one. The flag tells the parser that these bytes do not
  // continue the first 5000.
  EXPECT_EQ(client.Feed(ByteSpan(clean).subspan(10100), kFileStreamParse_Discontinuity), 0);
  EXPECT_GT(client.Packets().size(), before + 10);
  // A packet that began in the middle of a frame would most likely start with another byte.
  for (const StreamPacket& packet : client.Packets()) EXPECT_EQ(packet[0], 0xFF);
}

TEST(FrameStream, FindsTheFewFramesOfAShortSound) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string("-b:a 128k -write_xing 0 -id3v2_version 0 ") + folder / "cbr.mp3");
  const auto frames = PacketsOfFile(folder / "cbr.mp3");
  for (const bool hasTag : {false, true}) {
    Bytes file = frames[0];
    file.insert(file.end(), frames[1].begin(), frames[1].end());
    if (hasTag) file.insert(file.end(), {'T', 'A', 'G'});
    // With the three letters this makes 128 bytes, the size of an ID3v1 tag. It must neither
    // become a packet nor keep the second frame from being found.
    if (hasTag) file.resize(file.size() + 125, ' ');
    EXPECT_EQ(ParseInEveryWay(file).size(), 2u) << hasTag;
  }
}

TEST(FrameStream, FramesOfAnotherRateAreForThoseWhoAcceptThem) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string("-write_xing 0 -id3v2_version 0 ") + folder / "a.mp3");
  RunTool(kNoise + std::string("-ar 22050 -write_xing 0 -id3v2_version 0 ") + folder / "b.mp3");
  Bytes file = ReadWholeFile(folder / "a.mp3");
  const Bytes slower = ReadWholeFile(folder / "b.mp3");
  file.insert(file.end(), slower.begin(), slower.end());
  auto expected = PacketsOfFile(folder / "a.mp3");
  // Without the property, the frames at 22050 Hz are dropped and only those of the first file come
  // out.
  EXPECT_TRUE(ParseInEveryWay(file) == expected);

  const auto others = PacketsOfFile(folder / "b.mp3");
  expected.insert(expected.end(), others.begin(), others.end());
  for (int way = 0; way < 4; ++way) {
    StreamClient client;
    // The property is set from inside the callback, when the parser is ready but has not yet
    // handed over packets. ParseInEveryWay opens its own clients and has no place for this, so its
    // loop over the four ways is repeated here.
    client.onProperty = [&](UInt32 property) {
      const UInt32 on = 1;
      if (property != kFileStreamProperty_ReadyToProducePackets) return;
      EXPECT_EQ(AudioFileStreamSetProperty(client.Stream(), kFileStreamProperty_AcceptAnyFormat, sizeof on, &on), 0);
    };
    for (const ByteSpan piece : CutForClient(file, way)) EXPECT_EQ(client.Feed(piece), 0);
    EXPECT_EQ(client.Flush(), 0);
    EXPECT_TRUE(client.Packets() == expected) << way << ": " << client.Packets().size();
    // The format follows the stream: after the last packet it tells the rate of the second file.
    EXPECT_EQ(client.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat).sampleRate, 22050);
  }
}

TEST(FrameStream, LeavesOutHeadersWithChecksums) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string(folder / "a.aac"));
  const auto frames = PacketsOfFile(folder / "a.aac");
  std::vector<StreamPacket> expected;
  Bytes file;
  for (const StreamPacket& frame : frames) {
    // The packets from ffprobe still have the ADTS header of 7 bytes, but the stream parser is
    // expected to deliver only what comes after it.
    expected.emplace_back(frame.begin() + 7, frame.end());
    Bytes header(frame.begin(), frame.begin() + 7);
    // The lowest bit of the second byte says that there is no checksum. Cleared, it announces two
    // more bytes, which makes a header of 9.
    header[1] &= 0xFE;
    // Writes the 13 bits of the frame length over three bytes: two bits, then eight, then three at
    // the top of the last one. A length of 300 gives 0, 37 and 0x80, since 300 = 37 * 8 + 4 and 4
    // << 5 = 0x80. The other bits of the outer bytes stay.
    const auto setLength = [&](size_t length) {
      header[3] = static_cast<UInt8>((header[3] & 0xFC) | length >> 11);
      header[4] = static_cast<UInt8>(length >> 3);
      header[5] = static_cast<UInt8>((header[5] & 0x1F) | length << 5);
    };
    setLength(frame.size() + 2);
    file.insert(file.end(), header.begin(), header.end());
    // These two bytes are not calculated from the frame, and the packet is expected all the same.
    file.insert(file.end(), {0x12, 0x34});
    file.insert(file.end(), expected.back().begin(), expected.back().end());
    setLength(8);  // less than the header with its checksum
    // After the tenth frame comes a lone header whose length of 8 cannot even cover its own 9
    // bytes. It must not yield a packet or disturb the frames after it.
    if (expected.size() == 10) file.insert(file.end(), header.begin(), header.end());
  }
  EXPECT_TRUE(ParseInEveryWay(file) == expected);

  // A client that comes in late may see what looks like a frame of another stream first.
  Bytes late = {0xFF, 0xF1, 0x4C, 0x80, 0x04, 0x1F, 0xFC};  // 48 kHz, 32 bytes
  // Only 20 of the announced 32 bytes are there, so the place where the next header should be lies
  // 12 bytes into the first real frame. The parser has to give up this start and find the real
  // one.
  late.resize(20);
  late.insert(late.end(), file.begin(), file.end());
  EXPECT_TRUE(ParseInEveryWay(late) == expected);
}

TEST(FrameStream, TakesExchangedBytesAsTheyAre) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string(folder / "a.ac3"));
  // Exchanges the two bytes of each 16-bit word; a single byte left at the end stays where it is.
  const auto swap = [](Bytes bytes) {
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) std::swap(bytes[i], bytes[i + 1]);
    return bytes;
  };
  auto expected = PacketsOfFile(folder / "a.ac3");
  // AC-3 frames consist of whole 16-bit words, so exchanging packet by packet gives the same bytes
  // as exchanging the whole file. The packets are expected in the order of the stream, not turned
  // back.
  for (StreamPacket& packet : expected) packet = swap(packet);
  EXPECT_TRUE(ParseInEveryWay(swap(ReadWholeFile(folder / "a.ac3"))) == expected);
}

TEST(FrameStream, AnnouncesTagsToThoseWhoAsk) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string("-b:a 128k -write_xing 0 -id3v2_version 0 ") + folder / "cbr.mp3");
  Bytes file = ReadWholeFile(folder / "cbr.mp3");
  const Bytes frames = file;
  file.insert(file.end(), {'T', 'A', 'G'});
  file.resize(file.size() + 125, ' ');
  const size_t tag = frames.size();

  for (const bool wanted : {false, true}) {
    StreamClient client(0, wanted ? std::vector<UInt32>{kFileStreamProperty_ID3TagOffset} : std::vector<UInt32>{});
    std::vector<SInt32> offsets;
    client.onProperty = [&](UInt32 property) {
      if (property == kFileStreamProperty_ID3TagOffset) offsets.push_back(client.Get<SInt32>(property));
    };
    // The first buffer ends after "TA", so the tag is complete only with the second one. Offsets
    // count from the start of the current buffer, and the tag began two bytes before it: hence -2.
    EXPECT_EQ(client.Feed(ByteSpan(file).first(tag + 2)), 0);
    EXPECT_EQ(client.Feed(ByteSpan(file).subspan(tag + 2)), 0);
    EXPECT_EQ(offsets, wanted ? std::vector<SInt32>{-2} : std::vector<SInt32>{});
  }
}

TEST(FrameStream, ClientMaySeekAndCloseFromACallback) {
  const TemporaryFolder folder;
  RunTool(kNoise + std::string("-b:a 128k ") + folder / "cbr.mp3");
  const Bytes file = ReadWholeFile(folder / "cbr.mp3");

  StreamClient seeking;
  SInt64 offset = -1;
  seeking.onPackets = [&] {
    // The offset doubles as a mark that the seek is done, so later calls do not seek again.
    if (offset >= 0) return;
    EXPECT_EQ(AudioFileStreamSeek(seeking.Stream(), 20, &offset, nullptr), 0);
  };
  EXPECT_EQ(seeking.Feed(file), 0);
  const size_t before = seeking.Packets().size();
  // The offset from the seek counts from the start of the audio data, so the data offset is added
  // to get a position in the file.
  EXPECT_EQ(seeking.Feed(ByteSpan(file).subspan(seeking.Get<SInt64>(kFileProperty_DataOffset) + offset)), 0);
  EXPECT_GT(seeking.Packets().size(), before);

  StreamClient closing;
  int calls = 0;
  closing.onPackets = [&] {
    ++calls;
    // After the first close, the same stream is refused with kParameterError, even within the
    // callback. The running Feed still ends with 0 and delivers nothing more.
    EXPECT_EQ(AudioFileStreamClose(closing.Stream()), 0);
    EXPECT_EQ(AudioFileStreamClose(closing.Stream()), kParameterError);
  };
  EXPECT_EQ(closing.Feed(file), 0);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(closing.Feed(file), kParameterError);
}

TEST(FrameStream, DamageEndsInAResult) {
  const TemporaryFolder folder;
  for (const char* name : {"a.mp3", "a.ac3", "a.aac"}) {
    RunTool(kNoise + std::string("-t 0.3 ") + folder / name);
    const Bytes file = ReadWholeFile(folder / name);
    int way = 0;
    ForDamagedCopies(file, 200, [&](ByteSpan damaged) {
      StreamClient client(0, {kFileStreamProperty_ID3TagOffset});
      // Alternates between ways 2 and 3, pieces of up to 40 and up to 5000 bytes. Results are not
      // checked, because damaged input may give an error or packets; what counts is that each call
      // comes back.
      for (const ByteSpan piece : CutForClient(damaged, 2 + way++ % 2)) client.Feed(piece);
      client.Flush();
    });
  }
}

}  // namespace
