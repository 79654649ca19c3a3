#include "bitstreams/MP4ESDStream.h"

namespace {

void WriteObjectType(BSBitStream& bits, MP4AudioObjectType type) {
  if (type < 31) {
    bits.Write(type, 5);
  } else {
    bits.Write(31, 5);
    bits.Write(type - 32, 6);
  }
}

void WriteSampleRate(BSBitStream& bits, MP4SampleRate rate) {
  bits.Write(rate.Index(), 4);
  if (rate.Index() == MP4SampleRate::kExplicitIndex) bits.Write(rate, 24);
}

void WriteGeneralAudioConfig(BSBitStream& bits, const DecoderConfigDescr& config) {
  bits.Write(config.frameLengthFlag, 1);
  bits.Write(config.dependsOnCoreCoder, 1);
  if (config.dependsOnCoreCoder) bits.Write(config.coreCoderDelay, 14);
  bits.Write(config.extensionFlag, 1);
  if (config.channelConfiguration == 0) MP4ESDStream::writeProgramConfig(bits, config.programConfig);
  if (config.extensionFlag) {
    if (config.audioObjectType == MP4AudioObjectType::kERAACLD) bits.Write(config.resilienceFlags >> 1, 3);
    bits.Write(config.resilienceFlags, 1);
  }
}

/// SBR behind the configuration, where older decoders do not look. A configuration that was read with SBR in
/// front of the base layer is written this way, too.
void WriteCompatibleExtension(BSBitStream& bits, const DecoderConfigDescr& config) {
  const bool saysNoSBR = config.sbrPresentFlag == 0 && config.syncExtensionType == DecoderConfigDescr::kSBRSyncWord;
  if (config.sbrPresentFlag != 1 && !saysNoSBR) return;
  bits.Write(DecoderConfigDescr::kSBRSyncWord, 11);
  bits.Write(MP4AudioObjectType::kSBR, 5);
  bits.Write(config.sbrPresentFlag, 1);
  if (saysNoSBR) return;
  WriteSampleRate(bits, config.extensionSamplingFrequency);
  if (config.psPresentFlag == 1 || config.psSyncExtensionType == DecoderConfigDescr::kPSSyncWord) {
    bits.Write(DecoderConfigDescr::kPSSyncWord, 11);
    bits.Write(config.psPresentFlag == 1, 1);
  }
}

void WriteSBRHeader(BSBitStream& bits, const SBRHeaderBS& header) {
  bits.Write(header.bs_amp_res, 1);
  bits.Write(header.bs_start_freq, 4);
  bits.Write(header.bs_stop_freq, 4);
  bits.Write(header.bs_xover_band, 3);
  bits.Write(0, 2);
  bits.Write(header.bs_header_extra_1, 1);
  bits.Write(header.bs_header_extra_2, 1);
  if (header.bs_header_extra_1) {
    bits.Write(header.bs_freq_scale, 2);
    bits.Write(header.bs_alter_scale, 1);
    bits.Write(header.bs_noise_bands, 2);
  }
  if (header.bs_header_extra_2) {
    bits.Write(header.bs_limiter_bands, 2);
    bits.Write(header.bs_limiter_gains, 2);
    bits.Write(header.bs_interpol_freq, 1);
    bits.Write(header.bs_smoothing_mode, 1);
  }
}

void WriteEnhancedLowDelayConfig(BSBitStream& bits, const DecoderConfigDescr& config) {
  constexpr UInt32 kNoMoreExtensions = 0;
  bits.Write(config.frameLengthFlag, 1);
  bits.Write(config.resilienceFlags >> 1, 3);
  bits.Write(config.ldSbrPresentFlag, 1);
  if (config.ldSbrPresentFlag) {
    bits.Write(config.ldSbrSamplingRate, 1);
    bits.Write(config.ldSbrCrcFlag, 1);
    for (UInt32 i = 0; i < config.NumberLowDelaySBRHeaders(); ++i) WriteSBRHeader(bits, config.ldSbrHeader[i]);
  }
  bits.Write(kNoMoreExtensions, 4);
}

}  // namespace

void BSBitStream::Write(UInt32 value, UInt32 bits) {
  while (bits > 0) {
    if (mBitCount % 8 == 0) mBytes.push_back(0);
    --bits;
    mBytes.back() |= (value >> bits & 1) << (7 - mBitCount % 8);
    ++mBitCount;
  }
}

void MP4ESDStream::writeDescriptorHead(ByteWriter& out, UInt8 tag, size_t size) {
  if (size >> 28) Throw(StatusCC("what"));
  out.U8(tag);
  for (int shift = 21; shift > 0; shift -= 7) out.U8(0x80 | (size >> shift & 0x7F));
  out.U8(size & 0x7F);
}

std::vector<UInt8> MP4ESDStream::wrapDecoderConfig(ByteSpan decoderConfig) {
  constexpr size_t kHeadSize = 5;
  constexpr size_t kSyncLayerSize = 1;
  ByteWriter writer;
  writeDescriptorHead(writer, 3, 3 + decoderConfig.size() + kHeadSize + kSyncLayerSize);
  writer.Be16(0);  // ES_ID
  writer.U8(0);    // no dependence, no URL, priority 0
  writer.Bytes(decoderConfig);
  writeDescriptorHead(writer, 6, kSyncLayerSize);
  writer.U8(2);  // the values that hold for MP4 files
  return writer.Release();
}

OSStatus MP4ESDStream::writeESDS(const DecoderConfigDescr& config, std::vector<UInt8>& out) {
  if (config.objectTypeIndication != DecoderConfigDescr::kMPEG4Audio ||
      config.streamType != DecoderConfigDescr::kAudioStream) {
    return kNotMPEG4Audio;
  }
  BSBitStream specific;
  if (writeAudioSpecificConfig(specific, config) != 0) specific = {};

  constexpr size_t kHeadSize = 5;
  constexpr size_t kFixedConfigSize = 13;
  ByteWriter decoderConfig;
  writeDescriptorHead(decoderConfig, 4, kFixedConfigSize + kHeadSize + specific.Bytes().size());
  decoderConfig.U8(config.objectTypeIndication);
  decoderConfig.U8(config.streamType << 2 | (config.upStream & 1) << 1 | 1);
  decoderConfig.Be24(config.bufferSizeDB);
  decoderConfig.Be32(config.maxBitrate);
  decoderConfig.Be32(config.avgBitrate);
  writeDescriptorHead(decoderConfig, 5, specific.Bytes().size());
  decoderConfig.Bytes(specific.Bytes());
  out = wrapDecoderConfig(decoderConfig.Span());
  return 0;
}

OSStatus MP4ESDStream::writeAudioSpecificConfig(BSBitStream& bits, const DecoderConfigDescr& config) {
  WriteObjectType(bits, config.audioObjectType);
  WriteSampleRate(bits, config.samplingFrequency);
  bits.Write(config.channelConfiguration, 4);
  switch (config.audioObjectType) {
    case MP4AudioObjectType::kAACLC:
    case MP4AudioObjectType::kERAACLD:
      WriteGeneralAudioConfig(bits, config);
      WriteCompatibleExtension(bits, config);
      break;
    case MP4AudioObjectType::kSBR:
    case MP4AudioObjectType::kPS:
      WriteSampleRate(bits, config.extensionSamplingFrequency);
      bits.Write(MP4AudioObjectType::kAACLC, 5);
      WriteGeneralAudioConfig(bits, config);
      break;
    case MP4AudioObjectType::kERAACELD:
      WriteEnhancedLowDelayConfig(bits, config);
      break;
    default:
      return kNoConfiguration;
  }
  if (config.audioObjectType.IsErrorResilientObject()) bits.Write(config.epConfig, 2);
  return 0;
}

void MP4ESDStream::writeProgramConfig(BSBitStream& bits, const MP4AudioProgramConfig& program) {
  bits.Write(program.element_instance_tag, 4);
  bits.Write(program.object_type, 2);
  bits.Write(program.samplingFrequency.Index(), 4);
  bits.Write(program.front.count, 4);
  bits.Write(program.side.count, 4);
  bits.Write(program.back.count, 4);
  bits.Write(program.lfe.count, 2);
  bits.Write(program.associatedData.count, 3);
  bits.Write(program.couplingChannel.count, 4);

  bits.Write(program.mono_mixdown_present, 1);
  if (program.mono_mixdown_present) bits.Write(program.mono_mixdown_element_number, 4);
  bits.Write(program.stereo_mixdown_present, 1);
  if (program.stereo_mixdown_present) bits.Write(program.stereo_mixdown_element_number, 4);
  bits.Write(program.matrix_mixdown_idx_present, 1);
  if (program.matrix_mixdown_idx_present) {
    bits.Write(program.matrix_mixdown_idx, 2);
    bits.Write(program.pseudo_surround_enable, 1);
  }

  const auto writeElements = [&](const MP4AudioProgramConfig::Elements& elements, bool hasFlag) {
    for (UInt32 i = 0; i < elements.count; ++i) {
      if (hasFlag) bits.Write(elements.element[i].isPair, 1);
      bits.Write(elements.element[i].tag, 4);
    }
  };
  writeElements(program.front, true);
  writeElements(program.side, true);
  writeElements(program.back, true);
  writeElements(program.lfe, false);
  writeElements(program.associatedData, false);
  writeElements(program.couplingChannel, true);

  bits.AlignToByte();
  bits.Write(program.comment_field_bytes, 8);
  for (UInt32 i = 0; i < program.comment_field_bytes; ++i) bits.Write(program.comment[i], 8);
}
