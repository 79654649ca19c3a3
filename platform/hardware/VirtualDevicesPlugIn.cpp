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
  const std::lock_guard lock(mMutex);
  mListeners.push_back({callback, when});
  return 0;
}

OSStatus VirtualDevicesPlugIn::RemoveRouteChange(const PropertyValue& value) {
  const std::lock_guard lock(mMutex);
  const auto found = std::ranges::find(mListeners, value.As<RouteChangeCallback>(), &Listener::callback);
  if (found == mListeners.end()) return kHardwareError_UnsupportedValue;
  mListeners.erase(found);
  return 0;
}

void VirtualDevicesPlugIn::TellRouteChange(When when, QLDictionaryRef route) {
  std::vector<Listener> listeners;
  {
    const std::lock_guard lock(mMutex);
    listeners = mListeners;
  }
  for (const auto& [callback, wanted] : listeners) {
    if (wanted == when) callback.procedure(0, route, callback.clientData);
  }
}
