/*
 * Recognises ADTS frames and answers property requests about the stream. AnnounceFormat keeps the
 * first frame's header in mFirst, and from then on ReadHeader refuses frames whose fixed part
 * differs. AskDecoder adds a cookie and a format list if a decoder can supply them. When there is
 * a packed codec header, FindProperty takes cookie, layout and format list from it rather than
 * from the stored values.
 */
#include "file/stream/ADTSAudioStream.h"

#include <algorithm>

#include "file/ADTSCookie.h"
#include "format/FormatInformation.h"

namespace {

// Frame length is not compared, since it may change from frame to frame.
bool HaveSameFixedHeader(const ADTSPacketDesc& left, const ADTSPacketDesc& right) {
  return left.ID == right.ID && left.layer == right.layer && left.protectionAbsent == right.protectionAbsent &&
         left.profile == right.profile && left.privateBit == right.privateBit &&
         left.samplingIndex == right.samplingIndex && left.originalAndHome == right.originalAndHome &&
         left.channelConfiguration == right.channelConfiguration;
}

/// The ways in which a stream can be decoded: plain, with its high band, and in stereo.
struct PackedFormat {
  UInt32 formatIDs[3];
};
constexpr PackedFormat kPackedFormats[] = {
    {{FourCC("aac "), FourCC("paac"), FourCC("zaac")}},
    {{FourCC("aach"), FourCC("pach"), FourCC("zach")}},
    {{FourCC("aacp"), FourCC("pacp"), FourCC("zacp")}},
};

// The header starts with a big-endian format ID, and each of a row's three IDs finds the row.
// 'zach' leads to the second one, whose first ID, 'aach', then opens the decoder in
// GetPackedFormatList.
const PackedFormat* FindPackedFormat(const std::vector<UInt8>& header) {
  if (header.size() < 4) return nullptr;
  const auto formatID = LoadBig<UInt32>(header.data());
  for (const PackedFormat& format : kPackedFormats) {
    if (std::ranges::find(format.formatIDs, formatID) != std::end(format.formatIDs)) return &format;
  }
  return nullptr;
}

}  // namespace

bool ADTSAudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  ADTSPacketDesc desc;
  // The sync word is 12 bits long: 0xFF 0xF1 passes, 0xFF 0xE1 does not.
  if (bytes[0] != 0xFF || (bytes[1] & 0xF0) != 0xF0) return false;
  if (!ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), desc, false)) return false;
  // Audio data can contain a sync word by chance; comparing with the first header weeds out most
  // such finds. Until a format is announced there is nothing to compare with.
  if (mFirst && !HaveSameFixedHeader(*mFirst, desc)) return false;
  // A frame with a checksum has 2 more bytes of header, 9 instead of 7.
  frame = {desc.format, desc.frameLength, desc.protectionAbsent ? 7u : 9u, 0};
  return true;
}

void ADTSAudioStream::AnnounceFormat(const Frame&, ByteSpan bytes) {
  mFirst.emplace();
  ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), *mFirst, true);
  // Has to be set before AskDecoder, which hands it to the codec.
  mDataFormat = mFirst->format;
  const bool hasCookie = AskDecoder(bytes);
  // Cookie, format list and data format are stored by now, so a listener can ask for them as soon
  // as it hears of them. Readiness for packets is announced last.
  Announce(kFileProperty_FileType);
  if (hasCookie) Announce(kFileProperty_MagicCookie);
  if (!mFormatList.empty()) Announce(kFileProperty_FormatList);
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_DataOffset);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}

/// The decoder knows what else is in the stream than its headers say. Without one the stream still plays as AAC.
bool ADTSAudioStream::AskDecoder(ByteSpan frame) {
  const CodecInstance decoder = OpenCodecComponent(FourCC("aac "), kComponentType_Decoder);
  mMagicCookie = GetCookieOfADTSFrame(decoder, frame);
  if (mMagicCookie.empty()) return false;
  const AudioFormatInfo info = {mDataFormat, mMagicCookie.data(), static_cast<UInt32>(mMagicCookie.size())};
  try {
    mFormatList = GetFormatListFromCodec(decoder.get(), info);
  } catch (OSStatus) {
    // The cookie stays in mMagicCookie, but the false result keeps AnnounceFormat from announcing
    // it.
    return false;
  }
  return true;
}

const ADTSAudioStream::PropertyRow* ADTSAudioStream::FindProperty(UInt32 id) const {
  constexpr PropertyRules kWithRoom{.room = PropertyRoom::kEnough};
  static constexpr PropertyRow kFromPackedHeader[] = {
      Property<&ADTSAudioStream::GetPackedCookie>(kFileProperty_MagicCookie, kWithRoom),
      Property<&ADTSAudioStream::GetPackedLayout>(kFileProperty_ChannelLayout, kWithRoom),
      Property<&ADTSAudioStream::GetPackedFormatList>(kFileProperty_FormatList, kWithRoom),
  };
  // The :: picks the free function that searches a table, as the plain name would mean this
  // method. IDs that are not in the table fall through to FrameStream.
  const PropertyRow* property = HasPackedHeader() ? ::FindProperty(kFromPackedHeader, id) : nullptr;
  return property ? property : FrameStream::FindProperty(id);
}

std::vector<UInt8> ADTSAudioStream::GetPackedCookie() const {
  return GetFromPackedHeader(kFormatProperty_MagicCookieFromPackedHeader);
}

std::vector<UInt8> ADTSAudioStream::GetPackedLayout() const {
  return GetFromPackedHeader(kFormatProperty_LayoutFromPackedHeader);
}

std::vector<AudioFormatListItem> ADTSAudioStream::GetPackedFormatList() const {
  const PackedFormat* format = FindPackedFormat(Stream().PackedCodecHeader());
  if (!format) Throw(kFileStreamError_MoreDataNeeded);
  const CodecInstance decoder = OpenCodecComponent(format->formatIDs[0], kComponentType_Decoder);
  if (!decoder) Throw(kFormatError_NoCodec);
  const std::vector<UInt8> cookie = GetPackedCookie();
  // The format is left empty, so the codec has only the cookie to go by.
  return GetFormatListFromCodec(decoder.get(), {{}, cookie.data(), static_cast<UInt32>(cookie.size())});
}
