/*
 * Builds raw chunks of an id, a 32-bit size in either byte order, the data and padding to an even
 * length.
 */
#pragma once

#include <optional>
#include <string_view>

#include "Sonorix/SonorixBase.h"
#include "utility/ByteWriter.h"

inline constexpr UInt32 kLittleEndianInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
inline constexpr UInt32 kBigEndianInteger = kLittleEndianInteger | kStreamFormat_BigEndian;

inline std::vector<UInt8> Characters(std::string_view text) { return {text.begin(), text.end()}; }

/// A chunk of a file. Its size may lie.
inline std::vector<UInt8> MakeChunk(bool isBigEndian, const char* id, ByteSpan data, std::optional<UInt32> size) {
  ByteWriter chunk;
  chunk.Bytes(id, 4);
  // Only the header takes a false size; three bytes of data still get one byte of padding.
  const UInt32 written = size.value_or(static_cast<UInt32>(data.size()));
  isBigEndian ? chunk.Be32(written) : chunk.Le32(written);
  chunk.Bytes(data);
  chunk.Zeros(data.size() % 2);
  return chunk.Release();
}
