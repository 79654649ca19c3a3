#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Sonorix/AudioFile.h"
#include "utility/ByteReader.h"

class AudioFileObject;
class AudioFileStreamObject;
class AudioFileStreamWrapper;

/// What a file type is called, here and elsewhere.
struct AudioFileTypeNames {
  const char* name;  // for people, before it is localised
  std::span<const char* const> extensions;
  std::span<const char* const> typeIdentifiers = {};
  std::span<const char* const> mimeTypes = {};
  std::span<const UInt32> ktcCodes = {};
  /// Extensions of files that others have made.
  std::span<const char* const> foreignExtensions = {};
};

/// A file type: how its files are recognised, what they hold, and who reads, writes and streams them. The source file
/// of the format defines the record, AudioFileFormatRegistry.cpp lists it. The functions are given the file type, as
/// several types may share them.
struct AudioFileFormat {
  enum class Match { kNo, kMaybe, kYes };

  OSType fileType;
  AudioFileTypeNames names;
  /// Looks at the first bytes of a file, as many as there are.
  Match (*match)(OSType fileType, ByteSpan data);
  /// The data formats of new files.
  std::vector<UInt32> (*formatIDs)(OSType fileType);
  /// The same with 0 in the fields that may have any value. Throws 'fmt?' for a format that such files cannot hold.
  /// Null when nothing but the ID is fixed.
  std::vector<AudioStreamBasicDescription> (*descriptions)(OSType fileType, UInt32 formatID);
  std::unique_ptr<AudioFileObject> (*open)(OSType fileType);
  std::unique_ptr<AudioFileObject> (*create)(OSType fileType);
  std::unique_ptr<AudioFileStreamObject> (*stream)(AudioFileStreamWrapper& stream, OSType fileType);
};

/// Makers for the record.
template <class File>
std::unique_ptr<AudioFileObject> NewFile(OSType fileType) {
  return std::make_unique<File>(fileType);
}
template <class Parser>
std::unique_ptr<AudioFileStreamObject> NewStream(AudioFileStreamWrapper& stream, OSType fileType) {
  return std::make_unique<Parser>(stream, fileType);
}
