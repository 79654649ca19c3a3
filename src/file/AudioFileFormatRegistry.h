#pragma once

#include <string_view>

#include "file/AudioFileFormat.h"

/// All file types. Pointers are null where there is none.
struct AudioFileFormatRegistry {
  /// In the order of their codes.
  static std::span<const AudioFileFormat* const> Formats();
  static const AudioFileFormat* Get(OSType fileType);
  /// The type that the first bytes of a file prove.
  static const AudioFileFormat* GetFormatForData(ByteSpan data);
  /// The same with what else is known of the file: a type it may have, or 0, and the extension of its name.
  static const AudioFileFormat* GetFormatForFile(std::string_view extension, OSType typeHint, ByteSpan data);
};
