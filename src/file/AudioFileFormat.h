#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "file/AudioFileObject.h"

/// What a file type is called, here and elsewhere. The lists live as long as the process.
struct AudioFileTypeNames {
  const char* name;  // for people, before it is localised
  std::span<const char* const> extensions;
  std::span<const char* const> typeIdentifiers = {};
  std::span<const char* const> mimeTypes = {};
  std::span<const UInt32> ktcCodes = {};
};

/// A file type: recognises its files and makes the objects that read and write them. There is one of each in the
/// registry, used by all threads.
class AudioFileFormat {
 public:
  enum class Match { kNo, kMaybe, kYes };

  AudioFileFormat(OSType fileType, const AudioFileTypeNames& names) : mFileType(fileType), mNames(names) {}
  virtual ~AudioFileFormat() = default;
  AudioFileFormat(const AudioFileFormat&) = delete;
  AudioFileFormat& operator=(const AudioFileFormat&) = delete;

  OSType FileType() const { return mFileType; }
  const AudioFileTypeNames& Names() const { return mNames; }

  /// Whatever the case.
  virtual bool ExtensionIsThisFormat(std::string_view extension) const;
  /// Looks at the first bytes of a file, as many as there are.
  virtual Match FileDataIsThisFormat(ByteSpan data) const = 0;
  virtual std::vector<UInt32> GetAvailableFormatIDs() const = 0;
  /// None for a format that such files cannot hold. Fields that may have any value are 0.
  virtual std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const;
  virtual std::unique_ptr<AudioFileObject> New() const = 0;

 private:
  const OSType mFileType;
  const AudioFileTypeNames mNames;
};
