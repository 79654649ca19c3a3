#include "support/TestDevice.h"

#include <stdexcept>

#include "Quillon/Quillon.h"
#include "platform/hardware/HardwareSystem.h"
#include "platform/threads/StartThread.h"
#include "support/SimulatedDriver.h"

namespace {

QLRef MakeNumber(UInt32 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &value)); }

QLRef MakeArray(QLRef item) {
  QLRef array = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  QLArrayAppendValue(array, item);
  return array;
}

QLRef MakeDictionary(std::initializer_list<std::pair<const char*, QLRef>> entries) {
  QLRef dictionary = QLRef::Adopt(QLDictionaryCreateMutable(&kQLObjectCallbacks, &kQLObjectCallbacks));
  for (const auto& [key, value] : entries) {
    QLDictionarySetValue(dictionary, QLRef::Adopt(QLStringCreateWithUTF8(key)), value);
  }
  return dictionary;
}

}  // namespace

TestDevice& TestDevice::Default() {
  static TestDevice* const device = [] {
    auto made = HardwareSystem::Get().MakeDefaultDevice(std::make_unique<SimulatedDriver>(Clock::kStepped));
    if (!made) throw std::logic_error("something has already asked for a device");
    return new TestDevice(std::move(made));
  }();
  return *device;
}

TestDevice::TestDevice(const char* uid, Clock clock)
    : TestDevice(HardwareSystem::Get().AddDevice(uid, std::make_unique<SimulatedDriver>(clock))) {}

TestDevice::TestDevice(std::shared_ptr<HardwareDevice> device)
    : mDevice(std::move(device)), mDriver(static_cast<SimulatedDriver&>(mDevice->Driver())) {}

TestDevice::~TestDevice() { HardwareSystem::Get().RemoveDevice(ID()); }

AudioDeviceID TestDevice::ID() const { return mDevice->ID(); }

bool TestDevice::IsRunning() const { return mDevice->IsRunning(); }

bool TestDevice::IsRecorded() const { return mDevice->Setup().isRecorded; }

void TestDevice::Reset() {
  SetClock(mDriver.FirstClock());
  SetInput(nullptr);
  mDevice->Change([this](DeviceSetup& setup) { setup = mDriver.FirstSetup(); });
  ForgetOutput();
}

void TestDevice::SetClock(Clock clock) { mDriver.SetClock(clock); }

bool TestDevice::Step(UInt32 cycles) {
  while (cycles > 0 && mDriver.Step(*mDevice)) --cycles;
  return cycles == 0;
}

TestDevice::Recorded TestDevice::FindOutput(UInt32 stream, UInt32 buffer) const {
  const DeviceSetup setup = mDevice->Setup();
  for (UInt32 i = 0; i < stream; ++i) buffer += BufferCount(setup.output.streams.at(i));
  const auto bytes = mDriver.Output(buffer).Read();
  return {bytes.data(), bytes.size()};
}

Float64 TestDevice::OutputStart() const { return mDriver.OutputStart(); }

void TestDevice::ForgetOutput() {
  const bool isStopped = !IsRunning();
  mDevice->WaitForCycle();
  mDriver.ForgetOutput(isStopped);
}

void TestDevice::SetInput(InputSource source) {
  auto newSource = source ? std::make_unique<const InputSource>(std::move(source)) : nullptr;
  mDriver.SetInput(newSource.get());
  mDevice->WaitForCycle();
  mInput = std::move(newSource);
}

SInt16 TestDevice::InputSignal(SInt64 sampleTime, UInt32 channel) { return InputTone(sampleTime, channel).Next(); }

void TestDevice::Change(const std::function<void(DeviceSetup&)>& edit) {
  if (mDevice->Change(edit) != 0) throw std::invalid_argument("no device can be like that");
}

void TestDevice::SetSampleRate(Float64 rate) {
  Change([=](DeviceSetup& setup) { setup.SetSampleRate(rate); });
}

void TestDevice::SetBufferFrames(UInt32 frames) {
  Change([=](DeviceSetup& setup) { setup.cycleFrames = frames; });
}

void TestDevice::SetStreams(const std::vector<AudioStreamBasicDescription>& outputs,
                            const std::vector<AudioStreamBasicDescription>& inputs) {
  Change([&](DeviceSetup& setup) {
    setup.output.streams = outputs;
    setup.output.channelLabels.clear();
    setup.input.streams = inputs;
    if (!inputs.empty()) setup.sampleRate = inputs[0].sampleRate;
    if (!outputs.empty()) setup.sampleRate = outputs[0].sampleRate;
  });
}

void TestDevice::SetChannelLabels(const std::vector<UInt32>& labels) {
  Change([&](DeviceSetup& setup) { setup.output.channelLabels = labels; });
}

void TestDevice::SetPorts(const std::vector<HardwarePort>& outputs, const std::vector<HardwarePort>& inputs) {
  Change([&](DeviceSetup& setup) {
    setup.output.ports = outputs;
    setup.input.ports = inputs;
  });
}

void TestDevice::SetLatency(HardwareScope scope, UInt32 latency, UInt32 safetyOffset) {
  Change([=](DeviceSetup& setup) {
    auto& direction = scope == kHardwareScope_Input ? setup.input : setup.output;
    direction.latency = latency;
    direction.safetyOffset = safetyOffset;
  });
}

void TestDevice::SetHighQuality(bool highQuality) {
  Change([=](DeviceSetup& setup) { setup.isHighQuality = highQuality; });
}

void TestDevice::SetVolume(Float32 volume) { mDevice->ChangeVolume(volume); }

void TestDevice::Overload() { mDevice->TellOverload(); }

void TestDevice::Halt() { mDevice->Stop(); }

AudioStreamBasicDescription TestDevice::PCMFormat(Float64 rate, UInt32 channels) {
  return PCMStreamFormat(rate, channels, 16);
}

AudioStreamBasicDescription TestDevice::CodedFormat() {
  return {48000, SONORIX_4CC("cac3"), kStreamFormat_SignedInteger | kStreamFormat_Packed, 6144, 1536, 0, 2, 16, 0};
}

void TestDevice::ChangeRoute(UInt32 category, const std::vector<HardwarePort>& outputs) {
  const QLRef route = MakeDictionary(
      {{"category", MakeNumber(category)},
       {"active devices", MakeArray(MakeDictionary({{"output ports", mDevice->CopyPortObjects(outputs)}}))}});
  StartThread("route change", [&] {
    auto& plugIn = HardwareSystem::Get().PlugIn();
    plugIn.TellRouteChange(VirtualDevicesPlugIn::When::kBefore, route);
    SetPorts(outputs, mDevice->Setup().input.ports);
    plugIn.TellRouteChange(VirtualDevicesPlugIn::When::kAfter, route);
  }).join();
}
