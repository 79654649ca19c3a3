/*
 * Drives converters that have a codec in their chain, with a toy codec whose packets can be
 * damaged and whose behaviour can be bent through static wishes. The decoding tests pack noise,
 * feed it through a packet reader, and compare the joined output of many calls with the original
 * bytes. The encoding tests do the reverse and compare packets. Between them they vary how much is
 * asked for and how much the input gives, and they pin down what a call still delivers when the
 * input or the codec fails. A converter is reset before it takes a new stream.
 */
#include "AudioConverter/Converter.h"
#include "support/PacketReader.h"
#include "support/ToyCodec.h"

namespace {

Format Samples(Float64 rate, UInt32 channels) { return {rate, Format::kInt16, channels, true}; }

// The seed is fixed, so equal sizes give equal bytes and failures can be repeated. The arithmetic
// wraps at 32 bits, and the top byte of the state is used.
Bytes Noise(UInt32 frames, UInt32 channels) {
  Bytes samples(frames * channels * 2);
  UInt32 state = 1;
  for (UInt8& byte : samples) byte = static_cast<UInt8>((state = state * 1664525 + 1013904223) >> 24);
  return samples;
}

class CodecConverter : public testing::Test {
 protected:
  CodecConverter() { ToyCodec::Prepare(); }
  ~CodecConverter() override {
    if (converter) AudioConverterDispose(converter);
  }

  OSStatus Create(const Format& source, const Format& destination) {
    if (converter) AudioConverterDispose(converter);
    // Fill sizes its block by this format, so it must be the one the converter was made with.
    output = destination;
    return AudioConverterNew(&source, &destination, &converter);
  }

  /// Adds what one call gives to the bytes. No packets are the end.
  OSStatus Fill(PacketReader& input, UInt32& ioFrames, Bytes& decoded) {
    Bytes block(ioFrames * output.bytesPerFrame);
    AudioBufferList list{1, {{output.channelsPerFrame, static_cast<UInt32>(block.size()), block.data()}}};
    const OSStatus status =
        AudioConverterFillComplexBuffer(converter, PacketReader::Read, &input, &ioFrames, &list, nullptr);
    // The byte count in the list and the frame count must agree, also when the call fails.
    EXPECT_EQ(list.buffers[0].dataByteSize, ioFrames * output.bytesPerFrame);
    decoded.insert(decoded.end(), block.begin(), block.begin() + list.buffers[0].dataByteSize);
    return status;
  }

  // The reader is taken by value, so each call starts at the reader's given position. asked must
  // not return 0, because a count of 0 after a fill is taken for the end of the stream.
  Bytes DecodeAll(PacketReader input, const std::function<UInt32()>& asked) {
    Bytes decoded;
    UInt32 frames;
    do {
      frames = asked();
      EXPECT_EQ(Fill(input, frames, decoded), 0);
    } while (frames != 0);
    return decoded;
  }

  AudioConverterRef converter = nullptr;
  Format output;
};

TEST_F(CodecConverter, DecodesInPortionsOfEverySizeAndDropsLeadingFrames) {
  const Bytes samples = Noise(4000, 2);
  const std::vector<Bytes> packets = ToyCodec::Pack(samples, 2);
  // They answer a wish for packets with just that number, with 1, with 5, or with far more than
  // was wanted.
  const std::function<UInt32(UInt32)> portions[] = {[](UInt32 wanted) { return wanted; }, [](UInt32) { return 1; },
                                                    [](UInt32) { return 5; }, [](UInt32) { return 100000; }};
  ASSERT_EQ(Create(ToyCodec::Format(44100, 2), Samples(44100, 2)), 0);
  for (const auto& portion : portions) {
    for (const UInt32 most : {1u, 40u, 3000u}) {
      UInt32 asked = 1;
      // Walks through uneven requests from 1 to most: with 40 they are 8, 17, 40, 1 and then the
      // same again.
      const auto ask = [&] { return asked = asked * 7 % most + 1; };
      EXPECT_EQ(DecodeAll({.packets = packets, .portion = portion, .headerBytes = most % 8}, ask), samples) << most;
      // The stream has ended, and only a reset lets the same converter take the next one.
      EXPECT_EQ(AudioConverterReset(converter), 0);
    }
  }

  const AudioConverterPrimeInfo prime{21, 0};
  ASSERT_EQ(AudioConverterSetProperty(converter, kConverterProperty_PrimeInfo, sizeof prime, &prime), 0);
  const UInt32 downmix = 1;  // builds the chain anew
  ASSERT_EQ(AudioConverterSetProperty(converter, kConverterProperty_Downmix, sizeof downmix, &downmix), 0);
  // 21 frames of 16-bit stereo, 4 bytes each, are missing at the start.
  const Bytes rest(samples.begin() + 21 * 4, samples.end());
  // The second round shows that the leading frames are dropped again after a reset, not just once
  // in a converter's life.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(DecodeAll({packets}, [] { return 50; }), rest);
    EXPECT_EQ(AudioConverterReset(converter), 0);
  }
  AudioConverterPrimeInfo read{};
  UInt32 size = sizeof read;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_PrimeInfo, &size, &read), 0);
  EXPECT_EQ(read.leadingFrames, 21u);
}

TEST_F(CodecConverter, SkipsDamagedPacketsButNotForEver) {
  const Bytes samples = Noise(64, 1);
  std::vector<Bytes> packets = ToyCodec::Pack(samples, 1);
  // A packet holds 8 mono frames, or 16 bytes. Packets 1 to 3 are lost, so the expected output is
  // bytes 0 to 15 followed by everything from 64 on.
  for (int i = 1; i <= 3; ++i) packets[i][0] = ToyCodec::kDamaged;
  ASSERT_EQ(Create(ToyCodec::Format(44100, 1), Samples(44100, 1)), 0);
  Bytes expected(samples.begin(), samples.begin() + 16);
  expected.insert(expected.end(), samples.begin() + 64, samples.end());
  EXPECT_EQ(DecodeAll({packets}, [] { return 64; }), expected);

  // Now four packets in a row are damaged, one more than the converter passes over in silence.
  packets[4][0] = ToyCodec::kDamaged;
  AudioConverterReset(converter);
  PacketReader input{packets};
  Bytes decoded;
  UInt32 frames = 64;
  EXPECT_EQ(Fill(input, frames, decoded), kCodecError_Refused);
  EXPECT_EQ(frames, 8u) << "what came before the damage";
  frames = 64;
  // The damaged packets are used up by the failing call, so the next one goes on with packets 5 to
  // 7: three times 8 frames.
  EXPECT_EQ(Fill(input, frames, decoded), 0) << "behind it";
  EXPECT_EQ(frames, 24u);
}

TEST_F(CodecConverter, EndsWhenNothingMoves) {
  const std::vector<Bytes> packets = ToyCodec::Pack(Noise(64, 1), 1);
  ASSERT_EQ(Create(ToyCodec::Format(44100, 1), Samples(44100, 1)), 0);
  UInt32 frames = 64;
  Bytes decoded;
  // Packets of a codec cannot be told apart without descriptions, so the call has to fail and not
  // guess.
  PacketReader withoutDescriptions{.packets = packets, .describes = false};
  EXPECT_EQ(Fill(withoutDescriptions, frames, decoded), kConverterError_NoPacketDescriptions);

  PacketReader input{packets};
  // A codec that accepts no input and gives no output would keep the converter asking without end,
  // so this has to become an error.
  ToyCodec::sWishes.takesNothing = true;
  // The assignment yields the variable itself, so the count that comes back lands in frames.
  EXPECT_EQ(Fill(input, frames = 64, decoded), kCodecError_Refused);
  EXPECT_EQ(frames, 0u);
}

TEST_F(CodecConverter, GivesNothingThatAFailingCodecDidNotWrite) {
  ASSERT_EQ(Create(ToyCodec::Format(44100, 1), Samples(44100, 1)), 0);
  ToyCodec::sWishes.failure = kParameterError;
  // Five frames are less than the 8 of a packet, and 64 leave room for whole packets.
  for (UInt32 frames : {5u, 64u}) {  // by way of the converter's memory, and straight into the caller's
    PacketReader input{ToyCodec::Pack(Noise(64, 1), 1)};
    Bytes decoded;
    EXPECT_EQ(Fill(input, frames, decoded), kParameterError);
    EXPECT_EQ(frames, 0u);
  }
}

TEST_F(CodecConverter, AFailureOfTheInputEndsTheCallNotTheStream) {
  const Bytes samples = Noise(64, 1);
  ASSERT_EQ(Create(ToyCodec::Format(44100, 1), Samples(44100, 1)), 0);
  struct Faltering {
    // Hands out one packet for each call, so the calls can be counted against the packets.
    PacketReader packets;
    int calls = 0;
  } input{{ToyCodec::Pack(samples, 1), [](UInt32) { return 1; }}};
  const AudioConverterInputProc read = [](AudioConverterRef ref, UInt32* ioPackets, AudioBufferList* ioData,
                                          AudioStreamPacketDescription** outDescriptions, void* self) -> OSStatus {
    auto& faltering = *static_cast<Faltering*>(self);
    const UInt8 cookie = 1;
    // While the converter waits for its input the chain is in use, and a property that could
    // rebuild it is refused.
    EXPECT_EQ(AudioConverterSetProperty(ref, kConverterProperty_DecoderCookie, 1, &cookie),
              kConverterError_OperationNotSupported);
    // Calls 4 and 8 fail. The eight packets come with calls 1 to 3, 5 to 7, 9 and 10, and call 11
    // finds the end. A twelfth would fail as well, so two failures also mean that the input is not
    // asked again after its end.
    if (++faltering.calls % 4 == 0) return 1234;
    return PacketReader::Read(ref, ioPackets, ioData, outDescriptions, &faltering.packets);
  };
  Bytes decoded;
  UInt32 frames;
  OSStatus status;
  int failures = 0;
  do {
    frames = 64;
    Bytes block(128);
    AudioBufferList list{1, {{1, 128, block.data()}}};
    status = AudioConverterFillComplexBuffer(converter, read, &input, &frames, &list, nullptr);
    failures += status == 1234;
    // Frames decoded before the failure are delivered together with the error, and leaving them
    // out would tear a hole into the result.
    decoded.insert(decoded.end(), block.begin(), block.begin() + frames * 2);
  } while (status == 1234 || frames != 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(failures, 2);
  EXPECT_EQ(decoded, samples);
}

TEST_F(CodecConverter, ACookieThatChangesTheChannelsBuildsTheChainAnewAroundTheSameCodec) {
  ASSERT_EQ(Create(ToyCodec::Format(44100, 2), Samples(44100, 2)), 0);
  // Noted before the cookie is set, so a codec opened for the new chain would show in the last
  // check.
  const int opened = ToyCodec::sInstances;
  const Bytes mono = Noise(80, 1);
  const UInt8 cookie = 1;
  ASSERT_EQ(AudioConverterSetProperty(converter, kConverterProperty_DecoderCookie, 1, &cookie), 0);
  AudioStreamBasicDescription source;
  UInt32 size = sizeof source;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_SourceFormat, &size, &source), 0);
  // The cookie turns the source into mono, while the output stays stereo as it was created.
  EXPECT_EQ(source.channelsPerFrame, 1u);
  const Bytes stereo = DecodeAll({ToyCodec::Pack(mono, 1)}, [] { return 30; });
  ASSERT_EQ(stereo.size(), 2 * mono.size());
  // Finds byte i of the mono samples in the left channel of 4-byte frames: byte 5, the upper half
  // of sample 2, is at 5 / 2 * 4 + 1 = 9.
  for (size_t i = 0; i < mono.size(); ++i) ASSERT_EQ(stereo[i / 2 * 4 + i % 2], mono[i]);
  EXPECT_EQ(ToyCodec::sInstances, opened);
}

/// Encodes everything, with room for some packets at a time.
OSStatus EncodeAll(AudioConverterRef converter, const Audio& input, UInt32 packetsAtOnce, UInt32 room,
                   std::vector<Bytes>& packets) {
  Converter::Input reader = Reader(input);
  // A callback for a C interface cannot capture, so the reader travels through the user pointer.
  const AudioConverterInputProc read = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                          AudioStreamPacketDescription**, void* self) {
    return (*static_cast<Converter::Input*>(self))(*ioPackets, *ioData);
  };
  while (true) {
    UInt32 count = packetsAtOnce;
    Bytes block(room);
    std::vector<AudioStreamPacketDescription> descriptions(count);
    AudioBufferList list{1, {{1, room, block.data()}}};
    const OSStatus status =
        AudioConverterFillComplexBuffer(converter, read, &reader, &count, &list, descriptions.data());
    // No packets with status 0 is the end. On an error the packets of that call are not kept.
    if (status != 0 || count == 0) return status;
    for (UInt32 i = 0; i < count; ++i) {
      // Packets differ in size, so their bounds in the block come from the descriptions.
      const auto start = block.begin() + descriptions[i].startOffset;
      packets.emplace_back(start, start + descriptions[i].dataByteSize);
    }
  }
}

TEST_F(CodecConverter, EncodesWholePacketsIntoWhateverRoomThereIs) {
  Audio input(Samples(44100, 2), 203);
  input.runs[0] = Noise(203, 2);
  Bytes expected = input.runs[0];
  // The encoder puts its leading frames of silence before the sound, so the expected packets are
  // made from input with as many zeros in front, 4 bytes a frame.
  expected.insert(expected.begin(), ToyCodec::kLeadingFrames * 4, 0);
  ASSERT_EQ(Create(Samples(44100, 2), ToyCodec::Format(44100, 2)), 0);
  // Once the count is the limit and once the bytes may be. The packets must be the same however
  // they are spread over the calls.
  for (const auto& [count, room] : {std::pair{1u, 35u}, {3u, 80u}, {100u, 5000u}}) {
    std::vector<Bytes> packets;
    EXPECT_EQ(EncodeAll(converter, input, count, room, packets), 0);
    EXPECT_EQ(packets, ToyCodec::Pack(expected, 2)) << room;
    EXPECT_EQ(AudioConverterReset(converter), 0);
  }
  std::vector<Bytes> packets;
  // Room that is too small for even one packet is an error. Returning no packets with status 0
  // would look like the end.
  EXPECT_EQ(EncodeAll(converter, input, 1, 20, packets), kConverterError_InvalidOutputSize);
}

TEST_F(CodecConverter, EncodersWorkAtTheNearestRateAndChannelCountTheyHave) {
  // Returns the rate and channel count that the converter settled on, or zeros when it could not
  // be created.
  const auto encoded = [this](Float64 from, UInt32 channels, Float64 to, UInt32 toChannels) {
    AudioStreamBasicDescription format{};
    UInt32 size = sizeof format;
    if (Create(Samples(from, channels), ToyCodec::Format(to, toChannels)) == 0) {
      EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_DestinationFormat, &size, &format), 0);
    }
    return std::pair<Float64, UInt32>(format.sampleRate, format.channelsPerFrame);
  };
  ToyCodec::sWishes.outputRates = {{8000, 8000}, {16000, 16000}};
  EXPECT_EQ(encoded(44100, 1, 16000, 1), std::pair(16000.0, 1u));
  // A rate of 0 leaves the choice open, and of 8000 and 16000 the latter is nearer to the source's
  // 44100.
  EXPECT_EQ(encoded(44100, 1, 0, 1), std::pair(16000.0, 1u));
  UInt32 quality = 0, size = sizeof quality;
  // The chain from 44100 to 16000 contains a rate conversion, so its quality can be read. This has
  // to happen before the next call of encoded, which replaces the converter.
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_SampleRateQuality, &size, &quality), 0);
  EXPECT_EQ(quality, 96u);
  // A channel count of 0 leaves that choice open too: for six channels the encoder settles on 2.
  EXPECT_EQ(encoded(16000, 6, 16000, 0), std::pair(16000.0, 2u));
  EXPECT_EQ(encoded(16000, 1, 11025, 1), std::pair(0.0, 0u)) << "too far from both";
}

}  // namespace
