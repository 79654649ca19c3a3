// What messages between two processes cost. BareSocketRoundTrip is the peer: the same without ports.

#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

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

/// Runs a function in another process as long as it lives.
class Child {
 public:
  explicit Child(const std::function<void()>& run) : mProcess(fork()) {
    if (mProcess == 0) {
      run();
      _exit(0);
    }
  }
  ~Child() {
    kill(mProcess, SIGKILL);
    waitpid(mProcess, nullptr, 0);
  }

 private:
  const pid_t mProcess;
};

class Server {
 public:
  Server() {
    while (bootstrap_look_up(kService, &port) != kPort_OK) usleep(1000);
  }
  ~Server() {
    mach_port_mod_refs(port, PortRight::kSend, -1);
    std::filesystem::remove_all(mFolder);
  }

  mach_port_t port = kNoPort;

 private:
  static std::string MakeFolder() {
    std::string folder = std::filesystem::temp_directory_path() / "sonorix-bench-XXXXXX";
    if (!mkdtemp(folder.data())) std::abort();
    setenv("SONORIX_RUNTIME_DIR", folder.c_str(), 1);
    return folder;
  }
  static void Serve() {
    mach_port_t port;
    if (bootstrap_check_in(kService, &port) != kPort_OK) std::abort();
    alignas(8) UInt8 buffer[kMostMessageBytes];
    while (mach_msg(buffer, {.receiveFrom = port, .receiveSize = sizeof buffer, .withSender = true}) == kPort_OK) {
      MSHMIGDispatchMessage(reinterpret_cast<MessageHeader*>(buffer), kProtocol);
    }
  }

  const std::string mFolder = MakeFolder();
  const Child mProcess{Serve};
};

void BareSocketRoundTrip(benchmark::State& state) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) != 0) return;
  const Child echo([&] {
    char bytes[64];
    while (recv(ends[1], bytes, sizeof bytes, 0) > 0) send(ends[1], bytes, 40, 0);
  });
  char bytes[64] = {};
  for (auto _ : state) {
    send(ends[0], bytes, 40, 0);
    recv(ends[0], bytes, sizeof bytes, 0);
  }
  close(ends[0]);
  close(ends[1]);
}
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
