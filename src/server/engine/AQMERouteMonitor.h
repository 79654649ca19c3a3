#pragma once

#include "server/engine/HvListenerProxy.h"

/// Follows where a device's sound goes and comes from. For the voice path, which overrides the two notifications: they
/// come with the proxy's lock held.
class AQMERouteMonitor {
 public:
  /// A device's active ports of one direction.
  struct Port {
    HardwareObject id;
    UInt32 type;  // a HardwarePort
  };
  using PortList = std::vector<Port>;
  /// On failure the list holds what could be read.
  static OSStatus FetchCurrentPorts(AudioDeviceID device, bool input, PortList& outPorts);

  AQMERouteMonitor(HvListenerProxy& proxy, AudioDeviceID device);
  virtual ~AQMERouteMonitor();
  AQMERouteMonitor(const AQMERouteMonitor&) = delete;
  AQMERouteMonitor& operator=(const AQMERouteMonitor&) = delete;

  // The owner calls both once it is complete; notices do so later.
  void GetCurrentPorts();
  void GetEnabledInputChannels();

  virtual void ActivePortsChanged() {}
  virtual void EnabledInputChannelsChanged() {}

  const PortList& OutputPorts() const { return mOutputPorts; }
  const PortList& InputPorts() const { return mInputPorts; }
  const std::vector<UInt32>& EnabledInputChannels() const { return mEnabledInputChannels; }
  /// How strongly echo is to be suppressed on this route.
  Float32 Suppression() const { return mSuppression; }

 protected:
  HvListenerProxy& mProxy;
  const AudioDeviceID mDevice;

 private:
  Float32 mSuppression = 0.75f;
  PortList mOutputPorts;
  PortList mInputPorts;
  std::vector<UInt32> mEnabledInputChannels;
};
