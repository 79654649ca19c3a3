/*
 * Turns a frame header into a format and channel layout that can be compared between frames.
 * ParseADTSPacket loads the fields without Deserialize's checks and applies its own. A channel
 * configuration other than 0 is looked up directly; for 0, ParseADTSChannelConfig counts the
 * channels in the program configuration behind the header, if the caller asked for that.
 */
#include "bitstreams/ADTSPacket.h"

#include <algorithm>
#include <stdexcept>

#include "bitstreams/ACMP4BitStreams.h"

namespace {

constexpr UInt32 kRates = 12;
constexpr UInt32 kProgramConfigElement = 5;

/// Layouts by the number of channels in each place. The first match counts.
struct PlacedChannels {
  UInt32 front, side, back, lfe;
  UInt32 layoutTag;
};
// The low 16 bits of a tag are its channel count, so each row must add up to them: 3 + 0 + 2 + 1
// gives the 6 of 0x7C0006.
constexpr PlacedChannels kPlacedChannels[] = {
    {3, 0, 0, 0, 0x720003}, {2, 0, 1, 0, 0x830003}, {2, 0, 0, 1, 0x850003}, {3, 0, 1, 0, 0x740004},
    {2, 0, 2, 0, 0x6C0004}, {3, 0, 2, 0, 0x780005}, {3, 0, 2, 1, 0x7C0006}, {3, 2, 1, 0, 0x8D0006},
    {3, 0, 3, 0, 0x8D0006}, {3, 2, 1, 1, 0x8E0007}, {3, 0, 3, 1, 0x8E0007}, {3, 2, 2, 0, 0x8F0007},
    {3, 2, 2, 1, 0x7F0008}, {3, 2, 3, 0, 0x900008},
};

UInt32 CountChannels(const MP4AudioProgramConfig::Elements& elements) {
  // Each element counts once and a pair once more: a single and a pair make 2 + 1 = 3.
  UInt32 channels = elements.count;
  for (UInt32 i = 0; i < elements.count; ++i) channels += elements.element[i].isPair;
  return channels;
}

}  // namespace

bool ParseADTSPacket(UInt32 length, const void* bytes, ADTSPacketDesc& desc, bool parseProgramConfig) {
  if (length < ADTSHeader::kFixedSize) return false;
  desc = {.format = {.formatID = kFormatID_AAC, .framesPerPacket = 1024}};
  ADTSHeader& header = desc.header;
  header.ReadFields(static_cast<const UInt8*>(bytes));
  // Frames with several blocks are refused because the format above promises 1024 frames per
  // packet.
  if (!header.HasSyncWord() || header.Layer() != 0 || header.FrameLength() < ADTSHeader::kFixedSize ||
      header.BlockCount() != 1) {
    return false;
  }

  if (header.SamplingFrequencyIndex() < kRates) {
    desc.format.sampleRate = MP4SampleRate::FromIndex(header.SamplingFrequencyIndex());
  }
  if (header.ChannelConfiguration() != 0) {
    desc.channelLayoutTag = ACMP4BitStreams::GetChannelLayoutTagFromChannelConfig(header.ChannelConfiguration());
    desc.format.channelsPerFrame = desc.channelLayoutTag & 0xFFFF;
  } else if (parseProgramConfig) {
    HvBitStreamReader bits(bytes, length);
    bits.SkipBits(8 * header.HeaderSize());
    ParseADTSChannelConfig(bits, desc.format.channelsPerFrame, desc.channelLayoutTag);
  }
  return true;
}

// The reader is passed by value, so the caller's position stays put.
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
  // Without a matching row the tag stays 0 while the count stands, as for plain stereo.
  for (const PlacedChannels& row : kPlacedChannels) {
    if (row.front == front && row.side == side && row.back == back && row.lfe == lfe) {
      outChannelLayoutTag = row.layoutTag;
      return;
    }
  }
}
