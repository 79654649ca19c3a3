#include "bitstreams/MPEGPacketParser.h"

#include "platform/ByteOrder.h"
#include "utility/Status.h"

namespace {

constexpr UInt32 kHighestBitRateIndex = 14;

/// Kilobits per second by index; 0 where a stream may not say its rate.
constexpr UInt16 kBitRates[][16] = {
    {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},  // MPEG-1, layer 1
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},     // MPEG-1, layer 2
    {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},      // MPEG-1, layer 3
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},     // MPEG-2, layer 1
    {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},          // MPEG-2, layers 2 and 3
};

constexpr UInt32 kSampleRates[] = {44100, 48000, 32000};  // halved for MPEG-2, and again for MPEG-2.5

UInt32 FormatOfLayer(UInt32 layer) { return layer >= 1 && layer <= 3 ? FourCC(".mp0") + layer : 0; }

}  // namespace

bool ParseMPEGSyncWord(UInt32 headerWord, MPEGPacketDesc& desc) {
  if (headerWord >> 21 != 0x7FF) return false;
  const UInt32 versionBits = headerWord >> 19 & 3;
  const UInt32 layerBits = headerWord >> 17 & 3;
  const UInt32 bitRateIndex = headerWord >> 12 & 15;
  const UInt32 sampleRateIndex = headerWord >> 10 & 3;
  if (versionBits == 1 || layerBits == 0 || sampleRateIndex == 3) return false;

  const UInt32 version = versionBits == 3 ? 1 : versionBits == 2 ? 2 : 3;
  const UInt32 layer = 4 - layerBits;
  const UInt16* bitRates = kBitRates[version == 1 ? layer - 1 : layer == 1 ? 3 : 4];
  const UInt32 kilobits = bitRates[bitRateIndex];
  if (kilobits == 0) return false;

  const UInt32 sampleRate = kSampleRates[sampleRateIndex] >> (version - 1);
  const UInt32 samples = layer == 1 ? 384 : layer == 3 && sampleRate <= 24000 ? 576 : 1152;
  const UInt32 slotSize = layer == 1 ? 4 : 1;
  const UInt32 padding = headerWord >> 9 & 1 ? slotSize : 0;
  const auto frameSize = [&](UInt32 rate) { return rate * samples * 125 / sampleRate / slotSize * slotSize + padding; };

  desc.headerWord = headerWord;
  desc.version = static_cast<UInt8>(version);
  desc.layer = static_cast<UInt8>(layer);
  desc.frameSize = frameSize(kilobits);
  desc.maximumFrameSize = frameSize(bitRates[kHighestBitRateIndex]);
  desc.bitRate = kilobits * 1000;
  desc.bitRateInKilobits = kilobits;
  desc.format = {.sampleRate = static_cast<Float64>(sampleRate),
                 .formatID = FormatOfLayer(layer),
                 .framesPerPacket = samples,
                 .channelsPerFrame = (headerWord >> 6 & 3) == 3 ? 1u : 2u};
  return true;
}

MPEGPacketParser::MPEGPacketParser(const void* bytes, UInt32 length)
    : mIsValid(length >= 4 && ParseMPEGSyncWord(LoadBig<UInt32>(bytes), mDesc)) {}

UInt32 MPEGPacketParser::GetFormatID() const { return FormatOfLayer(mDesc.layer); }
