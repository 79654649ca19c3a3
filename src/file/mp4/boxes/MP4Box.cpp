/*
 * Splits bytes into nested boxes and finds boxes by type. MP4BoxHeader::Read parses and throws,
 * while MP4BoxWalk turns a throw into the end of the walk, so both FindMP4Box functions report
 * damage and absence alike as nothing. Each box is cut to the bytes at hand.
 */
#include "file/mp4/boxes/MP4Box.h"

#include <algorithm>

MP4BoxHeader MP4BoxHeader::Read(ByteSpan bytes, UInt64 available) {
  ByteReader reader(bytes, kMalformedBox);
  MP4BoxHeader header;
  header.size = reader.Be32();
  header.type = reader.Be32();
  if (header.size == 1) header.size = reader.Be64();
  const size_t sizeAndType = reader.Position();
  if (header.type == FourCC("uuid")) header.userType = reader.Bytes(16);
  header.headerSize = static_cast<UInt32>(reader.Position());
  if (header.size < sizeAndType || header.headerSize > available) Throw(kMalformedBox);
  header.isWhole = header.size <= available;
  // The test above keeps the lower bound from passing the upper one, as std::clamp requires. A
  // size of 100 with 60 bytes available becomes 60, and isWhole is already false.
  header.size = std::clamp<UInt64>(header.size, header.headerSize, available);
  return header;
}

ByteSpan MP4Box::Children() const {
  const ByteSpan payload = Payload();
  // 'meta' has version and flags in some files and none in others.
  const bool hasFlags = type == FourCC("meta") && payload.size() >= 4 && LoadBig<UInt32>(payload.data()) == 0;
  return hasFlags ? payload.subspan(4) : payload;
}

std::optional<MP4Box> MP4BoxWalk::Next() {
  if (mRest.size() < 8) return std::nullopt;
  try {
    const MP4BoxHeader header = MP4BoxHeader::Read(mRest, mRest.size());
    const MP4Box box{header, mRest.first(header.size)};
    // A size is at least that of its header, so each step moves on and the walk ends.
    mRest = mRest.subspan(header.size);
    return box;
  } catch (OSStatus) {
    mRest = {};
    return std::nullopt;
  }
}

std::optional<MP4Box> FindMP4Box(ByteSpan boxes, UInt32 type, UInt32 index) {
  MP4BoxWalk walk(boxes);
  while (const auto box = walk.Next()) {
    // The index counts down on a matching type only.
    if (box->type == type && index-- == 0) return box;
  }
  return std::nullopt;
}

std::optional<MP4Box> FindMP4Box(ByteSpan boxes, std::initializer_list<UInt32> path) {
  std::optional<MP4Box> box;
  for (const UInt32 type : path) {
    box = FindMP4Box(boxes, type);
    if (!box) break;
    boxes = box->Children();
  }
  return box;
}
