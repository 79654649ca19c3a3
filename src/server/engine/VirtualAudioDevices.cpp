#include "server/engine/VirtualAudioDevices.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/AQMERouteMonitor.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvQLPreferences.h"
#include "utility/MediaServer.h"
#include "utility/Status.h"

namespace {

/// An object of the hardware by its name.
OSStatus Translate(HardwareProperty selector, const char* name, HardwareObject& outObject) {
  outObject = 0;
  const QLRef string = QLRef::Adopt(QLStringCreateWithUTF8(name));
  const QLStringRef input = string;
  ValueTranslation translation{&input, sizeof input, &outObject, sizeof outObject};
  const AudioObjectPropertyAddress address{selector, kHardwareScope_Global, kHardwareElement_Whole};
  UInt32 size = sizeof translation;
  return AudioObjectGetPropertyData(kHardware_SystemObject, &address, 0, nullptr, &size, &translation);
}

/// Whether the device leads to hardware that is built in.
bool DeviceContainsCodecPort(AudioDeviceID device) {
  constexpr UInt32 kCodecPorts[] = {kPort_Headphones, kPort_LineInput,         kPort_LineOutput,
                                    kPort_Microphone, kPort_HeadsetMicrophone, kPort_Receiver,
                                    kPort_Speaker,    kPort_TextPhoneInput,    kPort_TextPhoneOutput};
  if (device == 0) return false;
  return std::ranges::any_of(std::initializer_list<bool>{false, true}, [&](bool input) {
    AQMERouteMonitor::PortList ports;
    AQMERouteMonitor::FetchCurrentPorts(device, input, ports);
    return std::ranges::any_of(
        ports, [&](const auto& port) { return std::ranges::find(kCodecPorts, port.type) != std::end(kCodecPorts); });
  });
}

}  // namespace

HardwareObject FindVirtualAudioPlugIn() {
  HardwareObject plugIn = 0;
  Translate(kHardware_PlugInForBundleID, kVirtualDevicesBundleID, plugIn);
  return plugIn;
}

AudioDeviceID FindAudioDevice(const char* uid) {
  AudioDeviceID device = 0;
  return Translate(kHardware_DeviceForUID, uid, device) == kNoError ? device : 0;
}

OSStatus FindVirtualAudioDevice(UInt32 pseudoDevice, AudioDeviceID& outDevice) {
  outDevice = 0;
  if (!IsVirtualDevice(pseudoDevice)) return -1;
  const bool isSystem = pseudoDevice == kPseudoDevice_SystemOutput;
  return Translate(kHardware_DeviceForUID, isSystem ? kSystemSoundsDeviceUID : kDefaultDeviceUID, outDevice);
}

Float64 DefaultOutputSampleRate() {
  AudioDeviceID device = 0;
  Float64 rate = 0;
  if (FindVirtualAudioDevice(kPseudoDevice_DefaultOutput, device) == kNoError) {
    GetHardwareValue(device, kDevice_SampleRate, rate);
  }
  return rate;
}

bool AQMESinglePhysicalDeviceIsSpanningMultipleVADs() {
  const AudioDeviceID normal = FindAudioDevice(kDefaultDeviceUID);
  const AudioDeviceID system = FindAudioDevice(kSystemSoundsDeviceUID);
  return system != 0 && system != normal && DeviceContainsCodecPort(normal) && DeviceContainsCodecPort(system);
}

bool AQMEFreewheelingAllowed(AudioDeviceID) { return true; }

bool MixEngineAlwaysFloat() {
  static const bool isFloat = IsTelvane() || (InMediaServer() && HvQLPreferencesGetAppBooleanValue(
                                                                     "EnableTetheredDisplayPortMode", QLStringRef{}));
  return isFloat;
}
