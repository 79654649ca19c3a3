#include "server/engine/AQIONodeManager.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "Sonorix/MixerEngine.h"
#include "platform/ports/Notify.h"
#include "server/common/MediaServerServices.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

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
  AQMEDevice* const made = device.release();
  const HvMutex::Unlocker unlocker(Mutex());  // the call locks another device, too
  made->CheckSlaveSystemDevice();
  return made;
}

void AQIONodeManager::ReleaseAQIONode(AQIONode* node) {
  std::unique_ptr<AQIONode> last;  // ends without the lock
  const HvMutex::Locker lock(Mutex());
  const auto shared = std::ranges::find(mSharedNodes, node, &SharedNode::node);
  if (shared == mSharedNodes.end() || --shared->users > 0) return;
  mSharedNodes.erase(shared);
  last.reset(node);
}

void AQIONodeManager::AddIONode(AQIONode& node) {
  const HvMutex::Locker lock(Mutex());
  mPrivateNodes.push_back(std::make_shared<PrivateNode>(node));
}

void AQIONodeManager::RemoveIONode(AQIONode& node) {
  std::shared_ptr<PrivateNode> ended;
  {
    const HvMutex::Locker lock(Mutex());
    const auto found = std::ranges::find(mPrivateNodes, &node, [](const auto& known) { return known->node; });
    if (found == mPrivateNodes.end()) return;
    ended = std::move(*found);
    mPrivateNodes.erase(found);
  }
  const HvMutex::Locker call(ended->call);
  ended->node = nullptr;
}

template <class Function>
void AQIONodeManager::ForEachSharedNode(Function&& function) {
  const HvMutex::Unlocker unlocker(Mutex());
  std::vector<NodeUse> nodes;
  {
    const HvMutex::Locker lock(Mutex());
    for (SharedNode& shared : mSharedNodes) {
      nodes.emplace_back(shared.node);
      ++shared.users;
    }
  }
  for (const NodeUse& node : nodes) function(*node);
}

template <class Function>
void AQIONodeManager::ForEachNode(Function&& function) {
  const HvMutex::Unlocker unlocker(Mutex());
  ForEachSharedNode(function);
  std::vector<std::shared_ptr<PrivateNode>> nodes;
  {
    const HvMutex::Locker lock(Mutex());
    nodes = mPrivateNodes;
  }
  for (const auto& known : nodes) {
    const HvMutex::Locker call(known->call);
    if (known->node) function(*known->node);
  }
}

void AQIONodeManager::HALDeviceListChanged() {
  bool found = false;
  AudioDeviceID systemSounds = 0;
  GetHardwareList<AudioDeviceID>(kHardware_SystemObject, kHardware_Devices, kHardwareScope_Global, &found);
  if (!found) return;
  FindVirtualAudioDevice(kPseudoDevice_SystemOutput, systemSounds);
  mSystemSoundsDevice = systemSounds;
  AQIONode* const output = FindSharedNode(false, kPseudoDevice_DefaultOutput);  // which always stays
  HvMutex* const outputLock = output ? &output->GetListenerProxy()->Mutex() : nullptr;
  // The node for system sounds comes first: others' clients may move there, and need its new device.
  for (const bool isForSystemSounds : {true, false}) {
    ForEachSharedNode([=](AQIONode& node) {
      const UInt32 id = node.GetDeviceID();
      if (!IsVirtualDevice(id) || (id == kPseudoDevice_SystemOutput) != isForSystemSounds) return;
      // Its clients may move to the default output, whose lock comes first wherever both are held.
      const HvMutex::Locker lock(isForSystemSounds ? outputLock : nullptr);
      node.CheckSystemDeviceChange(systemSounds);
    });
  }
}

// Calls to all

void AQIONodeManager::BalanceChanged() {
  ForEachSharedNode([](AQIONode& node) { node.BalanceChanged(); });
}

void AQIONodeManager::StopFreewheeling() {
  ForEachSharedNode([](AQIONode& node) { node.StopFreewheeling(); });
}

void AQIONodeManager::SilenceOutput(int processID, UInt32 silence) {
  ForEachNode([&](AQIONode& node) { node.SilenceOutput(processID, silence); });
}

void AQIONodeManager::RestartIOFollowingRouteChange() {
  sIsRouteChangeInProgress = false;
  ForEachNode([](AQIONode& node) { node.RestartIOFollowingRouteChange(); });
}

OSStatus AQIONodeManager::SetAudioObjectPropertyData(UInt32 object, const AudioObjectPropertyAddress& address,
                                                     UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                                     const void* data) {
  const bool isOfDevice = address.selector == kDevice_BufferFrames || address.selector == kDevice_SampleRate ||
                          address.selector == kDevice_VoiceBufferFrames;
  if (isOfDevice && sBlocksExternalDeviceControl) return kNoError;
  if (IsVirtualDevice(object)) FindVirtualAudioDevice(object, object);
  NodeUse owner;
  {
    const HvMutex::Locker lock(Mutex());
    const auto isOwner = [object](const SharedNode& shared) { return shared.node->IsOwnerOfAudioObject(object); };
    if (const auto found = std::ranges::find_if(mSharedNodes, isOwner); found != mSharedNodes.end()) {
      owner.reset(found->node);
      ++found->users;
    }
  }
  if (owner) return owner->SetAudioObjectProperty(object, address, qualifierSize, qualifier, size, data);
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
