#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <vector>

#include "platform/hardware/AudioHardware.h"

class HardwareDevice;
class SimulatedDriver;
struct DeviceSetup;

/// A device whose time, sound and changes are a test's to decide. It begins with 44,100 Hz, one stream of 16-bit
/// stereo each way, 512 frames a cycle, a loudspeaker and a microphone, and no latency.
class TestDevice {
 public:
  enum class Clock {
    kStepped,  // a cycle runs only when the test asks for one
    kFree,     // the next cycle follows at once
    kHost,     // at the pace of the host's clock
  };

  /// The default device of this process, if it is called before anything else asks for a device. Its clock is
  /// stepped. It stays to the end of the process, as what plays on a default device does.
  static TestDevice& Default();

  /// One more device, which leaves the list of devices at its end.
  explicit TestDevice(const char* uid, Clock clock = Clock::kStepped);
  ~TestDevice();
  TestDevice(const TestDevice&) = delete;
  TestDevice& operator=(const TestDevice&) = delete;

  AudioDeviceID ID() const;
  bool IsRunning() const;
  /// Whether somebody wants its input.
  bool IsRecorded() const;

  /// Everything as at the beginning, with the notices that come of it; what was played is forgotten. Sample times
  /// go on.
  void Reset();

  void SetClock(Clock clock);

  /// Runs cycles of the stepped clock, on the device's own thread, and returns after the last one. False when the
  /// device stopped before.
  bool Step(UInt32 cycles = 1);

  /// Runs a call that waits for the device, such as a start or a stop, on another thread, and steps until it has
  /// returned. It gets time to return after each cycle, so that hardly a cycle is run in vain.
  template <class Call>
  auto StepUntilReturned(Call call) {
    auto result = std::async(std::launch::async, std::move(call));
    while (result.wait_for(std::chrono::milliseconds(2)) != std::future_status::ready) Step();
    return result.get();
  }

  /// What one buffer of an output stream has played, silence included: the first hours.
  template <class Sample>
  std::vector<Sample> Output(UInt32 stream = 0, UInt32 buffer = 0) const {
    const Recorded recorded = FindOutput(stream, buffer);
    const auto* samples = static_cast<const Sample*>(recorded.data);
    return {samples, samples + recorded.size / sizeof(Sample)};
  }
  /// The sample time of the first frame of it.
  Float64 OutputStart() const;
  void ForgetOutput();

  /// Fills the input buffers of a cycle, on the device's thread. The first frame has that sample time.
  using InputSource = std::function<void(SInt64 sampleTime, AudioBufferList& buffers)>;
  /// A null source brings back InputSignal.
  void SetInput(InputSource source);
  /// What the device hears by itself, by sample time. The channels of all streams are counted through.
  static SInt16 InputSignal(SInt64 sampleTime, UInt32 channel);

  // Changes from outside, at any time, with all their notices.

  void SetSampleRate(Float64 rate);
  void SetBufferFrames(UInt32 frames);
  /// Of the same sample rate, which becomes the device's.
  void SetStreams(const std::vector<AudioStreamBasicDescription>& outputs,
                  const std::vector<AudioStreamBasicDescription>& inputs);
  /// The labels of all output channels (AudioChannelLabel), which make a device one for surround sound.
  void SetChannelLabels(const std::vector<UInt32>& labels);
  void SetPorts(const std::vector<HardwarePort>& outputs, const std::vector<HardwarePort>& inputs);
  void SetLatency(HardwareScope scope, UInt32 latency, UInt32 safetyOffset);
  void SetHighQuality(bool highQuality);
  /// Tells the handler of kDevice_VolumeHandler.
  void SetVolume(Float32 volume);
  /// A cycle came too late.
  void Overload();
  /// The device stops running by itself, as it does in a change of route.
  void Halt();

  /// 16-bit interleaved samples, as the device has at first.
  static AudioStreamBasicDescription PCMFormat(Float64 rate = 44100, UInt32 channels = 2);
  /// Coded frames for a digital output, which are recorded as they are: 48,000 Hz, 6,144 bytes for 1,536 frames.
  static AudioStreamBasicDescription CodedFormat();

  /// Announces a change of route to whoever asked the plug-in, then changes the output ports and tells those who
  /// wanted to know of the change. Returns after the last call.
  void ChangeRoute(UInt32 category, const std::vector<HardwarePort>& outputs);

 private:
  struct Recorded {
    const void* data;
    size_t size;
  };
  explicit TestDevice(std::shared_ptr<HardwareDevice> device);

  Recorded FindOutput(UInt32 stream, UInt32 buffer) const;
  void Change(const std::function<void(DeviceSetup&)>& edit);

  const std::shared_ptr<HardwareDevice> mDevice;
  SimulatedDriver& mDriver;  // the device's
  std::unique_ptr<const InputSource> mInput;
};
