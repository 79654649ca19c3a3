#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "Sonorix/AudioConverter.h"

/// Lends a converter compressed packets, in portions of a size of its own, out of memory that changes with every call.
struct PacketReader {
  std::vector<std::vector<UInt8>> packets;
  std::function<UInt32(UInt32 wanted)> portion = [](UInt32 wanted) { return wanted; };
  bool describes = true;
  size_t headerBytes = 0;  // before each packet, and no part of it

  size_t next = 0;
  std::vector<UInt8> block;
  std::vector<AudioStreamPacketDescription> descriptions;

  /// An AudioConverterInputProc whose client data is the reader.
  static OSStatus Read(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                       AudioStreamPacketDescription** outDescriptions, void* self) {
    auto& reader = *static_cast<PacketReader*>(self);
    const size_t end = std::min(reader.next + reader.portion(*ioPackets), reader.packets.size());
    std::fill(reader.block.begin(), reader.block.end(), 0xAA);
    reader.block.clear();
    reader.descriptions.clear();
    for (; reader.next < end; ++reader.next) {
      const std::vector<UInt8>& packet = reader.packets[reader.next];
      reader.block.insert(reader.block.end(), reader.headerBytes, 0);
      reader.descriptions.push_back({static_cast<SInt64>(reader.block.size()), 0, static_cast<UInt32>(packet.size())});
      reader.block.insert(reader.block.end(), packet.begin(), packet.end());
    }
    *ioPackets = static_cast<UInt32>(reader.descriptions.size());
    if (reader.describes && outDescriptions) *outDescriptions = reader.descriptions.data();
    ioData->buffers[0].data = reader.block.data();
    ioData->buffers[0].dataByteSize = static_cast<UInt32>(reader.block.size());
    return 0;
  }
};
