/*
 * Owns an ExtAudioFileRef and moves 32-bit floats through it. Open and Create hand a lambda to the
 * private constructor, which makes the URL, runs the call and releases the URL; Wrap fills an
 * empty object instead. A failing call is reported as a failed expectation and does not throw. The
 * two free functions need a client format of interleaved floats with the same channel count, set
 * beforehand with SetClientFormat.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/ExtAudioFile.h"

/// An extended file that the test disposes of or forgets.
class ExtFile {
 public:
  static ExtFile Open(const std::string& path) {
    return ExtFile(path, [](QLURLRef url, ExtAudioFileRef* file) { return ExtAudioFileOpenURL(url, file); });
  }
  static ExtFile Create(const std::string& path, OSType fileType, const AudioStreamBasicDescription& format) {
    return ExtFile(path, [&](QLURLRef url, ExtAudioFileRef* file) {
      return ExtAudioFileCreateWithURL(url, fileType, &format, nullptr, kNewFile_EraseExisting, file);
    });
  }
  static ExtFile Wrap(AudioFileID audioFile, bool forWriting) {
    ExtFile file;
    EXPECT_EQ(ExtAudioFileWrapAudioFileID(audioFile, forWriting, &file.mFile), 0);
    return file;
  }
  // The source is left with null, so that only one of the two destructors disposes of the file.
  ExtFile(ExtFile&& other) : mFile(std::exchange(other.mFile, nullptr)) {}
  ~ExtFile() {
    if (mFile) ExtAudioFileDispose(mFile);
  }

  operator ExtAudioFileRef() const { return mFile; }
  // The member is cleared before the call, so the destructor does not dispose a second time,
  // whatever status comes back.
  OSStatus Dispose() { return ExtAudioFileDispose(std::exchange(mFile, nullptr)); }
  OSStatus SetClientFormat(const AudioStreamBasicDescription& format) {
    return ExtAudioFileSetProperty(mFile, kExtFileProperty_ClientDataFormat, sizeof format, &format);
  }
  template <class Value>
  Value Get(UInt32 propertyID) const {
    Value value = {};
    UInt32 size = sizeof value;
    EXPECT_EQ(ExtAudioFileGetProperty(mFile, propertyID, &size, &value), 0);
    return value;
  }

 private:
  ExtFile() = default;
  template <class Call>
  ExtFile(const std::string& path, Call&& call) {
    const QLURLRef url = QLURLCreateWithFilePath(path.c_str(), false);
    EXPECT_EQ(call(url, &mFile), 0) << path;
    QLRelease(url);
  }

  ExtAudioFileRef mFile = nullptr;
};

/// These are for clients with 32-bit floats, interleaved.
inline OSStatus WriteFrames(ExtAudioFileRef file, std::vector<Float32> samples, UInt32 channels = 2) {
  // Six samples in two channels are 3 frames in one buffer of 24 bytes. The samples are taken by
  // value because the buffer list needs a pointer that is not const.
  const auto frames = static_cast<UInt32>(samples.size() / channels);
  const AudioBufferList list = {1, {{channels, static_cast<UInt32>(samples.size() * 4), samples.data()}}};
  return ExtAudioFileWrite(file, frames, &list);
}

inline std::vector<Float32> ReadFrames(ExtAudioFileRef file, UInt32 atOnce, size_t atMost = SIZE_MAX,
                                       UInt32 channels = 2) {
  std::vector<Float32> all;
  std::vector<Float32> block(channels * atOnce);
  while (all.size() / channels < atMost) {
    // The last request is cut down to what is still wanted: with atOnce 512 and atMost 1200 the
    // loop asks for 512, 512 and 176 frames. The list is built anew each time because the read
    // changes its byte size.
    auto frames = static_cast<UInt32>(std::min<size_t>(atOnce, atMost - all.size() / channels));
    AudioBufferList list = {1, {{channels, frames * channels * 4, block.data()}}};
    EXPECT_EQ(ExtAudioFileRead(file, &frames, &list), 0);
    EXPECT_EQ(list.buffers[0].dataByteSize, frames * channels * 4);
    // No frames and no error mean the end of the file. With the default atMost this is the way out
    // of the loop.
    if (frames == 0) break;
    all.insert(all.end(), block.begin(), block.begin() + channels * frames);
  }
  return all;
}
