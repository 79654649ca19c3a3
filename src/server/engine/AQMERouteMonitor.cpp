#include "server/engine/AQMERouteMonitor.h"

#include "platform/runtime/QLRef.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvQLCollections.h"

namespace {

/// The place of the last port whose type is in the list; 0 when there is none.
UInt32 KindOf(const AQMERouteMonitor::PortList& ports, std::initializer_list<UInt32> types) {
  UInt32 kind = 0;
  for (const auto& port : ports) {
    const auto found = std::find(types.begin(), types.end(), port.type);
    if (found != types.end()) kind = static_cast<UInt32>(found - types.begin());
  }
  return kind;
}

/// By the kind of input, then of output.
constexpr Float32 kSuppression[2][3] = {{0.75f, 0.5f, 0.75f}, {0.75f, 0.5f, 0.5f}};

}  // namespace

OSStatus AQMERouteMonitor::FetchCurrentPorts(AudioDeviceID device, bool input, PortList& outPorts) {
  outPorts.clear();
  const AudioObjectPropertyAddress address{kDevice_ActivePorts, input ? kHardwareScope_Input : kHardwareScope_Output,
                                           kHardwareElement_Whole};
  QLArrayRef array = nullptr;
  UInt32 size = sizeof array;
  if (const OSStatus status = AudioObjectGetPropertyData(device, &address, 0, nullptr, &size, &array)) return status;
  const HvQLArray ports(array, true, false);
  for (UInt32 i = 0; i < ports.Size(); ++i) {
    Port port{};
    if (!ports.GetUInt32(i, port.id) || !GetHardwareValue(port.id, kPort_Type, port.type)) {
      return kHardwareError_UnknownObject;
    }
    outPorts.push_back(port);
  }
  return kNoError;
}

AQMERouteMonitor::AQMERouteMonitor(HvListenerProxy& proxy, AudioDeviceID device) : mProxy(proxy), mDevice(device) {
  const auto listen = [&](HardwareProperty selector, UInt32 scope, void (AQMERouteMonitor::*changed)()) {
    proxy.AddHALListener(this, device, {{selector, scope, kHardwareElement_Whole}},
                         [this, changed](UInt32 delivery, auto) {
                           if (delivery & HvListenerProxy::kHasLock) (this->*changed)();
                           return (delivery & HvListenerProxy::kHasLock) != 0;
                         });
  };
  listen(kDevice_ActivePorts, kHardwareScope_Global, &AQMERouteMonitor::GetCurrentPorts);
  listen(kDevice_EnabledInputChannels, kHardwareScope_Input, &AQMERouteMonitor::GetEnabledInputChannels);
}

AQMERouteMonitor::~AQMERouteMonitor() { mProxy.RemoveListeners(this); }

void AQMERouteMonitor::GetCurrentPorts() {
  OSStatus status = FetchCurrentPorts(mDevice, false, mOutputPorts);
  if (status == kNoError) status = FetchCurrentPorts(mDevice, true, mInputPorts);
  const UInt32 input = KindOf(mInputPorts, {kPort_Microphone, kPort_HeadsetMicrophone});
  const UInt32 output = KindOf(mOutputPorts, {kPort_Speaker, kPort_Headset, kPort_Receiver});
  mSuppression = kSuppression[input][output];
  ActivePortsChanged();
  if (status != kNoError) LogEngine(3, "AQMERouteMonitor::GetCurrentPorts: Error %s", HvX4CCString(status).get());
}

void AQMERouteMonitor::GetEnabledInputChannels() {
  bool found = false;
  mEnabledInputChannels = GetHardwareList<UInt32>(mDevice, kDevice_EnabledInputChannels, kHardwareScope_Input, &found);
  if (found) EnabledInputChannelsChanged();
}
