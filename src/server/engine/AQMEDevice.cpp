#include "server/engine/AQMEDevice.h"

#include <algorithm>

#include "Sonorix/AudioQueue.h"
#include "platform/threads/HostClock.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEDeviceWork.h"
#include "server/engine/AQMEIOManager.h"
#include "server/engine/AQMEIO_Offline.h"
#include "server/engine/ClientTime.h"
#include "server/engine/HardwareValue.h"
#include "server/engine/PellAQIONodeClient.h"
#include "server/engine/VoicePath.h"

namespace {

constexpr OSStatus kClientNotAdded = -66636;

}  // namespace

AQMEDevice::AQMEDevice(UInt32 deviceID, std::shared_ptr<AQMEIOUnit> unit)
    : AQIONode(deviceID),
      mIOUnit(std::move(unit)),
      mInputManager(*mIOUnit),
      mDeferredWork(std::make_shared<DeferredWork>(*this)) {}

AQMEDevice::AQMEDevice(UInt32 deviceID) : AQMEDevice(deviceID, AQMEIOManager::Instance().FindIOUnit(deviceID)) {
  const HvMutex::Locker lock(Mutex());
  mIOUnit->AddNotificationClient(*this);
  if (IsVirtualDevice(deviceID)) {
    mMayFreewheel = AQMEFreewheelingAllowed(GetRealAudioDeviceID());
    mIOUnit->GetListenerProxy().AddRouteChangeListener(this, [this](UInt32, auto) {
      mMayFreewheel = AQMEFreewheelingAllowed(GetRealAudioDeviceID());
      mIOUnit->TriggerAdaptToDevice();
      return true;
    });
  }
  ThrowIfError(mIOUnit->Initialize());
  IO_AdaptToDevice(0);
}

AQMEDevice::AQMEDevice(const AudioStreamBasicDescription& offlineFormat, const AudioChannelLayout* offlineLayout)
    : AQMEDevice(kPseudoDevice_Offline, std::make_shared<AQMEIO_Offline>(offlineFormat)) {
  {
    const HvMutex::Locker lock(Mutex());
    if (offlineLayout) mOutputLayout = offlineLayout;
    IO_AdaptToDevice(0);
    ThrowIfError(mIOUnit->Initialize());
    ThrowIfError(EnsureIO());
  }
  AQIONodeManager::Instance().AddIONode(*this);
}

AQMEDevice::~AQMEDevice() {
  AQIONodeManager::Instance().RemoveIONode(*this);
  mDeferredWork->Forget();
  mIOUnit->GetListenerProxy().RemoveListeners(this);
  {
    const HvMutex::Locker lock(Mutex());
    StopIO();
    mIOUnit->RemoveNotificationClient(*this);
    mIOUnit->DisconnectClientFromAllStreams(*this);
    mSecondaryClient.reset();
  }
  if (mSecondaryNode) AQIONodeManager::Instance().ReleaseAQIONode(mSecondaryNode);
}

// Adding and removing

OSStatus AQMEDevice::AddIOClient(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  if (client.isAdded) return kNoError;
  client.isAdded = true;
  client.busID = -1;
  mClients.push_back(&client);
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] { return ConnectClient(client); });
  if (status != kNoError) RemoveIOClient(client);
  return status;
}

OSStatus AQMEDevice::ConnectClient(AQIONodeClient& client) {
  const bool wantsVoice = client.GetTopologyFlags() & kTopology_VoiceProcessing;
  if (wantsVoice && !mVoicePath) {
    const VoicePath::Factory factory = VoicePath::sFactory;
    if (!factory) return kQueueError_ProcessorNotSupported;
    mVoicePath = factory(*this, mInputManager);
    mVoicePathForCycles = mVoicePath.get();
  }
  SetClientIOFormat(client);
  if (client.isInput) return mInputManager.AddInputClient(client, mVoicePath.get());
  if (!wantsVoice) return AddOutputChannel(client);
  return mVoicePath->AddOutputClient(client);
}

OSStatus AQMEDevice::AddOutputChannel(AQIONodeClient& client) {
  if (!mMaster) {
    auto master = std::make_unique<XAUMixer>();
    if (const OSStatus status = master->Open()) return status;
    mMaster = std::move(master);
    ApplyMasterMixFormat();
  }
  const UInt32 graph = FindOrCreateSubmixGraph({client.ioFormat.sampleRate, client.ioFormat.channelsPerFrame > 2});
  UInt32 bus = 0;
  const OSStatus status = mGraphs[graph]->AddChannel(client, bus);
  if (status == kNoError) client.busID = static_cast<SInt32>(bus | graph << 16);
  return status;
}

/// A graph without players may serve others.
UInt32 AQMEDevice::FindOrCreateSubmixGraph(const SubmixKey& key) {
  auto found = std::ranges::find_if(mGraphs, [&](const auto& graph) { return graph->Key() == key; });
  if (found == mGraphs.end()) {
    found = std::ranges::find_if(mGraphs, [](const auto& graph) { return graph->IsUnused(); });
    if (found != mGraphs.end()) {
      (*found)->Reuse(key);
    } else {
      found = mGraphs.insert(found, std::make_unique<SubmixGraph>(*this, key));
    }
  }
  return static_cast<UInt32>(found - mGraphs.begin());
}

MixerChannel* AQMEDevice::ChannelOf(const AQIONodeClient& client) const {
  if (!client.isAdded || client.isInput || client.busID < 0) return nullptr;
  const auto graph = static_cast<UInt32>(client.busID) >> 16;
  return graph < mGraphs.size() ? mGraphs[graph]->Channel(client.busID & 0xFFFF) : nullptr;
}

void AQMEDevice::RemoveIOClient(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  RemoveRunningClient(client, false);
  if (!client.isAdded) return;
  MixerChannel* const channel = ChannelOf(client);
  client.isAdded = false;
  std::erase(mClients, &client);
  const bool hasVoice = mVoicePath && client.GetTopologyFlags() & kTopology_VoiceProcessing;
  if (client.isInput) {
    mInputManager.RemoveInputClient(client, mVoicePath.get());
  } else if (hasVoice) {
    mVoicePath->RemoveOutputClient(client);
    mIOUnit->AwaitCycleEnd();
  }
  if (channel) channel->Graph().RemoveChannel(channel->Bus());
}

OSStatus AQMEDevice::RemoveAndReAddIOClient(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  RemoveIOClient(client);
  return AddIOClient(client);
}

OSStatus AQMEDevice::RenegotiateIOFormat(AQIONodeClient& client, bool& outChanged) {
  const HvMutex::Locker lock(Mutex());
  const HvStreamBasicDescription format = DetermineClientIOFormat(client);
  outChanged = !format.IsEqual(client.ioFormat, false);
  if (!outChanged) return kNoError;
  MixerChannel* const channel = ChannelOf(client);
  if (!channel || format.sampleRate != client.ioFormat.sampleRate ||
      format.channelsPerFrame != client.ioFormat.channelsPerFrame) {
    return RemoveAndReAddIOClient(client);
  }
  const OSStatus status = channel->Graph().ChangeChannel(*channel, [&] {
    client.ioFormat = format;
    channel->RebuildMixerChannelChain();
  });
  EvaluateGraphForOptimizations();
  return status;
}

// Starting and stopping

OSStatus AQMEDevice::AddRunningClient(AQIONodeClient& client, bool waitForFirstCycle) {
  const UInt64 end = HostTimeAfter(AQMEIOUnit::kLongestWait);  // for all that has to be started
  const HvMutex::Locker lock(Mutex());
  if (!client.isAdded) return kClientNotAdded;
  if (client.isRunning) return kNoError;
  mIOUnit->AwaitCycleEnd();  // the latest one of its former run may still be at work on it
  ResetClientTime(client);
  client.wasServiced = false;
  client.outputEndHostTime = 0;
  if (IsOffline()) {
    const DeviceTimeTracker::Times now = mOutput.tracker.Get();
    client.isFirstCycle = false;
    client.resynchronisationMark = now.resynchronisation;
    client.nodeTime.sampleTime = now.sampleTime;
    client.nodeTime.hostTime = now.hostTime;
    client.nodeTime.flags = now.flags & (kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid);
    client.nextNodeSampleTime = mOutput.tracker.NextSampleTime();
  }
  client.isRunning = true;
  ++mRunningClients;
  if (client.isInput) TellWhetherItIsRecorded();
  if (client.preparesOutput) PublishPreparingPlayers();

  OSStatus status = kNoError;
  if (MixerChannel* const channel = ChannelOf(client)) {
    status = channel->Graph().ConnectChannel(*channel);
    ApplyDucking();
    EvaluateGraphForOptimizations();
  }
  if (status == kNoError && !IsOffline()) {
    if (!AQIONodeManager::IsRouteChangeInProgress()) status = EnsureIO();
    if (status == kNoError && waitForFirstCycle) status = mIOUnit->AwaitService(client, end);
  }
  if (status != kNoError) StopClient(client, false, true);
  return status;
}

void AQMEDevice::RemoveRunningClient(AQIONodeClient& client, bool awaitCycle) { StopClient(client, awaitCycle, false); }

void AQMEDevice::StopClient(AQIONodeClient& client, bool awaitCycle, bool immediate) {
  const HvMutex::Locker lock(Mutex());
  if (!client.isRunning) return;
  if (mVoicePath && awaitCycle && !immediate) {
    while (client.isRunning && mVoicePath->FadeOut(client)) {
      if (!AwaitIOCycle(true)) break;
    }
    if (!client.isRunning) return;  // without the lock, others may have stopped it
  }
  MixerChannel* channel = ChannelOf(client);
  if (channel && channel->IsConnected() && awaitCycle && !immediate && !IsOffline()) {
    channel->SetSilent(true);
    AwaitSilence(client);
    // Without the lock, others may have stopped the client or added it anew.
    if (!client.isRunning) return;
    channel = ChannelOf(client);
  }
  if (channel) {
    channel->Graph().DisconnectChannel(*channel);
    channel->SetSilent(false);
  }
  client.isRunning = false;
  if (client.isInput) TellWhetherItIsRecorded();
  if (client.preparesOutput) PublishPreparingPlayers();
  mIOUnit->AwaitCycleEnd();
  ApplyDucking();
  EvaluateGraphForOptimizations();
  if (--mRunningClients > 0 || IsOffline()) return;
  LetFreewheel();
  if (mSecondaryClient) mSecondaryClient->Stop();
}

/// Its microphone is open only then.
void AQMEDevice::TellWhetherItIsRecorded() {
  const auto records = [](const AQIONodeClient* client) { return client->isInput && client->isRunning; };
  SetHardwareValue(GetRealAudioDeviceID(), kDevice_IsRecorded, UInt32{std::ranges::any_of(mClients, records)},
                   kHardwareScope_Input);
}
