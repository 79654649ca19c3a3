// How many cycles a second the media server makes with applications that play, at the same time. BareWakeRoundTrip is
// the peer: two processes that only wake each other.

#include <benchmark/benchmark.h>
#include <linux/futex.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "Sonorix/AudioQueueServer.h"
#include "Sonorix/AudioUnit.h"
#include "support/TestDevice.h"

namespace {

constexpr UInt32 kFrames = 1024;

OSStatus Render(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  *static_cast<SInt16*>(data->buffers[0].data) = 1;
  return 0;
}

/// An application, until it is killed.
[[noreturn]] void Play() {
  const AudioComponentDescription description{kComponentType_OutputUnit, kUnitSubtype_RemoteIO,
                                              kComponentManufacturer_Quorvel, 0, 0};
  AudioUnit unit = nullptr;
  AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &description), &unit);
  const AURenderCallbackRecord callback{Render, nullptr};
  AudioUnitSetProperty(unit, kUnitProperty_RenderCallback, kUnitScope_Input, 0, &callback, sizeof callback);
  while (AudioOutputUnitStart(unit) != 0) usleep(1000);
  while (true) pause();
}

void CycleWithApplications(benchmark::State& state) {
  std::string folder = std::filesystem::temp_directory_path() / "sonorix-bench-XXXXXX";
  if (!mkdtemp(folder.data())) std::abort();
  setenv("SONORIX_RUNTIME_DIR", folder.c_str(), 1);
  std::vector<pid_t> applications(state.range(0));
  for (pid_t& application : applications) {
    application = fork();
    if (application == 0) Play();
  }
  TestDevice& device = TestDevice::Default();
  device.SetBufferFrames(kFrames);
  AudioQueueServerInit(nullptr, nullptr);
  const auto isPlaying = [&] {
    const auto output = device.Output<SInt16>();
    return !output.empty() && output[output.size() - 2 * kFrames] == state.range(0);
  };
  while (!isPlaying()) {
    device.Step();
    usleep(1000);
  }
  // At full speed, on the urgent threads of device and application alone.
  device.ForgetOutput();
  for (auto _ : state) {
    device.SetClock(TestDevice::Clock::kFree);
    usleep(100'000);
    device.SetClock(TestDevice::Clock::kStepped);
  }
  state.SetItemsProcessed(static_cast<int64_t>(device.Output<SInt16>().size() / 2 / kFrames));
  for (const pid_t application : applications) {
    kill(application, SIGKILL);
    waitpid(application, nullptr, 0);
  }
  device.StepUntilReturned([] {
    AudioQueueServerTeardown();
    return 0;
  });
  device.ForgetOutput();
  std::filesystem::remove_all(folder);
}
BENCHMARK(CycleWithApplications)->Arg(1)->Arg(10)->UseRealTime()->Iterations(10);

void BareWakeRoundTrip(benchmark::State& state) {
  void* const memory = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto& turn = *new (memory) std::atomic<UInt32>(0);
  const auto hand = [&](UInt32 to) {
    turn = to;
    syscall(SYS_futex, &turn, FUTEX_WAKE, 1, nullptr, nullptr, 0);
    while (turn == to) syscall(SYS_futex, &turn, FUTEX_WAIT, to, nullptr, nullptr, 0);
  };
  const pid_t other = fork();
  if (other == 0) {
    while (turn == 0) syscall(SYS_futex, &turn, FUTEX_WAIT, 0, nullptr, nullptr, 0);
    while (true) hand(0);
  }
  for (auto _ : state) hand(1);
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  munmap(memory, 4096);
}
BENCHMARK(BareWakeRoundTrip)->UseRealTime();

}  // namespace
