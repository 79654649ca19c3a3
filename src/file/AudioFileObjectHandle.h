#pragma once

#include "file/AudioFileObject.h"
#include "utility/OpaqueObject.h"

/// What an application holds for an open file.
class AudioFileObjectHandle : public TOpaqueObject<AudioFileID, AudioFileObjectHandle> {
 public:
  explicit AudioFileObjectHandle(std::unique_ptr<AudioFileObject> file) : mAudioFile(std::move(file)) {}
  void PrintObject(FILE* file) override;

 private:
  friend class AudioFileLocker;

  std::unique_ptr<AudioFileObject> mAudioFile;
  // Under the guard of the file.
  bool mIsBusy = false;     // a call runs
  bool mWillDie = false;    // it is being closed
  UInt32 mWaiterCount = 0;  // calls that wait for their turn
};

/// One call on a file at a time: the others wait. Throws -38 when there is no such file, or when it was closed
/// meanwhile.
class AudioFileLocker {
 public:
  explicit AudioFileLocker(AudioFileID ref);
  ~AudioFileLocker();
  AudioFileLocker(const AudioFileLocker&) = delete;
  AudioFileLocker& operator=(const AudioFileLocker&) = delete;

  AudioFileObject& File() { return *mHandle->mAudioFile; }

  /// Sends away the calls that wait.
  void WillDie();
  /// The reference finds nothing from here on.
  void DeleteHandle();

 private:
  class HvGuard& mGuard;
  AudioFileObjectHandle* mHandle;
};
