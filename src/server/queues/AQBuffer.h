#pragma once

#include <atomic>
#include <span>

#include "server/common/ClientAllowance.h"
#include "utility/ipc/SharableMemoryBlock.h"

/// The media server's record of a buffer. The client maps its memory and can write there at any time: whatever the
/// server relies on is kept here.
struct AQBuffer {
  /// Which buffers share one name space with every other buffer of the process.
  static UInt32 NextID();

  /// Shared memory for the audio, with room for packet descriptions behind it. Throws an error number or -108.
  AQBuffer(UInt32 capacity, UInt32 descriptionCapacity, uid_t clientUser, std::shared_ptr<ClientAllowance> allowance);
  /// Memory of a caller inside the server's own process.
  AQBuffer(UInt32 capacity, void* data, UInt32 descriptionCapacity, AudioStreamPacketDescription* descriptions)
      : capacity(capacity), data(static_cast<UInt8*>(data)), descriptions(descriptions, descriptionCapacity) {}

  const UInt32 id = NextID();
  const UInt32 capacity;  // bytes
  UInt8* data;
  std::span<AudioStreamPacketDescription> descriptions;  // room for them
  UInt32 byteSize = 0;

  // For recording: what the buffer has room for.
  UInt32 packetCapacity = 0;
  UInt32 frameCapacity = 0;

  std::atomic<SInt32> enqueueCount{0};  // how often the queue still owes it to the client

 private:
  ClientAllowance::Share mShare;
  SharableMemoryBlock mMemory;
};
