#pragma once

#include <span>

#include "Sonorix/AudioCodec.h"

extern "C" {
#include <libavcodec/codec_id.h>
}

/// What a stream's magic cookie holds.
enum class CookieForm { kNone, kESDescriptor, kLosslessConfig, kWaveFormat, kSpeechBox };

/// A format and how libavcodec codes it.
struct CodecRow {
  OSType formatID;
  const char* name;
  AVCodecID codecID;
  CookieForm cookie = CookieForm::kNone;
  UInt32 packetFrames = 0;      // 0: as many as the packet's size gives, two in a byte behind a head
  UInt32 channelHeadBytes = 0;  // of such a packet
  UInt32 headFrames = 0;
  UInt32 channelPacketBytes = 0;      // of packets that all have one size
  UInt32 maximumEncodedChannels = 0;  // 0: is only decoded
  UInt32 channelBitRate = 0;          // an encoder's usual one; 0: has none to choose
  AudioValueRange bitRates = {};
};

std::span<const CodecRow> CodecTable();
