#pragma once

#include "Sonorix/SonorixBase.h"

// What encoders write into the first frame of an MPEG audio stream, or into a comment, about the length of
// the stream and the silence at its ends.

/// The "Xing" or "Info" header.
struct XingHeader {
  enum : UInt32 { kHasFrames = 1, kHasBytes = 2, kHasSeekTable = 4, kHasQuality = 8 };

  bool isMPEG1;
  UInt32 sampleRate;
  UInt32 flags;           // 0 when there is no header
  UInt32 frames;          // 0 in an "Info" header, which stands for a constant bit rate
  UInt32 constantFrames;  // what the "Info" header says
  UInt32 bytes;
  SInt32 quality;     // -1 when absent
  UInt16* seekTable;  // the caller's 100 entries, or null
  UInt32 tagOffset;   // from the start of the frame; 0 when the frame is too short
};

/// Whether the frame holds the header. The seek table pointer is the caller's and must be set.
bool GetMetaHeader(XingHeader& header, const void* frame, UInt32 length, bool* outIsLAME = nullptr);

/// Encoder delay and padding of a frame with the LAME extension, as priming and remainder frames.
bool GetPacketTableInfoFromLameTag(const void* frame, UInt32 length, UInt32 tagOffset, AudioFilePacketTableInfo& info);

struct VBRInfo {
  UInt32 frames;
  UInt32 bytes;
  UInt32 quality;
};

bool ParseVBRIPacket(const void* frame, UInt32 length, VBRInfo* info);

/// Gapless information from the text of an "OrbxSMPB" item without its first nine characters: 0 or -1.
OSStatus ParseOrbixaSMPBData(const char* text, UInt32 length, AudioFilePacketTableInfo* info);
