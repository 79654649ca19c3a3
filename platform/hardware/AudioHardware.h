#pragma once

#include "Quillon/QLDictionary.h"
#include "Sonorix/MixerEngine.h"

// The way to the audio devices: objects with properties, and one procedure that a device calls in each of its
// cycles. Every function gives 0 or one of the errors.

/// Names the system object, a plug-in, a device, a stream or a port. 0 is no object.
using HardwareObject = UInt32;
using AudioDeviceID = HardwareObject;
inline constexpr HardwareObject kHardware_SystemObject = 1;

/// What the default device is called, whatever it plays on.
inline constexpr const char* kDefaultDeviceUID = "VirtualAudioDevice_Default";
/// A device for system sounds may be there too.
inline constexpr const char* kSystemSoundsDeviceUID = "VirtualAudioDevice_SystemSounds";
/// The plug-in that both belong to.
inline constexpr const char* kVirtualDevicesBundleID = "quorvel.audio.Halvane.VirtualAudio";

enum HardwareError : OSStatus {
  kHardwareError_UnknownObject = SONORIX_4CC("?obj"),
  kHardwareError_UnknownProperty = SONORIX_4CC("?prp"),
  kHardwareError_PropertySize = SONORIX_4CC("?siz"),
  kHardwareError_UnsupportedValue = SONORIX_4CC("?val"),
  kHardwareError_NotSettable = SONORIX_4CC("?set"),
  kHardwareError_Busy = SONORIX_4CC("busy"),  // a device calls one procedure
};

/// The selector is a HardwareProperty, the scope a HardwareScope.
inline bool operator==(const AudioObjectPropertyAddress& one, const AudioObjectPropertyAddress& other) {
  return one.selector == other.selector && one.scope == other.scope && one.element == other.element;
}

enum HardwareScope : UInt32 {
  kHardwareScope_Global = SONORIX_4CC("glob"),
  kHardwareScope_Input = SONORIX_4CC("inpt"),
  kHardwareScope_Output = SONORIX_4CC("outp"),
  kHardwareScope_Any = SONORIX_4CC("****"),  // for listeners
};
inline constexpr UInt32 kHardwareElement_Whole = 0;
inline constexpr UInt32 kHardwareElement_Any = 0xFFFFFFFF;  // for listeners

/// What each property holds. Its scope is the global one where no other is named. Strings and arrays that are read
/// belong to the caller, who releases them.
enum HardwareProperty : UInt32 {
  // Of the system object.
  kHardware_Devices = SONORIX_4CC("dev#"),            // AudioDeviceID[]; notifies
  kHardware_DeviceForUID = SONORIX_4CC("duid"),       // ValueTranslation of a QLStringRef to an AudioDeviceID
  kHardware_PlugInForBundleID = SONORIX_4CC("pibi"),  // ValueTranslation of a QLStringRef to a HardwareObject

  // Of the plug-in that the virtual devices belong to. Write only.
  kPlugIn_AddPreRouteChange = SONORIX_4CC("awcl"),  // RouteChangeCallback, called before a change
  kPlugIn_AddRouteChange = SONORIX_4CC("arcl"),     // RouteChangeCallback
  kPlugIn_RemoveRouteChange = SONORIX_4CC("rrcl"),  // RouteChangeCallback, of either kind

  // Of devices.
  kDevice_UID = SONORIX_4CC("uid "),                   // QLStringRef
  kDevice_SampleRate = SONORIX_4CC("nsrt"),            // Float64; settable, notifies
  kDevice_Streams = SONORIX_4CC("stm#"),               // HardwareObject[], input or output; notifies
  kDevice_StereoChannels = SONORIX_4CC("dch2"),        // UInt32[2], counted from 1, input or output
  kDevice_ChannelLayout = SONORIX_4CC("srnd"),         // AudioChannelLayout, output; only of surround sound
  kDevice_BufferFrames = SONORIX_4CC("fsiz"),          // UInt32, frames a cycle; settable, notifies
  kDevice_BufferFramesRange = SONORIX_4CC("fsz#"),     // Float64[2], least and most
  kDevice_VoiceBufferFrames = SONORIX_4CC("qfsz"),     // UInt32, write only: sets kDevice_BufferFrames
  kDevice_SafetyOffset = SONORIX_4CC("saft"),          // UInt32 frames, input or output
  kDevice_Latency = SONORIX_4CC("ltnc"),               // UInt32 frames, input or output
  kDevice_HardwareLatency = SONORIX_4CC("hwlt"),       // UInt32 frames, output
  kDevice_IsRunning = SONORIX_4CC("goin"),             // UInt32, 0 or 1; notifies
  kDevice_Overload = SONORIX_4CC("over"),              // notifies only: a cycle came too late
  kDevice_ActivePorts = SONORIX_4CC("dacp"),           // QLArrayRef of numbers, input or output; notifies, globally
  kDevice_EnabledInputChannels = SONORIX_4CC("ench"),  // UInt32[], input; settable, notifies
  kDevice_IsRecorded = SONORIX_4CC("recd"),            // UInt32, input, write only: 0 when nobody listens
  kDevice_SilenceOutput = SONORIX_4CC("flus"),         // write only: a UInt32 as qualifier, 8 bytes of zero
  kDevice_VoiceProcessing = SONORIX_4CC("vpen"),       // UInt32, write only
  kDevice_AddOutputTap = SONORIX_4CC("apdl"),          // OutputTap, write only
  kDevice_RemoveOutputTap = SONORIX_4CC("rpdl"),       // OutputTap, write only
  kDevice_VolumeHandler = SONORIX_4CC("xvol"),         // VolumeHandler, output, write only; zeros remove it
  kDevice_HostFormat = SONORIX_4CC("pft "),            // the host's, who alone knows what it means; write only
  kDevice_HostContext = SONORIX_4CC("rctx"),           // the host's, too

  // Of ports.
  kPort_Type = SONORIX_4CC("ptyp"),            // a HardwarePort
  kPort_ProcessesVoice = SONORIX_4CC("pvpr"),  // UInt32, 0 or 1; may be missing

  // Of streams.
  kStream_Format = SONORIX_4CC("sfmt"),         // AudioStreamBasicDescription; notifies through the device
  kStream_IsHighQuality = SONORIX_4CC("shiq"),  // UInt32, 0 or 1
};

enum HardwarePort : UInt32 {
  kPort_Speaker = SONORIX_4CC("pspk"),
  kPort_Receiver = SONORIX_4CC("prec"),  // the loudspeaker at the ear
  kPort_Headset = SONORIX_4CC("phsw"),
  kPort_Headphones = SONORIX_4CC("phpw"),
  kPort_WirelessHeadphones = SONORIX_4CC("phpB"),
  kPort_WirelessHeadset = SONORIX_4CC("phpb"),
  kPort_LineInput = SONORIX_4CC("plin"),
  kPort_LineOutput = SONORIX_4CC("plou"),
  kPort_TextPhoneInput = SONORIX_4CC("ptti"),
  kPort_TextPhoneOutput = SONORIX_4CC("ptto"),
  kPort_Display = SONORIX_4CC("pdsp"),
  kPort_Network = SONORIX_4CC("part"),
  kPort_USBOutput = SONORIX_4CC("puso"),
  kPort_Microphone = SONORIX_4CC("pmbi"),
  kPort_HeadsetMicrophone = SONORIX_4CC("pmwi"),
  kPort_WirelessMicrophone = SONORIX_4CC("pmbt"),
  kPort_USBInput = SONORIX_4CC("pusi"),
};

/// Asks for what belongs to a value. At most outputSize bytes are written.
struct ValueTranslation {
  const void* input;
  UInt32 inputSize;
  void* output;
  UInt32 outputSize;
};

/// The route has "category", a number such as kRouteCategory_VoiceCall, and "active devices", an array of
/// dictionaries, each with "output ports", an array of port objects.
struct RouteChangeCallback {
  OSStatus (*procedure)(UInt32 reason, QLDictionaryRef route, void* clientData);
  void* clientData;

  bool operator==(const RouteChangeCallback&) const = default;
};
inline constexpr UInt32 kRouteCategory_VoiceCall = SONORIX_4CC("cvcl");

/// Called on the device's own thread, once a cycle. The buffers of all streams follow each other in the order of
/// kDevice_Streams: one for an interleaved stream, else one for each channel. A direction without streams has no
/// buffers. All times have a sample time, which grows by the frames of the cycle, and a host time. An output buffer
/// that comes back with a byte size of 0 is silence.
using DeviceProcedure = OSStatus (*)(AudioDeviceID device, const AudioTimeStamp* now, const AudioBufferList* input,
                                     const AudioTimeStamp* inputTime, AudioBufferList* output,
                                     const AudioTimeStamp* outputTime, void* clientData);
/// Names a procedure at its device.
using DeviceProcedureID = UInt32;

/// Gets what the device is about to play, as its input, in every cycle. It may remove itself inside the call.
struct OutputTap {
  DeviceProcedure procedure;
  void* clientData;

  bool operator==(const OutputTap&) const = default;
};

struct VolumeHandler {
  OSStatus (*procedure)(AudioDeviceID device, Float32 volume, void* clientData);
  void* clientData;
};

/// No cycle has more frames, and no stream more buffers.
inline constexpr UInt32 kMostCycleFrames = 4096;
inline constexpr UInt32 kMostStreamBuffers = 64;

/// Copies at most size bytes and says how many. After an error the caller's size and data are as they were.
OSStatus AudioObjectGetPropertyData(HardwareObject object, const AudioObjectPropertyAddress* address,
                                    UInt32 qualifierSize, const void* qualifier, UInt32* size, void* data);
OSStatus AudioObjectGetPropertyDataSize(HardwareObject object, const AudioObjectPropertyAddress* address,
                                        UInt32 qualifierSize, const void* qualifier, UInt32* size);
OSStatus AudioObjectSetPropertyData(HardwareObject object, const AudioObjectPropertyAddress* address,
                                    UInt32 qualifierSize, const void* qualifier, UInt32 size, const void* data);

/// Called on the layer's notification thread with the addresses that changed.
using PropertyListener = OSStatus (*)(HardwareObject object, UInt32 count, const AudioObjectPropertyAddress* addresses,
                                      void* clientData);
OSStatus AudioObjectAddPropertyListener(HardwareObject object, const AudioObjectPropertyAddress* address,
                                        PropertyListener procedure, void* clientData);
/// A call that is already under way may still come.
OSStatus AudioObjectRemovePropertyListener(HardwareObject object, const AudioObjectPropertyAddress* address,
                                           PropertyListener procedure, void* clientData);

/// A device has one procedure at a time.
OSStatus AudioDeviceCreateIOProcID(AudioDeviceID device, DeviceProcedure procedure, void* clientData,
                                   DeviceProcedureID* procedureID);
/// Stops the device first.
OSStatus AudioDeviceDestroyIOProcID(AudioDeviceID device, DeviceProcedureID procedureID);
OSStatus AudioDeviceStart(AudioDeviceID device, DeviceProcedureID procedureID);
/// Returns when no cycle is under way, and none follows. Inside the procedure it returns at once.
OSStatus AudioDeviceStop(AudioDeviceID device, DeviceProcedureID procedureID);

/// The sample time and the host time of now.
OSStatus AudioDeviceGetCurrentTime(AudioDeviceID device, AudioTimeStamp* time);
/// From a sample or a host time to those times that the flags of the result ask for.
OSStatus AudioDeviceTranslateTime(AudioDeviceID device, const AudioTimeStamp* in, AudioTimeStamp* out);
/// Leaves a time that the device can still play at, and replaces an earlier one by the next possible.
OSStatus AudioDeviceGetNearestStartTime(AudioDeviceID device, AudioTimeStamp* time, UInt32 flags);
