#pragma once

#include "Sonorix/SonorixBase.h"

/// What a cycle brings at most to a recorder of compressed audio, and to one of metadata beside the sound. All 0 for
/// others. Messages carry it as it stands here.
struct AQIOCompressedInputParams {
  UInt32 packets = 0;
  UInt32 packetSize = 0;    // bytes
  UInt32 metadataSize = 0;  // bytes
};
