#pragma once

#include <string>
#include <vector>

#include "utility/ByteReader.h"

/// The chunk that tells the data format of AIFF files, and of AIFC files, where it is longer.
struct AIFF_ExtCommonChunk {
  /// The compression type of uncompressed samples, and of AIFF files.
  static constexpr OSType kNoCompression = FourCC("NONE");
  static constexpr UInt32 kSampleFramesOffset = 2;

  /// Throws when the chunk is too short.
  static AIFF_ExtCommonChunk Read(ByteSpan chunkData, bool isAIFC);
  std::vector<UInt8> Write(bool isAIFC) const;

  SInt16 channels;
  UInt32 sampleFrames;
  SInt16 sampleSize;
  Float64 sampleRate;
  OSType compressionType = kNoCompression;
  std::string compressionName;  // only written
};

/// Some formats need their magic cookie. 0, 'fmt?', or the status of whoever should know a compressed format.
OSStatus FillDescriptionFromCommonChunk(const AIFF_ExtCommonChunk& chunk, AudioStreamBasicDescription& description,
                                        ByteSpan magicCookie);

/// For a data format that such files can tell.
AIFF_ExtCommonChunk MakeAIFFCommonChunk(const AudioStreamBasicDescription& description, UInt32 sampleFrames);
