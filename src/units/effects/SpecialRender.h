#pragma once

#include "Sonorix/AudioUnit.h"

/// A way into the preset equaliser past AudioUnitRender, for the mixer engine: the samples have the input's kind, in
/// one or two interleaved channels.
struct AUSpecialRenderCallback {
  OSStatus (*procedure)(void* client, const AudioTimeStamp* timeStamp, AudioBufferList* output, UInt32 frames);
  void* client;
};
constexpr UInt32 kUnitProperty_SpecialRenderCallback = 1850;  // AUSpecialRenderCallback
