#include "bitstreams/ADTSPacket.h"

#include <algorithm>
#include <stdexcept>

#include "bitstreams/ACMP4BitStreams.h"

namespace {

constexpr UInt32 kHeaderSize = 7;
constexpr UInt32 kProgramConfigElement = 5;

/// Layouts by the number of channels in each place. The first match counts.
struct PlacedChannels {
  UInt32 front, side, back, lfe;
  UInt32 layoutTag;
};
constexpr PlacedChannels kPlacedChannels[] = {
    {3, 0, 0, 0, 0x720003}, {2, 0, 1, 0, 0x830003}, {2, 0, 0, 1, 0x850003}, {3, 0, 1, 0, 0x740004},
    {2, 0, 2, 0, 0x6C0004}, {3, 0, 2, 0, 0x780005}, {3, 0, 2, 1, 0x7C0006}, {3, 2, 1, 0, 0x8D0006},
    {3, 0, 3, 0, 0x8D0006}, {3, 2, 1, 1, 0x8E0007}, {3, 0, 3, 1, 0x8E0007}, {3, 2, 2, 0, 0x8F0007},
    {3, 2, 2, 1, 0x7F0008}, {3, 2, 3, 0, 0x900008},
};

UInt32 CountChannels(const MP4AudioProgramConfig::Elements& elements) {
  UInt32 channels = elements.count;
  for (UInt32 i = 0; i < elements.count; ++i) channels += elements.element[i].isPair;
  return channels;
}

}  // namespace

bool ParseADTSPacket(UInt32 length, const void* bytes, ADTSPacketDesc& desc, bool parseProgramConfig) {
  if (length < kHeaderSize) return false;
  HvBitStreamReader bits(bytes, length);
  desc = {.format = {.formatID = kFormatID_AAC, .framesPerPacket = 1024}};
  const UInt32 sync = bits.ReadBits(12);
  desc.ID = bits.ReadBits(1);
  desc.layer = bits.ReadBits(2);
  desc.protectionAbsent = bits.ReadBits(1);
  desc.profile = bits.ReadBits(2);
  desc.samplingIndex = bits.ReadBits(4);
  desc.privateBit = bits.ReadBits(1);
  desc.channelConfiguration = bits.ReadBits(3);
  desc.originalAndHome = bits.ReadBits(2);
  bits.SkipBits(2);  // copyright identification
  desc.frameLength = bits.ReadBits(13);
  bits.SkipBits(11);  // buffer fullness
  const UInt32 furtherBlocks = bits.ReadBits(2);
  if (sync != 0xFFF || desc.layer != 0 || desc.frameLength < kHeaderSize || furtherBlocks != 0) return false;

  if (desc.samplingIndex < 12) desc.format.sampleRate = MP4SampleRate::FromIndex(desc.samplingIndex);
  if (desc.channelConfiguration != 0) {
    desc.channelLayoutTag = ACMP4BitStreams::GetChannelLayoutTagFromChannelConfig(desc.channelConfiguration);
    desc.format.channelsPerFrame = desc.channelLayoutTag & 0xFFFF;
  } else if (parseProgramConfig) {
    if (!desc.protectionAbsent) bits.SkipBits(16);
    ParseADTSChannelConfig(bits, desc.format.channelsPerFrame, desc.channelLayoutTag);
  }
  return true;
}

void ParseADTSChannelConfig(HvBitStreamReader bits, UInt32& outChannels, UInt32& outChannelLayoutTag) {
  outChannels = 0;
  outChannelLayoutTag = 0;
  if (bits.ReadBits(3) != kProgramConfigElement) return;
  MP4AudioProgramConfig program;
  try {
    ACMP4BitStreams::ParseProgramConfigBitStream(bits, program);
  } catch (const std::domain_error&) {
    return;  // a reserved sampling rate: this is no program configuration
  }

  const UInt32 front = CountChannels(program.front);
  const UInt32 side = CountChannels(program.side);
  const UInt32 back = CountChannels(program.back);
  const UInt32 lfe = program.lfe.count;
  outChannels = front + side + back + lfe;
  for (const PlacedChannels& row : kPlacedChannels) {
    if (row.front == front && row.side == side && row.back == back && row.lfe == lfe) {
      outChannelLayoutTag = row.layoutTag;
      return;
    }
  }
}
