#pragma once

#include <vector>

#include "Sonorix/AudioFormat.h"
#include "utility/ByteReader.h"

// What the headers of compressed streams say. ESDS stands for an elementary-stream descriptor, ESD for the decoder
// configuration in it. Functions throw a status; parsers' statuses pass through.

AudioStreamBasicDescription AudioFormatProperty_ASBDFromESDS(ByteSpan descriptor);
AudioStreamBasicDescription AudioFormatProperty_ASBDFromESD(ByteSpan decoderConfig);
AudioChannelLayout AudioFormatProperty_ChannelLayoutFromESDS(ByteSpan descriptor);
AudioChannelLayout AudioFormatProperty_ChannelLayoutFromESD(ByteSpan decoderConfig);

/// One into the other. The decoder configuration is taken and given with a size of four bytes.
std::vector<UInt8> AudioFormatProperty_ESDSFromESD(ByteSpan decoderConfig);
std::vector<UInt8> AudioFormatProperty_ESDFromESDS(ByteSpan descriptor);

/// 0 for a coding that has no format ID.
UInt32 FormatFromESDS(ByteSpan descriptor);
UInt32 AudioFormatProperty_FormatIDFromISOAudioSampleEntry(ByteSpan entry);

AudioStreamBasicDescription AudioFormatProperty_ASBDFromMPEGPacket(ByteSpan packet);

/// The size of a tag of which at least the first ten bytes are given.
UInt32 ID3TagSize(ByteSpan tag);
