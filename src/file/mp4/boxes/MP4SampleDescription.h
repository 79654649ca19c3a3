#pragma once

#include <vector>

#include "file/mp4/boxes/MP4Box.h"

/// Whether a format ID is one of the AAC family.
constexpr bool IsFormatAAC(UInt32 formatID) { return formatID >> 8 == kFormatID_AAC >> 8; }

/// What the first entry of an 'stsd' box says of an audio track's coding. A box without a readable entry and an
/// unknown format leave the description all zero.
struct MP4SampleDescription {
  UInt32 dataFormat = 0;
  std::vector<UInt8> magicCookie;
  AudioStreamBasicDescription format = {};
  UInt32 channelLayoutTag = 0;
  SInt32 sourceBitDepth = 0;  // see file/SourceBitDepth.h

  /// Throws the status of a codec configuration that cannot be read.
  static MP4SampleDescription Read(const MP4Box& box);
};
