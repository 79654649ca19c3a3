#pragma once

#include "Sonorix/SonorixBase.h"
#include "utility/Status.h"

/// A stream description with its rules of comparison and its text form. Adds no data to the plain record.
class HvStreamBasicDescription : public AudioStreamBasicDescription {
 public:
  /// The working formats that most of the library handles directly.
  enum CommonPCMFormat : SInt32 { kOther = 0, kFloat32 = 1, kInt16 = 2, kFixed824 = 3 };

  HvStreamBasicDescription() : AudioStreamBasicDescription{} {}
  HvStreamBasicDescription(const AudioStreamBasicDescription& description) : AudioStreamBasicDescription(description) {}
  HvStreamBasicDescription(Float64 rate, UInt32 format, UInt32 packetBytes, UInt32 packetFrames, UInt32 frameBytes,
                           UInt32 channels, UInt32 bits, UInt32 flags)
      : AudioStreamBasicDescription{rate, format, flags, packetBytes, packetFrames, frameBytes, channels, bits, 0} {}
  HvStreamBasicDescription(Float64 rate, CommonPCMFormat format, UInt32 channels, bool interleaved);

  bool IsPCM() const { return formatID == kFormatID_LinearPCM; }
  bool IsInterleaved() const { return !IsPCM() || !(formatFlags & kStreamFormat_NonInterleaved); }
  bool IsFloat() const { return formatFlags & kStreamFormat_Float; }
  bool IsBigEndian() const { return formatFlags & kStreamFormat_BigEndian; }
  bool IsSignedInteger() const { return formatFlags & kStreamFormat_SignedInteger; }
  bool IsPacked() const { return formatFlags & kStreamFormat_Packed; }
  UInt32 FractionBits() const { return (formatFlags & kStreamFormat_FractionMask) >> kStreamFormat_FractionShift; }

  /// Buffers of a list that carries this format, and the channels in each.
  UInt32 NumberBuffers() const { return IsInterleaved() ? 1 : channelsPerFrame; }
  UInt32 ChannelsPerBuffer() const { return IsInterleaved() ? channelsPerFrame : 1; }
  /// Bytes of one linear-PCM sample with its padding; 0 when the description does not say.
  UInt32 SampleWordSize() const;

  /// The same samples in another number of channels or with the other interleaving: linear PCM only.
  void SetChannels(UInt32 channels, bool interleaved);

  /// With wildcards a field of 0 equals anything.
  bool IsEqual(const AudioStreamBasicDescription& other, bool interpretWildcards) const;
  /// False when the description is no well-formed linear PCM; true with kOther when it is, but not a working format.
  bool IdentifyCommonPCMFormat(CommonPCMFormat& format, bool* isInterleaved = nullptr) const;
  /// One line of text for logs.
  char* AsString(char* buffer, UInt32 size, bool brief = false) const;
};

/// Comparison in which a field of 0 equals anything and meaningless flags are ignored.
bool operator==(const AudioStreamBasicDescription& left, const AudioStreamBasicDescription& right);
