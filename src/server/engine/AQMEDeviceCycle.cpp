#include <algorithm>
#include <cstring>
#include <ranges>

#include "platform/threads/FlushDenormals.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/AQMEDeviceWork.h"
#include "server/engine/ClientTime.h"
#include "server/engine/EngineLog.h"
#include "server/engine/PellAQIONodeClient.h"
#include "server/engine/VoicePath.h"
#include "utility/HvBufferList.h"
#include "utility/HvHostTimeBase.h"

namespace {

constexpr UInt64 kFreewheelTime = 5'000'000'000;  // ns
constexpr UInt64 kLongestGap = 250'000'000;       // between the cycles of a fade
constexpr UInt32 kSteadyCyclesBeforeFastPath = 10;

bool HaveSameSamples(const HvStreamBasicDescription& one, const HvStreamBasicDescription& other) {
  return one.formatFlags == other.formatFlags && one.bitsPerChannel == other.bitsPerChannel;
}

}  // namespace

// The cycle

UInt32 AQMEDevice::IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) {
  if (buffers.numberBuffers == 0 || frames == 0) return kOutput_Nothing;
  mPlainChannels = mProcessedChannels = 0;
  mOutput.tracker.AddDeviceTime(time, frames);
  if (const auto* const players = mPreparingPlayers.ForRender()) {
    for (AQIONodeClient* player : *players) PrepareClientOutput(*player, frames);
  }
  bool hasOutput = RenderOutput(frames, buffers, time);
  if (VoicePath* const voice = mVoicePathForCycles; voice && voice->IsActive()) {
    if (!hasOutput) {
      for (AudioBuffer& buffer : Buffers(buffers)) std::memset(buffer.data, 0, buffer.dataByteSize);
    }
    hasOutput = true;
    ++mProcessedChannels;
    voice->ProcessDownlinkAudio(buffers, frames, time);
  }
  StopWhenIdle();
  if (!hasOutput) return kOutput_Nothing;
  const bool isPlain = mPlainChannels == 1 && mProcessedChannels == 0;
  return isPlain ? kOutput_HasData : kOutput_HasData | kOutput_Dither;
}

bool AQMEDevice::RenderOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) {
  const OutputPlan* const plan = mPlan.ForRender();
  if (!plan || !plan->unit) return false;
  if (!TakesFastPath(*plan)) {
    UInt32 flags = 0;
    return AudioUnitRender(plan->unit, &flags, &time, 0, frames, &buffers) == kNoError &&
           !(flags & kRenderAction_OutputIsSilence);
  }
  const FlushDenormals flush;
  const Float32 gain = plan->fastChannel->AppliedGain();  // the mixers glide from here when this cycle changes it
  if (!plan->fastChannel->RenderDirectly(time, frames, buffers)) return false;
  if (gain != 1) {
    mFastPathVolume.level.current = mFastPathVolume.level.target = gain;
    mFastPathVolume.ApplyInPlace(buffers, frames);
  }
  return true;
}

/// A player goes past the mixers after some cycles in which nothing changed.
bool AQMEDevice::TakesFastPath(const OutputPlan& plan) {
  if (!plan.fastChannel) return false;
  if (mFastPath.serial != plan.serial) mFastPath = {plan.serial, 0};
  if (!plan.fastChannel->IsSteady()) {
    mFastPath.steadyCycles = 0;
    return false;
  }
  if (mFastPath.steadyCycles >= kSteadyCyclesBeforeFastPath) return true;
  ++mFastPath.steadyCycles;
  return false;
}

void AQMEDevice::IO_PerformInput(UInt32 frames, const AudioBufferList& buffers, const AudioTimeStamp& time) {
  if (buffers.numberBuffers > 0 && frames > 0) {
    mInput.tracker.AddDeviceTime(time, frames);
    mInputManager.DispatchInput(time, frames, buffers);
  }
  StopWhenIdle();
}

/// The I/O thread claims the end of the time, unless a start has taken it back.
void AQMEDevice::StopWhenIdle() {
  UInt64 end = mFreewheelEnd;
  if (end == kNever || end == kStopped || HvHostTimeBase::GetCurrentTime() < end) return;
  if (mFreewheelEnd.compare_exchange_strong(end, kStopped)) mIOUnit->DoStopIO();
}

void AQMEDevice::IO_BufferSizeChanged() {
  if (mVoicePath) mVoicePath->AdaptToDevice();
}

void AQMEDevice::PublishPreparingPlayers() {
  std::vector<AQIONodeClient*> players;
  std::ranges::copy_if(mClients, std::back_inserter(players),
                       [](const AQIONodeClient* client) { return client->preparesOutput && client->isRunning; });
  mPreparingPlayers.Set(mIOUnit->Gate(), std::make_shared<std::vector<AQIONodeClient*>>(std::move(players)));
}

// The way through the mixers

void AQMEDevice::EvaluateGraphForOptimizations() {
  if (!mMaster) return;
  const HvStreamBasicDescription& master = mOutput.ioFormat;
  const bool isBalanced = mBalance && mBalance->IsActive() && !IsOffline();
  OutputPlan plan{.unit = mMaster->Get()};

  const auto isPlaying = [](const auto& graph) { return graph->IsPlaying(); };
  const auto graph = std::ranges::find_if(mGraphs, isPlaying);
  if (!isBalanced && std::ranges::count_if(mGraphs, isPlaying) == 1 &&
      (*graph)->Format().channelsPerFrame == master.channelsPerFrame && HaveSameSamples((*graph)->Format(), master)) {
    plan.unit = (*graph)->Output().Get();
  }

  const auto isPlayer = [](const AQIONodeClient* client) { return !client->isInput && client->isRunning; };
  const auto player = std::ranges::find_if(mClients, isPlayer);
  if (!isBalanced && !MixEngineAlwaysFloat() && std::ranges::count_if(mClients, isPlayer) == 1) {
    const HvStreamBasicDescription& format = (*player)->ioFormat;
    MixerChannel* const channel = ChannelOf(**player);
    HvStreamBasicDescription::CommonPCMFormat samples;
    master.IdentifyCommonPCMFormat(samples);
    const bool isNative = format.IsEqual(master, false) && format.channelsPerFrame <= 2;
    if (isNative && channel && channel->IsConnected() && (*player)->timestampGenerator.frameOffset == 0 &&
        channel->AllowsFastPath(samples)) {
      plan.fastChannel = channel;
    }
  }

  const auto current = mPlan.Get();
  if (current && current->unit == plan.unit && current->fastChannel == plan.fastChannel) return;
  plan.serial = current ? current->serial + 1 : 1;
  mPlan.Set(mIOUnit->Gate(), std::make_shared<OutputPlan>(plan));
}

void AQMEDevice::ApplyDucking() {
  Float32 most = 0;
  const auto forEachChannel = [this](auto&& function) {
    for (const auto& graph : mGraphs) {
      for (const auto& channel : graph->Channels()) {
        if (channel) function(*channel);
      }
    }
  };
  forEachChannel([&](const MixerChannel& channel) {
    if (channel.IsConnected()) most = std::max(most, channel.DuckingAmount());
  });
  forEachChannel([&](MixerChannel& channel) { channel.SetDuckingFactor(channel.DuckingAmount() > 0 ? 1 : 1 - most); });
}

void AQMEDevice::ApplyParametersSoon() { mDeferredWork->DoSoon(); }

void AQMEDevice::ApplyDeferredParameters() {
  const HvMutex::Locker lock(Mutex());
  for (const auto& graph : mGraphs) {
    for (const auto& channel : graph->Channels()) {
      if (channel) channel->ApplyDeferredParameters();
    }
  }
}

// Starting and stopping

OSStatus AQMEDevice::StartIO() {
  mOutput.tracker.Restart();
  mInput.tracker.Restart();
  const OSStatus status = mIOUnit->DoStartIO();
  if (status != kNoError) {
    LogEngine(3, "AQMEDevice(%p)::StartIO: error %d", static_cast<void*>(this), static_cast<int>(status));
  }
  return status;
}

OSStatus AQMEDevice::EnsureIO() {
  const bool isStarted = mFreewheelEnd.exchange(kNever) != kStopped;
  OSStatus status = kNoError;
  if (mSecondaryClient && mRunningClients > 0) status = mSecondaryClient->Start();
  if (!isStarted) {
    if (status == kNoError) status = StartIO();
    if (status != kNoError) mFreewheelEnd = kStopped;
  } else if (status == kNoError && !mIOUnit->IsRunning()) {
    status = mIOUnit->RestartIO();
  }
  return status;
}

void AQMEDevice::StopIO() {
  if (mFreewheelEnd.exchange(kStopped) != kStopped) mIOUnit->DoStopIO();
}

void AQMEDevice::LetFreewheel() {
  if (mFreewheelEnd == kStopped) return;
  if (mMayFreewheel) {
    mFreewheelEnd = HostTimeAfter(kFreewheelTime);
  } else {
    StopIO();
  }
}

bool AQMEDevice::AwaitIOCycle(bool oneCycleTimeout) {
  const HvMutex::Unlocker unlocker(Mutex());  // all players are silent while a change of the device waits for the lock
  return mIOUnit->AwaitIOCycle(oneCycleTimeout ? AQMEIOUnit::WaitFor::kOneCycle : AQMEIOUnit::WaitFor::kCycle);
}

void AQMEDevice::SetSilent(AQIONodeClient& client, bool isSilent) {
  const HvMutex::Locker lock(Mutex());
  if (IsOffline()) return;  // nobody hears a cut between two renders
  if (MixerChannel* const channel = ChannelOf(client)) channel->SetSilent(isSilent);
}

bool AQMEDevice::IsFadingOut(const AQIONodeClient& client) const {
  const MixerChannel* const channel = ChannelOf(client);
  return channel && channel->IsFadingOut();
}

void AQMEDevice::AwaitSilence(AQIONodeClient& client) {
  // Without the lock, others may stop the client or add it anew.
  AwaitCyclesWhile([&] { return IsFadingOut(client); });
}

template <class Condition>
void AQMEDevice::AwaitCyclesWhile(Condition&& isFading) {
  UInt64 end = HostTimeAfter(kLongestGap);
  const HvMutex::Locker lock(Mutex());
  while (isFading()) {
    if (mStandsStillAt == GetIOCycleNumber()) return;  // somebody has waited already
    if (AwaitIOCycle(true)) {
      end = HostTimeAfter(kLongestGap);
    } else if (HvHostTimeBase::GetCurrentTime() >= end) {
      mStandsStillAt = GetIOCycleNumber();
    }
  }
}

void AQMEDevice::StopFreewheeling() {
  const HvMutex::Locker lock(Mutex());
  if (mRunningClients == 0 && !IsOffline()) StopIO();
}

OSStatus AQMEDevice::SilenceOutput(int, UInt32 silence) { return mIOUnit->SilenceOutput(silence); }

OSStatus AQMEDevice::DeviceGetNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags) {
  const HvMutex::Locker lock(Mutex());
  if (!mIOUnit->IsRunning()) {
    if (const OSStatus status = EnsureIO()) return status;
    if (mRunningClients == 0) LetFreewheel();
  }
  return mIOUnit->GetDeviceNearestStartTime(ioTime, flags);
}

// Changes of the route

void AQMEDevice::RestartIOFollowingRouteChange() {
  constexpr UInt32 kPollMicroseconds = 5000;
  if (IsOffline()) return;
  while (true) {
    {
      const HvMutex::Tryer lock(Mutex());
      if (lock.HasLock()) {
        if (mRunningClients == 0) return;
        if (const OSStatus status = EnsureIO()) {
          LogEngine(3, "AQMEDevice(%p)::RestartIOFollowingRouteChange: error %d", static_cast<void*>(this),
                    static_cast<int>(status));
        }
        return;
      }
    }
    // Whoever has the lock may be waiting for the device.
    if (mIOUnit->IsRunning()) return;
    mIOUnit->RestartForWaiters();
    usleep(kPollMicroseconds);
  }
}

void AQMEDevice::CheckSystemDeviceChange(UInt32 systemSoundsDevice) {
  {
    const HvMutex::Locker lock(Mutex());
    const bool isDefault = IsDefaultDevice(mDeviceID);
    const bool isSystem = mDeviceID == kPseudoDevice_SystemOutput;
    if ((isDefault && systemSoundsDevice != 0) || (isSystem && systemSoundsDevice == 0)) {
      const auto follows = [](const AQIONodeClient* client) {
        return (client->GetTopologyFlags() & kTopology_FollowsSystemDevice) != 0;
      };
      if (isDefault) {  // which goes on running
        for (AQIONodeClient* client : mClients | std::views::filter(follows)) SetSilent(*client, true);
        AwaitCyclesWhile([&] {
          return std::ranges::any_of(
              mClients, [&](const AQIONodeClient* client) { return follows(client) && IsFadingOut(*client); });
        });
      }
      const auto clients = mClients;
      for (AQIONodeClient* client : clients | std::views::filter(follows)) client->SystemDeviceChanged();
    } else if (isSystem && systemSoundsDevice != GetRealAudioDeviceID()) {
      SwitchToDevice(systemSoundsDevice);
    }
  }
  CheckSlaveSystemDevice();
}

void AQMEDevice::SwitchToDevice(AudioDeviceID device) {
  if (const OSStatus status = mIOUnit->SelectDevice(device)) {
    LogEngine(3, "AQMEDevice(%p)::CheckSystemDeviceChange: error %s switching to device 0x%x", static_cast<void*>(this),
              HvX4CCString(status).get(), device);
    return;
  }
  mIOUnit->TriggerAdaptToDevice();
  if (mRunningClients > 0) EnsureIO();
}

/// Where system sounds end in the same hardware, their device runs whenever this one does. Without the lock: nodes are
/// looked for, made and ended before any device is locked.
void AQMEDevice::CheckSlaveSystemDevice() {
  if (!IsDefaultDevice(mDeviceID)) return;
  AQIONodeManager& manager = AQIONodeManager::Instance();
  AQIONode* node = nullptr;
  if (AQMESinglePhysicalDeviceIsSpanningMultipleVADs()) node = manager.FindAQIONode(false, kPseudoDevice_SystemOutput);
  if (node == this) {
    manager.ReleaseAQIONode(node);
    node = nullptr;
  }
  {
    const HvMutex::Locker lock(Mutex());
    if (node != mSecondaryNode) {
      mSecondaryClient.reset();
      std::swap(node, mSecondaryNode);
      if (mSecondaryNode) {
        mSecondaryClient = std::make_unique<PellAQIONodeClient>(kTopology_FollowsSystemDevice, *mSecondaryNode);
        if (mRunningClients > 0 && !AQIONodeManager::IsRouteChangeInProgress()) mSecondaryClient->Start();
      }
    }
  }
  if (node) manager.ReleaseAQIONode(node);
}
