#pragma once

#include "file/AudioFileFormat.h"

/// MP4, M4A, 3GP and 3G2 files: one container, told apart by its brands.
class MP4_AudioFormat : public AudioFileFormat {
 public:
  explicit MP4_AudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::unique_ptr<AudioFileObject> New() const override;
};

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
