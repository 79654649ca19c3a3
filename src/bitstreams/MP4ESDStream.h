#pragma once

#include "bitstreams/DecoderConfigDescr.h"
#include "utility/ByteWriter.h"

/// Bits being written, the first the most significant of its byte.
class BSBitStream {
 public:
  void Write(UInt32 value, UInt32 bits);
  void AlignToByte() { mBitCount = mBytes.size() * 8; }
  size_t BitCount() const { return mBitCount; }
  const std::vector<UInt8>& Bytes() const { return mBytes; }

 private:
  std::vector<UInt8> mBytes;
  size_t mBitCount = 0;
};

/// Writes the descriptors that ACMP4BitStreams reads.
class MP4ESDStream {
 public:
  enum : OSStatus { kNotMPEG4Audio = -2, kNoConfiguration = -6 };

  /// A whole elementary-stream descriptor. kNotMPEG4Audio leaves the output alone.
  static OSStatus writeESDS(const DecoderConfigDescr& config, std::vector<UInt8>& out);
  /// The same around a decoder configuration that is written already, with its tag and size.
  static std::vector<UInt8> wrapDecoderConfig(ByteSpan decoderConfig);
  /// A tag and the size of what follows, always in four bytes. Sizes from 2^28 on throw 'what'.
  static void writeDescriptorHead(ByteWriter& out, UInt8 tag, size_t size);

  /// kNoConfiguration for object types whose configuration cannot be written: theirs ends early.
  static OSStatus writeAudioSpecificConfig(BSBitStream& bits, const DecoderConfigDescr& config);
  static void writeProgramConfig(BSBitStream& bits, const MP4AudioProgramConfig& program);
};
