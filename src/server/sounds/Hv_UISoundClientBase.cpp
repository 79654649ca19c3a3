#include "server/sounds/Hv_UISoundClientBase.h"

#include "server/engine/AQIONodeManager.h"
#include "server/engine/HvListenerProxy.h"
#include "server/engine/VirtualAudioDevices.h"
#include "utility/Status.h"
#include "utility/XLog.h"

Hv_UISoundClientBase::Hv_UISoundClientBase(Float64 sampleRate, UInt32 channels)
    : AQIONodeClient(0, false), mProposedIOFormat(sampleRate, HvStreamBasicDescription::kInt16, channels, false) {}

HvMutex* Hv_UISoundClientBase::LockOf(AQIONode& node) {
  HvListenerProxy* const proxy = node.GetListenerProxy();
  return proxy ? &proxy->Mutex() : nullptr;
}

void Hv_UISoundClientBase::JoinNode() {
  AQIONode* const node = AQIONodeManager::Instance().FindAQIONode(false, kPseudoDevice_SystemOutput);
  if (!node) Throw(-1);
  OSStatus status;
  {
    const HvMutex::Locker lock(LockOf(*node));
    if (mProposedIOFormat.sampleRate == 0) mProposedIOFormat.sampleRate = node->GetDeviceSampleRate();
    mNode = node;
    status = Enter(*node);
  }
  if (status == kNoError) return;
  LeaveNode();
  Throw(status);
}

OSStatus Hv_UISoundClientBase::Enter(AQIONode& node) {
  const OSStatus status = node.AddIOClient(*this);
  return status == kNoError ? BuildAudioConverter() : status;
}

/// The manager is asked without a node's lock, since it has its own when it calls nodes.
void Hv_UISoundClientBase::LeaveNode() {
  AQIONode* left = nullptr;
  WithNode([&](AQIONode& node) {
    node.RemoveIOClient(*this);
    mNode = nullptr;
    left = &node;
  });
  if (left) AQIONodeManager::Instance().ReleaseAQIONode(left);
}

void Hv_UISoundClientBase::SystemDeviceChanged() {
  AQIONodeManager& manager = AQIONodeManager::Instance();
  AQIONode* const node = manager.FindAQIONode(false, kPseudoDevice_SystemOutput);
  if (!node) {
    XLog::Log(3, "Hv_UISoundClientBase::SystemDeviceChanged: FindAQIONode failed for device 0x%x",
              kPseudoDevice_SystemOutput);
    return;
  }
  const bool wasRunning = isRunning;
  const HvMutex::Locker lock(LockOf(*node));
  AQIONode* const left = mNode.exchange(node);
  left->RemoveIOClient(*this);
  manager.ReleaseAQIONode(left);
  OSStatus status = Enter(*node);
  if (status != kNoError) {
    LeaveNode();
  } else if (wasRunning) {
    node->SetSilent(*this, true);
    status = node->AddRunningClient(*this, false);
    node->SetSilent(*this, false);
  }
  if (status == kNoError) return;
  OutputLost();
  XLog::Log(3, "Hv_UISoundClientBase::SystemDeviceChanged: error %s", HvX4CCString(status).get());
}

bool Hv_UISoundClientBase::Run(AQIONode& node) {
  mIsPlaying = true;  // before the first cycle
  const OSStatus status = node.AddRunningClient(*this, false);
  if (status == kNoError) return true;
  mIsPlaying = false;
  XLog::Log(3, "Hv_UISoundClient::StartPlaying: AddRunningClient failed (status = %d).", static_cast<int>(status));
  return false;
}

void Hv_UISoundClientBase::StartPlaying(bool, Float32, UInt32, bool& outBusy) {
  outBusy = !WithNode([&](AQIONode& node) { Run(node); });
}

void Hv_UISoundClientBase::StopPlaying(bool) {
  WithNode([&](AQIONode& node) {
    if (mIsPlaying.exchange(false)) node.RemoveRunningClient(*this, false);
  });
}

char* Hv_UISoundClientBase::AQIONodeClientDescription(char* buffer, UInt32 size) const {
  std::snprintf(buffer, size, "<Hv_UISoundClientBase@%p>", static_cast<const void*>(this));
  return buffer;
}
