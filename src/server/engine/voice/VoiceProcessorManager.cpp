#include "server/engine/voice/VoiceProcessorManager.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Sonorix/AudioQueue.h"
#include "platform/Saturate.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/ClientTime.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "units/io/VoiceParameter.h"
#include "utility/HvFormatter.h"

namespace {

constexpr OSStatus kHasClientAlready = -66635;
constexpr OSStatus kBadSize = StatusCC("!siz");
constexpr OSStatus kBadValue = StatusCC("para");
constexpr OSStatus kNoEncoder = StatusCC("who?");

constexpr EProcessorID kVoiceProcessor = FourCC("codc");

/// Properties of the processor beside the parameters.
enum : UInt32 { kVoiceProperty_BypassesEngine = 0x8005, kVoiceProperty_Tuning = 0x8006 };

struct SettingRow {
  UInt32 id;
  std::atomic<UInt32> VoiceSettings::*value;  // null: always 0
  UInt32 highest;
  OSStatus tooHigh;
};
constexpr SettingRow kSettings[] = {
    {kVoiceParameter_Bypass, &VoiceSettings::sendsMicrophone, 1, kBadSize},
    {kVoiceParameter_GainControl, nullptr, 1, kBadSize},
    {kVoiceParameter_Quality, &VoiceSettings::quality, 127, kBadValue},
    {kVoiceParameter_Metadata, &VoiceSettings::hasMetadata, ~0u, kNoError},
    {kVoiceParameter_MuteOutput, &VoiceSettings::mutesOutput, 1, kBadSize},
    {kVoiceProperty_BypassesEngine, &VoiceSettings::bypassesEngine, 1, kBadSize},
    {kVoiceParameter_Processing, &VoiceSettings::option, 1, kBadValue},
};
const SettingRow* FindSetting(UInt32 id) {
  const auto* const row = std::ranges::find(kSettings, id, &SettingRow::id);
  return row == std::end(kSettings) ? nullptr : row;
}

/// Of the voice on the bridge, of which there is one at most. Handlers may be called after their removal.
std::atomic<Float32> gBridgeVolume{1};
const std::atomic<Float32> gFullVolume{1};

OSStatus TakeVolume(AudioDeviceID, Float32 volume, void*) {
  gBridgeVolume = volume > 0 ? std::min(volume, 1.0f) : 0;
  return kNoError;
}

bool IsBridge(const AQIONodeClient* client) { return client && client->GetTopologyFlags() & kTopology_VoiceBridge; }

}  // namespace

/// Connects the manager to the hardware: it hears what the device is about to play, and of changes of the route. Where
/// the bridge plays, it sets the volume.
class VoiceProcessorManager::Attachment final : public AQMERouteMonitor {
 public:
  Attachment(VoiceProcessorManager& manager, AudioDeviceID device, bool setsVolume)
      : AQMERouteMonitor(manager.mDevice.IOUnit().GetListenerProxy(), device),
        mManager(manager),
        mTap{TakeOutput, &manager},
        mSetsVolume(setsVolume) {
    GetCurrentPorts();
    mIsComplete = true;
    SetHardwareValue(device, kDevice_AddOutputTap, mTap);
    if (setsVolume) SetVolumeHandler({TakeVolume, nullptr});
  }
  ~Attachment() override {
    SetHardwareValue(mDevice, kDevice_RemoveOutputTap, mTap);
    if (mSetsVolume) SetVolumeHandler({});
  }

  bool Fits(AudioDeviceID device, bool setsVolume) const { return device == mDevice && setsVolume == mSetsVolume; }
  void ActivePortsChanged() override {
    if (mIsComplete) mManager.SetUp();
  }

 private:
  void SetVolumeHandler(const VolumeHandler& handler) const {
    SetHardwareValue(mDevice, kDevice_VolumeHandler, handler, kHardwareScope_Output);
  }

  /// On the I/O thread, after the device's part of the cycle.
  static OSStatus TakeOutput(AudioDeviceID, const AudioTimeStamp*, const AudioBufferList* output,
                             const AudioTimeStamp* time, AudioBufferList*, const AudioTimeStamp*, void* client) {
    auto& manager = *static_cast<VoiceProcessorManager*>(client);
    const RenderGate::Pass pass(manager.mDevice.IOUnit().Gate());
    const Uplink* const uplink = pass == RenderGate::kOpen ? manager.mUplink.ForRender() : nullptr;
    if (uplink) uplink->processor->AppendReferenceSignal(*output, std::llround(time->sampleTime));
    return kNoError;
  }

  VoiceProcessorManager& mManager;
  const OutputTap mTap;
  const bool mSetsVolume;
  bool mIsComplete = false;
};

void VoiceProcessorManager::Register() {
  VoicePath::sFactory = [](AQMEDevice& device, AudioInputManager& recorders) -> std::unique_ptr<VoicePath> {
    return std::make_unique<VoiceProcessorManager>(device, recorders);
  };
}

VoiceProcessorManager::VoiceProcessorManager(AQMEDevice& device, AudioInputManager&) : mDevice(device) {}

VoiceProcessorManager::~VoiceProcessorManager() = default;

// Clients

OSStatus VoiceProcessorManager::AddInputClient(AQIONodeClient& client,
                                               std::shared_ptr<BaseInputDispatcher>& outDispatcher) {
  if (mInputClient) return kHasClientAlready;
  mInputClient = &client;
  FollowDevice();
  if (const OSStatus status = SetUpUplink()) {
    LogEngine(3, "VoiceProcessorManager::AddInputClient: error %s", HvX4CCString(status).get());
    mInputClient = nullptr;
    FollowDevice();
    return status;
  }
  outDispatcher = {std::shared_ptr<void>(), this};  // the device owns this one
  return kNoError;
}

void VoiceProcessorManager::RemoveInputClient(AQIONodeClient& client) {
  if (mInputClient != &client) return;
  mInputClient = nullptr;
  mUplink.Set(mDevice.IOUnit().Gate(), nullptr);
  FollowDevice();
}

OSStatus VoiceProcessorManager::AddOutputClient(AQIONodeClient& client) {
  if (mOutputClient) return kHasClientAlready;
  mOutputClient = &client;
  mMix.Reset();
  client.ApplyParameters(&mDevice);
  FollowDevice();
  return SetUpDownlink();
}

void VoiceProcessorManager::RemoveOutputClient(AQIONodeClient& client) {
  if (mOutputClient != &client) return;
  mOutputClient = nullptr;
  mDownlink.Set(mDevice.IOUnit().Gate(), nullptr);
  FollowDevice();
}

// Setting up

void VoiceProcessorManager::FollowDevice() {
  const AudioDeviceID device = mDevice.GetRealAudioDeviceID();
  const bool setsVolume = IsBridge(mOutputClient);
  if (mAttachment && HasClients() && mAttachment->Fits(device, setsVolume)) return;
  mAttachment.reset();
  if (HasClients()) mAttachment = std::make_unique<Attachment>(*this, device, setsVolume);
}

void VoiceProcessorManager::AdaptToDevice() {
  FollowDevice();
  SetUp();
}

void VoiceProcessorManager::SetUp() {
  for (const OSStatus status : {SetUpUplink(), SetUpDownlink()}) {
    if (status != kNoError) LogEngine(3, "VoiceProcessorManager: error %s setting up", HvX4CCString(status).get());
  }
}

VoiceDefaults VoiceProcessorManager::FindDefaults(const AQIONodeClient& client) const {
  const auto first = [](const AQMERouteMonitor::PortList& ports) { return ports.empty() ? 0 : ports[0].type; };
  return VoiceDefaults(first(mAttachment->OutputPorts()), first(mAttachment->InputPorts()),
                       mDevice.InputFormat().sampleRate, IsBridge(&client));
}

OSStatus VoiceProcessorManager::SetUpUplink() {
  std::shared_ptr<Uplink> uplink;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    if (!mInputClient) return kNoError;
    const AudioDeviceID device = mDevice.GetRealAudioDeviceID();
    VoiceProcessor::Formats formats{.microphone = mDevice.InputFormat()};
    mDevice.IOUnit().GetIOFormat(false, kStream_Main, formats.loudspeaker);
    GetHardwareValue(device, kDevice_BufferFrames, formats.cycleFrames);

    HvStreamBasicDescription& output = mInputClient->ioFormat;
    if (output.IsPCM() && output.channelsPerFrame > 1) output.SetChannels(1, output.IsInterleaved());
    auto encoder = MakeEncoder(formats.cycleFrames);
    formats.output = encoder ? VoiceProcessor::Speech(output.sampleRate) : output;

    const VoiceDefaults defaults = FindDefaults(*mInputClient);
    UInt32 inputLatency = 0, outputLatency = 0;
    GetHardwareValue(device, kDevice_Latency, inputLatency, kHardwareScope_Input);
    GetHardwareValue(device, kDevice_HardwareLatency, outputLatency, kHardwareScope_Output);
    const Float64 latency = 0.0 + inputLatency + outputLatency + defaults.latencyCorrection;
    const Float64 age = latency - std::round(defaults.echoDelay * formats.microphone.sampleRate / 1000);

    if (!mAttachment->InputPorts().empty()) {
      UInt32 processesVoice = 0;
      GetHardwareValue(mAttachment->InputPorts()[0].id, kPort_ProcessesVoice, processesVoice);
      mSettings.bypassesEngine = processesVoice == 1;
    }
    const auto frames = SaturateTo<UInt32>(std::clamp(age, 0.0, 1e6));
    uplink = std::make_shared<Uplink>(std::make_unique<VoiceProcessor>(formats, defaults, frames, mSettings),
                                      std::move(encoder));
    return kNoError;
  });
  mUplink.Set(mDevice.IOUnit().Gate(), std::move(uplink));
  return status;
}

/// For a recorder of packets, who is told how many a cycle may bring. Null for others.
std::unique_ptr<engine::InputConverter> VoiceProcessorManager::MakeEncoder(UInt32 cycleFrames) {
  constexpr UInt32 kSparePackets = 3;
  HvStreamBasicDescription& output = mInputClient->ioFormat;
  mInputClient->compressedInput = {};
  if (output.bytesPerFrame != 0 || !(output.sampleRate > 0)) return nullptr;
  auto encoder = std::make_unique<engine::InputConverter>(VoiceProcessor::Speech(output.sampleRate), output,
                                                          engine::InputConverter::RateConversion(), kMostCycleFrames);
  UInt32 size = sizeof output;
  ThrowIfError(AudioConverterGetProperty(encoder->Converter(), kConverterProperty_DestinationFormat, &size, &output));
  UInt32 packetSize = 0;
  size = sizeof packetSize;
  ThrowIfError(
      AudioConverterGetProperty(encoder->Converter(), kConverterProperty_MaximumOutputPacketSize, &size, &packetSize));
  const Float64 deviceRate = mDevice.InputFormat().sampleRate;
  const Float64 frames = deviceRate > 0 ? cycleFrames * output.sampleRate / deviceRate : 0;
  const Float64 packets = std::ceil(frames / std::max(output.framesPerPacket, 1u));
  mInputClient->compressedInput = {SaturateTo<UInt32>(packets) + kSparePackets, packetSize, 0};
  return encoder;
}

OSStatus VoiceProcessorManager::SetUpDownlink() {
  std::shared_ptr<std::unique_ptr<VoiceDownlink>> downlink;
  const Float64 sampleRate = mDevice.OutputFormat().sampleRate;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    if (!mOutputClient || !(sampleRate > 0)) return kNoError;
    downlink = std::make_shared<std::unique_ptr<VoiceDownlink>>(
        std::make_unique<VoiceDownlink>(*mOutputClient, sampleRate, FindDefaults(*mOutputClient),
                                        IsBridge(mOutputClient) ? gBridgeVolume : gFullVolume));
    return kNoError;
  });
  mDownlink.Set(mDevice.IOUnit().Gate(), std::move(downlink));
  return status;
}

// The cycle

bool VoiceProcessorManager::IsActive() const {
  const auto* const downlink = mDownlink.ForRender();
  return (downlink && (*downlink)->IsRunning()) || !mMix.IsAtRest();
}

void VoiceProcessorManager::ProcessDownlinkAudio(AudioBufferList& buffers, UInt32 frames, const AudioTimeStamp&) {
  if (frames > kMostCycleFrames) return;
  const auto* const downlink = mDownlink.ForRender();
  if (!downlink || !(*downlink)->IsRunning()) return mMix.Apply(nullptr, buffers, mDevice.OutputFormat(), frames);
  if ((*downlink)->IsBeginning()) mMix.Begin();
  const VoiceMix::Voice voice = (*downlink)->Fetch(frames);
  mMix.Apply(&voice, buffers, mDevice.OutputFormat(), frames);
}

void VoiceProcessorManager::DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) {
  const Uplink* const uplink = mUplink.ForRender();
  if (!uplink || !mInputClient->isRunning) return;
  const AudioBufferList* const voice = uplink->processor->Process(buffers, std::llround(time.sampleTime), frames);
  mInputClient->wasServiced = true;
  if (!voice || frames == 0) return;
  if (uplink->encoder) return Encode(*uplink->encoder, *voice, frames);
  StepClientTime(*mInputClient, frames);
  mInputClient->EnqueueInput(mInputClient->nodeTime, frames, *voice);
}

/// Into the recorder's own memory, which an application may write at any time: nothing is read back.
void VoiceProcessorManager::Encode(engine::InputConverter& encoder, const AudioBufferList& voice, UInt32 frames) {
  UInt32 *packetCount = nullptr, *dataSize = nullptr, *metadataSize = nullptr;
  AudioBufferList* buffers = nullptr;
  AudioStreamPacketDescription* descriptions = nullptr;
  void* metadata = nullptr;
  if (mInputClient->PrepareEnqueueInput(packetCount, dataSize, metadataSize, buffers, descriptions, metadata) != 0) {
    return;
  }
  UInt32 packets = mInputClient->compressedInput.packets;
  const OSStatus status = encoder.ConvertInto(*buffers, packets, descriptions, voice, frames);
  if (status != kNoError) packets = 0;
  *packetCount = packets;
  *dataSize = status == kNoError ? buffers->buffers[0].dataByteSize : 0;
  *metadataSize = 0;
  StepClientTime(*mInputClient, packets * mInputClient->ioFormat.framesPerPacket);
  mInputClient->EnqueueCompressedInput(mInputClient->nodeTime, static_cast<int>(packets));
}

// Settings

OSStatus VoiceProcessorManager::SetOutputParameter(const AQIONodeClient& client, UInt32 id, Float32 value) {
  return &client == mOutputClient ? mMix.SetParameter(id, value) : OSStatus{kQueueError_NoParameterTarget};
}

OSStatus VoiceProcessorManager::SetParameters(const XAudioTimeStamp* when, int count, const UInt32* ids,
                                              const Float32* values) {
  if (when) return kUnimplementedError;
  for (int i = 0; i < count; ++i) {
    const UInt32 id = ids[i];
    if (!FindSetting(id) || id == kVoiceProperty_BypassesEngine) return kQueueError_UnknownParameter;
    const bool isNumber = id == kVoiceParameter_Quality || id == kVoiceParameter_Processing;
    const UInt32 value = isNumber ? SaturateTo<UInt32>(values[i]) : values[i] != 0;
    SetProcessorProperty(id, sizeof value, &value);
  }
  return kNoError;
}

OSStatus VoiceProcessorManager::GetParameters(int count, const UInt32* ids, Float32* outValues) {
  OSStatus status = kNoError;
  for (int i = 0; i < count; ++i) {
    status = ids[i] == kVoiceParameter_GainControl ? OSStatus{kNoError} : OSStatus{kQueueError_UnknownParameter};
    if (status == kNoError) outValues[i] = 0;
  }
  return status;
}

OSStatus VoiceProcessorManager::AccessProcessorProperty(EProcessorID processor, UInt32 propertyID, bool set,
                                                        UInt32& ioSize, void* ioData) {
  if (processor != kVoiceProcessor) return kQueueError_ProcessorNotSupported;
  if (!FindSetting(propertyID) && propertyID != kVoiceProperty_Tuning) {
    return AccessEncoderProperty(propertyID, set, ioSize, ioData);
  }
  return set ? SetProcessorProperty(propertyID, ioSize, ioData) : GetProcessorProperty(propertyID, ioSize, ioData);
}

/// No cycle may meet the encoder meanwhile: the uplink is silent for that long.
OSStatus VoiceProcessorManager::AccessEncoderProperty(UInt32 id, bool set, UInt32& ioSize, void* ioData) {
  const std::shared_ptr<const Uplink> uplink = mUplink.Get();
  if (!uplink || !uplink->encoder) return kNoEncoder;
  RenderGate& gate = mDevice.IOUnit().Gate();
  mUplink.Set(gate, nullptr);
  mDevice.IOUnit().AwaitCycleEnd();
  const AudioConverterRef encoder = uplink->encoder->Converter();
  const OSStatus status = set       ? AudioConverterSetProperty(encoder, id, ioSize, ioData)
                          : !ioData ? AudioConverterGetPropertyInfo(encoder, id, &ioSize, nullptr)
                                    : AudioConverterGetProperty(encoder, id, &ioSize, ioData);
  mUplink.Set(gate, uplink);
  return status;
}

OSStatus VoiceProcessorManager::SetProcessorProperty(UInt32 id, UInt32 size, const void* data) {
  if (!data || size == 0) return kBadValue;
  if (id == kVoiceProperty_Tuning) {
    if (size < mSettings.tuning.size()) return kBadSize;
    std::memcpy(mSettings.tuning.data(), data, mSettings.tuning.size());
    return kNoError;
  }
  const SettingRow* const row = FindSetting(id);
  UInt32 value;
  if (size < sizeof value) return kBadSize;
  std::memcpy(&value, data, sizeof value);
  if (value > row->highest) return row->tooHigh;
  if (row->value) mSettings.*row->value = value;
  return kNoError;
}

OSStatus VoiceProcessorManager::GetProcessorProperty(UInt32 id, UInt32& ioSize, void* outData) const {
  const SettingRow* const row = FindSetting(id);
  const UInt32 value = row && row->value ? (mSettings.*row->value).load() : 0;
  const UInt32 size = row ? sizeof value : mSettings.tuning.size();
  const UInt32 room = std::exchange(ioSize, size);
  if (!outData) return kNoError;
  if (room < size) return kBadSize;
  std::memcpy(outData, row ? static_cast<const void*>(&value) : mSettings.tuning.data(), size);
  return kNoError;
}

void VoiceProcessorManager::DebugPrint(FILE* file, SInt32 index) const {
  std::fprintf(file, "VoiceProcessorManager %p [%d]\n", static_cast<const void*>(this), static_cast<int>(index));
  for (const AQIONodeClient* client : {mInputClient, mOutputClient}) {
    if (!client) continue;
    char text[128];
    std::fprintf(file, "             %s, running: %d\n", client->AQIONodeClientDescription(text, sizeof text),
                 client->isRunning.load());
    std::fprintf(file, "                         %s\n", HvFormatter(client->ioFormat).get());
  }
}
