/*
 * Answers questions about compressed streams from their header bytes: the format, the channel
 * layout, the format ID or the size of a tag. Descriptor queries first parse into a
 * DecoderConfigDescr, from a whole descriptor or from the configuration alone, and then share the
 * same conversion. Two functions turn one form of descriptor into the other. Nothing is kept
 * between calls, and failures leave as thrown statuses.
 */
#include "format/StreamHeaders.h"

#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/ISOAudioSampleEntry.h"
#include "bitstreams/MP4ESDStream.h"
#include "bitstreams/MPEGPacketParser.h"
#include "id3/ID3TagBase.h"

namespace {

// The offset of the decoder configuration is wanted just by AudioFormatProperty_ESDFromESDS, which
// copies it out.
DecoderConfigDescr ReadESDS(ByteSpan descriptor, UInt32* outConfigOffset = nullptr) {
  HvBitStreamReader bits(descriptor);
  MP4AudioESDS esds;
  ThrowIfError(ParseESDSBitStream(bits, esds, outConfigOffset));
  return esds.decoderConfig;
}

DecoderConfigDescr ReadESD(ByteSpan decoderConfig) {
  HvBitStreamReader bits(decoderConfig);
  DecoderConfigDescr config;
  ThrowIfError(ParseESDBitStream(bits, config));
  return config;
}

AudioStreamBasicDescription DescriptionOf(const DecoderConfigDescr& config) {
  AudioStreamBasicDescription description = {};
  MakeBaseLevelStreamDescriptionFromESD(config, description);
  // The description starts zeroed, so a format ID of 0 here means that the configuration led to no
  // known format.
  if (description.formatID == 0) Throw(kFormatError_UnsupportedFormat);
  return description;
}

AudioChannelLayout LayoutOf(const DecoderConfigDescr& config) {
  AudioChannelLayout layout = {};
  if (GetChannelLayoutTagFromESD(config, layout.layoutTag) != 0 || layout.layoutTag == 0) {
    Throw(kFormatError_UnknownFormat);
  }
  return layout;
}

}  // namespace

AudioStreamBasicDescription AudioFormatProperty_ASBDFromESDS(ByteSpan descriptor) {
  return DescriptionOf(ReadESDS(descriptor));
}

AudioStreamBasicDescription AudioFormatProperty_ASBDFromESD(ByteSpan decoderConfig) {
  return DescriptionOf(ReadESD(decoderConfig));
}

AudioChannelLayout AudioFormatProperty_ChannelLayoutFromESDS(ByteSpan descriptor) {
  return LayoutOf(ReadESDS(descriptor));
}

AudioChannelLayout AudioFormatProperty_ChannelLayoutFromESD(ByteSpan decoderConfig) {
  return LayoutOf(ReadESD(decoderConfig));
}

std::vector<UInt8> AudioFormatProperty_ESDSFromESD(ByteSpan decoderConfig) {
  constexpr size_t kHeadSize = 5;
  // The bytes must be exactly one configuration: a tag, four bytes of size and the content. A
  // content of 20 bytes takes 25; trailing bytes are refused.
  if (decoderConfig.size() != ReadESD(decoderConfig).size + kHeadSize) Throw(kFormatError_BadPropertySize);
  return MP4ESDStream::wrapDecoderConfig(decoderConfig);
}

std::vector<UInt8> AudioFormatProperty_ESDFromESDS(ByteSpan descriptor) {
  UInt32 offset = 0;
  const UInt32 size = ReadESDS(descriptor, &offset).size;
  ByteReader reader(descriptor, ACMP4BitStreams::kBadDescriptor);
  reader.Seek(offset);
  // The head is read here and written anew, because its size field varies in length: each byte
  // carries seven bits, and a set top bit announces another. 20 may stand as 14 or as 80 80 80 14.
  // The content is copied unchanged.
  const UInt8 tag = reader.U8();
  while (reader.U8() & 0x80) continue;  // the size, in as few bytes as its writer liked

  ByteWriter decoderConfig;
  MP4ESDStream::writeDescriptorHead(decoderConfig, tag, size);
  decoderConfig.Bytes(reader.Bytes(size));
  return decoderConfig.Release();
}

UInt32 FormatFromESDS(ByteSpan descriptor) { return ACMP4BitStreams::GetFormatFromDecoderConfig(ReadESDS(descriptor)); }

UInt32 AudioFormatProperty_FormatIDFromISOAudioSampleEntry(ByteSpan entry) {
  ByteReader reader(entry, kFormatError_BadSpecifierSize);
  reader.Skip(4);
  const UInt32 type = reader.Be32();
  // For other entries the type itself is the answer. This one covers several codings, so the
  // descriptor inside has to tell which.
  if (type != FourCC("mp4a")) return type;
  UInt32 offset = 0, size = 0;
  ThrowIfError(GetAACCookieOffsetAndSizeFromISOSampleEntry(entry.data(), entry.size(), offset, size));
  if (offset > entry.size()) Throw(kFormatError_Unspecified);
  return FormatFromESDS(entry.subspan(offset, size));
}

AudioStreamBasicDescription AudioFormatProperty_ASBDFromMPEGPacket(ByteSpan packet) {
  if (packet.size() < 4) Throw(kFormatError_BadSpecifierSize);
  const MPEGPacketParser parser(packet.data(), packet.size());
  if (!parser.IsValid()) Throw(kFormatError_Unspecified);
  return parser.Desc().format;
}

UInt32 ID3TagSize(ByteSpan tag) {
  // Comes first because both the version 1 test and the header parser are given a bare pointer
  // without a length.
  if (tag.size() < ID3TagBase::kTagHeaderSize) Throw(kFormatError_BadSpecifierSize);
  if (IsV1Tag(tag.data())) return kID3V1TagSize;
  ID3TagBase header(tag.data());
  if (!header.Init()) Throw(kFormatError_Unspecified);
  return header.GetTagSize();
}
