#include "bitstreams/ACMP4BitStreams.h"

#include <span>
#include <stdexcept>

namespace {

enum DescriptorTag : UInt32 { kESDescriptor = 3, kDecoderConfigDescriptor = 4, kDecoderSpecificInfo = 5 };

void Require(bool condition) {
  if (!condition) Throw(ACMP4BitStreams::kBadDescriptor);
}

/// Parsers throw statuses inside; their callers get them as results. Reserved values pass as exceptions.
template <class Body>
OSStatus StatusOf(Body&& body) {
  try {
    body();
    return kNoError;
  } catch (OSStatus status) {
    return status;
  }
}

struct DescriptorHead {
  UInt32 tag;
  UInt32 size = 0;
  UInt32 sizeBytes = 0;
};

/// A tag and a size of one to four bytes with seven bits each.
DescriptorHead ReadDescriptorHead(HvBitStreamReader& bits, UInt32 expectedTag) {
  DescriptorHead head{.tag = bits.ReadBits(8)};
  Require(head.tag == expectedTag);
  bool more = true;
  while (more) {
    Require(++head.sizeBytes <= 4);
    more = bits.ReadBit();
    head.size = head.size << 7 | bits.ReadBits(7);
  }
  return head;
}

MP4AudioObjectType ReadObjectType(HvBitStreamReader& bits, MP4AudioObjectType& type) {
  type.value = bits.ReadBits(5);
  if (type == 31) type.value = 32 + bits.ReadBits(6);
  if (type == 10 || type == 11) {
    type.value = 0;
    throw std::domain_error("Error in MP4AudioObjectType::MP4AudioObjectType: illegal Audio Object Type");
  }
  return type;
}

/// Reserved indexes leave the rate as it was.
void ReadSampleRate(HvBitStreamReader& bits, MP4SampleRate& rate) {
  const UInt32 index = bits.ReadBits(4);
  if (index < MP4SampleRate::kTableSize) {
    rate = MP4SampleRate::FromIndex(index);
  } else if (index == MP4SampleRate::kExplicitIndex) {
    rate = MP4SampleRate(bits.ReadBits(24), true);
  }
}

void ReadGeneralAudioConfig(HvBitStreamReader& bits, DecoderConfigDescr& config) {
  config.frameLengthFlag = bits.ReadBits(1);
  config.dependsOnCoreCoder = bits.ReadBits(1);
  if (config.dependsOnCoreCoder) config.coreCoderDelay = bits.ReadBits(14);
  config.extensionFlag = bits.ReadBits(1);

  if (config.channelConfiguration == 0) {
    ACMP4BitStreams::ParseProgramConfigBitStream(bits, config.programConfig);
    Require(config.programConfig.samplingFrequency == config.samplingFrequency);
  } else {
    config.programConfig = {.object_type = 1, .samplingFrequency = config.samplingFrequency};
  }
  if (config.extensionFlag) {
    config.resilienceFlags = config.audioObjectType == MP4AudioObjectType::kERAACLD ? bits.ReadBits(3) << 1 : 0;
    config.resilienceFlags |= bits.ReadBits(1);
  }
}

void ReadCELPConfig(HvBitStreamReader& bits, DecoderConfigDescr& config) {
  const bool isErrorResilient = config.audioObjectType == MP4AudioObjectType::kERCELP;
  config.isBaseLayer = bits.ReadBits(1);
  if (config.isBaseLayer) {
    config.ExcitationMode = bits.ReadBits(1);
    config.SampleRateMode = bits.ReadBits(1);
    config.FineRateControl = bits.ReadBits(1);
    if (isErrorResilient) config.SilenceCompression = bits.ReadBits(1);
    if (config.ExcitationMode) {
      config.RPE_Configuration = bits.ReadBits(3);
    } else {
      config.MPE_Configuration = bits.ReadBits(5);
      config.NumEnhLayers = bits.ReadBits(2);
      config.BandwidthScalabilityMode = bits.ReadBits(1);
    }
  } else {
    config.isBWSLayer = bits.ReadBits(1);
    (config.isBWSLayer ? config.BWS_configuration : config.CELP_BRS_id) = bits.ReadBits(2);
  }
  if (isErrorResilient) config.epConfig = bits.ReadBits(2);
}

SBRHeaderBS ReadSBRHeader(HvBitStreamReader& bits) {
  SBRHeaderBS header;
  header.bs_amp_res = bits.ReadBits(1);
  header.bs_start_freq = bits.ReadBits(4);
  header.bs_stop_freq = bits.ReadBits(4);
  header.bs_xover_band = bits.ReadBits(3);
  bits.SkipBits(2);
  header.bs_header_extra_1 = bits.ReadBits(1);
  header.bs_header_extra_2 = bits.ReadBits(1);
  if (header.bs_header_extra_1) {
    header.bs_freq_scale = bits.ReadBits(2);
    header.bs_alter_scale = bits.ReadBits(1);
    header.bs_noise_bands = bits.ReadBits(2);
  }
  if (header.bs_header_extra_2) {
    header.bs_limiter_bands = bits.ReadBits(2);
    header.bs_limiter_gains = bits.ReadBits(2);
    header.bs_interpol_freq = bits.ReadBits(1);
    header.bs_smoothing_mode = bits.ReadBits(1);
  }
  return header;
}

void ReadEnhancedLowDelayConfig(HvBitStreamReader& bits, DecoderConfigDescr& config) {
  config.frameLengthFlag = bits.ReadBits(1);
  config.resilienceFlags = bits.ReadBits(3) << 1;
  Require(config.resilienceFlags == 0);
  config.ldSbrPresentFlag = bits.ReadBits(1);
  if (config.ldSbrPresentFlag) {
    config.ldSbrSamplingRate = bits.ReadBits(1);
    config.ldSbrCrcFlag = bits.ReadBits(1);
    for (UInt32 i = 0; i < config.NumberLowDelaySBRHeaders(); ++i) config.ldSbrHeader[i] = ReadSBRHeader(bits);
  }
  while (const UInt32 extensionType = bits.ReadBits(4)) {
    if (extensionType <= 2) {
      config.hasELDExtension = true;
      (extensionType == 1 ? config.hasELDExtensionType1 : config.hasELDExtensionType2) = true;
    }
    UInt32 length = bits.ReadBits(4);
    if (length == 15) length += bits.ReadBits(8);
    if (length == 270) length += bits.ReadBits(16);
    bits.SkipBits(UInt64{length} * 8);
  }
}

/// What newer encoders write behind the configuration, where older decoders do not look.
void ReadCompatibleExtension(HvBitStreamReader& bits, DecoderConfigDescr& config, UInt64 endPosition) {
  const auto hasBits = [&](UInt64 count) { return bits.BitPosition() + count <= endPosition; };
  if (!hasBits(11)) return;
  config.syncExtensionType = bits.ReadBits(11);
  if (config.syncExtensionType != DecoderConfigDescr::kSBRSyncWord) return;

  if (config.extensionAudioObjectType != MP4AudioObjectType::kSBR && hasBits(5)) {
    Require(config.audioObjectType == MP4AudioObjectType::kAACLC);
    const MP4AudioObjectType type = ReadObjectType(bits, config.extensionAudioObjectType);
    Require(type != 22);
    if (type == MP4AudioObjectType::kSBR) {
      config.sbrPresentFlag = bits.ReadBits(1);
      if (config.sbrPresentFlag == 1) {
        ReadSampleRate(bits, config.extensionSamplingFrequency);
        Require(config.extensionSamplingFrequency == config.samplingFrequency ||
                config.extensionSamplingFrequency == UInt64{config.samplingFrequency} * 2);
      }
      if (hasBits(12)) {
        config.psSyncExtensionType = bits.ReadBits(11);
        if (config.psSyncExtensionType != DecoderConfigDescr::kPSSyncWord) return;
        config.psPresentFlag = bits.ReadBits(1);
      }
    }
  }
  if (hasBits(11)) config.syncExtensionType = bits.ReadBits(11);
}

/// The audio specific configuration.
void ReadSpecificConfig(HvBitStreamReader& bits, DecoderConfigDescr& config) {
  const UInt64 endPosition = bits.BitPosition() + UInt64{config.specificInfoSize} * 8;
  ReadObjectType(bits, config.audioObjectType);
  ReadSampleRate(bits, config.samplingFrequency);
  config.channelConfiguration = bits.ReadBits(4);
  config.sbrPresentFlag = config.psPresentFlag = -1;
  config.extensionSamplingFrequency = {};
  config.extensionAudioObjectType = {};

  if (config.audioObjectType == MP4AudioObjectType::kSBR || config.audioObjectType == MP4AudioObjectType::kPS) {
    config.extensionAudioObjectType = config.audioObjectType;
    config.sbrPresentFlag = 1;
    if (config.audioObjectType == MP4AudioObjectType::kPS) config.psPresentFlag = 1;
    ReadSampleRate(bits, config.extensionSamplingFrequency);
    ReadObjectType(bits, config.audioObjectType);
  }

  switch (config.audioObjectType) {
    case MP4AudioObjectType::kAACLC:
      ReadGeneralAudioConfig(bits, config);
      break;
    case MP4AudioObjectType::kERAACLD:
      ReadGeneralAudioConfig(bits, config);
      config.epConfig = bits.ReadBits(2);
      Require(config.epConfig == 0);
      break;
    case MP4AudioObjectType::kCELP:
    case MP4AudioObjectType::kERCELP:
      ReadCELPConfig(bits, config);
      break;
    case MP4AudioObjectType::kERAACELD:
      ReadEnhancedLowDelayConfig(bits, config);
      break;
    default:
      Require(false);
  }
  ReadCompatibleExtension(bits, config, endPosition);
}

VoiceSpecificConfig ReadVoiceConfig(HvBitStreamReader& bits) {
  const auto little16 = [&] { return ByteSwap(static_cast<UInt16>(bits.ReadBits(16))); };
  const auto little32 = [&] { return ByteSwap(bits.ReadBits(32)); };
  const auto bytes = [&](auto& array) {
    for (UInt8& byte : array) byte = bits.ReadBits(8);
  };

  VoiceSpecificConfig voice;
  voice.signature = bits.ReadBits(32);
  Require(voice.signature == FourCC("QLCM"));
  voice.chunkID = bits.ReadBits(32);
  voice.chunkSize = little32();
  voice.majorVersion = bits.ReadBits(8);
  voice.minorVersion = bits.ReadBits(8);
  Require(voice.majorVersion == 1 && voice.minorVersion == 0);
  bytes(voice.codecID);
  voice.codecVersion = little16();
  bytes(voice.codecName);
  voice.averageBitsPerSecond = little16();
  voice.packetSize = little16();
  voice.blockSize = little16();
  voice.samplingRate = little16();
  voice.sampleSize = little16();
  voice.numberOfRates = little32();
  for (UInt16& rate : voice.rateMap) rate = little16();
  return voice;
}

}  // namespace

OSStatus ACMP4BitStreams::ParseESDSBitStream(HvBitStreamReader& bits, MP4AudioESDS& esds, UInt32* outHeaderBytes) {
  return StatusOf([&] {
    const UInt64 start = bits.BitPosition();
    esds = {};
    const auto [tag, size, sizeBytes] = ReadDescriptorHead(bits, kESDescriptor);
    esds.tag = tag;
    esds.size = size;
    esds.totalLength = 1 + sizeBytes + size;
    esds.ES_ID = bits.ReadBits(16);
    esds.streamDependenceFlag = bits.ReadBits(1);
    esds.URL_Flag = bits.ReadBits(1);
    const bool hasClockReference = bits.ReadBit();
    esds.streamPriority = bits.ReadBits(5);
    if (esds.streamDependenceFlag) esds.dependsOn_ES_ID = bits.ReadBits(16);
    if (esds.URL_Flag) {
      esds.URL.resize(bits.ReadBits(8));
      for (UInt8& byte : esds.URL) byte = bits.ReadBits(8);
    }
    if (hasClockReference) bits.SkipBits(16);
    if (outHeaderBytes) *outHeaderBytes = static_cast<UInt32>((bits.BitPosition() - start) / 8);
    ThrowIfError(ParseDecoderConfigBitStream(bits, &esds.decoderConfig));
  });
}

OSStatus ACMP4BitStreams::ParseDecoderConfigBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config) {
  return StatusOf([&] {
    const DescriptorHead head = ReadDescriptorHead(bits, kDecoderConfigDescriptor);
    config->tag = head.tag;
    config->size = head.size;
    config->objectTypeIndication = bits.ReadBits(8);
    const bool isVoice = config->objectTypeIndication == DecoderConfigDescr::kQCELPVoice;
    Require(isVoice || config->objectTypeIndication == DecoderConfigDescr::kMPEG4Audio);
    config->streamType = bits.ReadBits(6);
    Require(config->streamType == DecoderConfigDescr::kAudioStream);
    config->upStream = bits.ReadBits(1);
    bits.SkipBits(1);
    config->bufferSizeDB = bits.ReadBits(24);
    config->maxBitrate = bits.ReadBits(32);
    config->avgBitrate = bits.ReadBits(32);
    ThrowIfError(isVoice ? ParseVoiceDecoderSpecificBitStream(bits, config)
                         : ParseDecoderSpecificBitStream(bits, config));
  });
}

OSStatus ACMP4BitStreams::ParseDecoderSpecificBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config) {
  return StatusOf([&] {
    const DescriptorHead head = ReadDescriptorHead(bits, kDecoderSpecificInfo);
    config->specificInfoTag = head.tag;
    config->specificInfoSize = head.size;
    ReadSpecificConfig(bits, *config);
  });
}

OSStatus ACMP4BitStreams::ReadAudioSpecificConfig(ByteSpan bytes, DecoderConfigDescr& config) {
  config.specificInfoTag = kDecoderSpecificInfo;
  config.specificInfoSize = static_cast<UInt32>(bytes.size());
  HvBitStreamReader bits(bytes);
  return StatusOf([&] { ReadSpecificConfig(bits, config); });
}

OSStatus ACMP4BitStreams::ParseVoiceDecoderSpecificBitStream(HvBitStreamReader& bits, DecoderConfigDescr* config) {
  return StatusOf([&] {
    const DescriptorHead head = ReadDescriptorHead(bits, kDecoderSpecificInfo);
    config->specificInfoTag = head.tag;
    config->specificInfoSize = head.size;
    config->voiceConfig = ReadVoiceConfig(bits);
    config->channelConfiguration = 1;
  });
}

UInt32 ACMP4BitStreams::ParseProgramConfigBitStream(HvBitStreamReader& bits, MP4AudioProgramConfig& program) {
  const UInt64 start = bits.BitPosition();
  program = {};
  program.element_instance_tag = bits.ReadBits(4);
  program.object_type = bits.ReadBits(2);
  const UInt32 rateIndex = bits.ReadBits(4);
  if (rateIndex == MP4SampleRate::kExplicitIndex) {
    throw std::domain_error("Error in MP4SampleRate::deserialize(): illegal sample rate index");
  }
  program.samplingFrequency = MP4SampleRate::FromIndex(rateIndex);

  program.front.count = bits.ReadBits(4);
  program.side.count = bits.ReadBits(4);
  program.back.count = bits.ReadBits(4);
  program.lfe.count = bits.ReadBits(2);
  program.associatedData.count = bits.ReadBits(3);
  program.couplingChannel.count = bits.ReadBits(4);

  program.mono_mixdown_present = bits.ReadBits(1);
  if (program.mono_mixdown_present) program.mono_mixdown_element_number = bits.ReadBits(4);
  program.stereo_mixdown_present = bits.ReadBits(1);
  if (program.stereo_mixdown_present) program.stereo_mixdown_element_number = bits.ReadBits(4);
  program.matrix_mixdown_idx_present = bits.ReadBits(1);
  if (program.matrix_mixdown_idx_present) {
    program.matrix_mixdown_idx = bits.ReadBits(2);
    program.pseudo_surround_enable = bits.ReadBits(1);
  }

  const auto readElements = [&](MP4AudioProgramConfig::Elements& elements, bool hasFlag) {
    for (auto& element : std::span(elements.element).first(elements.count)) {
      element.isPair = hasFlag && bits.ReadBit();
      element.tag = bits.ReadBits(4);
    }
  };
  readElements(program.front, true);
  readElements(program.side, true);
  readElements(program.back, true);
  readElements(program.lfe, false);
  readElements(program.associatedData, false);
  readElements(program.couplingChannel, true);

  bits.AlignToByte();
  program.comment_field_bytes = bits.ReadBits(8);
  for (UInt8& byte : std::span(program.comment).first(program.comment_field_bytes)) byte = bits.ReadBits(8);
  return static_cast<UInt32>(bits.BitPosition() - start);
}

OSStatus ACMP4BitStreams::GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader bits, UInt32& ioSize,
                                                              UInt32& outOffset) {
  return StatusOf([&] {
    HvBitStreamReader whole = bits;
    MP4AudioESDS esds;
    UInt32 headerBytes = 0;
    ThrowIfError(ParseESDSBitStream(whole, esds, &headerBytes));

    constexpr UInt32 kFixedConfigBits = 13 * 8;
    const UInt64 start = bits.BitPosition();
    bits.SkipBits(UInt64{headerBytes} * 8);
    ReadDescriptorHead(bits, kDecoderConfigDescriptor);
    bits.SkipBits(kFixedConfigBits);
    const UInt32 size = ReadDescriptorHead(bits, kDecoderSpecificInfo).size;
    const UInt64 offset = (bits.BitPosition() - start) / 8;
    Require(offset + size <= ioSize);
    ioSize = size;
    outOffset = static_cast<UInt32>(offset);
  });
}
