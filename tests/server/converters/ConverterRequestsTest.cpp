/*
 * Speaks to the converter server in raw messages, to see that it refuses bad formats, foreign
 * converters and false claims about input. RawClient sends requests and, in Fill, plays the
 * library's part by receiving the server's callbacks on its own port. The callback handlers are
 * plain functions, so what they answer and hear lies in the one global sDialogue. Constructing
 * another RawClient clears it, and only one client can be in a fill at a time.
 */
#include <unistd.h>

#include <cmath>

#include "AudioConverter/remote/ConverterProtocol.h"
#include "ConverterServerRig.h"
#include "utility/ipc/XMachPort.h"

// What a process can ask of the server, and answer it, that does not use the library's functions.

namespace {

using namespace AudioConverterCallbacks;
namespace Ask = AudioConverterIPC;

/// What the raw client gives as input, and what it has heard last.
struct Dialogue {
  ProvideInput::Out answer{};
  // While this is empty the answer carries no data, and the server has to look into the shared
  // block.
  Bytes carried;
  SharedABLToken block{};
  bool isComplete = false;
  FillBufferComplete::In result{};
} sDialogue;

OSStatus HandleProvideInput(const ProvideInput::In& in, ProvideInput::Out& out, MessageMemory& outData) {
  // Remembers which shared block the server offered, so that a test can find its memory later.
  sDialogue.block = in.block;
  out = sDialogue.answer;
  if (!sDialogue.carried.empty()) outData = MessageMemory(sDialogue.carried);
  return kNoError;
}
OSStatus HandleFillBufferComplete(const FillBufferComplete::In& in) {
  sDialogue.result = in;
  sDialogue.isComplete = true;
  return kNoError;
}
constexpr auto kCallbacks = MessageProtocol<Serves<ProvideInput, HandleProvideInput>,
                                            Serves<FillBufferComplete, HandleFillBufferComplete>>::kSubsystem;

class RawClient {
 public:
  RawClient() {
    sDialogue = {};
    mPort.CreateMachPort();
    mach_port_t server = kNoPort;
    EXPECT_EQ(bootstrap_look_up(kAudioConverterServerName, &server), kPort_OK);
    mServer = {server, 5000};
  }

  template <class Message, class... Arguments>
  OSStatus Send(const typename Message::In& in, Arguments&&... arguments) {
    return SendRequest<Message>(mServer, in, arguments...);
  }
  OSStatus New(const Format& source, const Format& destination) {
    Ask::New::Out out{};
    const OSStatus status = Send<Ask::New>({source, destination, {}}, mPort.GetMachPort(), out);
    converter = out.converter;
    return status;
  }
  /// The status with which the fill completes.
  OSStatus Fill(const Ask::FillBuffer::In& in) {
    // The request only begins the fill. Its outcome comes as a message of its own, possibly after
    // several requests for input, so messages are served until it is there.
    sDialogue.isComplete = false;
    EXPECT_EQ(Send<Ask::FillBuffer>(in), 0);
    while (!sDialogue.isComplete) {
      alignas(8) UInt8 buffer[256];
      auto* message = new (buffer) MessageHeader;
      const OSStatus status =
          mach_msg(message, {.receiveFrom = mPort.GetMachPort(), .receiveSize = sizeof buffer, .receiveTimeout = 5000});
      // A server that stays silent for 5 s ends the fill with the status of the port.
      if (status != kPort_OK) return status;
      MSHMIGDispatchMessage(message, kCallbacks);
    }
    // The cookie comes back unchanged and ties the outcome to this fill.
    EXPECT_EQ(sDialogue.result.cookie, in.cookie);
    return sDialogue.result.status;
  }

  UInt32 converter = 0;

 private:
  XMachReceivePort mPort;
  MessageTarget mServer = kNoPort;
};

class ConverterRequests : public ConverterServerRig {};

TEST_F(ConverterRequests, RefusesFormatsThatAreNone) {
  const Format coded = CodedFormat(kFormatID_AMR), samples = SampleFormat();
  const auto changed = [](Format format, auto change) {
    // The format is passed by value, so the good one stays good for the next pair.
    change(format);
    return format;
  };
  const std::pair<Format, Format> pairs[] = {
      {coded, changed(samples, [](Format& format) { format.sampleRate = NAN; })},
      {coded, changed(samples, [](Format& format) { format.sampleRate = 0.5; })},
      {coded, changed(samples, [](Format& format) { format.sampleRate = 1e30; })},
      {coded, changed(samples, [](Format& format) { format.channelsPerFrame = 0; })},
      {coded, changed(samples, [](Format& format) { format.bytesPerFrame = 1; })},
      {coded, changed(samples, [](Format& format) { format.bytesPerPacket = 400; })},
      {changed(samples, [](Format& format) { format.channelsPerFrame = 65; }), coded},
      {changed(coded, [](Format& format) { format.channelsPerFrame = 1000; }), samples},
      {coded, CodedFormat(kHardwareFormat)},
  };
  RawClient client;
  for (const auto& [source, destination] : pairs) {
    EXPECT_EQ(client.New(source, destination), kConverterError_FormatNotSupported);
  }
  EXPECT_EQ(client.New(coded, samples), 0);
  // One converter is counted, the one just made; the refused attempts have left none behind.
  EXPECT_EQ(ConverterServerRig::Ask("count"), "1 0");
}

// Runs as a process of its own and gets the number of a converter that belongs to the test. Exit
// code 0 means that each request went as expected.
PEER(ConverterStranger) {
  RawClient client;
  const UInt32 converter = static_cast<UInt32>(std::stoul(argument));
  AudioConverterIPC::GetPropertyInfo::Out info{};
  const bool isRefused =
      client.Send<Ask::Dispose>({converter}) == kParameterError &&
      client.Send<Ask::Reset>({converter}) == kParameterError &&
      client.Send<Ask::GetPropertyInfo>({converter, kConverterProperty_SourceFormat}, info) == kParameterError &&
      client.Send<Ask::FillBuffer>({converter, 100, 10, 0, 0}) == kNoError;  // and nobody hears of it
  return isRefused ? 0 : 1;
}

TEST_F(ConverterRequests, KeepsConvertersFromOtherProcesses) {
  RawClient client;
  ASSERT_EQ(client.New(CodedFormat(kFormatID_AMR), SampleFormat()), 0);
  EXPECT_EQ(Peer("ConverterStranger", std::to_string(client.converter)).Wait(), 0);
  // The owner can still use the converter after the stranger has tried to dispose of it and to
  // reset it.
  EXPECT_EQ(client.Fill({client.converter, 400, 100, 0, 5}), 0);
  EXPECT_EQ(client.Send<Ask::Dispose>({client.converter}), 0);
  // A number is good for one disposal; the second is refused like a foreign one.
  EXPECT_EQ(client.Send<Ask::Dispose>({client.converter}), kParameterError);
}

TEST_F(ConverterRequests, BelievesNothingThatAClientSaysOfItsInput) {
  RawClient client;
  ASSERT_EQ(client.New(SampleFormat(), CodedFormat(kFormatID_AMR)), 0);
  const auto fill = [&](UInt32 capacity = 1000, UInt32 packets = 2) {
    return client.Fill({client.converter, capacity, packets, 1, 9});
  };
  // The head of a block: buffers, channels, stride, bytes in each, packet descriptions.
  struct Case {
    UInt32 head[5];
    UInt32 packets;
    size_t size;  // of what is sent
    OSStatus status;
  };
  constexpr OSStatus kRefused = kParameterError;
  // A packet is a frame of 4 bytes here, so the first case is exact: 100 packets fill 400 bytes.
  // With 101 the claim is 4 bytes too long. 0x40000001 packets would need 0x100000004 bytes, which
  // cut to 32 bits is a harmless looking 4.
  const Case cases[] = {
      {{1, 2, 400, 400, 0}, 100, 500, 0},
      {{1, 2, 400, 400, 0}, 101, 500, kRefused},
      {{1, 2, 400, 400, 0}, 0x40000001, 500, kRefused},
      {{1, 2, 400, 0xFFFFFF00, 0}, 100, 500, kRefused},
      {{1, 2, 0xFFFFFFF0, 0xFFFFFFF0, 0}, 100, 500, kRefused},
      {{2, 2, 160, 160, 0}, 40, 500, kConverterError_WrongBufferCount},
      {{0, 2, 400, 400, 0}, 100, 500, kRefused},
      {{0x10000001, 2, 400, 400, 0}, 100, 500, kRefused},
      {{1, 2, 400, 400, 0x10000000}, 100, 500, kRefused},
      {{1, 2, 400, 400, 1}, 100, 500, kRefused},
      {{}, 100, 20, kRefused},
  };
  for (const Case& test : cases) {
    sDialogue.answer = {.packets = test.packets};
    // Made large enough for the head to be copied in, then cut to the size that the case sends.
    sDialogue.carried.assign(std::max(test.size, sizeof test.head), 0);
    std::memcpy(sDialogue.carried.data(), test.head, sizeof test.head);
    sDialogue.carried.resize(test.size);
    EXPECT_EQ(fill(), test.status) << &test - cases;
    // Starts each case afresh, whatever the one before has left in the converter.
    EXPECT_EQ(client.Send<Ask::Reset>({client.converter}), 0);
  }
  // Absurd sizes for the output end in a memory error, and the server goes on.
  EXPECT_EQ(fill(0xFFFFFFFF), kGenericError_MemoryFull);
  EXPECT_EQ(fill(1000, 0xFFFFFFFF), kGenericError_MemoryFull);

  // Nobody has written into the block, and then its memory is gone.
  sDialogue.carried.clear();
  const auto& [creator, serial, size] = sDialogue.block;
  EXPECT_GE(size, 500u);
  char name[100];
  std::snprintf(name, sizeof name, "/dev/shm/QuorvelABL.%x.%x", static_cast<UInt32>(creator), serial);
  // On Linux shared memory appears as a file here. Cutting it to nothing makes any access to its
  // mapped pages raise a signal, which the server has to survive.
  ASSERT_EQ(truncate(name, 0), 0);
  // The answer still claims the 100 packets of the last case, but no data comes with it.
  EXPECT_EQ(fill(), kRefused);
  EXPECT_EQ(ConverterServerRig::Ask("count"), "1 0");
}

TEST_F(ConverterRequests, ServesOthersWhileManyFillsWaitForASilentClient) {
  RawClient silent;
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(silent.New(CodedFormat(kFormatID_AMR), SampleFormat()), 0);
    // Sent without Fill, so nobody ever receives the requests for input and 300 fills stay open.
    EXPECT_EQ(silent.Send<Ask::FillBuffer>({silent.converter, 400, 100, 0, 5}), 0);
  }
  RawClient other;
  ASSERT_EQ(other.New(CodedFormat(kFormatID_AMR), SampleFormat()), 0);
  // Fill gives up after 5 s without a message, so it succeeds only if the open fills do not hold
  // up the server.
  EXPECT_EQ(other.Fill({other.converter, 400, 100, 0, 6}), 0);  // long before the server gives the others up
}

}  // namespace
