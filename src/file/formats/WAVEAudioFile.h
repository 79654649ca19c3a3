#pragma once

#include "file/AudioFileFormat.h"

class WAVEAudioFormat : public AudioFileFormat {
 public:
  explicit WAVEAudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const override;
  std::unique_ptr<AudioFileObject> New() const override;
};
