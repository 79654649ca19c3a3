/*
 * Describes AIFF and AIFC to the file format layer: recognition of data, the data formats on offer
 * and the object that does the work. AIFC inherits recognition and New from AIFF and replaces the
 * two lists of formats.
 */
#pragma once

#include "file/AudioFileFormat.h"

class AIFFAudioFormat : public AudioFileFormat {
 public:
  explicit AIFFAudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const override;
  std::unique_ptr<AudioFileObject> New() const override;

 protected:
  using AudioFileFormat::AudioFileFormat;
};

/// The same files with more data formats.
class AIFCAudioFormat : public AIFFAudioFormat {
 public:
  explicit AIFCAudioFormat(OSType fileType);

  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const override;
};
