#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/hardware/HardwareDevice.h"
#include "platform/hardware/VirtualDevicesPlugIn.h"

/// The devices of this process. The default device is made when anybody first asks for a device.
class HardwareSystem {
 public:
  static HardwareSystem& Get();
  HardwareSystem();

  /// The device, or the one that a stream or port belongs to; null when there is none.
  std::shared_ptr<HardwareDevice> FindDevice(HardwareObject object);

  std::shared_ptr<HardwareDevice> AddDevice(const std::string& uid, std::unique_ptr<DeviceDriver> driver);
  void RemoveDevice(AudioDeviceID device);
  /// Instead of what the environment names. Null when there is a default device already.
  std::shared_ptr<HardwareDevice> MakeDefaultDevice(std::unique_ptr<DeviceDriver> driver);

  OSStatus GetProperty(HardwareObject object, const AudioObjectPropertyAddress& address, PropertyReply& reply);
  OSStatus SetProperty(HardwareObject object, const AudioObjectPropertyAddress& address, const PropertyValue& value);

  VirtualDevicesPlugIn& PlugIn() { return mPlugIn; }

 private:
  std::shared_ptr<HardwareDevice> Append(const std::string& uid, std::unique_ptr<DeviceDriver> driver);

  OSStatus GetDevices(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetDeviceForUID(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetPlugInForBundleID(UInt32 scope, PropertyReply& reply) const;

  static const HardwarePropertyRow<HardwareSystem> kProperties[];

  const std::shared_ptr<HardwareChanges> mChanges;
  VirtualDevicesPlugIn mPlugIn;
  std::once_flag mHasDefaultDevice;

  mutable PriorityMutex mMutex;
  std::vector<std::shared_ptr<HardwareDevice>> mDevices;
  UInt32 mLastDevice = 0;
};
