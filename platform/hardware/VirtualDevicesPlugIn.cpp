#include "platform/hardware/VirtualDevicesPlugIn.h"

const HardwarePropertyRow<VirtualDevicesPlugIn> VirtualDevicesPlugIn::kProperties[] = {
    {kPlugIn_AddPreRouteChange, kInGlobal, nullptr, &VirtualDevicesPlugIn::AddPreRouteChange,
     sizeof(RouteChangeCallback)},
    {kPlugIn_AddRouteChange, kInGlobal, nullptr, &VirtualDevicesPlugIn::AddRouteChange, sizeof(RouteChangeCallback)},
    {kPlugIn_RemoveRouteChange, kInGlobal, nullptr, &VirtualDevicesPlugIn::RemoveRouteChange,
     sizeof(RouteChangeCallback)},
};

OSStatus VirtualDevicesPlugIn::SetProperty(const AudioObjectPropertyAddress& address, const PropertyValue& value) {
  return ::SetProperty(kProperties, *this, address, value);
}

OSStatus VirtualDevicesPlugIn::Add(const PropertyValue& value, When when) {
  const auto callback = value.As<RouteChangeCallback>();
  if (!callback.procedure) return kHardwareError_UnsupportedValue;
  mListeners.Add(Listener{callback, when});
  return 0;
}

OSStatus VirtualDevicesPlugIn::RemoveRouteChange(const PropertyValue& value) {
  const auto callback = value.As<RouteChangeCallback>();
  const auto removed = mListeners.Remove([&](const Listener& listener) { return listener.callback == callback; }, 1);
  if (removed.IsEmpty()) return kHardwareError_UnsupportedValue;
  return removed.AwaitCalls() ? 0 : kHardwareError_Busy;
}

void VirtualDevicesPlugIn::TellRouteChange(When when, QLDictionaryRef route) {
  mListeners.Call(
      [=](const Listener& listener) { return listener.when == when; },
      [=](const Listener& listener) { listener.callback.procedure(0, route, listener.callback.clientData); });
}
