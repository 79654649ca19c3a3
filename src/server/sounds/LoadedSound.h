#pragma once

#include <atomic>

#include "platform/ports/MessageMemory.h"
#include "server/sounds/DecodedSound.h"

/// A sound that a client has sent. Its file is decoded while the server goes on.
class LoadedSound {
 public:
  explicit LoadedSound(MessageMemory file) : mFileSize(file.size()), mFile(std::move(file)) {}

  /// Takes its time: for a thread on which nobody waits.
  void Decode();

  bool IsReady() const { return mIsReady; }
  /// Null until it is ready, and for one that cannot be played.
  const DecodedSound* Decoded() const { return mIsReady ? mDecoded.get() : nullptr; }
  size_t ByteSize() const;

 private:
  const size_t mFileSize;
  MessageMemory mFile;
  std::shared_ptr<const DecodedSound> mDecoded;
  std::atomic<bool> mIsReady{false};  // then nothing changes any more
};
