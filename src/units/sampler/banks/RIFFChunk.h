#pragma once

#include <algorithm>
#include <cstring>
#include <string>

#include "utility/ByteReader.h"

/// A piece of a RIFF file. Lists have a type and hold further pieces.
struct RIFFChunk {
  OSType identifier;
  OSType listType;  // 0 when it is no list
  ByteReader content;

  /// Reads the piece at the reader's position and leaves it behind.
  static RIFFChunk Read(ByteReader& reader) {
    const OSType identifier = reader.Be32();
    const UInt32 length = reader.Le32();
    ByteReader content = reader.Sub(length);
    if (length % 2 != 0 && !reader.AtEnd()) reader.Skip(1);
    const bool isList = identifier == FourCC("LIST") || identifier == FourCC("RIFF");
    const OSType listType = isList ? content.Be32() : 0;
    return {identifier, listType, content};
  }

  bool IsList(OSType type) const { return listType == type; }
};

/// Hands over one piece of a list after the other until the handler returns false.
template <class Handler>
void ForEachChunk(ByteReader list, Handler&& handler) {
  while (list.Remaining() > 1) {  // a single byte is padding
    if (!handler(RIFFChunk::Read(list))) return;
  }
}

/// A text of fixed or given length that a 0 may end earlier.
inline std::string TextOf(ByteSpan bytes) {
  constexpr size_t kLongestText = 255;
  const auto* text = reinterpret_cast<const char*>(bytes.data());
  return bytes.empty() ? "" : std::string(text, strnlen(text, std::min(bytes.size(), kLongestText)));
}
