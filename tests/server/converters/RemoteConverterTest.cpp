#include <thread>

#include "ConverterServerRig.h"
#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueue.h"
#include "Sonorix/AudioQueueServer.h"

namespace {

using Clock = std::chrono::steady_clock;

class RemoteConverter : public ConverterServerRig {
 protected:
  static AudioConverterRef New(const Format& source, const Format& destination) {
    AudioConverterRef converter = nullptr;
    EXPECT_EQ(AudioConverterNew(&source, &destination, &converter), 0);
    return converter;
  }
};
/// With more than one thread on each side.
class RemoteConverterThreads : public RemoteConverter {};

TEST_F(RemoteConverter, GivesTheSameBytesAsALocalOne) {
  const Bytes samples = NoiseBytes(4 * 5000);
  const std::vector<Bytes> packets = ToyCodec::Pack(samples, 2);
  const int opened = ToyCodec::sInstances;
  const AudioConverterRef decoder = New(CodedFormat(kFormatID_AMR), SampleFormat());
  for (const UInt32 portion : {3u, 50u, 1000u}) {  // the later ones do not fit into what was shared before
    const PacketReader input = {.packets = packets, .portion = [=](UInt32) { return portion; }, .headerBytes = 7};
    for (const UInt32 frames : {100u, 4096u}) {
      EXPECT_TRUE(DecodeAll(decoder, input, frames, 2) == samples) << portion;
      EXPECT_EQ(AudioConverterReset(decoder), 0);
    }
  }
  AudioConverterDispose(decoder);

  // Non-interleaved samples in, packets of varying size with their descriptions out.
  const Format planar = {44100, Format::kInt16, 2, false};
  Audio source(planar, 3000);
  for (Bytes& run : source.runs) run = NoiseBytes(run.size());
  std::vector<Bytes> encoded[2];
  std::vector<SInt64> offsets[2];
  for (const bool isRemote : {true, false}) {
    if (!isRemote) server.reset();  // then this process converts
    const AudioConverterRef encoder = New(planar, CodedFormat(kFormatID_AMR));
    Reader reader(source);
    Converter::Input input = reader;
    const auto ask = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData, AudioStreamPacketDescription**,
                        void* function) { return (*static_cast<Converter::Input*>(function))(*ioPackets, *ioData); };
    UInt32 count;
    do {
      Bytes block(3000);
      AudioBufferList list{1, {{2, 3000, block.data()}}};
      AudioStreamPacketDescription descriptions[20];
      count = 20;
      EXPECT_EQ(AudioConverterFillComplexBuffer(encoder, ask, &input, &count, &list, descriptions), 0);
      for (UInt32 i = 0; i < count; ++i) {
        const auto* packet = block.data() + descriptions[i].startOffset;
        encoded[isRemote].emplace_back(packet, packet + descriptions[i].dataByteSize);
      }
    } while (count != 0);
    EXPECT_EQ(ToyCodec::sInstances == opened, isRemote);
    AudioConverterDispose(encoder);
  }
  EXPECT_GT(encoded[0].size(), 300u);
  EXPECT_TRUE(encoded[0] == encoded[1]);
}

TEST_F(RemoteConverter, HandsOnPropertiesErrorsAndResets) {
  const Bytes samples = NoiseBytes(4 * 504);
  const AudioConverterRef converter = New(CodedFormat(kFormatID_AMR), SampleFormat());
  const AudioConverterPrimeInfo prime = {21, 0};
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_PrimeInfo, sizeof prime, &prime), 0);
  AudioConverterPrimeInfo read{};
  UInt32 size = sizeof read;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_PrimeInfo, &size, &read), 0);
  EXPECT_EQ(read.leadingFrames, 21u);
  EXPECT_EQ(AudioConverterGetProperty(converter, SONORIX_4CC("none"), &size, &read), kConverterError_Unspecified);

  // An application that has nothing yet says so, and goes on later.
  struct Late {
    PacketReader reader;
    bool isLate = true;
  } late = {{ToyCodec::Pack(samples, 2)}};
  const auto ask = [](AudioConverterRef ref, UInt32* ioPackets, AudioBufferList* ioData,
                      AudioStreamPacketDescription** outDescriptions, void* self) -> OSStatus {
    auto& input = *static_cast<Late*>(self);
    EXPECT_EQ(AudioConverterDispose(ref), kConverterError_OperationNotSupported);
    if (!std::exchange(input.isLate, false)) {
      return PacketReader::Read(ref, ioPackets, ioData, outDescriptions, &input.reader);
    }
    *ioPackets = 0;
    return 77;
  };
  Bytes block(4 * 100);
  for (const OSStatus status : {77, 0}) {
    UInt32 frames = 100;
    AudioBufferList list{1, {{2, 400, block.data()}}};
    EXPECT_EQ(AudioConverterFillComplexBuffer(converter, ask, &late, &frames, &list, nullptr), status);
    EXPECT_EQ(frames, status == 0 ? 100u : 0u);
    EXPECT_EQ(list.buffers[0].dataByteSize, frames * 4);
  }
  EXPECT_TRUE(std::equal(block.begin(), block.end(), samples.begin() + 21 * 4));
  EXPECT_EQ(AudioConverterReset(converter), 0);
  const Bytes rest(samples.begin() + 21 * 4, samples.end());
  EXPECT_EQ(DecodeAll(converter, {ToyCodec::Pack(samples, 2)}, 64, 2), rest);

  // A buffer for each channel from now on.
  EXPECT_EQ(AudioConverterReset(converter), 0);
  const AudioStreamBasicDescription planar = Format{44100, Format::kInt16, 2, false};
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_DestinationFormat, sizeof planar, &planar), 0);
  PacketReader reader = {ToyCodec::Pack(samples, 2)};
  Bytes left(40), right(40);
  BufferListStorage list(planar);
  list[0] = {1, 40, left.data()};
  list[1] = {1, 40, right.data()};
  UInt32 frames = 20;
  EXPECT_EQ(AudioConverterFillComplexBuffer(converter, PacketReader::Read, &reader, &frames, &list.List(), nullptr), 0);
  EXPECT_EQ(frames, 20u);
  EXPECT_TRUE(std::equal(right.begin(), right.begin() + 2, samples.begin() + 21 * 4 + 2));
  EXPECT_EQ(AudioConverterDispose(converter), 0);
  EXPECT_EQ(Ask("count"), "0 0");
}

TEST_F(RemoteConverterThreads, FeedsOneFromAnotherAndManyAtOnce) {
  const Bytes samples = NoiseBytes(4 * 3000);
  const std::vector<Bytes> packets = ToyCodec::Pack(samples, 2);
  const auto transcode = [&] {
    struct First {
      AudioConverterRef decoder;
      PacketReader packets;
      Bytes block = Bytes(4 * 256);
    } first = {New(CodedFormat(kFormatID_AMR), SampleFormat()), {packets}};
    const AudioConverterRef encoder = New(SampleFormat(), CodedFormat(kHardwareFormat));
    const auto decode = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                           AudioStreamPacketDescription**, void* self) {
      auto& from = *static_cast<First*>(self);
      ioData->buffers[0] = {2, static_cast<UInt32>(from.block.size()), from.block.data()};
      *ioPackets = 256;
      return AudioConverterFillComplexBuffer(from.decoder, PacketReader::Read, &from.packets, ioPackets, ioData,
                                             nullptr);
    };
    std::vector<Bytes> transcoded;
    UInt32 count;
    do {
      Bytes block(2000);
      AudioBufferList list{1, {{2, 2000, block.data()}}};
      AudioStreamPacketDescription descriptions[30];
      count = 30;
      EXPECT_EQ(AudioConverterFillComplexBuffer(encoder, decode, &first, &count, &list, descriptions), 0);
      for (UInt32 i = 0; i < count; ++i) {
        const auto* packet = block.data() + descriptions[i].startOffset;
        transcoded.emplace_back(packet, packet + descriptions[i].dataByteSize);
      }
    } while (count != 0);
    const AudioConverterRef second = New(CodedFormat(kHardwareFormat), SampleFormat());
    const Bytes heard = DecodeAll(second, {transcoded}, 500, 2);
    const size_t silence = 4 * ToyCodec::kLeadingFrames;
    EXPECT_TRUE(heard.size() >= silence + samples.size() &&
                std::equal(samples.begin(), samples.end(), heard.begin() + silence));
    for (const AudioConverterRef converter : {first.decoder, encoder, second}) AudioConverterDispose(converter);
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(transcode);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Ask("count"), "0 0");
}

TEST_F(RemoteConverter, EndsWithItsServerAndWorksWithTheNext) {
  const Bytes samples = NoiseBytes(4 * 800);
  struct Ending {
    std::function<void()> endServer;
    Clock::time_point ended;
  } endings[] = {{[this] { server->Kill(); }}, {[this] { EXPECT_EQ(Ask("stop"), "stopped"); }}};
  for (Ending& ending : endings) {
    const AudioConverterRef old = New(CodedFormat(kFormatID_AMR), SampleFormat());
    const auto end = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList*, AudioStreamPacketDescription**,
                        void* self) {
      static_cast<Ending*>(self)->endServer();
      static_cast<Ending*>(self)->ended = Clock::now();
      *ioPackets = 0;
      return OSStatus{0};
    };
    const auto fill = [&] {
      Bytes block(400);
      AudioBufferList list{1, {{2, 400, block.data()}}};
      UInt32 frames = 100;
      const OSStatus status = AudioConverterFillComplexBuffer(old, end, &ending, &frames, &list, nullptr);
      EXPECT_EQ(frames, 0u);
      return status;
    };
    EXPECT_EQ(fill(), kConverterError_ServerDied);
    EXPECT_LT(Clock::now() - ending.ended, std::chrono::seconds(3));  // the time-out of a server that hangs is longer
    StartServer();
    EXPECT_EQ(fill(), kConverterError_ServerDied);
    const AudioConverterRef converter = New(CodedFormat(kFormatID_AMR), SampleFormat());
    EXPECT_TRUE(DecodeAll(converter, {ToyCodec::Pack(samples, 2)}, 100, 2) == samples);
    for (const AudioConverterRef each : {old, converter}) EXPECT_EQ(AudioConverterDispose(each), 0);
  }
}

TEST_F(RemoteConverter, LosesTheHardwareToAnInterruptionThatWaitsForNobody) {
  const Bytes samples = NoiseBytes(4 * 800);
  const std::vector<Bytes> packets = ToyCodec::Pack(samples, 2);
  const AudioConverterRef converter = New(CodedFormat(kHardwareFormat), SampleFormat());
  EXPECT_TRUE(DecodeAll(converter, {packets}, 100, 2) == samples);
  EXPECT_EQ(Ask("count"), "1 1");
  EXPECT_EQ(AudioConverterReset(converter), 0);

  struct Interrupted {
    std::function<std::string(int interruption)> interrupt;
    PacketReader reader;
  } input = {[&](int interruption) {
               return Ask("interrupt " + std::to_string(getpid()) + " " + std::to_string(interruption));
             },
             {packets}};
  const auto ask = [](AudioConverterRef ref, UInt32* ioPackets, AudioBufferList* ioData,
                      AudioStreamPacketDescription** outDescriptions, void* self) {
    auto& from = *static_cast<Interrupted*>(self);
    EXPECT_EQ(from.interrupt(kInterruption_Begin), "0");  // while the server waits for this input
    return PacketReader::Read(ref, ioPackets, ioData, outDescriptions, &from.reader);
  };
  Bytes block(400);
  for (int i = 0; i < 2; ++i) {
    AudioBufferList list{1, {{2, 400, block.data()}}};
    UInt32 frames = 100;
    EXPECT_EQ(AudioConverterFillComplexBuffer(converter, ask, &input, &frames, &list, nullptr),
              kConverterError_HardwareInUse);
  }
  EXPECT_EQ(Ask("count"), "1 0");
  EXPECT_EQ(input.interrupt(kInterruption_SessionBecameActive), "0");
  EXPECT_EQ(AudioConverterReset(converter), 0);
  EXPECT_TRUE(DecodeAll(converter, {packets}, 100, 2) == samples);
  AudioConverterDispose(converter);
}

TEST_F(RemoteConverter, NeedsTheGrantForItsCodec) {
  const auto tryWith = [&](const std::string& entitlements) {
    Grant(entitlements);
    const Format source = CodedFormat(kFormatID_AMR), destination = SampleFormat();
    AudioConverterRef converter = nullptr;
    const OSStatus status = AudioConverterNew(&source, &destination, &converter);
    if (converter) AudioConverterDispose(converter);
    return status;
  };
  EXPECT_EQ(tryWith("<key>quorvel.halvane.allow-amr-decode</key><true/>"), 0);
  EXPECT_EQ(tryWith("<key>quorvel.halvane.allow-amr-decode</key><false/>"), kConverterError_NotPermitted);
  EXPECT_EQ(tryWith("<key>quorvel.halvane.allow-amr-encode</key><true/>"), kConverterError_NotPermitted);
}

TEST_F(RemoteConverter, QueueNeedsTheGrantForItsCodecToo) {
  const auto newQueue = [] {
    const Format format = CodedFormat(kFormatID_AMR);
    const auto played = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
    AudioQueueRef queue = nullptr;
    const OSStatus status = AudioQueueNewOutput(&format, played, nullptr, nullptr, nullptr, 0, &queue);
    if (queue) AudioQueueDispose(queue, true);
    return status;
  };
  EXPECT_EQ(newQueue(), 0);
  Grant("");
  EXPECT_EQ(newQueue(), kConverterError_NotPermitted);
}

TEST_F(RemoteConverter, IsMadeWhereTheListOfCodecsWantsIt) {
  constexpr OSType kHardware = kComponentManufacturer_Hardware, kSoftware = kComponentManufacturer_Quorvel;
  struct Case {
    OSType formatID;
    bool encodes;
    std::vector<OSType> manufacturers;
    bool isRemote;
  };
  const Case cases[] = {
      {kBothFormat, false, {}, false},
      {kBothFormat, true, {}, false},
      {kBothFormat, false, {kHardware, kSoftware}, true},
      {kBothFormat, false, {kSoftware, kHardware}, false},
      {kBothFormat, true, {kHardware}, true},
      {kFormatID_AAC, true, {}, true},
      {kFormatID_AAC, false, {}, false},
      {kHardwareFormat, false, {kSoftware}, true},
  };
  for (const Case& test : cases) {
    std::vector<AudioClassDescription> classes;
    for (const OSType manufacturer : test.manufacturers) {
      classes.push_back({test.encodes ? OSType{kComponentType_Encoder} : OSType{kComponentType_Decoder}, test.formatID,
                         manufacturer});
    }
    const Format coded = CodedFormat(test.formatID), samples = SampleFormat();
    const int opened = ToyCodec::sInstances;
    AudioConverterRef converter = nullptr;
    EXPECT_EQ(AudioConverterNewSpecific(test.encodes ? &samples : &coded, test.encodes ? &coded : &samples,
                                        static_cast<UInt32>(classes.size()), classes.data(), &converter),
              0);
    EXPECT_EQ(ToyCodec::sInstances == opened, test.isRemote) << &test - cases;
    AudioConverterDispose(converter);
  }
}

}  // namespace
