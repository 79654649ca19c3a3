#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "Sonorix/ExtAudioFile.h"
#include "units/sampler/samples/Sample.h"

/// A sound file. Of a long one only the beginning is in memory.
class FileSample final : public Sample {
 public:
  /// The sample that others hold already, or a new one. Throws a status when the file cannot be read.
  static Held<const Sample> Open(QLURLRef url);

  UInt32 Read(UInt64 first, UInt32 count, Float32* outFrames) const override;

 private:
  FileSample(QLURLRef url, std::string path);
  ~FileSample() override;

  void ReadDescription(AudioFileID audioFile);
  void ReadFormat(AudioFileID audioFile);
  void ReadBeginning();
  UInt32 ReadOn(UInt32 count, Float32* outFrames) const;

  const std::string mPath;
  ExtAudioFileRef mFile = nullptr;  // open while there is more to be read
  mutable std::mutex mFileLock;     // several voices may read on at once
  std::vector<Float32> mBeginning;
};
