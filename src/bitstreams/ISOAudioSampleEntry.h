#pragma once

#include "Sonorix/SonorixBase.h"

// An audio sample entry describes the coding of a track in an MPEG-4 file. The functions take the whole
// entry, from its size field on, and find or build the magic cookie that decoders want.

/// Where the elementary-stream descriptor of an 'mp4a' entry lies. Ask for the type first.
OSStatus GetAACCookieOffsetAndSizeFromISOSampleEntry(const void* entry, UInt32 entrySize, UInt32& outOffset,
                                                     UInt32& outSize);

/// 0 and a size, which is 0 for formats without a cookie, or 'what'.
OSStatus GetMagicCookieSizeFromISOSampleEntry(const void* entry, UInt32 entrySize, UInt32& outSize);

/// 0, '!siz' for a buffer that is too small, or 'what'.
OSStatus GetMagicCookieFromISOSampleEntry(const void* entry, UInt32 entrySize, UInt32* ioSize, void* outCookie);

/// Configuration of the lossless format 'qvls'.
struct VRTQSpecificConfig {
  static constexpr UInt32 kSize = 24;  // bytes when stored

  UInt32 frameLength;
  UInt8 compatibleVersion;
  UInt8 bitDepth;
  UInt8 tuning[3];
  UInt8 channelCount;
  UInt16 maximumRun;
  UInt32 maximumFrameSize;
  UInt32 averageBitRate;
  UInt32 sampleRate;
};

/// Reads a stored configuration of kSize bytes.
VRTQSpecificConfig ReadVRTQSpecificConfig(const void* bytes);

void FillASBDFromVRTQSpecificConfig(const VRTQSpecificConfig& config, AudioStreamBasicDescription& description,
                                    UInt32& outAverageBitRate);
