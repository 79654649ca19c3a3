#include "server/engine/AQMEIOUnit.h"

#include <algorithm>

#include "Sonorix/AudioQueue.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvHostTimeBase.h"

namespace {

constexpr UInt64 kCycleTimeout = 3'000'000'000;  // ns
constexpr UInt64 kUnknownCycle = 150'000'000;
constexpr int kMostAttempts = 5;

}  // namespace

AQMEIOUnit::AQMEIOUnit() : mListenerProxy(std::make_shared<HvListenerProxy>("AQMEIOUnit.mMutex")) {}

void AQMEIOUnit::AwaitCycleEnd() {
  if (!mGate.IsInsideRender()) mWaiter.AwaitCycleEnd();
}

// Adaptation

void AQMEIOUnit::AddNotificationClient(AQMEIOClient& client) {
  const HvMutex::Locker lock(Mutex());
  if (std::ranges::find(mNotificationClients, &client) == mNotificationClients.end()) {
    mNotificationClients.push_back(&client);
  }
}

void AQMEIOUnit::RemoveNotificationClient(AQMEIOClient& client) {
  const HvMutex::Locker lock(Mutex());
  std::erase(mNotificationClients, &client);
}

void AQMEIOUnit::TriggerAdaptToDevice() {
  const HvMutex::Locker lock(Mutex());
  AdaptToDevice();
}

bool AQMEIOUnit::DeviceConfigurationChanged(UInt32 delivery) {
  mIsAdaptationPending = true;
  if (!(delivery & HvListenerProxy::kHasLock)) return false;
  AdaptToDevice();
  return true;
}

void AQMEIOUnit::AdaptToDevice() {
  const RenderGate::Pause pause(mGate, RenderGate::kForEver);
  mIsAdaptationPending = false;  // what changes from now on calls for another adaptation
  ReadDevice();
  ++mAdaptationGeneration;
  const auto clients = mNotificationClients;
  for (AQMEIOClient* client : clients) client->IO_AdaptToDevice(mAdaptationGeneration);
}

// The device

void AQMEIOUnit::ReadDevice() {
  const AudioDeviceID device = mDevice;
  UInt32 safetyOffset = 0, latency = 0;
  if (device) {
    GetHardwareValue(device, kDevice_SafetyOffset, safetyOffset, kHardwareScope_Output);
    GetHardwareValue(device, kDevice_Latency, latency, kHardwareScope_Output);
  }
  mOutputLatency = safetyOffset + latency;
}

OSStatus AQMEIOUnit::SelectDevice(AudioDeviceID device) {
  if (device == mDevice) return kNoError;
  DetachFromDevice();
  mDevice = device;
  ReadDevice();
  return AttachToDevice();
}

OSStatus AQMEIOUnit::AttachToDevice() {
  const AudioDeviceID device = mDevice;
  if (!device) return kNoError;
  mListenerProxy->AddHALListener(this, device,
                                 {{kDevice_SampleRate, kHardwareScope_Global, kHardwareElement_Whole},
                                  {kDevice_Streams, kHardwareScope_Output, kHardwareElement_Whole},
                                  {kDevice_Streams, kHardwareScope_Input, kHardwareElement_Whole},
                                  {kStream_Format, kHardwareScope_Any, kHardwareElement_Any}},
                                 [this](UInt32 delivery, auto) { return DeviceConfigurationChanged(delivery); });
  mListenerProxy->AddHALListener(this, device, {{kDevice_BufferFrames, kHardwareScope_Global, kHardwareElement_Whole}},
                                 [this](UInt32 delivery, auto) {
                                   if (!(delivery & HvListenerProxy::kHasLock)) return false;
                                   ReadDevice();  // its latency may be some cycles
                                   const auto clients = mNotificationClients;
                                   for (AQMEIOClient* client : clients) client->IO_BufferSizeChanged();
                                   return true;
                                 });
  return kNoError;
}

void AQMEIOUnit::DetachFromDevice() {
  mListenerProxy->RemoveListeners(this);
  mDevice = 0;
}

OSStatus AQMEIOUnit::SetAudioObjectProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                            UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                            const void* data) {
  return AudioObjectSetPropertyData(object ? object : mDevice.load(), &address, qualifierSize, qualifier, size, data);
}

OSStatus AQMEIOUnit::GetAudioObjectProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                            UInt32 qualifierSize, const void* qualifier, UInt32& ioSize,
                                            void* outData) {
  return AudioObjectGetPropertyData(object ? object : mDevice.load(), &address, qualifierSize, qualifier, &ioSize,
                                    outData);
}

OSStatus AQMEIOUnit::GetAudioObjectPropertySize(HardwareObject object, const AudioObjectPropertyAddress& address,
                                                UInt32 qualifierSize, const void* qualifier, UInt32& outSize) {
  return AudioObjectGetPropertyDataSize(object ? object : mDevice.load(), &address, qualifierSize, qualifier, &outSize);
}

OSStatus AQMEIOUnit::GetDeviceCurrentTime(AudioTimeStamp& outTime) {
  return AudioDeviceGetCurrentTime(mDevice, &outTime);
}

OSStatus AQMEIOUnit::GetDeviceNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags) {
  return AudioDeviceGetNearestStartTime(mDevice, &ioTime, flags);
}

OSStatus AQMEIOUnit::TranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime) {
  return AudioDeviceTranslateTime(mDevice, &time, &ioTime);
}

OSStatus AQMEIOUnit::SilenceOutput(UInt32 silence) {
  constexpr UInt64 kNothing = 0;
  return SetAudioObjectProperty(0, {kDevice_SilenceOutput, kHardwareScope_Global, kHardwareElement_Whole},
                                sizeof silence, &silence, sizeof kNothing, &kNothing);
}

// Input and output

OSStatus AQMEIOUnit::DoStartIO() {
  if (mStarts++ == 0) AwaitCycleEnd();  // a cycle that is just stopping the device
  const OSStatus status = RestartIO();
  if (status != kNoError) DoStopIO();
  return status;
}

OSStatus AQMEIOUnit::RestartIO() {
  engine::Waiter::Wait wait(mWaiter);
  if (const OSStatus status = StartIO()) {
    LogEngine(3, "AQMEIOUnit::DoStartIO: error %d", static_cast<int>(status));
    return status;
  }
  if (Await(wait, WaitFor::kStart, kLongestWait)) return kNoError;
  LogEngine(3, "AQMEIOUnit::DoStartIO: timeout");
  return kQueueError_CannotStart;
}

void AQMEIOUnit::DoStopIO() {
  if (--mStarts == 0) StopIO();
}

bool AQMEIOUnit::IsRunning() {
  UInt32 isRunning = 0;
  const AudioDeviceID device = mDevice;
  return device && GetHardwareValue(device, kDevice_IsRunning, isRunning) && isRunning != 0;
}

bool AQMEIOUnit::AwaitIOCycle(WaitFor what, UInt64 longestNanoseconds) {
  engine::Waiter::Wait wait(mWaiter);
  return Await(wait, what, longestNanoseconds);
}

bool AQMEIOUnit::Await(engine::Waiter::Wait& wait, WaitFor what, UInt64 longestNanoseconds) {
  if (mDevice == 0) return true;  // cycles come when somebody renders
  ++sWaitingThreads;
  UInt64 timeout = kCycleTimeout;
  if (what == WaitFor::kOneCycle) {
    Float64 rate = 0;
    UInt32 frames = 0;
    GetHardwareValue(mDevice, kDevice_SampleRate, rate);
    GetHardwareValue(mDevice, kDevice_BufferFrames, frames);
    timeout = rate > 0 ? NanosecondsOf(frames / rate) : 0;
    if (timeout == 0) timeout = kUnknownCycle;
  }

  const UInt64 end = HostTimeAfter(longestNanoseconds);
  bool hasRun = false;
  for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
    const UInt64 now = mach_absolute_time();
    if (now >= end) break;
    const engine::Waiter::Event event = wait.For(std::min(timeout, end - now));
    hasRun = event == engine::Waiter::kCycle;
    if (hasRun || (event == engine::Waiter::kTimeOut && what == WaitFor::kStart)) break;
    if (AQIONodeManager::IsRouteChangeInProgress()) continue;  // the host's word starts the device
    const HvMutex::Locker lock(Mutex());  // who awaits service has given it up, and the streams may be changing
    if (const OSStatus status = StartIO()) {
      LogEngine(3, "AQMEIOUnit::AwaitIOCycle: error %d", static_cast<int>(status));
      break;
    }
  }
  --sWaitingThreads;
  return hasRun;
}

OSStatus AQMEIOUnit::AwaitService(const AQIONodeClient& client, UInt64 end) {
  constexpr UInt32 kMostCycles = 20;
  const HvMutex::Unlocker unlocker(Mutex());  // cycles may be silent until the clients have adapted to a change
  const UInt32 first = mServingCycles;
  while (mServingCycles - first < kMostCycles && !client.wasServiced) {
    const UInt64 now = mach_absolute_time();
    if (now >= end || !AwaitIOCycle(WaitFor::kCycle, end - now)) break;
  }
  return client.wasServiced ? OSStatus{kNoError} : OSStatus{kQueueError_CannotStart};
}

bool AQMEIOUnit::RestartForWaiters() {
  if (!mWaiter.HasWaits()) return false;
  mWaiter.AskForRestart();
  return true;
}
