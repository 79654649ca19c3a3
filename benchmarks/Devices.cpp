/*
 * Runs a device with a procedure that does next to nothing and takes the processor time of its
 * thread. Run adds a device for the given driver and starts Count::Call on it. The procedure reads
 * the clock at its first and its last counted cycle, while the benchmark's thread just watches the
 * atomic counter. The two benchmarks differ in their driver.
 */
#include <benchmark/benchmark.h>

#include <ctime>

#include "platform/hardware/HardwareSystem.h"
#include "support/SimulatedDriver.h"

// What a cycle of 512 frames costs the device's thread beside the procedure, waiting not counted, in processor time.

namespace {

// The clock is that of the calling thread, so it has to be read within the procedure.
Float64 ThreadSeconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<Float64>(time.tv_sec) + static_cast<Float64>(time.tv_nsec) / 1e9;
}

struct Count {
  const UInt32 wanted;
  std::atomic<UInt32> cycles{0};
  Float64 start = 0;
  Float64 end = 0;

  static OSStatus Call(AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                       AudioBufferList* output, const AudioTimeStamp*, void* clientData) {
    auto& self = *static_cast<Count*>(clientData);
    output->buffers[0].dataByteSize = 0;
    // The start is read in call 0 and the end in call 20,000, so exactly 20,000 cycles lie between
    // them.
    if (self.cycles == 0) self.start = ThreadSeconds();
    if (self.cycles == self.wanted) self.end = ThreadSeconds();
    // Comes after the times are stored: Run reads them once it sees the counter past the wanted
    // number.
    ++self.cycles;
    return 0;
  }
};

void Run(
    benchmark::State& state, std::unique_ptr<DeviceDriver> driver, const std::function<void()>& prepare = [] {}) {
  constexpr UInt32 cycles = 20000;
  const auto device = HardwareSystem::Get().AddDevice("Benchmark", std::move(driver));
  for (auto _ : state) {
    prepare();
    Count count{cycles};
    DeviceProcedureID id;
    device->CreateProcedure(Count::Call, &count, id);
    device->Start(id);
    while (count.cycles <= cycles) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Removes the procedure before count goes out of scope, since the device holds a pointer to
    // it.
    device->DestroyProcedure(id);
    // If the 20,000 cycles took 0.1 s, 5 microseconds are reported.
    state.SetIterationTime((count.end - count.start) / cycles);
  }
  HardwareSystem::Get().RemoveDevice(device->ID());
}

void BM_TestDevice(benchmark::State& state) {
  auto driver = std::make_unique<SimulatedDriver>(TestDevice::Clock::kFree);
  // Moving the pointer into Run does not move the driver itself, so this reference still works in
  // the callback, which runs before each measurement.
  SimulatedDriver& recorder = *driver;
  Run(state, std::move(driver), [&] { recorder.ForgetOutput(true); });
}
BENCHMARK(BM_TestDevice)->UseManualTime()->Iterations(10)->Unit(benchmark::kMicrosecond);

/// The null device without its sleep, which costs what the system makes it cost.
class SleeplessDriver final : public HostPacedDriver {
 public:
  SleeplessDriver() : HostPacedDriver(PlainSetup(PCMStreamFormat(44100, 2, 16))) {}
  // Returns at once, so that one cycle follows the other without a pause.
  Waited Wait(const CyclePlan&, DeviceClock&, SInt64&) override { return Waited::kEnough; }
};

void BM_NullDevice(benchmark::State& state) { Run(state, std::make_unique<SleeplessDriver>()); }
BENCHMARK(BM_NullDevice)->UseManualTime()->Iterations(10)->Unit(benchmark::kMicrosecond);

}  // namespace
