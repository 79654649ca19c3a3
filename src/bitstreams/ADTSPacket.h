#pragma once

#include "bitstreams/ADTSHeader.h"
#include "utility/HvBitStreamReader.h"

/// One frame of a raw AAC stream, as the stream parser compares it with its neighbours.
struct ADTSPacketDesc {
  AudioStreamBasicDescription format;
  UInt32 channelLayoutTag;  // 0 when not known
  ADTSHeader header;
};

/// Reads a frame's header: false when the bytes do not start with one. Channels that only the program
/// configuration behind the header tells are looked up when asked for, else left at 0.
bool ParseADTSPacket(UInt32 length, const void* bytes, ADTSPacketDesc& desc, bool parseProgramConfig);

/// Reads the program configuration at the start of an AAC frame's payload. Without one both results are 0.
void ParseADTSChannelConfig(HvBitStreamReader bits, UInt32& outChannels, UInt32& outChannelLayoutTag);
