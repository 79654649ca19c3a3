#include "platform/hardware/HardwareDevice.h"

#include <array>

#include "Quillon/Quillon.h"

namespace {

/// The lower half of the identifiers of a device's parts.
enum PartNumber : UInt32 { kOutputStreams = 0x100, kInputStreams = 0x200, kPorts = 0x300 };

/// Every device knows them all, so that what was active a moment ago still has a type.
constexpr HardwarePort kAllPorts[] = {
    kPort_Speaker,
    kPort_Receiver,
    kPort_Headset,
    kPort_Headphones,
    kPort_WirelessHeadphones,
    kPort_WirelessHeadset,
    kPort_LineInput,
    kPort_LineOutput,
    kPort_TextPhoneInput,
    kPort_TextPhoneOutput,
    kPort_Display,
    kPort_Network,
    kPort_USBOutput,
    kPort_Microphone,
    kPort_HeadsetMicrophone,
    kPort_WirelessMicrophone,
    kPort_USBInput,
};

constexpr size_t kMostHostValueSize = 4096;

constexpr Float64 kUsualSampleRate = 44100;

Float64 ClockRate(const DeviceSetup& setup) { return setup.sampleRate > 0 ? setup.sampleRate : kUsualSampleRate; }

struct StreamObject {
  const AudioStreamBasicDescription& format;
  const bool isHighQuality;

  OSStatus GetFormat(UInt32, PropertyReply& reply) const { return reply.Give(format); }
  OSStatus GetIsHighQuality(UInt32, PropertyReply& reply) const { return reply.Give(UInt32{isHighQuality}); }
};

constexpr HardwarePropertyRow<StreamObject> kStreamProperties[] = {
    {kStream_Format, kInGlobal, &StreamObject::GetFormat},
    {kStream_IsHighQuality, kInGlobal, &StreamObject::GetIsHighQuality},
};

struct PortObject {
  const HardwarePort& type;

  OSStatus GetType(UInt32, PropertyReply& reply) const { return reply.Give(type); }
  OSStatus GetProcessesVoice(UInt32, PropertyReply& reply) const { return reply.Give(UInt32{0}); }
};

constexpr HardwarePropertyRow<PortObject> kPortProperties[] = {
    {kPort_Type, kInGlobal, &PortObject::GetType},
    {kPort_ProcessesVoice, kInGlobal, &PortObject::GetProcessesVoice},
};

bool IsPossible(const AudioStreamBasicDescription& format) {
  return format.channelsPerFrame > 0 && format.channelsPerFrame <= kMostStreamBuffers &&
         format.bytesPerFrame <= kMostStreamBuffers * sizeof(Float64) && format.bytesPerPacket <= 0x10000 &&
         BufferSize(format, kMostCycleFrames) > 0;
}

bool IsPossible(const DeviceSetup& setup) {
  const auto arePossible = [](const auto& streams) {
    return std::ranges::all_of(streams, [](const auto& format) { return IsPossible(format); });
  };
  return setup.cycleFrames >= setup.leastCycleFrames && setup.cycleFrames <= setup.mostCycleFrames &&
         arePossible(setup.output.streams) && arePossible(setup.input.streams);
}

UInt32 ChangesBetween(const DeviceSetup& before, const DeviceSetup& after) {
  UInt32 changes = 0;
  const auto add = [&](bool isChanged, HardwareChange change) {
    if (isChanged) changes |= change;
  };
  add(before.sampleRate != after.sampleRate, kChanged_SampleRate);
  add(before.output.streams.size() != after.output.streams.size(), kChanged_OutputStreams);
  add(before.input.streams.size() != after.input.streams.size(), kChanged_InputStreams);
  add(!AreSameStreams(before.output.streams, after.output.streams), kChanged_OutputFormat);
  add(!AreSameStreams(before.input.streams, after.input.streams), kChanged_InputFormat);
  add(before.cycleFrames != after.cycleFrames, kChanged_BufferFrames);
  add(before.output.ports != after.output.ports || before.input.ports != after.input.ports, kChanged_ActivePorts);
  add(before.input.enabledChannels != after.input.enabledChannels, kChanged_EnabledInputChannels);
  return changes;
}

}  // namespace

const HardwarePropertyRow<HardwareDevice> HardwareDevice::kProperties[] = {
    {kDevice_UID, kInGlobal, &Self::GetUID},
    {kDevice_SampleRate, kInGlobal, &Self::GetSampleRate, &Self::SetSampleRate, sizeof(Float64)},
    {kDevice_Streams, kInInput | kInOutput, &Self::GetStreams},
    {kDevice_StereoChannels, kInInput | kInOutput, &Self::GetStereoChannels},
    {kDevice_ChannelLayout, kInOutput, &Self::GetChannelLayout},
    {kDevice_BufferFrames, kInGlobal, &Self::GetBufferFrames, &Self::SetBufferFrames, sizeof(UInt32)},
    {kDevice_BufferFramesRange, kInGlobal, &Self::GetBufferFramesRange},
    {kDevice_VoiceBufferFrames, kInGlobal, nullptr, &Self::SetBufferFrames, sizeof(UInt32)},
    {kDevice_SafetyOffset, kInInput | kInOutput, &Self::GetSafetyOffset},
    {kDevice_Latency, kInInput | kInOutput, &Self::GetLatency},
    {kDevice_HardwareLatency, kInOutput, &Self::GetLatency},
    {kDevice_IsRunning, kInGlobal, &Self::GetIsRunning},
    {kDevice_ActivePorts, kInInput | kInOutput, &Self::GetActivePorts},
    {kDevice_EnabledInputChannels, kInInput, &Self::GetEnabledInputChannels, &Self::SetEnabledInputChannels},
    {kDevice_IsRecorded, kInInput, nullptr, &Self::SetIsRecorded, sizeof(UInt32)},
    {kDevice_SilenceOutput, kInGlobal, nullptr, &Self::SilenceOutput, 8},
    {kDevice_AddOutputTap, kInGlobal, nullptr, &Self::AddOutputTap, sizeof(OutputTap)},
    {kDevice_RemoveOutputTap, kInGlobal, nullptr, &Self::RemoveOutputTap, sizeof(OutputTap)},
    {kDevice_VolumeHandler, kInOutput, nullptr, &Self::SetVolumeHandler, sizeof(VolumeHandler)},
    {kStream_Format, kInGlobal, nullptr, &Self::SetStreamFormat, sizeof(AudioStreamBasicDescription)},
    {kDevice_HostFormat, kInGlobal, &Self::GetHostValue<kDevice_HostFormat>, &Self::KeepHostValue<kDevice_HostFormat>},
    {kDevice_HostContext, kInGlobal, &Self::GetHostValue<kDevice_HostContext>,
     &Self::KeepHostValue<kDevice_HostContext>},
    {kDevice_VoiceProcessing, kInGlobal, &Self::GetHostValue<kDevice_VoiceProcessing>,
     &Self::KeepHostValue<kDevice_VoiceProcessing>, sizeof(UInt32)},
};

HardwareDevice::HardwareDevice(AudioDeviceID id, std::string uid, std::unique_ptr<DeviceDriver> driver)
    : mID(id),
      mUID(std::move(uid)),
      mDriver(std::move(driver)),
      mChanges(std::make_shared<HardwareChanges>(id)),
      mSetup(mDriver->FirstSetup()),
      mCycles(id, *mDriver, [changes = mChanges](DeviceCycles::Event event) {
        changes->Post(event == DeviceCycles::Event::kOverload ? kChanged_Overload : kChanged_IsRunning);
      }) {
  PropertyListeners::Get().Watch(mChanges);
  MakeBuffers();
}

HardwareObject HardwareDevice::StreamID(HardwareScope scope, size_t index) const {
  return mID + (scope == kHardwareScope_Input ? kInputStreams : kOutputStreams) + static_cast<UInt32>(index);
}

HardwareObject HardwareDevice::PortID(HardwarePort port) const {
  return mID + kPorts + static_cast<UInt32>(std::ranges::find(kAllPorts, port) - kAllPorts);
}

OSStatus HardwareDevice::GetProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                     PropertyReply& reply) const {
  const std::lock_guard lock(mMutex);
  const UInt32 index = object & 0xFF;
  switch (object - mID - index) {
    case 0:
      if (index != 0) break;
      return ::GetProperty(kProperties, *this, address, reply);
    case kOutputStreams:
    case kInputStreams: {
      const auto& streams = (object & kInputStreams ? mSetup.input : mSetup.output).streams;
      if (index >= streams.size()) break;
      return ::GetProperty(kStreamProperties, StreamObject{streams[index], mSetup.isHighQuality}, address, reply);
    }
    case kPorts:
      if (index >= std::size(kAllPorts)) break;
      return ::GetProperty(kPortProperties, PortObject{kAllPorts[index]}, address, reply);
  }
  return kHardwareError_UnknownObject;
}

OSStatus HardwareDevice::SetProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                     const PropertyValue& value) {
  return object == mID ? ::SetProperty(kProperties, *this, address, value) : kHardwareError_NotSettable;
}

OSStatus HardwareDevice::GetUID(UInt32, PropertyReply& reply) const {
  return reply.GiveObject([this] { return QLStringCreateWithUTF8(mUID.c_str()); });
}

OSStatus HardwareDevice::GetSampleRate(UInt32, PropertyReply& reply) const { return reply.Give(mSetup.sampleRate); }

OSStatus HardwareDevice::GetStreams(UInt32 scope, PropertyReply& reply) const {
  std::vector<HardwareObject> streams;
  for (size_t i = 0; i < In(scope).streams.size(); ++i) {
    streams.push_back(StreamID(static_cast<HardwareScope>(scope), i));
  }
  return reply.GiveList(std::span(streams));
}

OSStatus HardwareDevice::GetStereoChannels(UInt32 scope, PropertyReply& reply) const {
  const auto& labels = In(scope).channelLabels;
  const auto left = std::ranges::find(labels, UInt32{kChannelLabel_Left});
  const auto right = std::ranges::find(labels, UInt32{kChannelLabel_Right});
  if (left != labels.end() && right != labels.end()) {
    return reply.Give(std::array{UInt32(left - labels.begin() + 1), UInt32(right - labels.begin() + 1)});
  }
  return reply.Give(std::array{UInt32{1}, In(scope).Channels() == 1 ? UInt32{1} : UInt32{2}});
}

OSStatus HardwareDevice::GetChannelLayout(UInt32 scope, PropertyReply& reply) const {
  const auto& labels = In(scope).channelLabels;
  if (labels.empty()) return kHardwareError_UnknownProperty;
  std::vector<std::byte> bytes(offsetof(AudioChannelLayout, channelDescriptions) +
                               labels.size() * sizeof(AudioChannelDescription));
  auto& layout = *reinterpret_cast<AudioChannelLayout*>(bytes.data());
  layout.numberChannelDescriptions = static_cast<UInt32>(labels.size());
  for (size_t i = 0; i < labels.size(); ++i) layout.channelDescriptions[i].channelLabel = labels[i];
  return reply.GiveList(std::span(bytes));
}

OSStatus HardwareDevice::GetBufferFrames(UInt32, PropertyReply& reply) const { return reply.Give(mSetup.cycleFrames); }

OSStatus HardwareDevice::GetBufferFramesRange(UInt32, PropertyReply& reply) const {
  return reply.Give(std::array{Float64(mSetup.leastCycleFrames), Float64(mSetup.mostCycleFrames)});
}

OSStatus HardwareDevice::GetSafetyOffset(UInt32 scope, PropertyReply& reply) const {
  return reply.Give(In(scope).safetyOffset);
}

OSStatus HardwareDevice::GetLatency(UInt32 scope, PropertyReply& reply) const {
  return reply.Give(In(scope).latency + In(scope).latencyCycles * mSetup.cycleFrames);
}

OSStatus HardwareDevice::GetIsRunning(UInt32, PropertyReply& reply) const { return reply.Give(UInt32{IsRunning()}); }

OSStatus HardwareDevice::GetActivePorts(UInt32 scope, PropertyReply& reply) const {
  return reply.GiveObject([&] { return CopyPortObjects(In(scope).ports).Release(); });
}

OSStatus HardwareDevice::GetEnabledInputChannels(UInt32, PropertyReply& reply) const {
  std::vector<UInt32> channels = mSetup.input.enabledChannels;
  if (channels.empty()) {
    for (UInt32 i = 0; i < mSetup.input.Channels(); ++i) channels.push_back(kChannelLabel_Discrete0 + i);
  }
  return reply.GiveList(std::span(channels));
}

template <UInt32 selector>
OSStatus HardwareDevice::GetHostValue(UInt32, PropertyReply& reply) const {
  const auto value = mHostValues.find(selector);
  return value == mHostValues.end() ? kHardwareError_UnknownProperty : reply.GiveList(std::span(value->second));
}

template <UInt32 selector>
OSStatus HardwareDevice::KeepHostValue(const PropertyValue& value) {
  if (value.Bytes().size() > kMostHostValueSize) return kHardwareError_PropertySize;
  const std::lock_guard lock(mMutex);
  mHostValues[selector].assign(value.Bytes().begin(), value.Bytes().end());
  return 0;
}

OSStatus HardwareDevice::SetSampleRate(const PropertyValue& value) {
  const auto rate = value.As<Float64>();
  if (!IsPossibleSampleRate(rate)) return kHardwareError_UnsupportedValue;
  return Change([rate](DeviceSetup& setup) { setup.SetSampleRate(rate); });
}

OSStatus HardwareDevice::SetBufferFrames(const PropertyValue& value) {
  return Change([frames = value.As<UInt32>()](DeviceSetup& setup) { setup.cycleFrames = frames; });
}

/// Of the first output stream, and the sample rate of all.
OSStatus HardwareDevice::SetStreamFormat(const PropertyValue& value) {
  const auto format = value.As<AudioStreamBasicDescription>();
  if (!IsPossibleSampleRate(format.sampleRate)) return kHardwareError_UnsupportedValue;
  return Change([&](DeviceSetup& setup) {
    if (!setup.output.streams.empty()) setup.output.streams[0] = format;
    setup.SetSampleRate(format.sampleRate);
  });
}

OSStatus HardwareDevice::SetEnabledInputChannels(const PropertyValue& value) {
  std::vector<UInt32> channels(value.Bytes().size() / sizeof(UInt32));
  if (channels.empty() || value.Bytes().size() % sizeof(UInt32)) return kHardwareError_PropertySize;
  std::memcpy(channels.data(), value.Bytes().data(), value.Bytes().size());
  return Change([&](DeviceSetup& setup) { setup.input.enabledChannels = channels; });
}

OSStatus HardwareDevice::SetIsRecorded(const PropertyValue& value) {
  return Change([&](DeviceSetup& setup) { setup.isRecorded = value.As<UInt32>() != 0; });
}

OSStatus HardwareDevice::SilenceOutput(const PropertyValue&) {
  mCycles.Silence();
  return 0;
}

OSStatus HardwareDevice::AddOutputTap(const PropertyValue& value) {
  const auto tap = value.As<OutputTap>();
  if (!tap.procedure) return kHardwareError_UnsupportedValue;
  const std::lock_guard lock(mMutex);
  mTaps.push_back(tap);
  PublishPlan();
  return 0;
}

OSStatus HardwareDevice::RemoveOutputTap(const PropertyValue& value) {
  {
    const std::lock_guard lock(mMutex);
    const auto tap = std::ranges::find(mTaps, value.As<OutputTap>());
    if (tap == mTaps.end()) return kHardwareError_UnsupportedValue;
    mTaps.erase(tap);
    PublishPlan();
  }
  mCycles.WaitForCycle();
  return 0;
}

OSStatus HardwareDevice::SetVolumeHandler(const PropertyValue& value) {
  const std::lock_guard lock(mMutex);
  mVolumeHandler = value.As<VolumeHandler>();
  return 0;
}

void HardwareDevice::ChangeVolume(Float32 volume) {
  VolumeHandler handler;
  {
    const std::lock_guard lock(mMutex);
    handler = mVolumeHandler;
  }
  if (handler.procedure) handler.procedure(mID, volume, handler.clientData);
}

QLRef HardwareDevice::CopyPortObjects(const std::vector<HardwarePort>& ports) const {
  QLRef objects = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  for (const HardwarePort port : ports) {
    const HardwareObject object = PortID(port);
    QLArrayAppendValue(objects, QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &object)));
  }
  return objects;
}

DeviceSetup HardwareDevice::Setup() const {
  const std::lock_guard lock(mMutex);
  return mSetup;
}

OSStatus HardwareDevice::Change(const std::function<void(DeviceSetup&)>& edit) {
  UInt32 changes;
  {
    const std::lock_guard lock(mMutex);
    DeviceSetup wanted = mSetup;
    edit(wanted);
    if (!IsPossible(wanted) || !mDriver->CanBe(wanted)) return kHardwareError_UnsupportedValue;
    changes = ChangesBetween(mSetup, wanted);
    mSetup = std::move(wanted);
    if (changes & kChanged_SampleRate) mCycles.SetSampleRate(ClockRate(mSetup));
    if (changes & (kChanged_OutputFormat | kChanged_InputFormat)) MakeBuffers();
    PublishPlan();
  }
  if (changes) mChanges->Post(changes);
  return 0;
}

void HardwareDevice::MakeBuffers() {
  mInputBuffers = std::make_shared<CycleBuffers>(mSetup.input.streams);
  mOutputBuffers = std::make_shared<CycleBuffers>(mSetup.output.streams);
}

/// The device's thread takes the new plan before its next cycle.
void HardwareDevice::PublishPlan() {
  mCycles.SetPlan(std::make_unique<CyclePlan>(CyclePlan{ClockRate(mSetup), mSetup.cycleFrames,
                                                        mSetup.output.safetyOffset, mSetup.isRecorded, mInputBuffers,
                                                        mOutputBuffers, mProcedure, mClientData, mTaps}));
}

OSStatus HardwareDevice::CreateProcedure(DeviceProcedure procedure, void* clientData, DeviceProcedureID& id) {
  const std::lock_guard lock(mMutex);
  if (mProcedureID) return kHardwareError_Busy;
  mProcedure = procedure;
  mClientData = clientData;
  id = mProcedureID = ++mLastProcedureID;
  PublishPlan();
  return 0;
}

OSStatus HardwareDevice::DestroyProcedure(DeviceProcedureID id) {
  const OSStatus status = Stop(id);
  if (status != 0) return status;
  const std::lock_guard lock(mMutex);
  mProcedureID = 0;
  return 0;
}

OSStatus HardwareDevice::Start(DeviceProcedureID id) {
  const std::lock_guard lock(mMutex);
  if (!id || id != mProcedureID) return kHardwareError_UnsupportedValue;
  mCycles.Start();
  return 0;
}

OSStatus HardwareDevice::Stop(DeviceProcedureID id) {
  {
    const std::lock_guard lock(mMutex);
    if (!id || id != mProcedureID) return kHardwareError_UnsupportedValue;
  }
  mCycles.Stop();
  return 0;
}

OSStatus HardwareDevice::GetCurrentTime(AudioTimeStamp& time) const {
  time = {};
  time.hostTime = mDriver->HostTime();
  time.sampleTime = mCycles.Clock().SampleTime(time.hostTime);
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
  return 0;
}

OSStatus HardwareDevice::TranslateTime(const AudioTimeStamp& in, AudioTimeStamp& out) const {
  const DeviceClock& clock = mCycles.Clock();
  const bool hasSampleTime = in.flags & kAudioTimeStamp_SampleTimeValid;
  if (!hasSampleTime && !(in.flags & kAudioTimeStamp_HostTimeValid)) return kHardwareError_UnsupportedValue;
  if (out.flags & kAudioTimeStamp_SampleTimeValid) {
    out.sampleTime = hasSampleTime ? in.sampleTime : clock.SampleTime(in.hostTime);
  }
  if (out.flags & kAudioTimeStamp_HostTimeValid) {
    out.hostTime = hasSampleTime ? clock.HostTime(in.sampleTime) : in.hostTime;
  }
  if (out.flags & kAudioTimeStamp_RateScalarValid) out.rateScalar = clock.RateScalar(ClockRate(Setup()));
  out.flags &= kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid | kAudioTimeStamp_RateScalarValid;
  return 0;
}

OSStatus HardwareDevice::GetNearestStartTime(AudioTimeStamp& time) const {
  AudioTimeStamp wanted = {};
  wanted.flags = kAudioTimeStamp_SampleTimeValid;
  const OSStatus status = TranslateTime(time, wanted);
  if (status != 0) return status;
  const Float64 next = mCycles.NextOutput();
  if (wanted.sampleTime >= next) return 0;
  time.sampleTime = next;
  time.hostTime = mCycles.Clock().HostTime(next);
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
  return 0;
}
