#include "file/stream/ADTSAudioStream.h"

#include <algorithm>

#include "file/ADTSCookie.h"
#include "format/FormatInformation.h"

namespace {

bool HaveSameFixedHeader(const ADTSPacketDesc& left, const ADTSPacketDesc& right) {
  return left.ID == right.ID && left.layer == right.layer && left.protectionAbsent == right.protectionAbsent &&
         left.profile == right.profile && left.privateBit == right.privateBit &&
         left.samplingIndex == right.samplingIndex && left.originalAndHome == right.originalAndHome &&
         left.channelConfiguration == right.channelConfiguration;
}

/// The ways in which a stream can be decoded: plain, with its high band, and in stereo.
struct PackedFormat {
  UInt32 formatIDs[3];
  UInt32 items;
};
constexpr PackedFormat kPackedFormats[] = {
    {{FourCC("aac "), FourCC("paac"), FourCC("zaac")}, 1},
    {{FourCC("aach"), FourCC("pach"), FourCC("zach")}, 2},
    {{FourCC("aacp"), FourCC("pacp"), FourCC("zacp")}, 3},
};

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
  if (bytes[0] != 0xFF || (bytes[1] & 0xF0) != 0xF0) return false;
  if (!ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), desc, false)) return false;
  if (mFirst && !HaveSameFixedHeader(*mFirst, desc)) return false;
  frame = {desc.format, desc.frameLength, desc.protectionAbsent ? 7u : 9u, 0};
  return true;
}

void ADTSAudioStream::AnnounceFormat(const Frame&, ByteSpan bytes) {
  mFirst.emplace();
  ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), *mFirst, true);
  mDataFormat = mFirst->format;
  const bool hasCookie = AskDecoder(bytes);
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
    return false;
  }
  return true;
}

OSStatus ADTSAudioStream::GetPropertyInfo(UInt32 propertyID, UInt32& outSize, bool& outWritable) {
  const auto& header = Stream().PackedCodecHeader();
  const bool isLayout = propertyID == kFileProperty_ChannelLayout;
  if ((propertyID != kFileProperty_MagicCookie && !isLayout) || header.empty()) {
    return FrameStream::GetPropertyInfo(propertyID, outSize, outWritable);
  }
  outWritable = false;
  if (isLayout) {
    outSize = sizeof(AudioChannelLayout);
    return kNoError;
  }
  return AudioFormatGetPropertyInfo(kFormatProperty_MagicCookieFromPackedHeader, static_cast<UInt32>(header.size()),
                                    header.data(), &outSize);
}

OSStatus ADTSAudioStream::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData) {
  if (!Stream().PackedCodecHeader().empty()) {
    switch (propertyID) {
      case kFileProperty_MagicCookie:
        return GetFromPackedHeader(kFormatProperty_MagicCookieFromPackedHeader, ioSize, outData);
      case kFileProperty_ChannelLayout:
        if (ioSize < sizeof(AudioChannelLayout)) return kFileStreamError_BadPropertySize;
        return GetFromPackedHeader(kFormatProperty_LayoutFromPackedHeader, ioSize, outData);
      case kFileProperty_FormatList:
        return GetFormatListFromPackedHeader(ioSize, outData);
    }
  }
  return FrameStream::GetProperty(propertyID, ioSize, outData);
}

OSStatus ADTSAudioStream::GetFormatListFromPackedHeader(UInt32& ioSize, void* outData) const {
  const PackedFormat* format = FindPackedFormat(Stream().PackedCodecHeader());
  if (!format) return kFileStreamError_MoreDataNeeded;
  if (ioSize < format->items * sizeof(AudioFormatListItem)) return kFileStreamError_BadPropertySize;
  const CodecInstance decoder = OpenCodecComponent(format->formatIDs[0], kComponentType_Decoder);
  if (!decoder) return kFormatError_NoCodec;

  UInt8 cookie[512];
  UInt32 cookieSize = sizeof cookie;
  if (const OSStatus status = GetFromPackedHeader(kFormatProperty_MagicCookieFromPackedHeader, cookieSize, cookie)) {
    return status;
  }
  const std::vector<AudioFormatListItem> list = GetFormatListFromCodec(decoder.get(), {{}, cookie, cookieSize});
  const size_t size = list.size() * sizeof(AudioFormatListItem);
  if (ioSize < size) return kFileStreamError_BadPropertySize;
  ioSize = static_cast<UInt32>(size);
  std::copy_n(reinterpret_cast<const UInt8*>(list.data()), size, static_cast<UInt8*>(outData));
  return kNoError;
}
