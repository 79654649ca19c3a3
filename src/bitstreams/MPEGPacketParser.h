#pragma once

#include "Sonorix/SonorixBase.h"

/// The header of one MPEG audio frame, and what it says of the stream.
struct MPEGPacketDesc {
  UInt32 headerWord;
  UInt8 version;  // 1: MPEG-1, 2: MPEG-2, 3: MPEG-2.5
  UInt8 layer;    // 1 to 3
  UInt32 frameSize;
  UInt32 maximumFrameSize;  // of a frame like this one at the highest bit rate
  UInt32 bitRate;
  UInt32 bitRateInKilobits;
  AudioStreamBasicDescription format;
};

/// Reads the four header bytes, taken big-endian. After false the description means nothing.
bool ParseMPEGSyncWord(UInt32 headerWord, MPEGPacketDesc& desc);

/// The frame header at the start of some bytes.
class MPEGPacketParser {
 public:
  MPEGPacketParser(const void* bytes, UInt32 length);

  bool IsValid() const { return mIsValid; }
  const MPEGPacketDesc& Desc() const { return mDesc; }
  /// '.mp1', '.mp2', '.mp3' or 0.
  UInt32 GetFormatID() const;

 private:
  MPEGPacketDesc mDesc = {};
  bool mIsValid;
};
