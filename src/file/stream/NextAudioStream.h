#pragma once

#include "file/stream/AudioFileStreamObject.h"

/// NeXT/Sun files: a short header and packets of one size.
class NextAudioStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

 private:
  bool ParseHeader() override;
};
