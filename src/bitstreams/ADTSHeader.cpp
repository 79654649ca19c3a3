/*
 * Reads, checks and writes the header in front of a raw AAC frame, held as two 28-bit words from
 * which the accessors cut their fields. Deserialize loads both words and then tests them; the two
 * ACMP4BitStreams functions go on only when it returns 0. For writing, the constructor fills the
 * first word, SetPayloadFrameLength must then supply a length, and until it has succeeded
 * Serialize refuses to write.
 */
#include "bitstreams/ADTSHeader.h"

#include <algorithm>

#include "bitstreams/ACMP4BitStreams.h"

namespace {

constexpr UInt32 kMaximumFrameLength = (1 << 13) - 1;

}  // namespace

void ADTSHeader::ReadFields(const UInt8* bytes) {
  // Byte 3 is shared: its upper half ends the first word and its lower half begins the second, so
  // the two loads overlap there.
  mFixedHeader = LoadBig<UInt32>(bytes) >> 4;
  mVariableHeader = LoadBig<UInt32>(bytes + 3) & 0xFFFFFFF;
}

UInt32 ADTSHeader::Deserialize(const UInt8* bytes, UInt32 size) {
  if (size < kFixedSize) return mFailureReason = FourCC("buff");
  ReadFields(bytes);
  if (!HasSyncWord()) return mFailureReason = FourCC("sync");
  if (Layer() != 0) return mFailureReason = FourCC("layr");
  if (IsMPEG2() && Profile() == 3) return mFailureReason = FourCC("prof");
  if (SamplingFrequencyIndex() == 0) return mFailureReason = FourCC("rate");
  // Frames without payload are refused, so callers can subtract the header size from the length.
  // The size is tested again because a header with a checksum takes 9 bytes and the first test
  // granted only 7.
  if (FrameLength() <= HeaderSize() || size < HeaderSize()) return mFailureReason = FourCC("buff");

  mCRC = HasCRC() ? LoadBig<UInt16>(bytes + 7) : 0;
  return mFailureReason;
}

MutableADTSHeader::MutableADTSHeader(UInt32 sampleRate, UInt32 channelConfiguration, bool hasCRC, bool isMPEG2,
                                     UInt32 profile, bool isCopy) {
  mFailureReason = FourCC("init");
  mFixedHeader = kSyncWord << 16 | UInt32{isMPEG2} << 15 | UInt32{!hasCRC} << 12 | (profile & 3) << 10 |
                 MP4SampleRate(sampleRate).Index() << 6 | (channelConfiguration & 7) << 2 | UInt32{!isCopy} << 1;
}

bool MutableADTSHeader::SetPayloadFrameLength(UInt32 payload) {
  if (payload > kMaximumFrameLength - HeaderSize()) return false;
  // The length field counts the header too: 400 bytes of payload behind 7 of header store 407.
  mVariableHeader = (mVariableHeader & ~(kMaximumFrameLength << 13)) | (payload + HeaderSize()) << 13;
  mFailureReason = 0;
  return true;
}

bool MutableADTSHeader::Serialize(UInt8* buffer, UInt32& ioSize) const {
  if (ioSize < HeaderSize() || mFailureReason != 0) return false;
  const UInt64 header = UInt64{mFixedHeader} << 28 | mVariableHeader;
  for (int i = 0; i < 7; ++i) buffer[i] = static_cast<UInt8>(header >> (48 - 8 * i));
  if (HasCRC()) StoreBig<UInt16>(buffer + 7, mCRC);
  ioSize = HeaderSize();
  return true;
}

UInt32 ACMP4BitStreams::GetADTSPacketSize(const UInt8* bytes, UInt32& ioSize) {
  ADTSHeader header;
  if (header.Deserialize(bytes, ioSize) != 0) return 0;
  ioSize = header.HeaderSize();
  return header.FrameLength();
}

OSStatus ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(const UInt8* bytes, UInt32& ioSize,
                                                               DecoderConfigDescr& config, UInt32* outPayloadSize) {
  constexpr UInt32 kProgramConfigElement = 5;
  config = {.sbrPresentFlag = -1, .psPresentFlag = -1};
  ADTSHeader header;
  if (header.Deserialize(bytes, ioSize) != 0) return StatusCC("!dat");

  // The profile field is one less than the object type: 1 becomes 2, AAC LC.
  config.audioObjectType.value = header.Profile() + 1;
  config.samplingFrequency = MP4SampleRate::FromIndex(header.SamplingFrequencyIndex());
  config.channelConfiguration = header.ChannelConfiguration();
  config.programConfig.object_type = header.Profile();
  config.programConfig.samplingFrequency = config.samplingFrequency;

  // The frame may run past the bytes given, so the reader ends at whichever comes first.
  const UInt32 bytesGiven = std::min(ioSize, header.FrameLength());
  ioSize = header.HeaderSize();
  if (config.channelConfiguration == 0) {
    HvBitStreamReader payload(bytes + ioSize, bytesGiven - ioSize);
    if (payload.ReadBits(3) != kProgramConfigElement) return StatusCC("!dat");
    ParseProgramConfigBitStream(payload, config.programConfig);
  }
  if (outPayloadSize) *outPayloadSize = header.FrameLength() - ioSize;
  return kNoError;
}
