#include "queue/engine/AQIONodeManager.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "Sonorix/MixerEngine.h"
#include "platform/ports/Notify.h"
#include "queue/engine/AQMEDevice.h"
#include "queue/engine/HardwareValue.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

constexpr UInt32 kServerComponents = 0xC000;  // component flags that only the media server may see
constexpr const char* kBalanceNotice = "quorvel.halvane.aqmeBalance";

}  // namespace

UInt32 AQIONodeSpecifier::ResolveToAudioDeviceID() const {
  if (!mName) return 0;
  const std::string name = HvQLString::GetText(mName, kQLEncoding_UTF8);
  if (name == kDefaultOutput) return kPseudoDevice_DefaultOutput;
  if (name == kDefaultInput) return kPseudoDevice_DefaultInput;
  if (name == kSystemOutput) return kPseudoDevice_SystemOutput;
  if (name == kOffline) return kPseudoDevice_Offline;
  return name.empty() ? 0 : FindAudioDevice(name.c_str());
}

AQIONodeManager::AQIONodeManager() : mListenerProxy(std::make_shared<HvListenerProxy>("AQIONodeManager.mMutex")) {
  gComponentVisibilityMask |= kServerComponents;
  mListenerProxy->AddHALListener(this, kHardware_SystemObject,
                                 {{kHardware_Devices, kHardwareScope_Global, kHardwareElement_Whole}},
                                 [this](UInt32 delivery, auto) {
                                   // Finding nodes their devices takes time that the hardware does not have.
                                   if (!(delivery & HvListenerProxy::kDeferred)) return false;
                                   HALDeviceListChanged();
                                   return true;
                                 });
  FindVirtualAudioDevice(kPseudoDevice_SystemOutput, mSystemSoundsDevice);
  constexpr auto kRouteWillChange = [](UInt32, QLDictionaryRef, void*) {
    sIsRouteChangeInProgress = true;
    return OSStatus{kNoError};
  };
  SetHardwareValue(FindVirtualAudioPlugIn(), kPlugIn_AddPreRouteChange, RouteChangeCallback{kRouteWillChange, this});
  notify_register_dispatch(
      kBalanceNotice, HvListenerProxy::GetSerialHighPriorityQueue(),
      [](void* self) { static_cast<AQIONodeManager*>(self)->BalanceChanged(); }, this);
  sExists = true;
}

// Nodes

AQIONode* AQIONodeManager::FindSharedNode(bool input, UInt32 deviceID) const {
  const auto found = std::ranges::find_if(mSharedNodes, [&](const SharedNode& shared) {
    const UInt32 id = shared.node->GetDeviceID();
    return IsDefaultDevice(deviceID) ? IsDefaultDevice(id) : id == deviceID && shared.node->CanDo(input);
  });
  return found == mSharedNodes.end() ? nullptr : found->node;
}

AQIONode* AQIONodeManager::FindAQIONode(bool input, UInt32 deviceID) {
  if (deviceID == 0) return nullptr;
  const HvMutex::Locker lock(Mutex());
  // Two nodes on one device would take its sound from each other.
  for (const UInt32 stand : {kPseudoDevice_DefaultOutput, kPseudoDevice_SystemOutput}) {
    AudioDeviceID device = 0;
    if (FindVirtualAudioDevice(stand, device) == kNoError && device == deviceID) deviceID = stand;
  }
  // System sounds without a device of their own play on the default one.
  if (deviceID == kPseudoDevice_SystemOutput && mSystemSoundsDevice == 0) deviceID = kPseudoDevice_DefaultOutput;
  if (AQIONode* const node = FindSharedNode(input, deviceID)) {
    ++std::ranges::find(mSharedNodes, node, &SharedNode::node)->users;
    return node;
  }
  std::unique_ptr<AQMEDevice> device;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    device = std::make_unique<AQMEDevice>(deviceID);
    return kNoError;
  });
  if (status != kNoError || !device->CanDo(input)) return nullptr;
  // The default nodes always have one user more.
  mSharedNodes.push_back({device.get(), IsVirtualDevice(deviceID) ? 2u : 1u});
  return device.release();
}

void AQIONodeManager::ReleaseAQIONode(AQIONode* node) {
  const HvMutex::Locker lock(Mutex());
  const auto shared = std::ranges::find(mSharedNodes, node, &SharedNode::node);
  if (shared == mSharedNodes.end() || --shared->users > 0) return;
  mSharedNodes.erase(shared);
  delete node;
}

void AQIONodeManager::AddIONode(AQIONode& node) {
  const HvMutex::Locker lock(Mutex());
  mAllNodes.push_back(&node);
}

void AQIONodeManager::RemoveIONode(AQIONode& node) {
  const HvMutex::Locker lock(Mutex());
  std::erase(mAllNodes, &node);
}

/// Nodes may come and go meanwhile, with this thread's lock.
template <class Function>
void AQIONodeManager::ForEachSharedNode(Function&& function) {
  const HvMutex::Locker lock(Mutex());
  const auto nodes = mSharedNodes;
  for (const SharedNode& shared : nodes) function(*shared.node);
}

void AQIONodeManager::HALDeviceListChanged() {
  bool found = false;
  AudioDeviceID systemSounds = 0;
  GetHardwareList<AudioDeviceID>(kHardware_SystemObject, kHardware_Devices, kHardwareScope_Global, &found);
  if (!found) return;
  FindVirtualAudioDevice(kPseudoDevice_SystemOutput, systemSounds);
  mSystemSoundsDevice = systemSounds;
  ForEachSharedNode([systemSounds](AQIONode& node) {
    if (IsVirtualDevice(node.GetDeviceID())) node.CheckSystemDeviceChange(systemSounds);
  });
}

// Calls to all

void AQIONodeManager::BalanceChanged() {
  ForEachSharedNode([](AQIONode& node) { node.BalanceChanged(); });
}

void AQIONodeManager::StopFreewheeling() {
  ForEachSharedNode([](AQIONode& node) { node.StopFreewheeling(); });
}

void AQIONodeManager::SilenceOutput(int processID, UInt32 silence) {
  const HvMutex::Locker lock(Mutex());
  for (AQIONode* node : mAllNodes) node->SilenceOutput(processID, silence);
}

void AQIONodeManager::RestartIOFollowingRouteChange() {
  const HvMutex::Locker lock(Mutex());
  sIsRouteChangeInProgress = false;
  for (AQIONode* node : mAllNodes) node->RestartIOFollowingRouteChange();
}

OSStatus AQIONodeManager::SetAudioObjectPropertyData(UInt32 object, const AudioObjectPropertyAddress& address,
                                                     UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                                     const void* data) {
  const bool isOfDevice = address.selector == kDevice_BufferFrames || address.selector == kDevice_SampleRate ||
                          address.selector == kDevice_VoiceBufferFrames;
  if (isOfDevice && sBlocksExternalDeviceControl) return kNoError;
  {
    const HvMutex::Locker lock(Mutex());
    for (const SharedNode& shared : mSharedNodes) {
      if (shared.node->IsOwnerOfAudioObject(object)) {
        return shared.node->SetAudioObjectProperty(object, address, qualifierSize, qualifier, size, data);
      }
    }
  }
  return AudioObjectSetPropertyData(object, &address, qualifierSize, qualifier, size, data);
}

// The host's calls

void AQMERestartIOFollowingRouteChange() {
  if (AQIONodeManager::Exists()) AQIONodeManager::Instance().RestartIOFollowingRouteChange();
}

void AQMEStopFreewheeling() {
  if (AQIONodeManager::Exists()) AQIONodeManager::Instance().StopFreewheeling();
}

OSStatus AQMESetAudioObjectPropertyData(UInt32 object, const AudioObjectPropertyAddress* address, UInt32 qualifierSize,
                                        const void* qualifier, UInt32 size, const void* data) {
  if (!address || (size > 0 && !data)) return kParameterError;
  return CatchStatus(kMemoryFullError, -1, [&] {
    return AQIONodeManager::Instance().SetAudioObjectPropertyData(object, *address, qualifierSize, qualifier, size,
                                                                  data);
  });
}
