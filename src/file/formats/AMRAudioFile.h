#pragma once

#include "file/AudioFileFormat.h"

/// Files of AMR narrowband speech. They are written new but not changed.
class AMRAudioFormat : public AudioFileFormat {
 public:
  explicit AMRAudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override { return {FourCC("samr")}; }
  std::unique_ptr<AudioFileObject> New() const override;
};
