#pragma once

#include "file/stream/AudioFileStreamObject.h"

/// The first parser of every stream: finds out from its first bytes what kind of file this is, and leaves the bytes
/// to the parser for it.
class AudioFileStreamRecognizer final : public AudioFileStreamObject {
 public:
  explicit AudioFileStreamRecognizer(AudioFileStreamWrapper& stream) : AudioFileStreamObject(stream, 0) {}

  OSStatus Seek(SInt64, SInt64&, UInt32&) override { return kFileStreamError_MoreDataNeeded; }
  /// Makes do with what there is.
  void Flush() override;

 private:
  bool ParseHeader() override;

  bool mFlushing = false;
};
