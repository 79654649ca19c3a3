// What a decoder configuration means for stream descriptions and channel layouts.

#include <cstdio>

#include "bitstreams/ACMP4BitStreams.h"

namespace {

constexpr UInt32 kMono = kChannelLayoutTag_Mono;
constexpr UInt32 kStereo = kChannelLayoutTag_Stereo;
constexpr UInt32 kQuadraphonic = kChannelLayoutTag_Quadraphonic;
constexpr UInt32 kThreeFront = 0x720003;         // C L R
constexpr UInt32 kThreeFrontOneBack = 0x740004;  // C L R Cs
constexpr UInt32 kFive = 0x780005;               // C L R Ls Rs
constexpr UInt32 kFiveLFE = 0x7c0006;            // C L R Ls Rs LFE
constexpr UInt32 kSevenLFE = 0x7f0008;           // C Lc Rc L R Ls Rs LFE
constexpr UInt32 kSix = 0x8d0006;                // C L R Ls Rs Cs
constexpr UInt32 kSixLFE = 0x8e0007;             // C L R Ls Rs Cs LFE
constexpr UInt32 kSeven = 0x8f0007;              // C L R Ls Rs Rls Rrs
constexpr UInt32 kEight = 0x900008;              // C L R Ls Rs Rls Rrs Cs

/// By channel configuration 1 to 7.
constexpr UInt32 kNumberedLayouts[] = {kMono, kStereo, kThreeFront, kThreeFrontOneBack, kFive, kFiveLFE, kSevenLFE};

/// The elements of a program, front to back: 1 for a single channel, 2 for a pair.
struct ProgramLayout {
  const char* front;
  const char* side;
  const char* back;
  UInt32 lfe;
  UInt32 tag;
};
constexpr ProgramLayout kProgramLayouts[] = {
    {"1", "", "", 0, kMono},          {"2", "", "", 0, kStereo},      {"11", "", "", 0, kStereo},
    {"2", "", "2", 0, kQuadraphonic}, {"12", "", "", 0, kThreeFront}, {"12", "", "1", 0, kThreeFrontOneBack},
    {"12", "", "2", 0, kFive},        {"12", "", "21", 0, kSix},      {"12", "2", "1", 0, kSix},
    {"12", "2", "2", 0, kSeven},      {"12", "", "2", 1, kFiveLFE},   {"12", "", "21", 1, kSixLFE},
    {"12", "2", "1", 1, kSixLFE},     {"12", "2", "21", 0, kEight},   {"12", "2", "2", 1, kSevenLFE},
};

bool Matches(const MP4AudioProgramConfig::Elements& elements, const char* pattern) {
  for (UInt32 i = 0; i < elements.count; ++i) {
    if (pattern[i] != (elements.element[i].isPair ? '2' : '1')) return false;
  }
  return pattern[elements.count] == 0;
}

UInt32 CELPFramesPerPacket(const DecoderConfigDescr& config) {
  if (config.ExcitationMode) {
    constexpr UInt32 kFrames[] = {240, 160, 240, 240};
    return config.RPE_Configuration < std::size(kFrames) ? kFrames[config.RPE_Configuration] : 0;
  }
  const UInt32 mode = config.MPE_Configuration;
  if (config.SampleRateMode) return mode < 16 ? 320 : mode < 32 ? 160 : 0;
  const UInt32 frames = mode < 3 ? 320 : mode < 6 ? 240 : mode < 22 ? 160 : mode < 27 ? 80 : mode == 27 ? 240 : 0;
  return config.BandwidthScalabilityMode && config.BWS_configuration ? frames * 2 : frames;
}

}  // namespace

UInt32 ACMP4BitStreams::GetFormatFromDecoderConfig(const DecoderConfigDescr& config) {
  switch (config.audioObjectType) {
    case 2:
      return kFormatID_AAC;
    case 5:
      return kFormatID_HEAAC;
    case 7:
      return FourCC("twvq");
    case 8:
      return FourCC("celp");
    case 9:
      return FourCC("hvxc");
    case 23:
      return FourCC("aacl");
    case 29:
      return kFormatID_HEAACv2;
    default:
      return 0;
  }
}

OSStatus ACMP4BitStreams::MakeStreamDescriptionFromDecoderConfig(const DecoderConfigDescr& config,
                                                                 AudioStreamBasicDescription& description,
                                                                 UInt32 formatID) {
  if (config.audioObjectType == 0 && config.voiceConfig) {
    const VoiceSpecificConfig& voice = *config.voiceConfig;
    description = {.sampleRate = static_cast<Float64>(voice.samplingRate),
                   .formatID = FourCC("Qclp"),
                   .bytesPerPacket = voice.packetSize,
                   .framesPerPacket = voice.blockSize,
                   .channelsPerFrame = 1};
    return kNoError;
  }

  const auto format = [&]() -> UInt32 {
    switch (config.audioObjectType) {
      case 1 ... 6:
      case 17:
      case 19:
      case 20:
      case 28:
      case 29:
        return kFormatID_AAC;
      case 7:
      case 21:
        return FourCC("twvq");
      case 8:
      case 24:
        return FourCC("celp");
      case 9:
      case 25:
        return FourCC("hvxc");
      case 23:
        return FourCC("aacl");
      case 39:
        return FourCC("aace");
      default:
        return 0;
    }
  };
  const UInt32 configuration = config.channelConfiguration;
  description = {.sampleRate = static_cast<Float64>(config.samplingFrequency),
                 .formatID = format(),
                 .framesPerPacket = FramesPerPacketFromDecoderConfig(config, formatID),
                 .channelsPerFrame = configuration == 0   ? CalculateChannelConfiguration(config.programConfig)
                                     : configuration == 7 ? 8
                                                          : configuration};
  return kNoError;
}

void MakeBaseLevelStreamDescriptionFromESD(const DecoderConfigDescr& config, AudioStreamBasicDescription& description) {
  UInt32 format = ACMP4BitStreams::GetFormatFromDecoderConfig(config);
  if (format == kFormatID_HEAAC || format == kFormatID_HEAACv2) format = kFormatID_AAC;
  ACMP4BitStreams::MakeStreamDescriptionFromDecoderConfig(config, description, format);
}

OSStatus ACMP4BitStreams::ASBDFromDecoderConfig(const DecoderConfigDescr& config,
                                                AudioStreamBasicDescription& description) {
  UInt32 layoutTag = 0;
  const OSStatus layoutStatus = GetChannelLayoutTagFromDecoderConfig(config, layoutTag);
  const UInt32 channels = layoutTag & 0xFFFF;

  const bool saysNoSBR = config.extensionAudioObjectType == MP4AudioObjectType::kSBR && config.sbrPresentFlag == 0;
  if (config.extensionAudioObjectType == 0 || saysNoSBR) {
    description = {};
    switch (config.audioObjectType) {
      case 2:
        description.formatID = kFormatID_AAC;
        break;
      case 8:
        description.formatID = FourCC("celp");
        break;
      case 23:
        description.formatID = FourCC("aacl");
        break;
      case 39:
        description.formatID = FourCC("aace");
        break;
      default:
        return kNotDescribable;
    }
    description.sampleRate = config.samplingFrequency;
    description.framesPerPacket = FramesPerPacketFromDecoderConfig(config, description.formatID);
    description.channelsPerFrame = channels;
    return layoutStatus == kNoError ? kNoError : OSStatus{kBadDescriptor};
  }

  if (config.audioObjectType != MP4AudioObjectType::kAACLC) return kNotDescribable;
  if (layoutStatus != kNoError) return kBadDescriptor;
  description = {};
  const bool isSBR = config.extensionAudioObjectType == MP4AudioObjectType::kSBR && config.sbrPresentFlag == 1;
  const bool isPS = config.extensionAudioObjectType == MP4AudioObjectType::kPS;
  if (!isSBR && !isPS) return kNotDescribable;

  const bool hasPS = config.psPresentFlag == 1;
  description.formatID = isPS || hasPS ? kFormatID_HEAACv2 : kFormatID_HEAAC;
  description.sampleRate = config.extensionSamplingFrequency;
  description.framesPerPacket = FramesPerPacketFromDecoderConfig(config, description.formatID);
  description.channelsPerFrame = !hasPS ? channels : channels == 1 ? 2 : 0;
  return kNoError;
}

UInt32 ACMP4BitStreams::FramesPerPacketFromDecoderConfig(const DecoderConfigDescr& config, UInt32 formatID) {
  const UInt32 frames = config.frameLengthFlag ? 960 : 1024;
  switch (config.audioObjectType) {
    case 2:
    case 29: {
      const bool isExtended = formatID == kFormatID_HEAAC || formatID == kFormatID_HEAACv2;
      return isExtended && config.extensionSamplingFrequency != config.samplingFrequency ? frames * 2 : frames;
    }
    case 5:
      std::fputs("Warning: exploring untested territory!\n", stderr);
      return formatID == kFormatID_AAC ? frames : frames * 2;
    case 23:
    case 39:
      return formatID == FourCC("aacf") && config.ldSbrSamplingRate == 1 ? frames : frames / 2;
    case 8:
    case 24:
      return CELPFramesPerPacket(config);
    default:
      return 1024;
  }
}

OSStatus ACMP4BitStreams::DefaultPrimingFromDecoderConfig(const DecoderConfigDescr& config, UInt32& outFrames) {
  switch (config.audioObjectType) {
    case 2:
    case 5:
    case 29:
      outFrames = 2112;
      return kNoError;
    case 23:
      outFrames = config.frameLengthFlag ? 480 : 512;
      return kNoError;
    case 39:
      outFrames = config.frameLengthFlag ? 240 : 256;
      return kNoError;
    default:
      outFrames = 0;
      return kNotDescribable;
  }
}

OSStatus ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(const DecoderConfigDescr& config, UInt32& outTag) {
  if (config.channelConfiguration != 0) {
    const UInt32 tag = GetChannelLayoutTagFromChannelConfig(config.channelConfiguration);
    if (tag == 0) return StatusCC("!dat");
    outTag = tag;
    return kNoError;
  }
  const MP4AudioProgramConfig& program = config.programConfig;
  for (const ProgramLayout& layout : kProgramLayouts) {
    if (Matches(program.front, layout.front) && Matches(program.side, layout.side) &&
        Matches(program.back, layout.back) && program.lfe.count == layout.lfe) {
      outTag = layout.tag;
      return kNoError;
    }
  }
  return StatusCC("!dat");
}

UInt32 ACMP4BitStreams::CalculateChannelConfiguration(const MP4AudioProgramConfig& program) {
  UInt32 channels = program.lfe.count;
  for (const auto* elements : {&program.front, &program.side, &program.back}) {
    for (UInt32 i = 0; i < elements->count; ++i) channels += elements->element[i].isPair ? 2 : 1;
  }
  return channels;
}

UInt32 ACMP4BitStreams::GetChannelLayoutTagFromChannelConfig(UInt32 channelConfiguration) {
  const UInt32 index = channelConfiguration - 1;
  return index < std::size(kNumberedLayouts) ? kNumberedLayouts[index] : 0;
}

UInt32 ACMP4BitStreams::GetChannelConfigFromChannelLayoutTag(UInt32 layoutTag) {
  for (UInt32 i = 0; i < std::size(kNumberedLayouts); ++i) {
    if (kNumberedLayouts[i] == layoutTag) return i + 1;
  }
  return 0;
}
