#pragma once

#include "Sonorix/SonorixBase.h"

/// The header of one frame of a raw AAC stream: 7 bytes, or 9 with a checksum.
class ADTSHeader {
 public:
  static constexpr UInt32 kFixedSize = 7;  // without the checksum

  /// Reads a header. 0 when it is acceptable, else the reason: 'sync', 'layr', 'prof', 'rate' or 'buff'.
  UInt32 Deserialize(const UInt8* bytes, UInt32 size);
  /// Takes the fields of kFixedSize bytes as they are.
  void ReadFields(const UInt8* bytes);

  /// The part that all frames of a stream have in common.
  UInt32 FixedPart() const { return mFixedHeader; }
  bool HasSyncWord() const { return Field(mFixedHeader, 16, 12) == kSyncWord; }
  bool IsMPEG2() const { return Field(mFixedHeader, 15, 1); }
  UInt32 Layer() const { return Field(mFixedHeader, 13, 2); }
  bool HasCRC() const { return !Field(mFixedHeader, 12, 1); }
  UInt32 HeaderSize() const { return HasCRC() ? 9 : 7; }
  /// Of the whole frame, header included.
  UInt32 FrameLength() const { return Field(mVariableHeader, 13, 13); }
  /// Of audio data in the frame.
  UInt32 BlockCount() const { return Field(mVariableHeader, 0, 2) + 1; }
  UInt32 Profile() const { return Field(mFixedHeader, 10, 2); }
  UInt32 SamplingFrequencyIndex() const { return Field(mFixedHeader, 6, 4); }
  UInt32 ChannelConfiguration() const { return Field(mFixedHeader, 2, 3); }
  UInt32 FailureReason() const { return mFailureReason; }

 protected:
  static constexpr UInt32 kSyncWord = 0xFFF;
  /// Bits of a header word, counted from its least significant.
  static constexpr UInt32 Field(UInt32 word, UInt32 shift, UInt32 bits) { return word >> shift & ((1u << bits) - 1); }

  UInt32 mFixedHeader = 0;     // the first 28 bits
  UInt32 mVariableHeader = 0;  // the next 28 bits
  UInt16 mCRC = 0;
  UInt32 mFailureReason = 0;
};

/// A header that is made from a stream's parameters and written before every frame.
class MutableADTSHeader : public ADTSHeader {
 public:
  /// Throws std::domain_error for a rate that MPEG-4 has no index for. The profile is 1 for AAC LC.
  MutableADTSHeader(UInt32 sampleRate, UInt32 channelConfiguration, bool hasCRC, bool isMPEG2, UInt32 profile,
                    bool isCopy);

  /// False when the frame would be too long.
  bool SetPayloadFrameLength(UInt32 payload);
  /// False when the buffer is too small or no length was set; else ioSize is the size of the header.
  bool Serialize(UInt8* buffer, UInt32& ioSize) const;
};
