#pragma once

#include "Sonorix/AudioFile.h"
#include "utility/ByteReader.h"

/// No system sound plays longer: seconds.
inline constexpr Float64 kLongestSystemSound = 30;
/// Nor is its file larger: one that is made of small pieces would keep the media server busy for long. Bytes.
inline constexpr size_t kLargestSystemSound = 64 << 20;

/// A sound file that is in memory as a whole. Nobody changes the bytes while it lives.
class SoundFile {
 public:
  /// Throws when the bytes are no audio file, or one that is too large or plays too long for a system sound.
  explicit SoundFile(ByteSpan bytes);
  ~SoundFile() { AudioFileClose(mFile); }
  SoundFile(const SoundFile&) = delete;
  SoundFile& operator=(const SoundFile&) = delete;

  operator AudioFileID() const { return mFile; }

 private:
  static OSStatus AFReadProc(void* self, SInt64 position, UInt32 count, void* buffer, UInt32* outCount);
  static SInt64 AFGetSizeProc(void* self);

  const ByteSpan mBytes;
  AudioFileID mFile = nullptr;
};
