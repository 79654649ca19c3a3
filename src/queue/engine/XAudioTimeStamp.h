#pragma once

#include "Sonorix/SonorixBase.h"

/// A time on a device or in a client's own samples: whole frames, unlike AudioTimeStamp. Messages and callback records
/// carry its 28 bytes as they stand here.
#pragma pack(push, 4)
struct XAudioTimeStamp {
  SInt64 sampleTime = 0;
  UInt64 hostTime = 0;
  Float64 rateScalar = 1;
  UInt32 flags = 0;  // which of the times are valid, as in AudioTimeStamp
};
#pragma pack(pop)
static_assert(sizeof(XAudioTimeStamp) == 28);
