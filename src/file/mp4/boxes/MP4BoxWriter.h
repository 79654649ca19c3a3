#pragma once

#include "utility/ByteWriter.h"

/// Writes a box whose contents a function writes.
template <class Contents>
void WriteMP4Box(ByteWriter& out, UInt32 type, Contents&& contents) {
  const size_t start = out.Size();
  out.Be32(0);
  out.Be32(type);
  contents();
  out.PatchBe32(start, static_cast<UInt32>(out.Size() - start));
}

/// The same for a box that starts with a version and flags.
template <class Contents>
void WriteMP4FullBox(ByteWriter& out, UInt32 type, UInt8 version, UInt32 flags, Contents&& contents) {
  WriteMP4Box(out, type, [&] {
    out.U8(version);
    out.Be24(flags);
    contents();
  });
}
