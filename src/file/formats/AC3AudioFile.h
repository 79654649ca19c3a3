#pragma once

#include "file/AudioFileFormat.h"

/// Files of AC-3 frames.
class AC3AudioFormat : public AudioFileFormat {
 public:
  explicit AC3AudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override { return {FourCC("ac-3")}; }
  std::unique_ptr<AudioFileObject> New() const override;
};
