#include "file/VBRHeaders.h"

#include <charconv>
#include <string_view>
#include <utility>

#include "utility/ByteReader.h"

namespace {

constexpr UInt32 kMetaHeaderSize = 120;
constexpr UInt32 kLAMETagSize = 20;       // of it that must be there to tell
constexpr UInt32 kLAMEDelayOffset = 141;  // from the tag

/// A field of a gapless text: spaces, then hexadecimal digits.
UInt64 HexadecimalField(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  UInt64 value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value, 16);
  return value;
}

}  // namespace

bool GetMetaHeader(XingHeader& header, const void* frame, UInt32 length, bool* outIsLAME) {
  header.flags = 0;
  header.tagOffset = 0;
  if (length < 4) return false;
  const UInt32 headerWord = LoadBig<UInt32>(frame);
  const bool isMPEG1 = headerWord >> 19 & 1;
  const bool isMono = (headerWord >> 6 & 3) == 3;
  // The tag lies behind the side information of an empty layer 3 frame.
  const UInt32 tagOffset = isMPEG1 ? (isMono ? 21 : 36) : (isMono ? 13 : 21);
  if (length < tagOffset + kMetaHeaderSize) return false;
  header.tagOffset = tagOffset;

  const auto* tag = static_cast<const UInt8*>(frame) + tagOffset;
  if (outIsLAME && length >= tagOffset + kMetaHeaderSize + kLAMETagSize) {
    const UInt32 encoder = LoadBig<UInt32>(tag + kMetaHeaderSize);
    *outIsLAME = encoder == FourCC("LAME") || encoder == FourCC("Lavc") || encoder == FourCC("Lavf");
  }
  ByteReader reader(tag, kMetaHeaderSize);
  const UInt32 name = reader.Be32();
  if (name != FourCC("Xing") && name != FourCC("Info")) return false;

  constexpr UInt32 kSampleRates[] = {44100, 48000, 32000, 99999};
  const UInt32 sampleRate = kSampleRates[headerWord >> 10 & 3];
  header.isMPEG1 = isMPEG1;
  header.sampleRate = isMPEG1 ? sampleRate : sampleRate / 2;
  header.flags = reader.Be32();
  header.frames = header.flags & XingHeader::kHasFrames ? reader.Be32() : 0;
  header.constantFrames = name == FourCC("Info") ? std::exchange(header.frames, 0) : 0;
  header.bytes = header.flags & XingHeader::kHasBytes ? reader.Be32() : 0;
  if (header.flags & XingHeader::kHasSeekTable) {
    const ByteSpan entries = reader.Bytes(100);
    if (header.seekTable) std::copy(entries.begin(), entries.end(), header.seekTable);
  }
  header.quality = header.flags & XingHeader::kHasQuality ? static_cast<SInt32>(reader.Be32()) : -1;
  return true;
}

bool GetPacketTableInfoFromLameTag(const void* frame, UInt32 length, UInt32 tagOffset, AudioFilePacketTableInfo& info) {
  if (length < 179 || length < UInt64{tagOffset} + kLAMEDelayOffset + 3) return false;
  ByteReader reader(frame, length);
  reader.Seek(tagOffset + kLAMEDelayOffset);
  const UInt32 delayAndPadding = reader.Be24();
  info.primingFrames = static_cast<SInt32>(delayAndPadding >> 12);
  info.remainderFrames = static_cast<SInt32>(delayAndPadding & 0xFFF);
  return true;
}

bool ParseVBRIPacket(const void* frame, UInt32 length, VBRInfo* info) {
  if (length < 54) return false;
  ByteReader reader(frame, length);
  reader.Seek(36);
  if (reader.Be32() != FourCC("VBRI")) return false;
  reader.Skip(4);  // version, delay
  info->quality = reader.Be16();
  info->bytes = reader.Be32();
  info->frames = reader.Be32();
  return true;
}

OSStatus ParseOrbixaSMPBData(const char* text, UInt32 length, AudioFilePacketTableInfo* info) {
  if (length < 35) return -1;
  const std::string_view fields(text, length);
  info->primingFrames = static_cast<SInt32>(HexadecimalField(fields.substr(0, 9)));
  info->remainderFrames = static_cast<SInt32>(HexadecimalField(fields.substr(9, 9)));
  info->validFrames = static_cast<SInt64>(HexadecimalField(fields.substr(18, 17)));
  return 0;
}
