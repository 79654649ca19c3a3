#pragma once

#include <map>
#include <memory>
#include <span>

#include "Sonorix/ExtAudioFile.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/HvStreamBasicDescription.h"

/// An audio file as a player reads it: in the format of its output.
struct AFPAudioFileInfo {
  struct Disposer {
    void operator()(ExtAudioFileRef file) const { ExtAudioFileDispose(file); }
  };

  std::unique_ptr<OpaqueExtAudioFile, Disposer> extFile;  // null when the file cannot be read in that format
  Float64 sampleRate = 0;                                 // by which frames of the file count
};

/// The files that a player plays from. They are the application's.
class AudioFileMgr {
 public:
  /// Null when it is none of them. The record stays while the file does.
  AFPAudioFileInfo* FindFile(AudioFileID file);

  /// Adds those that can be read. What the former manager has already open is taken over.
  void SetFiles(std::span<const AudioFileID> files, AudioFileMgr former, const HvStreamBasicDescription& format,
                const HvAudioChannelLayout& layout);
  /// Reads all files in another format or layout from now on, each from its beginning.
  void RebuildConverters(const HvStreamBasicDescription& format, const HvAudioChannelLayout& layout);

 private:
  std::map<AudioFileID, AFPAudioFileInfo> mFiles;
};
