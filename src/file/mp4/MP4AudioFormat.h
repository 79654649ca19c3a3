#pragma once

#include "file/AudioFileFormat.h"

/// Whether a file that starts with these bytes is of that type. The 'ftyp' box must be whole.
bool IsValidDataForMP4FileType(ByteSpan data, OSType fileType);
/// 0 unless the bytes start with an 'ftyp' box.
UInt32 GetMajorBrand(ByteSpan data);
/// The 'ftyp' box of a new file.
std::vector<UInt8> MakeMP4FileTypeBox(OSType fileType);
/// The largest 'ftyp' box that is read.
constexpr size_t kMaximumMP4FileTypeSize = 128;

/// Whether files of a type can hold audio of a format.
bool IsFormatForMP4FileType(OSType fileType, UInt32 formatID);
