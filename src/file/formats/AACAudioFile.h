#pragma once

#include "file/AudioFileFormat.h"

/// Files of AAC in ADTS frames. A packet is what a frame holds behind its header.
class AACAudioFormat : public AudioFileFormat {
 public:
  explicit AACAudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const override;
  std::unique_ptr<AudioFileObject> New() const override;
};
