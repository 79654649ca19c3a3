#pragma once

#include "bitstreams/DecoderConfigDescr.h"
#include "utility/HvBitStreamReader.h"

/// Reads the descriptors of MPEG-4 audio streams and says what they mean for the rest of the system.
///
/// Malformed and unsupported descriptors give kBadDescriptor. Values that MPEG-4 reserves throw
/// std::domain_error, which the public functions turn into their failure status.
class ACMP4BitStreams {
 public:
  enum : OSStatus { kBadDescriptor = -206, kNotDescribable = -1 };

  /// The whole descriptor. The last argument learns at which byte the decoder configuration starts.
  static OSStatus ParseESDSBitStream(HvBitStreamReader& bits, MP4AudioESDS& esds, UInt32* outHeaderBytes = nullptr);

  /// These write only the fields that they read: start with a fresh record.
  static OSStatus ParseDecoderConfigBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config);
  static OSStatus ParseDecoderSpecificBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config);
  static OSStatus ParseVoiceDecoderSpecificBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config);
  /// The audio specific configuration by itself, without a descriptor around it.
  static OSStatus ReadAudioSpecificConfig(ByteSpan bytes, DecoderConfigDescr& config);
  /// The number of bits read.
  static UInt32 ParseProgramConfigBitStream(HvBitStreamReader& bits, MP4AudioProgramConfig& program);

  /// Where the audio specific configuration lies in an elementary-stream descriptor. The size is that of
  /// the descriptor before, that of the configuration after.
  static OSStatus GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader bits, UInt32& ioSize, UInt32& outOffset);

  /// The length of an ADTS frame and, in ioSize, of its header. ioSize is the number of bytes given; 0 when
  /// they do not start with a header.
  static UInt32 GetADTSPacketSize(const UInt8* bytes, UInt32& ioSize);
  /// The configuration that an ADTS frame implies: 0 or '!dat'. ioSize is the number of bytes given before,
  /// the size of the header after.
  static OSStatus GetDecoderConfigFromADTSHeaderAndPCE(const UInt8* bytes, UInt32& ioSize, DecoderConfigDescr& config,
                                                       UInt32* outPayloadSize = nullptr);

  /// The format ID of the base layer, or 0.
  static UInt32 GetFormatFromDecoderConfig(const DecoderConfigDescr& config);
  /// The stream as coded, with the rate of its base layer. The format ID decides whether SBR doubles the frames.
  static OSStatus MakeStreamDescriptionFromDecoderConfig(const DecoderConfigDescr& config,
                                                         AudioStreamBasicDescription& description, UInt32 formatID);
  /// The stream as decoded, with the rate that SBR gives. kNotDescribable, or kBadDescriptor without a layout.
  static OSStatus ASBDFromDecoderConfig(const DecoderConfigDescr& config, AudioStreamBasicDescription& description);
  /// 0 when not defined.
  static UInt32 FramesPerPacketFromDecoderConfig(const DecoderConfigDescr& config, UInt32 formatID);
  /// The frames that an encoder usually puts before the first of the recording.
  static OSStatus DefaultPrimingFromDecoderConfig(const DecoderConfigDescr& config, UInt32& outFrames);

  /// 0 or '!dat'.
  static OSStatus GetChannelLayoutTagFromDecoderConfig(const DecoderConfigDescr& config, UInt32& outTag);
  /// The number of channels that a program configuration lists.
  static UInt32 CalculateChannelConfiguration(const MP4AudioProgramConfig& program);
  /// The layout of channel configuration 1 to 7, or 0, and the other way round.
  static UInt32 GetChannelLayoutTagFromChannelConfig(UInt32 channelConfiguration);
  static UInt32 GetChannelConfigFromChannelLayoutTag(UInt32 layoutTag);
};

inline OSStatus ParseESDSBitStream(HvBitStreamReader& bits, MP4AudioESDS& esds, UInt32* outHeaderBytes = nullptr) {
  return ACMP4BitStreams::ParseESDSBitStream(bits, esds, outHeaderBytes);
}
inline OSStatus ParseESDBitStream(HvBitStreamReader& bits, DecoderConfigDescr& config) {
  return ACMP4BitStreams::ParseDecoderConfigBitStream(bits, &config);
}
inline UInt32 GetFormatFromESD(const DecoderConfigDescr& config, UInt32& outFormatID) {
  return outFormatID = ACMP4BitStreams::GetFormatFromDecoderConfig(config);
}
inline OSStatus GetChannelLayoutTagFromESD(const DecoderConfigDescr& config, UInt32& outTag) {
  return ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(config, outTag);
}
/// The stream as coded, without SBR: its frames are never doubled.
void MakeBaseLevelStreamDescriptionFromESD(const DecoderConfigDescr& config, AudioStreamBasicDescription& description);
