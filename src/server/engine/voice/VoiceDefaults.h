#pragma once

#include "Sonorix/SonorixBase.h"

/// What suits the hardware model and the way that the sound of a call takes.
struct VoiceDefaults {
  /// The ports are values of HardwarePort, 0 for none. The device's sample rate decides about some of it.
  VoiceDefaults(UInt32 outputPort, UInt32 inputPort, Float64 sampleRate, bool isBridge);

  UInt32 suppression = 5;         // of linear echo, from 0 to 6
  UInt32 microphoneChannel = 0;   // of the input
  Float32 latencyCorrection = 0;  // frames that the device forgets to tell
  Float32 echoDelay = 0;          // milliseconds
  Float32 echoLength = 79;        // likewise; kept for engines that want to know it
  Float32 mixAttenuation = -15;   // dB, of all other sound
  Float32 outputGain = 0;         // dB
};
