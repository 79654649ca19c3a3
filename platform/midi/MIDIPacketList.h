#pragma once

#include <span>

#include "Notarel/MIDI.h"
#include "platform/ByteOrder.h"

/// What a packet holds. Packets lie at any address, so that their fields cannot be read in place.
struct MIDIPacketView {
  explicit MIDIPacketView(const MIDIPacket* packet);

  UInt64 time;
  std::span<const UInt8> bytes;
};
