#pragma once

#include <initializer_list>
#include <optional>

#include "utility/ByteReader.h"

/// Status of a box that is missing or cannot be read.
constexpr OSStatus kMalformedBox = -1;

/// What every box of an ISO media file starts with.
struct MP4BoxHeader {
  static constexpr UInt32 kMaximumHeaderSize = 32;

  UInt32 type = 0;
  UInt64 size = 0;      // with the header, and no more than there is
  bool isWhole = true;  // false: the file ends inside the box
  UInt32 headerSize = 0;
  ByteSpan userType;  // 16 bytes of a 'uuid' box

  /// Reads the header at the start of the bytes; kMaximumHeaderSize of them are always enough. The box ends
  /// where the available bytes end, if not before. Throws kMalformedBox.
  static MP4BoxHeader Read(ByteSpan bytes, UInt64 available);
};

/// A box in memory.
struct MP4Box : MP4BoxHeader {
  ByteSpan bytes;  // the whole box

  ByteSpan Payload() const { return bytes.subspan(headerSize); }
  /// The boxes inside a container.
  ByteSpan Children() const;
};

/// A box whose fields start with a version and flags.
struct MP4FullBox {
  /// Reads past the end throw kMalformedBox.
  explicit MP4FullBox(const MP4Box& box) : fields(box.Payload(), kMalformedBox) {
    version = fields.U8();
    flags = fields.Be24();
  }

  UInt8 version;
  UInt32 flags;
  ByteReader fields;  // behind the flags
};

/// Goes from box to box. The first one that cannot be read is the end.
class MP4BoxWalk {
 public:
  explicit MP4BoxWalk(ByteSpan boxes) : mRest(boxes) {}
  std::optional<MP4Box> Next();

 private:
  ByteSpan mRest;
};

/// The box of a type with that index among its kind.
std::optional<MP4Box> FindMP4Box(ByteSpan boxes, UInt32 type, UInt32 index = 0);
/// The first box of the last type in the first box of the type before it, and so on.
std::optional<MP4Box> FindMP4Box(ByteSpan boxes, std::initializer_list<UInt32> path);

/// What a function reads from a box, or nothing when the box is missing or damaged.
template <class Read>
auto ReadBox(const std::optional<MP4Box>& box, Read&& read) -> std::optional<decltype(read(*box))> {
  if (!box) return std::nullopt;
  try {
    return read(*box);
  } catch (OSStatus) {
    return std::nullopt;
  }
}
