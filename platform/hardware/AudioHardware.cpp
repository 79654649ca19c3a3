#include "platform/hardware/AudioHardware.h"

#include "platform/hardware/HardwareSystem.h"

namespace {

/// Runs the body with the device behind an identifier.
template <class Body>
OSStatus WithDevice(AudioDeviceID id, Body body) {
  const auto device = HardwareSystem::Get().FindDevice(id);
  return device && device->ID() == id ? body(*device) : kHardwareError_UnknownObject;
}

}  // namespace

OSStatus AudioObjectGetPropertyData(HardwareObject object, const AudioObjectPropertyAddress* address, UInt32,
                                    const void*, UInt32* size, void* data) {
  if (!address || !size || !data) return kGenericError_Parameter;
  PropertyReply reply(*size, data);
  return HardwareSystem::Get().GetProperty(object, *address, reply);
}

OSStatus AudioObjectGetPropertyDataSize(HardwareObject object, const AudioObjectPropertyAddress* address, UInt32,
                                        const void*, UInt32* size) {
  if (!address || !size) return kGenericError_Parameter;
  PropertyReply reply(*size, nullptr);
  return HardwareSystem::Get().GetProperty(object, *address, reply);
}

OSStatus AudioObjectSetPropertyData(HardwareObject object, const AudioObjectPropertyAddress* address, UInt32,
                                    const void*, UInt32 size, const void* data) {
  if (!address || !data) return kGenericError_Parameter;
  return HardwareSystem::Get().SetProperty(object, *address, PropertyValue(size, data));
}

OSStatus AudioObjectAddPropertyListener(HardwareObject object, const AudioObjectPropertyAddress* address,
                                        PropertyListener procedure, void* clientData) {
  if (!address || !procedure) return kGenericError_Parameter;
  if (object != kHardware_SystemObject && !HardwareSystem::Get().FindDevice(object))
    return kHardwareError_UnknownObject;
  PropertyListeners::Get().Add(object, *address, procedure, clientData);
  return 0;
}

OSStatus AudioObjectRemovePropertyListener(HardwareObject object, const AudioObjectPropertyAddress* address,
                                           PropertyListener procedure, void* clientData) {
  if (!address) return kGenericError_Parameter;
  const RemovedListeners removed = PropertyListeners::Get().Remove(object, *address, procedure, clientData);
  if (removed.IsEmpty()) return kHardwareError_UnsupportedValue;
  return removed.AwaitCalls() ? 0 : kHardwareError_Busy;
}

OSStatus AudioDeviceCreateIOProcID(AudioDeviceID device, DeviceProcedure procedure, void* clientData,
                                   DeviceProcedureID* procedureID) {
  if (!procedure || !procedureID) return kGenericError_Parameter;
  return WithDevice(device, [&](auto& found) { return found.CreateProcedure(procedure, clientData, *procedureID); });
}

OSStatus AudioDeviceDestroyIOProcID(AudioDeviceID device, DeviceProcedureID procedureID) {
  return WithDevice(device, [&](auto& found) { return found.DestroyProcedure(procedureID); });
}

OSStatus AudioDeviceStart(AudioDeviceID device, DeviceProcedureID procedureID) {
  return WithDevice(device, [&](auto& found) { return found.Start(procedureID); });
}

OSStatus AudioDeviceStop(AudioDeviceID device, DeviceProcedureID procedureID) {
  return WithDevice(device, [&](auto& found) { return found.Stop(procedureID); });
}

OSStatus AudioDeviceGetCurrentTime(AudioDeviceID device, AudioTimeStamp* time) {
  if (!time) return kGenericError_Parameter;
  return WithDevice(device, [&](auto& found) { return found.GetCurrentTime(*time); });
}

OSStatus AudioDeviceTranslateTime(AudioDeviceID device, const AudioTimeStamp* in, AudioTimeStamp* out) {
  if (!in || !out) return kGenericError_Parameter;
  return WithDevice(device, [&](auto& found) { return found.TranslateTime(*in, *out); });
}

OSStatus AudioDeviceGetNearestStartTime(AudioDeviceID device, AudioTimeStamp* time, UInt32) {
  if (!time) return kGenericError_Parameter;
  return WithDevice(device, [&](auto& found) { return found.GetNearestStartTime(*time); });
}
