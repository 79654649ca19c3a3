#pragma once

#include <cstdio>

#include "Sonorix/SonorixBase.h"

/// The shared memory of a queue's buffer: the audio, then the packet descriptions. The server makes it under its name,
/// the client maps it.
struct QueueBufferBlock {
  QueueBufferBlock(SInt32 serverProcessID, UInt32 bufferID, UInt32 capacity, UInt32 descriptionCapacity)
      : descriptionsOffset((UInt64{capacity} + 15) & ~UInt64{15}),
        size(descriptionsOffset + UInt64{descriptionCapacity} * sizeof(AudioStreamPacketDescription)) {
    std::snprintf(name, sizeof name, "QuorvelAudioQueue.%d.%u", serverProcessID, bufferID);
  }

  char name[64];
  UInt64 descriptionsOffset;
  UInt64 size;
};
