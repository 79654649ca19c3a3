// What it costs to have the media server convert: a remote fill may take as long as a local one and four bare requests.

#include <memory>
#include <vector>

#include "AudioConverter/ConverterRegistry.h"
#include "Processes.h"
#include "Sonorix/AudioQueueServer.h"
#include "server/converters/AudioConverterServer.h"
#include "support/ToyCodec.h"

namespace {

constexpr OSType kFormat = SONORIX_4CC("hard");
constexpr UInt32 kFrames = 4096;

/// Lends the same packets again and again.
class Packets {
 public:
  Packets() {
    for (const auto& packet : ToyCodec::Pack(std::vector<UInt8>(4 * kFrames), 2)) {
      mDescriptions.push_back({static_cast<SInt64>(mBytes.size()), 0, static_cast<UInt32>(packet.size())});
      mBytes.insert(mBytes.end(), packet.begin(), packet.end());
    }
  }

  static OSStatus Read(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                       AudioStreamPacketDescription** outDescriptions, void* self) {
    auto& packets = *static_cast<Packets*>(self);
    *ioPackets = static_cast<UInt32>(packets.mDescriptions.size());
    *outDescriptions = packets.mDescriptions.data();
    ioData->buffers[0] = {2, static_cast<UInt32>(packets.mBytes.size()), packets.mBytes.data()};
    return 0;
  }

 private:
  std::vector<UInt8> mBytes;
  std::vector<AudioStreamPacketDescription> mDescriptions;
};

StreamDescPair Formats() {
  HvStreamBasicDescription coded = ToyCodec::Format(44100, 2);
  coded.formatID = kFormat;
  return {coded, {44100, HvStreamBasicDescription::kInt16, 2, true}};
}

template <class Extra>
void Convert(benchmark::State& state, AudioConverterRef converter, const Extra& doExtra) {
  Packets packets;
  std::vector<UInt8> samples(4 * kFrames);
  for (auto _ : state) {
    AudioBufferList list{1, {{2, static_cast<UInt32>(samples.size()), samples.data()}}};
    UInt32 frames = kFrames;
    const OSStatus status =
        AudioConverterFillComplexBuffer(converter, Packets::Read, &packets, &frames, &list, nullptr);
    if (status != 0 || frames != kFrames) return state.SkipWithError("no conversion");
    doExtra();
  }
  AudioConverterDispose(converter);
}

AudioConverterRef NewLocalConverter() {
  ToyCodec::RegisterAs(kFormat, kComponentManufacturer_Hardware);
  const AudioConverterRef converter = ConverterRegistry::Instance().CreateConverter(Formats(), {}).release()->GetRef();
  AudioConverterAcquireHardwareCodec(converter);
  return converter;
}

void LocalFill(benchmark::State& state) {
  Convert(state, NewLocalConverter(), [] {});
}
BENCHMARK(LocalFill)->UseRealTime();

/// The media server in another process.
class MediaServer {
 public:
  MediaServer() {
    while (bootstrap_look_up(kAudioConverterServerName, &port) != kPort_OK) usleep(1000);
  }
  ~MediaServer() { mach_port_mod_refs(port, PortRight::kSend, -1); }

  mach_port_t port = kNoPort;

 private:
  static void Serve() {
    if (AudioQueueServerInit(nullptr, nullptr) == 0 && AudioConverterServer::Instance()) pause();
  }

  const RuntimeFolder mFolder;
  const Child mProcess{Serve};
};

void RemoteFill(benchmark::State& state) {
  ToyCodec::RegisterAs(kFormat, kComponentManufacturer_Hardware);
  const MediaServer server;
  const StreamDescPair formats = Formats();
  AudioConverterRef converter = nullptr;
  AudioConverterNew(&formats.source, &formats.destination, &converter);
  Convert(state, converter, [] {});
}
BENCHMARK(RemoteFill)->UseRealTime();

void LocalFillAndFourRequests(benchmark::State& state) {
  const MediaServer server;
  Convert(state, NewLocalConverter(), [&] {
    AudioConverterIPC::GetServerPID::Out out{};
    for (int i = 0; i < 4; ++i) SendRequest<AudioConverterIPC::GetServerPID>(server.port, {}, out);
  });
}
BENCHMARK(LocalFillAndFourRequests)->UseRealTime();

void BareRequest(benchmark::State& state) {
  const MediaServer server;
  AudioConverterIPC::GetServerPID::Out out{};
  for (auto _ : state) SendRequest<AudioConverterIPC::GetServerPID>(server.port, {}, out);
  if (out.processID == 0) state.SkipWithError("no answer");
}
BENCHMARK(BareRequest)->UseRealTime();

BENCHMARK(BareSocketRoundTrip)->UseRealTime();

}  // namespace
