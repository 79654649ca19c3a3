#include "MagicCookie.h"

#include <algorithm>
#include <stdexcept>

#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/AMRFrames.h"
#include "bitstreams/ISOAudioSampleEntry.h"
#include "bitstreams/MP4ESDStream.h"

namespace {

constexpr OSStatus kBadCookie = kCodecError_BadData;
constexpr UInt32 kHighEfficiency = kFormatID_HEAAC;
constexpr UInt32 kHighEfficiencyV2 = kFormatID_HEAACv2;
constexpr UInt32 kMostAACChannels = 8;

DecoderConfigDescr ReadESDescriptor(ByteSpan cookie) {
  HvBitStreamReader bits(cookie);
  MP4AudioESDS descriptor;
  if (ACMP4BitStreams::ParseESDSBitStream(bits, descriptor) != kNoError) Throw(kBadCookie);
  return descriptor.decoderConfig;
}

DecoderConfigDescr ConfigWithoutCookie(const HvStreamBasicDescription& format) {
  const bool isExtended = format.formatID != kFormatID_AAC;
  const UInt32 channels = format.formatID == kHighEfficiencyV2 ? 1 : format.channelsPerFrame;
  DecoderConfigDescr config;
  config.audioObjectType.value = MP4AudioObjectType::kAACLC;
  config.samplingFrequency = MP4SampleRate(static_cast<UInt32>(format.sampleRate) / (isExtended ? 2 : 1), true);
  config.channelConfiguration = channels == 8 ? 7 : channels;
  if (channels == 7) {  // have no number: six and one behind them, until the cookie comes
    config.channelConfiguration = 0;
    config.programConfig.samplingFrequency = config.samplingFrequency;
    config.programConfig.front = {2, {{{false, 0}, {true, 0}}}};
    config.programConfig.back = {2, {{{true, 1}, {false, 1}}}};
    config.programConfig.lfe = {1, {}};
  }
  if (channels == 0 || channels > kMostAACChannels || config.samplingFrequency == 0) Throw(kBadCookie);
  return config;
}

/// What makes a decoder give this format, whatever else is in the stream.
void ChooseLayers(DecoderConfigDescr& config, UInt32 formatID) {
  if (config.extensionSamplingFrequency == 0) {
    config.extensionSamplingFrequency = MP4SampleRate(2 * config.samplingFrequency, true);
  }
  config.syncExtensionType = DecoderConfigDescr::kSBRSyncWord;
  config.sbrPresentFlag = formatID != kFormatID_AAC;
  config.psSyncExtensionType = DecoderConfigDescr::kPSSyncWord;
  config.psPresentFlag = formatID == kHighEfficiencyV2;
}

void DescribeAAC(const DecoderConfigDescr& config, HvStreamBasicDescription& ioFormat) {
  const bool isExtended = ioFormat.formatID != kFormatID_AAC;
  UInt32 layoutTag = 0;
  UInt32 channels = 0;
  if (ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(config, layoutTag) == kNoError) {
    channels = layoutTag & 0xFFFF;
  } else if (config.channelConfiguration == 0) {  // the stream lists its channels, in an order without a name
    channels = ACMP4BitStreams::CalculateChannelConfiguration(config.programConfig);
  }
  if (channels == 0 || channels > kMostAACChannels) Throw(kBadCookie);
  ioFormat.sampleRate = isExtended ? config.extensionSamplingFrequency : config.samplingFrequency;
  ioFormat.framesPerPacket = ACMP4BitStreams::FramesPerPacketFromDecoderConfig(config, ioFormat.formatID);
  ioFormat.channelsPerFrame = ioFormat.formatID == kHighEfficiencyV2 ? 2 : channels;
}

Bytes ReadAACCookie(ByteSpan cookie, HvStreamBasicDescription& ioFormat) {
  DecoderConfigDescr config = cookie.empty() ? ConfigWithoutCookie(ioFormat) : ReadESDescriptor(cookie);
  ChooseLayers(config, ioFormat.formatID);
  DescribeAAC(config, ioFormat);
  BSBitStream bits;
  if (MP4ESDStream::writeAudioSpecificConfig(bits, config) != kNoError) Throw(kBadCookie);
  return bits.Bytes();
}

/// libavcodec wants the configuration in its box, of which it does not read the head.
constexpr UInt32 kLosslessBoxHead = 12;

Bytes ReadLosslessCookie(ByteSpan cookie, HvStreamBasicDescription& ioFormat) {
  constexpr UInt32 kMaximumPacketFrames = 65536;
  constexpr UInt32 kMaximumChannels = 8;
  Bytes box(kLosslessBoxHead + VRTQSpecificConfig::kSize);
  UInt8* const config = box.data() + kLosslessBoxHead;
  if (cookie.empty()) {
    constexpr UInt8 kBitDepths[] = {16, 16, 20, 24, 32};  // by format flags
    constexpr UInt8 kUsualTuning[] = {40, 10, 14};
    StoreBig<UInt32>(config, ioFormat.framesPerPacket);
    config[5] = kBitDepths[ioFormat.formatFlags < std::size(kBitDepths) ? ioFormat.formatFlags : 0];
    std::ranges::copy(kUsualTuning, config + 6);
    config[9] = static_cast<UInt8>(ioFormat.channelsPerFrame);
    StoreBig<UInt16>(config + 10, 255);
    StoreBig<UInt32>(config + 20, static_cast<UInt32>(ioFormat.sampleRate));
  } else {
    if (cookie.size() < VRTQSpecificConfig::kSize) Throw(kBadCookie);
    std::copy_n(cookie.begin(), VRTQSpecificConfig::kSize, config);
  }
  UInt32 bitRate;
  FillASBDFromVRTQSpecificConfig(ReadVRTQSpecificConfig(config), ioFormat, bitRate);
  if (ioFormat.framesPerPacket == 0 || ioFormat.framesPerPacket > kMaximumPacketFrames ||
      ioFormat.channelsPerFrame == 0 || ioFormat.channelsPerFrame > kMaximumChannels) {
    Throw(kBadCookie);
  }
  return box;
}

/// The cookie is a chain of boxes, the second one with the format chunk of the WAVE file.
void ReadWaveCookie(const CodecRow& row, ByteSpan cookie, HvStreamBasicDescription& ioFormat) {
  if (!cookie.empty()) {
    ByteReader reader(cookie, kBadCookie);
    reader.Skip(reader.Be32() - sizeof(UInt32));
    reader.Skip(2 * sizeof(UInt32) + sizeof(UInt16));
    ioFormat.channelsPerFrame = reader.Le16();
    ioFormat.sampleRate = reader.Le32();
    reader.Skip(sizeof(UInt32));
    ioFormat.bytesPerPacket = reader.Le16();
  }
  const UInt32 channels = ioFormat.channelsPerFrame;
  const UInt64 head = UInt64{row.channelHeadBytes} * channels;
  if (channels == 0 || ioFormat.bytesPerPacket < head) Throw(kBadCookie);
  ioFormat.framesPerPacket = static_cast<UInt32>((ioFormat.bytesPerPacket - head) * 2 / channels + row.headFrames);
  ioFormat.bytesPerFrame = 0;
}

}  // namespace

void CompleteFormat(const CodecRow& row, HvStreamBasicDescription& ioFormat) {
  constexpr Float64 kLowRates = 32000;  // below, layer 3 has half the frames in a packet
  ioFormat.formatID = row.formatID;
  if (row.channelPacketBytes != 0) ioFormat.bytesPerPacket = row.channelPacketBytes * ioFormat.channelsPerFrame;
  if (ioFormat.framesPerPacket == 0 || row.channelPacketBytes != 0) {
    const bool isHalf = row.formatID == kFormatID_MP3 && ioFormat.sampleRate != 0 && ioFormat.sampleRate < kLowRates;
    ioFormat.framesPerPacket = row.packetFrames / (isHalf ? 2 : 1);
  }
}

Bytes ReadCookie(const CodecRow& row, ByteSpan cookie, HvStreamBasicDescription& ioFormat) try {
  constexpr Float64 kSampleRateEnd = 3'000'000;
  CompleteFormat(row, ioFormat);
  Bytes extra;
  if (row.cookie == CookieForm::kESDescriptor) extra = ReadAACCookie(cookie, ioFormat);
  if (row.cookie == CookieForm::kLosslessConfig) extra = ReadLosslessCookie(cookie, ioFormat);
  if (row.cookie == CookieForm::kWaveFormat) ReadWaveCookie(row, cookie, ioFormat);
  if (row.cookie == CookieForm::kSpeechBox && !cookie.empty()) {
    if (cookie.size() < kAMRMagicCookieSize) Throw(kBadCookie);
    ioFormat.framesPerPacket = AMRPacketFrames(cookie);
  }
  if (ioFormat.sampleRate >= kSampleRateEnd) Throw(kBadCookie);
  return extra;
} catch (const std::domain_error&) {
  Throw(kBadCookie);
}

Bytes WriteCookie(const CodecRow& row, const AVCodecContext& encoder) {
  const ByteSpan extra(encoder.extradata, encoder.extradata_size);
  if (row.cookie == CookieForm::kLosslessConfig && extra.size() >= kLosslessBoxHead) {
    return Bytes(extra.begin() + kLosslessBoxHead, extra.end());
  }
  if (row.cookie != CookieForm::kESDescriptor) return {};

  DecoderConfigDescr config;
  if (ACMP4BitStreams::ReadAudioSpecificConfig(extra, config) != kNoError) Throw(kBadCookie);
  config.objectTypeIndication = DecoderConfigDescr::kMPEG4Audio;
  config.streamType = DecoderConfigDescr::kAudioStream;
  config.bufferSizeDB = 768 * encoder.ch_layout.nb_channels;  // the most that a packet may take
  config.maxBitrate = config.avgBitrate = static_cast<UInt32>(encoder.bit_rate);
  Bytes cookie;
  if (MP4ESDStream::writeESDS(config, cookie) != kNoError) Throw(kBadCookie);
  return cookie;
}

std::vector<AudioFormatListItem> ListFormats(const CodecRow& row, ByteSpan cookie, HvStreamBasicDescription format) {
  const auto item = [](const HvStreamBasicDescription& listed) {
    const UInt32 channels = listed.channelsPerFrame;
    return AudioFormatListItem{listed, channels == 1   ? UInt32{kChannelLayoutTag_Mono}
                                       : channels == 2 ? UInt32{kChannelLayoutTag_Stereo}
                                                       : kChannelLayoutTag_Unknown | channels};
  };
  if (row.cookie != CookieForm::kESDescriptor || cookie.empty()) {
    if (!cookie.empty()) ReadCookie(row, cookie, format);
    return {item(format)};
  }

  const DecoderConfigDescr config = ReadESDescriptor(cookie);
  std::vector<UInt32> formatIDs = {kFormatID_AAC};
  if (config.sbrPresentFlag == 1) formatIDs.insert(formatIDs.begin(), kHighEfficiency);
  if (config.sbrPresentFlag == 1 && config.psPresentFlag == 1) formatIDs.insert(formatIDs.begin(), kHighEfficiencyV2);
  std::vector<AudioFormatListItem> items;
  for (const UInt32 formatID : formatIDs) {
    HvStreamBasicDescription listed;
    listed.formatID = formatID;
    DecoderConfigDescr layers = config;
    ChooseLayers(layers, formatID);
    DescribeAAC(layers, listed);
    items.push_back(item(listed));
    UInt32 layoutTag;
    if (formatID != kHighEfficiencyV2 &&
        ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(config, layoutTag) == kNoError) {
      items.back().channelLayoutTag = layoutTag;
    }
  }
  return items;
}

Bytes MakeCookieOfADTSFrame(const CodecRow& row, ByteSpan frame) try {
  DecoderConfigDescr config;
  UInt32 headerSize = static_cast<UInt32>(frame.size());
  if (ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(frame.data(), headerSize, config) != kNoError ||
      headerSize >= frame.size()) {
    Throw(kBadCookie);
  }
  config.objectTypeIndication = DecoderConfigDescr::kMPEG4Audio;
  config.streamType = DecoderConfigDescr::kAudioStream;

  const Context context(avcodec_alloc_context3(avcodec_find_decoder(row.codecID)));
  const Packet packet(av_packet_alloc());
  const Frame decoded(av_frame_alloc());
  if (!context || !packet || !decoded || av_new_packet(packet.get(), static_cast<int>(frame.size())) < 0) {
    throw std::bad_alloc();
  }
  context->log_level_offset = AV_LOG_TRACE;
  std::ranges::copy(frame, packet->data);
  if (avcodec_open2(context.get(), nullptr, nullptr) == 0 && avcodec_send_packet(context.get(), packet.get()) == 0 &&
      avcodec_receive_frame(context.get(), decoded.get()) == 0 &&
      decoded->sample_rate == static_cast<int>(2 * config.samplingFrequency)) {
    const bool isV2 = config.channelConfiguration == 1 && decoded->ch_layout.nb_channels == 2;
    ChooseLayers(config, isV2 ? kHighEfficiencyV2 : kHighEfficiency);
  }
  Bytes cookie;
  if (MP4ESDStream::writeESDS(config, cookie) != kNoError) Throw(kBadCookie);
  return cookie;
} catch (const std::domain_error&) {
  Throw(kBadCookie);
}
