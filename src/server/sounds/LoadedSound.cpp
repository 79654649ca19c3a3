#include "server/sounds/LoadedSound.h"

#include "server/engine/VirtualAudioDevices.h"

void LoadedSound::Decode() {
  const MessageMemory file = std::move(mFile);
  CatchStatus(kMemoryFullError, kParameterError, [&] {
    mDecoded = DecodedSound::FromFile(file.Bytes(), DefaultOutputSampleRate());
    return kNoError;
  });
  mIsReady = true;
}

size_t LoadedSound::ByteSize() const {
  if (!mIsReady) return mFileSize;
  return mDecoded ? mDecoded->ByteSize() : 0;
}
