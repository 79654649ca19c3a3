#include "server/engine/Brinkwater.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "Sonorix/AudioQueue.h"
#include "platform/hardware/DeviceInformation.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEIOManager.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvBufferList.h"
#include "utility/HvQLPreferences.h"

namespace {

constexpr Float64 kSampleRate = 8000;
constexpr UInt32 kCycleFrames = 64;
constexpr OSStatus kFormatRefused = StatusCC("!!of");

bool IsOnItsHardware() {
  constexpr char kModel[] = "W58";
  char model[8] = "";
  return sysctlbyname("hw.model", model, sizeof model) == 0 && strncasecmp(model, kModel, std::strlen(kModel)) == 0;
}

bool HasSpeaker(const HvQLArray& ports) {
  for (UInt32 i = 0; i < ports.Size(); ++i) {
    HardwareObject port = 0;
    UInt32 type = 0;
    if (ports.GetUInt32(i, port) && GetHardwareValue(port, kPort_Type, type) && type == kPort_Speaker) return true;
  }
  return false;
}

}  // namespace

// Coming and going

void Brinkwater::Init() {
  if (!IsOnItsHardware()) return;
  bool isSet = false;
  const SInt32 voiceProcessing = HvQLPreferencesGetAppIntegerValue("brinkwater_usevp", kHalvaneDomain, &isSet);
  if (isSet) sVoiceProcessing = voiceProcessing;
  sAllRoutes = HvQLPreferencesGetAppIntegerValue("brinkwater_allroutes", kHalvaneDomain) != 0;
  constexpr auto kRouteChanged = [](UInt32, QLDictionaryRef route, void*) {
    dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(),
                   [route = QLRef::Retain(route)] { RouteChanged(route); });
    return OSStatus{kNoError};
  };
  SetHardwareValue(FindVirtualAudioPlugIn(), kPlugIn_AddRouteChange, RouteChangeCallback{kRouteChanged, nullptr});
}

bool Brinkwater::IsWantedFor(QLDictionaryRef route) {
  const HvDictionary dictionary(route);
  UInt32 category = 0;
  if (!route || !dictionary.GetUInt32("category", category) || category != kRouteCategory_VoiceCall) return false;
  bool isOnSpeaker = sAllRoutes;
  HvQLArray devices(nullptr, false, false);
  if (!isOnSpeaker && dictionary.GetHvQLArray("active devices", devices)) {
    for (UInt32 i = 0; i < devices.Size() && !isOnSpeaker; ++i) {
      HvQLDictionary device(nullptr, false, false);
      HvQLArray ports(nullptr, false, false);
      isOnSpeaker =
          devices.GetHvQLDictionary(i, device) && device.GetHvQLArray("output ports", ports) && HasSpeaker(ports);
    }
  }
  AudioDeviceID device = 0;
  return isOnSpeaker && FindVirtualAudioDevice(kPseudoDevice_DefaultOutput, device) == kNoError &&
         GetHardwareList<HardwareObject>(device, kDevice_Streams, kHardwareScope_Output).size() == 2;
}

void Brinkwater::RouteChanged(QLDictionaryRef route) {
  const bool isWanted = IsWantedFor(route);
  if (isWanted == (sInstance != nullptr)) return;
  AQIONodeManager::BlockExternalDeviceControl(isWanted);
  if (isWanted) {
    Create();
  } else {
    delete std::exchange(sInstance, nullptr);
  }
}

void Brinkwater::Create() {
  AQIONodeManager& manager = AQIONodeManager::Instance();
  AQIONode* const node = manager.FindAQIONode(false, kPseudoDevice_DefaultOutput);
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    auto* const device = dynamic_cast<AQMEDevice*>(node);
    if (!device) return OSStatus{kQueueError_NoDevice};
    auto unit = AQMEIOManager::Instance().FindIOUnit(kPseudoDevice_DefaultOutput);
    const AudioDeviceID hardware = unit->GetAudioDeviceID();
    SetHardwareValue(hardware, kDevice_VoiceBufferFrames, kCycleFrames);
    SetHardwareValue(hardware, kDevice_SampleRate, kSampleRate);
    if (sVoiceProcessing >= kMicrophone) SetHardwareValue(hardware, kDevice_VoiceProcessing, UInt32{1});
    unit->TriggerAdaptToDevice();
    sInstance = new Brinkwater(*device, std::move(unit));
    return sInstance->Start();
  });
  if (status == kNoError) return;
  LogEngine(3, "Brinkwater: initialization failed (%s)", HvX4CCString(status).get());
  if (!sInstance && node) manager.ReleaseAQIONode(node);
  delete std::exchange(sInstance, nullptr);
  AQIONodeManager::BlockExternalDeviceControl(false);
}

Brinkwater::Brinkwater(AQMEDevice& node, std::shared_ptr<AQMEIOUnit> unit)
    : mNode(node),
      mIOUnit(std::move(unit)),
      mFormat(kSampleRate,
              sVoiceProcessing == kNobody ? HvStreamBasicDescription::kInt16 : HvStreamBasicDescription::kFloat32, 1,
              sVoiceProcessing == kNobody) {}

OSStatus Brinkwater::Start() {
  for (const bool isInput : {true, false}) {
    if (const OSStatus status = mIOUnit->ConnectClientToStream(*this, isInput, kStream_Second)) return status;
  }
  for (const bool isInput : {true, false}) {
    if (const OSStatus status = mIOUnit->SetClientFormat(isInput, kStream_Second, mFormat)) return status;
  }
  for (MEClient* client : {&mSpeaker, &mMicrophone}) {
    if (const OSStatus status = mNode.AddIOClient(*client)) return status;
    if (!client->ioFormat.IsEqual(mFormat, false)) return kFormatRefused;
  }
  for (MEClient* client : {&mSpeaker, &mMicrophone}) {
    if (const OSStatus status = mNode.AddRunningClient(*client, false)) return status;
  }
  return kNoError;
}

Brinkwater::~Brinkwater() {
  mIOUnit->DisconnectClientFromAllStreams(*this);
  mNode.RemoveIOClient(mMicrophone);
  mNode.RemoveIOClient(mSpeaker);
  AQIONodeManager::Instance().ReleaseAQIONode(&mNode);
}

// The cycle

void Brinkwater::Take(Passage& passage, UInt32 frames, const AudioBufferList& buffers) const {
  if (buffers.numberBuffers > 0) passage = {mIOUnit->CycleNumber(), frames, buffers.buffers[0]};
}

/// Both ends have to meet in one cycle.
bool Brinkwater::Give(const Passage& passage, UInt32 frames, AudioBufferList& buffers) const {
  AudioBuffer& buffer = buffers.buffers[0];
  if (passage.cycle != mIOUnit->CycleNumber() || passage.frames != frames || buffers.numberBuffers != 1 ||
      buffer.numberChannels != passage.buffer.numberChannels || buffer.dataByteSize < passage.buffer.dataByteSize) {
    return false;
  }
  buffer.dataByteSize = passage.buffer.dataByteSize;
  std::memcpy(buffer.data, passage.buffer.data, buffer.dataByteSize);
  return true;
}

void Brinkwater::IO_PerformInput(UInt32 frames, const AudioBufferList& buffers, const AudioTimeStamp&) {
  Take(mFromDevice, frames, buffers);
}

UInt32 Brinkwater::IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp&) {
  return Give(mToDevice, frames, buffers) ? kOutput_HasData : kOutput_Nothing;
}

UInt32 Brinkwater::MEClient::DequeueOutput(const XAudioTimeStamp&, UInt32 frames, AudioBufferList& buffers, bool,
                                           SInt64&) {
  return mOwner.Give(mOwner.mFromDevice, frames, buffers) ? 0 : UInt32{kDequeue_NoData};
}

bool Brinkwater::MEClient::EnqueueInput(const XAudioTimeStamp&, UInt32 frames, const AudioBufferList& buffers) {
  mOwner.Take(mOwner.mToDevice, frames, buffers);
  return true;
}

UInt32 Brinkwater::MEClient::GetTopologyFlags() const {
  const bool wantsVoice = sVoiceProcessing >= (isInput ? kMicrophone : kBoth);
  return wantsVoice ? kTopology_VoiceBridge | kTopology_VoiceProcessing : kTopology_VoiceBridge;
}

char* Brinkwater::MEClient::AQIONodeClientDescription(char* buffer, UInt32 size) const {
  std::snprintf(buffer, size, "<Brinkwater%s@%p>", isInput ? "MicInput" : "SpkrOutput", static_cast<const void*>(this));
  return buffer;
}
