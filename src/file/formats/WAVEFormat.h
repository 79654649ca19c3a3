#pragma once

#include <array>
#include <optional>
#include <vector>

#include "utility/ByteReader.h"

/// The format chunk of WAVE files.
struct WAVEFormatChunkExtensible {
  enum : UInt16 {
    kPCM = 1,
    kADPCM = 2,
    kFloat = 3,
    kALaw = 6,
    kMuLaw = 7,
    kDVIADPCM = 0x11,
    kGSM = 0x31,
    kMPEG = 0x50,
    kMPEGLayer3 = 0x55,
    kExtensible = 0xFFFE
  };

  /// Fields that a short chunk lacks are 0.
  static WAVEFormatChunkExtensible Read(ByteSpan chunkData);
  /// As much as the format needs.
  std::vector<UInt8> Write() const;

  UInt16 formatTag;
  UInt16 channelCount;
  UInt32 sampleRate;
  UInt32 averageBytesPerSecond;
  UInt16 blockAlign;
  UInt16 bitsPerSample;
  // Of the extensible format only.
  UInt32 channelMask;
  std::array<UInt8, 16> subFormat;
};

/// 0, or 'fmt?' for a format that is not known. The cookie is that of MakeWAVEMagicCookie.
OSStatus FillDescriptionFromWAVEFormat(AudioStreamBasicDescription& description, ByteSpan magicCookie,
                                       const WAVEFormatChunkExtensible& chunk);

/// None for data formats that WAVE files cannot tell. With a channel mask the chunk is extensible.
std::optional<WAVEFormatChunkExtensible> MakeWAVEFormatChunk(const AudioStreamBasicDescription& description,
                                                             UInt32 channelMask);

/// Codecs find the format chunk of a file in its cookie, as these need it.
bool NeedsWAVEMagicCookie(UInt16 formatTag);
std::vector<UInt8> MakeWAVEMagicCookie(ByteSpan formatChunkData);
