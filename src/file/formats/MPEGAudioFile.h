#pragma once

#include "file/AudioFileFormat.h"

/// Files of MPEG audio frames of one layer, with or without tags.
class MPEGAudioFormat : public AudioFileFormat {
 public:
  explicit MPEGAudioFormat(OSType fileType);

  /// Never certain that it is not, as a tag may come first.
  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::unique_ptr<AudioFileObject> New() const override;
};
