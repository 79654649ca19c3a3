#pragma once

#include "file/AudioFileFormat.h"

/// The header of NeXT/Sun files: ".snd" or ".au".
struct SNDSoundStruct {
  static constexpr UInt32 kSize = 28;
  /// The audio data runs to the end of the file. Recorders that died may have left a 0.
  static constexpr UInt32 kUnknownDataSize = 0xFFFFFFFF;

  UInt32 dataLocation;
  UInt32 dataSize;
  UInt32 encoding;
  UInt32 sampleRate;
  UInt32 channelCount;

  /// Throws when there are fewer than kSize bytes.
  static SNDSoundStruct Read(ByteReader& reader);
};

/// Throws 'fmt?' for an encoding that is not supported, and for more channels than there can be.
AudioStreamBasicDescription ASBDfromSNDSoundStruct(const SNDSoundStruct& header);

class NextAudioFormat : public AudioFileFormat {
 public:
  explicit NextAudioFormat(OSType fileType);

  Match FileDataIsThisFormat(ByteSpan data) const override;
  std::vector<UInt32> GetAvailableFormatIDs() const override;
  std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(UInt32 formatID) const override;
  std::unique_ptr<AudioFileObject> New() const override;
};
