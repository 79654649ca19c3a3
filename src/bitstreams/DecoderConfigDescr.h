#pragma once

#include <array>
#include <optional>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// The number that MPEG-4 Audio gives a coding method.
struct MP4AudioObjectType {
  enum : UInt32 { kNone = 0, kAACLC = 2, kSBR = 5, kCELP = 8, kERAACLD = 23, kERCELP = 24, kPS = 29, kERAACELD = 39 };

  UInt32 value = kNone;

  operator UInt32() const { return value; }
  /// Bits that the type takes in an audio specific configuration.
  UInt32 SerializeCount() const { return value <= 31 ? 5 : 11; }
  bool IsErrorResilientObject() const;
};

/// A sampling rate in Hz, with its short form in MPEG-4 headers.
class MP4SampleRate {
 public:
  static constexpr UInt32 kTableSize = 13;
  static constexpr UInt32 kExplicitIndex = 15;  // the rate itself follows

  MP4SampleRate() = default;
  /// Throws std::domain_error for a rate that has no index, unless the check is skipped.
  explicit MP4SampleRate(UInt32 rate, bool skipCheck = false);
  /// 0 for an index that names no rate.
  static MP4SampleRate FromIndex(UInt32 index);

  operator UInt32() const { return mRate; }
  /// 0 to 12, or kExplicitIndex.
  UInt32 Index() const;
  /// Bits that the rate takes in an audio specific configuration.
  UInt32 SerializeCount() const { return Index() == kExplicitIndex ? 28 : 4; }

 private:
  UInt32 mRate = 0;
};

/// Which audio elements a stream has, when its layout is none of the numbered ones.
struct MP4AudioProgramConfig {
  /// isPair says "channel pair" of front, side and back elements, "independently switched" of coupling
  /// channels, and nothing of the others.
  struct Elements {
    struct Element {
      bool isPair;
      UInt8 tag;
    };
    UInt32 count = 0;
    std::array<Element, 15> element = {};
  };

  UInt32 element_instance_tag = 0;
  UInt32 object_type = 0;
  MP4SampleRate samplingFrequency;
  Elements front, side, back, lfe, associatedData, couplingChannel;
  UInt32 mono_mixdown_present = 0, mono_mixdown_element_number = 0;
  UInt32 stereo_mixdown_present = 0, stereo_mixdown_element_number = 0;
  UInt32 matrix_mixdown_idx_present = 0, matrix_mixdown_idx = 0, pseudo_surround_enable = 0;
  UInt32 comment_field_bytes = 0;
  std::array<UInt8, 255> comment = {};
};

/// Parameters of spectral band replication. The values here hold where the stream leaves a field out.
struct SBRHeaderBS {
  UInt8 bs_amp_res = 0;
  UInt8 bs_start_freq = 0;
  UInt8 bs_stop_freq = 0;
  UInt8 bs_xover_band = 0;
  UInt8 bs_header_extra_1 = 0;
  UInt8 bs_freq_scale = 2;
  UInt8 bs_alter_scale = 1;
  UInt8 bs_noise_bands = 2;
  UInt8 bs_header_extra_2 = 0;
  UInt8 bs_limiter_bands = 2;
  UInt8 bs_limiter_gains = 2;
  UInt8 bs_interpol_freq = 1;
  UInt8 bs_smoothing_mode = 1;
};

/// The format chunk of a QCELP voice stream.
struct VoiceSpecificConfig {
  UInt32 signature;
  UInt32 chunkID;
  UInt32 chunkSize;
  UInt8 majorVersion;
  UInt8 minorVersion;
  std::array<UInt8, 16> codecID;
  UInt16 codecVersion;
  std::array<UInt8, 80> codecName;
  UInt16 averageBitsPerSecond;
  UInt16 packetSize;  // bytes
  UInt16 blockSize;   // frames
  UInt16 samplingRate;
  UInt16 sampleSize;
  UInt32 numberOfRates;
  std::array<UInt16, 8> rateMap;
};

/// A decoder configuration descriptor with what it says of the stream's coding.
struct DecoderConfigDescr {
  enum : UInt32 { kMPEG4Audio = 0x40, kQCELPVoice = 0xE1, kAudioStream = 5 };
  enum : UInt32 { kSBRSyncWord = 0x2B7, kPSSyncWord = 0x548 };

  UInt32 tag = 0;
  UInt32 size = 0;  // of the payload, in bytes
  UInt32 objectTypeIndication = 0;
  UInt32 streamType = 0;
  UInt32 upStream = 0;
  UInt32 bufferSizeDB = 0;
  UInt32 maxBitrate = 0;
  UInt32 avgBitrate = 0;

  UInt32 specificInfoTag = 0;
  UInt32 specificInfoSize = 0;
  MP4AudioObjectType audioObjectType;  // of the base layer, also under SBR and PS
  MP4SampleRate samplingFrequency;     // of the base layer
  UInt32 channelConfiguration = 0;     // 0: see programConfig
  MP4AudioObjectType extensionAudioObjectType;
  MP4SampleRate extensionSamplingFrequency;  // of the SBR output
  UInt32 epConfig = 0;
  UInt32 syncExtensionType = 0;  // kSBRSyncWord announces SBR behind the configuration
  SInt32 sbrPresentFlag = 0;     // -1: the stream does not say
  UInt32 psSyncExtensionType = 0;
  SInt32 psPresentFlag = 0;  // -1: the stream does not say

  UInt32 frameLengthFlag = 0;  // 1: the shorter frames
  UInt32 dependsOnCoreCoder = 0;
  UInt32 coreCoderDelay = 0;
  UInt32 extensionFlag = 0;
  MP4AudioProgramConfig programConfig;
  UInt32 resilienceFlags = 0;  // section data 8, scale factors 4, spectral data 2, extensionFlag3 1

  UInt32 ldSbrPresentFlag = 0;
  UInt32 ldSbrSamplingRate = 0;
  UInt32 ldSbrCrcFlag = 0;
  std::array<SBRHeaderBS, 4> ldSbrHeader = {};
  bool hasELDExtension = false;
  bool hasELDExtensionType1 = false;
  bool hasELDExtensionType2 = false;

  UInt32 isBaseLayer = 0;
  UInt32 ExcitationMode = 0;
  UInt32 SampleRateMode = 0;
  UInt32 FineRateControl = 0;
  UInt32 SilenceCompression = 0;
  UInt32 RPE_Configuration = 0;
  UInt32 MPE_Configuration = 0;
  UInt32 NumEnhLayers = 0;
  UInt32 BandwidthScalabilityMode = 0;
  UInt32 isBWSLayer = 0;
  UInt32 BWS_configuration = 0;
  UInt32 CELP_BRS_id = 0;

  std::optional<VoiceSpecificConfig> voiceConfig;

  /// SBR headers of an enhanced-low-delay stream with this channel configuration.
  UInt32 NumberLowDelaySBRHeaders() const;
};

/// An elementary-stream descriptor: the magic cookie of MPEG-4 audio.
struct MP4AudioESDS {
  UInt32 totalLength = 0;  // with tag and size bytes
  UInt32 tag = 0;
  UInt32 size = 0;
  UInt32 ES_ID = 0;
  UInt32 streamDependenceFlag = 0;
  UInt32 URL_Flag = 0;
  UInt32 streamPriority = 0;
  UInt32 dependsOn_ES_ID = 0;
  std::vector<UInt8> URL;
  DecoderConfigDescr decoderConfig;
};
