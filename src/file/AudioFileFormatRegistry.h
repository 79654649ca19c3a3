#pragma once

#include "file/AudioFileFormat.h"

/// All file types. Complete before anybody sees it, and never changed.
class AudioFileFormatRegistry {
 public:
  AudioFileFormatRegistry();

  /// Null for a type that there is not.
  AudioFileFormat* Get(OSType fileType) const;
  /// The type that the first bytes of a file prove, or null.
  AudioFileFormat* GetFormatForData(ByteSpan data) const;
  /// The same with what else is known of the file: a type it may have, or 0, and the extension of its name.
  AudioFileFormat* GetFormatForFile(std::string_view extension, OSType typeHint, ByteSpan data) const;

  /// In the order of their codes.
  std::span<const std::unique_ptr<AudioFileFormat>> Formats() const { return mFormatsByType; }

 private:
  std::vector<AudioFileFormat*> mFormats;  // in the order in which contents are tested
  std::vector<std::unique_ptr<AudioFileFormat>> mFormatsByType;
};

AudioFileFormatRegistry& GetAudioFileFormatRegistry();
