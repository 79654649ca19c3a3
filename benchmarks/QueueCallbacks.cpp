// How soon an application hears that a buffer has been played: from the end of the device's cycle that finished it to
// the callback, in another process. BareWakeUp is the peer: a process that waits for one byte.

#include <benchmark/benchmark.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "Sonorix/AudioQueue.h"
#include "Sonorix/AudioQueueServer.h"
#include "platform/threads/HostClock.h"
#include "support/TestDevice.h"

namespace {

constexpr UInt32 kCycleFrames = 512;

/// Runs a function in another process, with one end of a pair of sockets.
class Child {
 public:
  explicit Child(const std::function<void(int socket)>& run) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) != 0) std::abort();
    mProcess = fork();
    if (mProcess == 0) {
      close(ends[0]);
      run(ends[1]);
      _exit(0);
    }
    close(ends[1]);
    socket = ends[0];
  }
  ~Child() {
    kill(mProcess, SIGKILL);
    waitpid(mProcess, nullptr, 0);
    close(socket);
  }

  /// 0 when nothing comes in so many milliseconds.
  UInt64 Receive(int wait = 5000) const {
    UInt64 word = 0;
    pollfd state = {socket, POLLIN, 0};
    if (poll(&state, 1, wait) == 1 && recv(socket, &word, sizeof word, 0) != sizeof word) std::abort();
    return word;
  }

  int socket;

 private:
  pid_t mProcess;
};

void Tell(int socket, UInt64 word) {
  if (send(socket, &word, sizeof word, 0) != sizeof word) _exit(1);
}

/// In microseconds.
void Report(benchmark::State& state, std::vector<double> delays) {
  if (delays.empty()) return;
  std::ranges::sort(delays);
  state.counters["median_us"] = delays[delays.size() / 2];
  state.counters["p99.9_us"] = delays[delays.size() * 999 / 1000];
}

void BareWakeUp(benchmark::State& state) {
  const Child waiter([](int socket) {
    char byte;
    while (recv(socket, &byte, 1, 0) == 1) Tell(socket, mach_absolute_time());
  });
  std::vector<double> delays;
  for (auto _ : state) {
    const UInt64 start = mach_absolute_time();
    if (send(waiter.socket, "", 1, 0) != 1) break;
    delays.push_back(static_cast<double>(waiter.Receive() - start) / 1000);
  }
  Report(state, std::move(delays));
}
BENCHMARK(BareWakeUp)->UseRealTime()->Iterations(10'000);

/// An application that plays buffers as long as a cycle, and says when each came back.
void PlayCycles(int socket) {
  constexpr AudioStreamBasicDescription kFormat = {
      44100, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};
  char byte;
  if (recv(socket, &byte, 1, 0) != 1) _exit(1);  // the server is there
  AudioQueueRef queue;
  const auto played = [](void* socket, AudioQueueRef queue, AudioQueueBufferRef buffer) {
    Tell(*static_cast<int*>(socket), mach_absolute_time());
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  };
  if (AudioQueueNewOutput(&kFormat, played, &socket, nullptr, nullptr, 0, &queue) != 0) _exit(1);
  for (int i = 0; i < 16; ++i) {
    AudioQueueBufferRef buffer;
    if (AudioQueueAllocateBuffer(queue, kCycleFrames * 4, &buffer) != 0) _exit(1);
    buffer->byteSize = buffer->capacity;
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  }
  if (AudioQueueStart(queue, nullptr) != 0) _exit(1);
  Tell(socket, 1);
  pause();
}

void BufferCallback(benchmark::State& state) {
  std::string folder = std::filesystem::temp_directory_path() / "sonorix-bench-XXXXXX";
  if (!mkdtemp(folder.data())) std::abort();
  setenv("SONORIX_RUNTIME_DIR", folder.c_str(), 1);
  const Child application(PlayCycles);
  TestDevice& device = TestDevice::Default();
  if (AudioQueueServerInit(nullptr, nullptr) != 0) std::abort();
  send(application.socket, "", 1, 0);
  device.StepUntilReturned([&] { return application.Receive(); });
  std::vector<double> delays;
  for (auto _ : state) {
    while (application.Receive(1) != 0) {  // the queue decodes ahead meanwhile
    }
    device.Step();
    const UInt64 end = mach_absolute_time();
    const UInt64 called = application.Receive(100);
    if (called != 0) delays.push_back(called > end ? static_cast<double>(called - end) / 1000 : 0);
  }
  state.counters["callbacks"] = static_cast<double>(delays.size());
  Report(state, std::move(delays));
  device.StepUntilReturned([] {
    AudioQueueServerTeardown();
    return 0;
  });
  std::filesystem::remove_all(folder);
}
BENCHMARK(BufferCallback)->UseRealTime()->Iterations(10'000);

}  // namespace
