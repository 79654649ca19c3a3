#pragma once

#include "platform/hardware/AudioHardware.h"

// What the engine asks of the hardware before it has a device.

/// Stand-ins for devices that the hardware layer decides on, and for one without hardware.
enum PseudoDevice : UInt32 {
  kPseudoDevice_DefaultOutput = kMixerEngineDevice_DefaultOutput,
  kPseudoDevice_DefaultInput = 0xFFFFFFFE,
  kPseudoDevice_SystemOutput = kMixerEngineDevice_SystemOutput,  // for system sounds
  kPseudoDevice_Offline = 0xFFFFFFF8
};
constexpr bool IsDefaultDevice(UInt32 device) {
  return device == kPseudoDevice_DefaultOutput || device == kPseudoDevice_DefaultInput;
}
constexpr bool IsVirtualDevice(UInt32 device) { return device >= kPseudoDevice_SystemOutput; }

/// 0 when there is none.
HardwareObject FindVirtualAudioPlugIn();
/// The device with that name; 0 when there is none.
AudioDeviceID FindAudioDevice(const char* uid);
/// Resolves a stand-in of the hardware's virtual devices. -1 for any other number.
OSStatus FindVirtualAudioDevice(UInt32 pseudoDevice, AudioDeviceID& outDevice);
/// Of the default output; 0 when there is none.
Float64 DefaultOutputSampleRate();

/// Whether the default device and the one for system sounds end in the same built-in hardware.
bool AQMESinglePhysicalDeviceIsSpanningMultipleVADs();
/// Whether the device may run on for a while when nobody plays.
bool AQMEFreewheelingAllowed(AudioDeviceID device);
/// Set-top boxes, and servers that are told so, mix in 32-bit float whatever the device has.
bool MixEngineAlwaysFloat();
