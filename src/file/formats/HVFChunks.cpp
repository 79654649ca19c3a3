#include "file/formats/HVFChunks.h"

#include <algorithm>

#include "file/InfoDictionary.h"

namespace {

// The flags of linear PCM in files.
constexpr UInt32 kHVFLinearPCM_Float = 1;
constexpr UInt32 kHVFLinearPCM_LittleEndian = 2;

UInt32 LinearFlagsFromFile(const AudioStreamBasicDescription& format) {
  const UInt64 sampleBits = UInt64{format.bytesPerPacket} * 8;
  const bool isPacked =
      format.bitsPerChannel % 8 == 0 && UInt64{format.channelsPerFrame} * format.bitsPerChannel == sampleBits;
  return (format.formatFlags & kHVFLinearPCM_LittleEndian ? 0 : kStreamFormat_BigEndian) |
         (format.formatFlags & kHVFLinearPCM_Float ? kStreamFormat_Float : kStreamFormat_SignedInteger) |
         (isPacked ? kStreamFormat_Packed : kStreamFormat_HighAligned);
}

UInt32 LinearFlagsForFile(UInt32 flags) {
  return (flags & kStreamFormat_Float ? kHVFLinearPCM_Float : 0) |
         (flags & kStreamFormat_BigEndian ? 0 : kHVFLinearPCM_LittleEndian);
}

AudioFileMarker ReadMarker(ByteReader& reader) {
  AudioFileMarker marker{};
  marker.type = reader.Be32();
  marker.framePosition = reader.Big<Float64>();
  marker.markerID = reader.Big<SInt32>();
  std::ranges::copy(reader.Bytes(sizeof marker.time.smpteTime), marker.time.smpteTime);
  marker.time.subframeSampleOffset = reader.Be32();
  marker.channel = static_cast<UInt16>(reader.Be32());
  return marker;
}

void WriteMarker(ByteWriter& writer, const AudioFileMarker& marker) {
  writer.Be32(marker.type);
  writer.Big<Float64>(marker.framePosition);
  writer.Big<SInt32>(marker.markerID);
  writer.Bytes(marker.time.smpteTime);
  writer.Be32(marker.time.subframeSampleOffset);
  writer.Be32(marker.channel);
}

std::vector<AudioFileMarker> ReadMarkers(ByteReader& reader, UInt32 count) {
  std::vector<AudioFileMarker> markers;
  markers.reserve(count);
  while (markers.size() < count) markers.push_back(ReadMarker(reader));
  return markers;
}

void WriteText(ByteWriter& writer, QLStringRef text) {
  const std::string bytes = HvQLString::GetText(text, kQLEncoding_UTF8);
  writer.Bytes(bytes.c_str(), std::strlen(bytes.c_str()) + 1);
}

/// The bytes up to the next 0, which is passed over. False when there is none.
bool ReadText(ByteReader& reader, ByteSpan& text) {
  ByteReader ahead = reader;
  const ByteSpan rest = ahead.Rest();
  const auto end = std::ranges::find(rest, 0);
  if (end == rest.end()) return false;
  text = reader.Bytes(end - rest.begin());
  reader.Skip(1);
  return true;
}

}  // namespace

AudioStreamBasicDescription HVFAudioDescription::Read(ByteReader& reader) {
  AudioStreamBasicDescription format{};
  format.sampleRate = reader.Big<Float64>();
  format.formatID = reader.Be32();
  format.formatFlags = reader.Be32();
  format.bytesPerPacket = reader.Be32();
  format.framesPerPacket = reader.Be32();
  format.channelsPerFrame = reader.Be32();
  format.bitsPerChannel = reader.Be32();
  format.bytesPerFrame = format.framesPerPacket == 1 ? format.bytesPerPacket : 0;
  if (format.formatID == kFormatID_LinearPCM) format.formatFlags = LinearFlagsFromFile(format);
  return format;
}

void HVFAudioDescription::Write(ByteWriter& writer, const AudioStreamBasicDescription& format) {
  writer.Big<Float64>(format.sampleRate);
  writer.Be32(format.formatID);
  writer.Be32(format.formatID == kFormatID_LinearPCM ? LinearFlagsForFile(format.formatFlags) : format.formatFlags);
  writer.Be32(format.bytesPerPacket);
  writer.Be32(format.framesPerPacket);
  writer.Be32(format.channelsPerFrame);
  writer.Be32(format.bitsPerChannel);
}

AudioFormatListItem HVFtoAF_FormatListItem(ByteReader& reader) {
  const AudioStreamBasicDescription format = HVFAudioDescription::Read(reader);
  return {format, reader.Be32()};
}

void AFtoHVF_FormatListItem(const AudioFormatListItem& item, ByteWriter& writer) {
  HVFAudioDescription::Write(writer, item.format);
  writer.Be32(item.channelLayoutTag);
}

HVFPacketTableHeader HVFPacketTableHeader::Read(ByteReader& reader) {
  const auto numberPackets = reader.Big<SInt64>();
  const auto validFrames = reader.Big<SInt64>();
  const auto primingFrames = reader.Big<SInt32>();
  return {numberPackets, {validFrames, primingFrames, reader.Big<SInt32>()}};
}

void HVFPacketTableHeader::Write(ByteWriter& writer) const {
  writer.Big<SInt64>(numberPackets);
  writer.Big<SInt64>(info.validFrames);
  writer.Big<SInt32>(info.primingFrames);
  writer.Big<SInt32>(info.remainderFrames);
}

UInt32 ReadHVFPacketNumber(ByteReader& reader) {
  UInt32 number = 0;
  for (int bytes = 0; bytes < 5; ++bytes) {
    const UInt8 byte = reader.U8();
    number = number << 7 | (byte & 0x7F);
    if (!(byte & 0x80)) return number;
  }
  Throw(kFileError_InvalidPacket);
}

void WriteHVFPacketNumber(ByteWriter& writer, UInt32 number) {
  for (int shift = 28; shift > 0; shift -= 7) {
    if (number >> shift != 0) writer.U8(0x80 | (number >> shift & 0x7F));
  }
  writer.U8(number & 0x7F);
}

HVFMarkerChunk HVFMarkerChunk::Read(ByteSpan body) {
  if (body.size() < kHeaderSize) return {};
  ByteReader reader(body);
  const UInt32 smpteTimeType = reader.Be32();
  const UInt32 count = reader.Be32();
  return {smpteTimeType, ReadMarkers(reader, std::min<UInt64>(count, reader.Remaining() / kMarkerSize))};
}

void HVFMarkerChunk::Write(ByteWriter& writer) const {
  writer.Be32(smpteTimeType);
  writer.Be32(static_cast<UInt32>(markers.size()));
  for (const AudioFileMarker& marker : markers) WriteMarker(writer, marker);
}

HVFRegionChunk HVFRegionChunk::Read(ByteSpan body) {
  if (body.size() < 8) return {};
  ByteReader reader(body);
  HVFRegionChunk chunk{reader.Be32()};
  for (UInt32 left = reader.Be32(); left > 0 && reader.Remaining() >= 12; --left) {
    const UInt32 regionID = reader.Be32();
    const UInt32 flags = reader.Be32();
    const UInt32 markerCount = reader.Be32();
    if (markerCount > reader.Remaining() / HVFMarkerChunk::kMarkerSize) break;
    chunk.regions.push_back({regionID, flags, ReadMarkers(reader, markerCount)});
  }
  return chunk;
}

void HVFRegionChunk::Write(ByteWriter& writer) const {
  writer.Be32(smpteTimeType);
  writer.Be32(static_cast<UInt32>(regions.size()));
  for (const Region& region : regions) {
    writer.Be32(region.regionID);
    writer.Be32(region.flags);
    writer.Be32(static_cast<UInt32>(region.markers.size()));
    for (const AudioFileMarker& marker : region.markers) WriteMarker(writer, marker);
  }
}

QLStringRef HVFStringsWrapper::Get(UInt32 stringID) const {
  const auto found = mIndices.find(stringID);
  return found != mIndices.end() ? QLStringRef(mStrings[found->second].text) : nullptr;
}

void HVFStringsWrapper::Put(UInt32 stringID, QLStringRef text) {
  const auto found = mIndices.find(stringID);
  if (found != mIndices.end()) {
    mStrings[found->second].text = QLRef::Retain(text);
  } else {
    Append(stringID, QLRef::Retain(text));
  }
}

void HVFStringsWrapper::Append(UInt32 stringID, QLRef text) {
  mIndices.emplace(stringID, mStrings.size());
  mStrings.push_back({stringID, std::move(text)});
}

void HVFStringsWrapper::ImportHVFStrings(ByteSpan body) {
  constexpr UInt32 kEntrySize = 12;
  mStrings.clear();
  mIndices.clear();
  if (body.size() < sizeof(UInt32)) return;
  ByteReader entries(body);
  const UInt32 countInFile = entries.Be32();
  const UInt64 count = std::min<UInt64>(countInFile, entries.Remaining() / kEntrySize);
  const ByteSpan texts = body.subspan(sizeof(UInt32) + count * kEntrySize);
  // Texts do not share bytes. Those of a damaged file might, and take up any amount of memory.
  size_t unread = texts.size();
  for (UInt64 i = 0; i < count; ++i) {
    const UInt32 stringID = entries.Be32();
    const UInt64 start = entries.Be64();
    if (start >= texts.size()) continue;
    ByteReader reader(texts.subspan(start, std::min<UInt64>(unread, texts.size() - start)));
    ByteSpan text;
    if (!ReadText(reader, text)) {
      unread -= reader.Size();
      continue;
    }
    unread -= text.size() + 1;
    if (QLRef string = CopyFileText(text, kQLEncoding_UTF8)) Append(stringID, std::move(string));
  }
}

std::vector<UInt8> HVFStringsWrapper::ExportHVFStrings() const {
  ByteWriter entries;
  ByteWriter texts;
  entries.Be32(static_cast<UInt32>(mStrings.size()));
  for (const HVFStringWrapper& string : mStrings) {
    entries.Be32(string.stringID);
    entries.Be64(texts.Size());
    WriteText(texts, string.text);
  }
  entries.Bytes(texts.Span());
  return entries.Release();
}

void parseInfoStringsChunk(ByteSpan body, HvQLDictionary& dictionary) {
  if (body.size() < sizeof(UInt32)) return;
  ByteReader reader(body);
  ByteSpan key, value;
  for (UInt32 left = reader.Be32(); left > 0 && ReadText(reader, key) && ReadText(reader, value); --left) {
    dictionary.AddString(CopyFileText(key, kQLEncoding_UTF8), CopyFileText(value, kQLEncoding_UTF8));
  }
}

std::vector<UInt8> MakeHVFInfoChunk(const HvQLDictionary& dictionary) {
  std::vector<const void*> keys(dictionary.Size());
  dictionary.GetKeys(keys.data());
  ByteWriter body;
  body.Be32(static_cast<UInt32>(keys.size()));
  for (const void* const object : keys) {
    const auto key = QLAs<QLStringRef>(object);
    QLStringRef value = nullptr;
    dictionary.GetString(key, value);
    WriteText(body, key);
    WriteText(body, value);
  }
  return body.Release();
}
