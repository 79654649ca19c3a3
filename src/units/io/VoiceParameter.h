#pragma once

#include "Sonorix/SonorixBase.h"

/// What applications' I/O units set of the voice processing. A device's voice path knows all but the last one.
enum VoiceParameter : UInt32 {
  kVoiceParameter_Bypass = 0x8000,
  kVoiceParameter_GainControl = 0x8001,
  kVoiceParameter_Quality = 0x8002,
  kVoiceParameter_Metadata = 0x8003,
  kVoiceParameter_MuteOutput = 0x8004,
  kVoiceParameter_Processing = 0x800B,
  kVoiceParameter_DuckOthers = 0x8100
};
