// What messages between two processes cost. BareSocketRoundTrip is the peer: the same without ports.

#include <cstdlib>
#include <string>
#include <vector>

#include "Processes.h"
#include "utility/ipc/MessageProtocol.h"
#include "utility/ipc/XMachPort.h"

namespace {

constexpr const char* kService = "benchmark";

#pragma pack(push, 4)
struct Add : TwoWay<100> {
  struct In {
    UInt32 left, right;
  };
  struct Out {
    UInt32 sum;
  };
};
struct Tell : OneWay<101> {
  struct In {
    UInt32 value;
  };
};
struct Measure : TwoWay<102> {
  struct In {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};
#pragma pack(pop)

OSStatus HandleAdd(const Add::In& in, Add::Out& out) {
  out.sum = in.left + in.right;
  return kNoError;
}
OSStatus HandleTell(const Tell::In&) { return kNoError; }
OSStatus HandleMeasure(const Measure::In&, ByteSpan) { return kNoError; }

constexpr auto kProtocol =
    MessageProtocol<Serves<Add, HandleAdd>, Serves<Tell, HandleTell>, Serves<Measure, HandleMeasure>>::kSubsystem;

class Server {
 public:
  Server() {
    while (bootstrap_look_up(kService, &port) != kPort_OK) usleep(1000);
  }
  ~Server() { mach_port_mod_refs(port, PortRight::kSend, -1); }

  mach_port_t port = kNoPort;

 private:
  static void Serve() {
    mach_port_t port;
    if (bootstrap_check_in(kService, &port) != kPort_OK) std::abort();
    alignas(8) UInt8 buffer[kMostMessageBytes];
    while (mach_msg(buffer, {.receiveFrom = port, .receiveSize = sizeof buffer, .withSender = true}) == kPort_OK) {
      MSHMIGDispatchMessage(reinterpret_cast<MessageHeader*>(buffer), kProtocol);
    }
  }

  const RuntimeFolder mFolder;
  const Child mProcess{Serve};
};

BENCHMARK(BareSocketRoundTrip)->UseRealTime();

void RoundTrip(benchmark::State& state) {
  const Server server;
  Add::Out out{};
  for (auto _ : state) SendRequest<Add>(server.port, {.left = 1, .right = 2}, out);
  if (out.sum != 3) state.SkipWithError("no answer");
}
BENCHMARK(RoundTrip)->UseRealTime();

void OneWayMessage(benchmark::State& state) {
  const Server server;
  for (auto _ : state) SendRequest<Tell>(server.port, {.value = 1});
}
BENCHMARK(OneWayMessage)->UseRealTime();

void RoundTripWithMemory(benchmark::State& state) {
  const Server server;
  const std::vector<UInt8> bytes(static_cast<size_t>(state.range(0)));
  for (auto _ : state) SendRequest<Measure>(server.port, {}, ByteSpan(bytes));
  state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(RoundTripWithMemory)->Arg(4096)->Arg(32 * 1024)->Arg(1 << 20)->UseRealTime();

}  // namespace
