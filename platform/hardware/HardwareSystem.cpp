#include "platform/hardware/HardwareSystem.h"

#include "platform/hardware/DefaultDriver.h"
#include "platform/runtime/QLObject.h"
#include "platform/threads/PerProcess.h"

const HardwarePropertyRow<HardwareSystem> HardwareSystem::kProperties[] = {
    {kHardware_Devices, kInGlobal, &HardwareSystem::GetDevices},
    {kHardware_DeviceForUID, kInGlobal, &HardwareSystem::GetDeviceForUID},
    {kHardware_PlugInForBundleID, kInGlobal, &HardwareSystem::GetPlugInForBundleID},
};

HardwareSystem& HardwareSystem::Get() { return PerProcess<HardwareSystem>(); }

HardwareSystem::HardwareSystem() : mChanges(std::make_shared<HardwareChanges>(kHardware_SystemObject)) {
  PropertyListeners::Get().Watch(mChanges);
}

std::shared_ptr<HardwareDevice> HardwareSystem::Append(const std::string& uid, std::unique_ptr<DeviceDriver> driver) {
  const std::lock_guard lock(mMutex);
  return mDevices.emplace_back(std::make_shared<HardwareDevice>(++mLastDevice << 16, uid, std::move(driver)));
}

std::shared_ptr<HardwareDevice> HardwareSystem::MakeDefaultDevice(std::unique_ptr<DeviceDriver> driver) {
  std::shared_ptr<HardwareDevice> device;
  std::call_once(mHasDefaultDevice,
                 [&] { device = Append(kDefaultDeviceUID, driver ? std::move(driver) : MakeDefaultDriver()); });
  return device;
}

std::shared_ptr<HardwareDevice> HardwareSystem::AddDevice(const std::string& uid,
                                                          std::unique_ptr<DeviceDriver> driver) {
  auto device = Append(uid, std::move(driver));
  mChanges->Post(kChanged_Devices);
  return device;
}

void HardwareSystem::RemoveDevice(AudioDeviceID id) {
  std::shared_ptr<HardwareDevice> device = FindDevice(id);
  if (!device) return;
  {
    const std::lock_guard lock(mMutex);
    std::erase(mDevices, device);
  }
  device->Stop();  // whoever still calls it is not the device's own thread
  mChanges->Post(kChanged_Devices);
}

std::shared_ptr<HardwareDevice> HardwareSystem::FindDevice(HardwareObject object) {
  const std::lock_guard lock(mMutex);
  const auto device = std::ranges::find(mDevices, HardwareDevice::DeviceOf(object), &HardwareDevice::ID);
  return device == mDevices.end() ? nullptr : *device;
}

OSStatus HardwareSystem::GetProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                     PropertyReply& reply) {
  if (object == kHardware_SystemObject) {
    MakeDefaultDevice(nullptr);
    const std::lock_guard lock(mMutex);
    return ::GetProperty(kProperties, *this, address, reply);
  }
  const auto device = FindDevice(object);
  return device ? device->GetProperty(object, address, reply) : kHardwareError_UnknownObject;
}

OSStatus HardwareSystem::SetProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                     const PropertyValue& value) {
  if (object == VirtualDevicesPlugIn::kID) return mPlugIn.SetProperty(address, value);
  const auto device = FindDevice(object);
  return device ? device->SetProperty(object, address, value) : kHardwareError_UnknownObject;
}

OSStatus HardwareSystem::GetDevices(UInt32, PropertyReply& reply) const {
  std::vector<AudioDeviceID> devices;
  for (const auto& device : mDevices) devices.push_back(device->ID());
  return reply.GiveList(std::span(devices));
}

OSStatus HardwareSystem::GetDeviceForUID(UInt32, PropertyReply& reply) const {
  return reply.Translate([this](QLStringRef uid) {
    const auto device = std::ranges::find(mDevices, QLUTF8(uid), &HardwareDevice::UID);
    return device == mDevices.end() ? 0 : (*device)->ID();
  });
}

OSStatus HardwareSystem::GetPlugInForBundleID(UInt32, PropertyReply& reply) const {
  return reply.Translate(
      [](QLStringRef bundleID) { return QLUTF8(bundleID) == kVirtualDevicesBundleID ? VirtualDevicesPlugIn::kID : 0; });
}
