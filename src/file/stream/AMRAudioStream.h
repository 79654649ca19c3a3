#pragma once

#include "file/stream/AudioFileStreamObject.h"

/// Speech in AMR frames, which differ in size. A packet may hold several.
class AMRAudioStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

  void Flush() override;

 private:
  bool ParseHeader() override;
  bool GeneratePackets() override;
  bool HandleDiscontinuity() override { return true; }

  struct Frames {
    UInt32 count;
    UInt32 bytes;
  };
  Frames Measure(ByteSpan bytes) const;

  UInt32 mFramesPerPacket = 1;
};
