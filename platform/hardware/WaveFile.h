#pragma once

#include <string>

#include "Sonorix/SonorixBase.h"
#include "platform/threads/Descriptor.h"

/// Writes interleaved samples. The file can be read at any moment, whatever becomes of this process.
class WaveWriter {
 public:
  /// Replaces a file that is there. Throws std::system_error.
  WaveWriter(const std::string& path, const AudioStreamBasicDescription& format);

  /// Throws std::system_error when the file cannot take them all; what it has is still right.
  void Write(const void* samples, size_t size);

 private:
  void WriteHeader();

  const AudioStreamBasicDescription mFormat;
  const Descriptor mFile;
  UInt64 mDataSize = 0;
};

/// Reads the samples of a file with plain linear PCM.
class WaveReader {
 public:
  /// Throws std::system_error when there is no such file or it holds something else.
  explicit WaveReader(const std::string& path);

  const AudioStreamBasicDescription& Format() const { return mFormat; }

  /// Gives the next samples, and fewer only at the end.
  size_t Read(void* samples, size_t size);

 private:
  bool FindSamples();

  const Descriptor mFile;
  AudioStreamBasicDescription mFormat = {};
  UInt64 mNext = 0;
  UInt64 mEnd = 0;
};
