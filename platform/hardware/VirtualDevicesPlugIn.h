#pragma once

#include "platform/hardware/HardwarePropertyRow.h"
#include "platform/threads/ListenerList.h"

/// The plug-in behind the default device: tells of changes of the route that sound takes.
class VirtualDevicesPlugIn {
 public:
  static constexpr HardwareObject kID = 2;

  OSStatus SetProperty(const AudioObjectPropertyAddress& address, const PropertyValue& value);

  enum class When { kBefore, kAfter };
  /// Calls those who wanted to know, one after the other.
  void TellRouteChange(When when, QLDictionaryRef route);

 private:
  OSStatus AddPreRouteChange(const PropertyValue& value) { return Add(value, When::kBefore); }
  OSStatus AddRouteChange(const PropertyValue& value) { return Add(value, When::kAfter); }
  OSStatus RemoveRouteChange(const PropertyValue& value);
  OSStatus Add(const PropertyValue& value, When when);

  struct Listener {
    RouteChangeCallback callback;
    When when;
  };

  static const HardwarePropertyRow<VirtualDevicesPlugIn> kProperties[];

  ListenerList<Listener> mListeners;
};
