/*
 * Turns the first entry of a sample description box into a format, a channel layout tag and a
 * source bit depth. Read cuts the codec's magic cookie out of the entry before anything else,
 * because the reader chosen by data format works from that cookie. Only AAC looks further, at the
 * boxes behind the configuration, for the depth of its source.
 */
#include "file/mp4/boxes/MP4SampleDescription.h"

#include "Sonorix/AudioFile.h"
#include "bitstreams/AC3Header.h"
#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/AMRFrames.h"
#include "bitstreams/ISOAudioSampleEntry.h"
#include "file/SourceBitDepth.h"

namespace {

constexpr size_t kEntryHeadSize = 36;  // the fields that all audio formats share
constexpr size_t kLayoutBoxSize = 24;

void ReadMPEG4Audio(MP4SampleDescription& entry) {
  HvBitStreamReader bits(entry.magicCookie);
  MP4AudioESDS esds;
  ThrowIfError(ParseESDSBitStream(bits, esds));
  MakeBaseLevelStreamDescriptionFromESD(esds.decoderConfig, entry.format);
  // The format starts all zero, so an ID that is still 0 means the configuration gave no usable
  // format.
  if (entry.format.formatID == 0) Throw(kFileError_UnsupportedDataFormat);
  if (GetChannelLayoutTagFromESD(esds.decoderConfig, entry.channelLayoutTag) != 0) {
    // The low 16 bits of a layout tag hold the channel count, so six channels without a known
    // layout become Unknown | 6.
    entry.channelLayoutTag = kChannelLayoutTag_Unknown | entry.format.channelsPerFrame;
  }
}

void ReadLossless(MP4SampleDescription& entry) {
  const std::vector<UInt8>& cookie = entry.magicCookie;
  UInt32 bitRate = 0;
  FillASBDFromVRTQSpecificConfig(ReadVRTQSpecificConfig(cookie.data()), entry.format, bitRate);
  entry.sourceBitDepth = GetSourceBitDepthFromASBD(entry.format);
  const UInt32 channels = entry.format.channelsPerFrame;
  // A 48-byte cookie is 24 bytes of configuration and a 24-byte layout box: its type stands at 24
  // + 4 = 28, its tag at 24 + 12 = 36. The size is tested first to keep both reads in range.
  if (cookie.size() == 48 && LoadBig<UInt32>(&cookie[28]) == FourCC("chan")) {
    entry.channelLayoutTag = LoadBig<UInt32>(&cookie[36]);
  } else {
    entry.channelLayoutTag = channels == 1   ? UInt32{kChannelLayoutTag_Mono}
                             : channels == 2 ? UInt32{kChannelLayoutTag_Stereo}
                                             : kChannelLayoutTag_Unknown;
  }
}

/// The depth of an AAC recording's source stands as text in a box of its own.
SInt32 ReadSourceBitDepth(ByteSpan boxes) {
  constexpr size_t kLongestText = 32;
  const auto box = FindMP4Box(boxes, FourCC("sbtd"));
  // Four bytes precede the text, so a payload of 4 bytes or fewer has none and gives depth 0.
  if (!box || box->Payload().size() <= 4) return 0;
  const ByteSpan text = box->Payload().subspan(4);
  return SourceBitDepthFromText({reinterpret_cast<const char*>(text.data()), std::min(text.size(), kLongestText)});
}

}  // namespace

MP4SampleDescription MP4SampleDescription::Read(const MP4Box& box) {
  const ByteSpan payload = box.Payload();
  // The entry count stands at byte 4, behind version and flags, and the first entry starts at byte
  // 8.
  if (payload.size() < 8 || LoadBig<UInt32>(&payload[4]) == 0) return {};
  const ByteSpan bytes = payload.subspan(8);
  if (bytes.size() < kEntryHeadSize) return {};

  // The cookie is cut out of the entry's head and its first box. Lossless entries may have a layout behind it.
  const UInt32 dataFormat = LoadBig<UInt32>(&bytes[4]);
  const auto configuration = MP4BoxWalk(bytes.subspan(kEntryHeadSize)).Next();
  if (!configuration) return {};
  size_t entrySize = kEntryHeadSize + configuration->size;
  if (dataFormat == kFormatID_Lossless && box.size > 111) entrySize += kLayoutBoxSize;
  // Neither the size the configuration claims nor the added layout may reach past the box. The
  // subspan for the source depth below relies on this limit, too.
  entrySize = std::min(entrySize, bytes.size());

  MP4SampleDescription entry{.dataFormat = dataFormat};
  auto cookieSize = UInt32{0};
  // An entry whose cookie cannot be sized gives the empty description, whereas one that is sized
  // but cannot be copied throws.
  if (GetMagicCookieSizeFromISOSampleEntry(bytes.data(), static_cast<UInt32>(entrySize), cookieSize) != 0) return {};
  entry.magicCookie.resize(cookieSize);
  ThrowIfError(GetMagicCookieFromISOSampleEntry(bytes.data(), static_cast<UInt32>(entrySize), &cookieSize,
                                                entry.magicCookie.data()));
  // A data format without a case keeps its dataFormat and cookie, while format, layout and depth
  // stay zero.
  switch (dataFormat) {
    case FourCC("mp4a"):
      ReadMPEG4Audio(entry);
      // 'mp4a' can hold other codecs than AAC, so the test needs the format ID that ReadMPEG4Audio
      // has just set.
      if (IsFormatAAC(entry.format.formatID)) entry.sourceBitDepth = ReadSourceBitDepth(bytes.subspan(entrySize));
      break;
    case kFormatID_AC3:
      ThrowIfError(ParseAC3MP4Cookie(entry.magicCookie.data(), cookieSize, &entry.format, &entry.channelLayoutTag));
      break;
    case kFormatID_Lossless:
      ReadLossless(entry);
      break;
    case kFormatID_AMR:
      entry.format = {.sampleRate = 8000,
                      .formatID = dataFormat,
                      .framesPerPacket = AMRPacketFrames(entry.magicCookie),
                      .channelsPerFrame = 1};
      entry.channelLayoutTag = kChannelLayoutTag_Mono;
      break;
  }
  return entry;
}
