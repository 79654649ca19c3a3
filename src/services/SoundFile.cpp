/*
 * Opens a sound in memory through the audio file library, whose callbacks read from the bytes, and
 * refuses one that is too large or too long.
 */
#include "services/SoundFile.h"

#include <algorithm>

SoundFile::SoundFile(ByteSpan bytes) : mBytes(bytes) {
  if (bytes.size() > kLargestSystemSound) Throw(kFileError_UnsupportedDataFormat);
  // The callbacks get this object's address and may run during this call, so mBytes has to be set
  // before.
  ThrowIfError(AudioFileOpenWithCallbacks(this, AFReadProc, nullptr, AFGetSizeProc, nullptr, 0, &mFile));
  Float64 duration = 0;
  UInt32 size = sizeof duration;
  AudioFileGetProperty(mFile, kFileProperty_EstimatedDuration, &size, &duration);
  if (duration <= kLongestSystemSound) return;
  // No destructor runs for an object whose constructor throws.
  AudioFileClose(mFile);
  Throw(kFileError_UnsupportedDataFormat);
}

/// Positions come from sizes in the file.
OSStatus SoundFile::AFReadProc(void* self, SInt64 position, UInt32 count, void* buffer, UInt32* outCount) {
  const ByteSpan bytes = static_cast<const SoundFile*>(self)->mBytes;
  *outCount = 0;
  if (position < 0 || static_cast<UInt64>(position) >= bytes.size()) return -1;
  // A read across the end is shortened: of 100 bytes, 20 from position 90 give 10.
  const ByteSpan read = bytes.subspan(position, std::min<size_t>(count, bytes.size() - position));
  std::ranges::copy(read, static_cast<UInt8*>(buffer));
  *outCount = static_cast<UInt32>(read.size());
  return kNoError;
}

SInt64 SoundFile::AFGetSizeProc(void* self) {
  return static_cast<SInt64>(static_cast<const SoundFile*>(self)->mBytes.size());
}
