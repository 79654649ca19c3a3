/*
 * Recognises AC-3 frames by their sync word, in either byte order, and leaves format and frame
 * size to ParseAC3Header and tags to ID3Size.
 */
#include "file/stream/AC3AudioStream.h"

#include "bitstreams/AC3Header.h"
#include "id3/ID3TagBase.h"

bool AC3AudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  const auto sync = LoadBig<UInt16>(bytes.data());
  if (sync != 0x0B77 && sync != 0x770B) return false;
  frame = {};
  return ParseAC3Header(bytes.data(), static_cast<UInt32>(bytes.size()), &frame.format, nullptr, &frame.size) == 0;
}

UInt32 AC3AudioStream::GetTagSize(ByteSpan bytes) const { return ID3Size(bytes); }
