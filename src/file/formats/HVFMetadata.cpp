#include <algorithm>

#include "file/InfoDictionary.h"
#include "file/SourceBitDepth.h"
#include "file/formats/HVFAudioFile.h"
#include "file/formats/MarkerList.h"
#include "format/FormatInformation.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

void CopyNames(std::span<const AudioFileMarker> markers, HVFStringsWrapper& names) {
  for (const AudioFileMarker& marker : markers) {
    if (marker.name) names.Put(marker.markerID, marker.name);
  }
}

/// Gives the caller markers with their names.
void ConvertMarkers(std::span<const AudioFileMarker> markers, const HVFStringsWrapper& names,
                    std::span<AudioFileMarker> out) {
  for (size_t i = 0; i < out.size(); ++i) {
    out[i] = markers[i];
    out[i].name = QLRetained(names.Get(markers[i].markerID));
  }
}

constexpr size_t kRegionListHeaderSize = offsetof(AudioFileRegionList, regions);
constexpr size_t kRegionHeaderSize = offsetof(AudioFileRegion, markers);

UInt64 SizeOfRegion(UInt64 markers) { return kRegionHeaderSize + markers * sizeof(AudioFileMarker); }

/// Calls with each region of an application's list. Throws when the list ends before its last region does.
template <class Body>
void ForEachRegion(UInt32 size, const void* list, Body&& body) {
  const auto* header = static_cast<const AudioFileRegionList*>(list);
  const auto* next = reinterpret_cast<const UInt8*>(header->regions);
  UInt64 left = size - kRegionListHeaderSize;
  for (UInt32 i = 0; i < header->numberRegions; ++i) {
    const auto* region = reinterpret_cast<const AudioFileRegion*>(next);
    if (left < kRegionHeaderSize || left < SizeOfRegion(region->numberMarkers)) {
      Throw(kFileError_BadPropertySize);
    }
    body(*region, std::span(region->markers, region->numberMarkers));
    next += SizeOfRegion(region->numberMarkers);
    left -= SizeOfRegion(region->numberMarkers);
  }
}

}  // namespace

AudioFileValueInfo HVFAudioFile::GetMagicCookieDataSize() {
  return {GetChunkByID(kHVFChunk_MagicCookie) ? GetUserDataSize(kHVFChunk_MagicCookie, 0) : 0, true};
}

void HVFAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  GetWholeChunk(kHVFChunk_MagicCookie, ioSize, outData);
}

void HVFAudioFile::SetMagicCookieData(UInt32 size, const void* data) {
  AddUniqueChunk(kHVFChunk_MagicCookie, {static_cast<const UInt8*>(data), size});

  AudioStreamBasicDescription format = mDataFormat;
  // Nobody may know the format: then the file just keeps the cookie.
  const auto succeeds = [](auto&& body) {
    return CatchStatus(kMemoryFullError, kFileError_Unspecified, [&] {
             body();
             return OSStatus{kNoError};
           }) == kNoError;
  };
  const bool isCompleted = succeeds([&] {
    UInt32 formatSize = sizeof format;
    ThrowIfError(AudioFormatGetProperty(kFormatProperty_FormatInfo, size, data, &formatSize, &format));
    CheckDataFormat(format);
  });
  if (isCompleted) UpdateDataFormat(format);

  std::vector<AudioFormatListItem> layers;
  AudioFormatInfo info{{}, data, size};
  info.format.formatID = mDataFormat.formatID;
  if (!succeeds([&] { layers = AudioFormatProperty_FormatList(info); }) || layers.empty()) return;
  if (layers.size() > 1) SetFormatList(static_cast<UInt32>(layers.size() * sizeof layers[0]), layers.data());
  mLayerFormat = layers.back().format;
}

AudioFileValueInfo HVFAudioFile::GetChannelLayoutSize() { return GetLayoutChunkSize(kHVFChunk_ChannelLayout); }

void HVFAudioFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  GetLayoutChunk(kHVFChunk_ChannelLayout, ioSize, outLayout);
}

void HVFAudioFile::SetChannelLayout(UInt32 size, const void* layout) {
  SetLayoutChunk(kHVFChunk_ChannelLayout, size, layout);
}

AudioFileValueInfo HVFAudioFile::GetMarkerListSize() {
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_Markers);
  if (!chunk) return {0, true};
  return {MarkerListSize(HVFMarkerChunk::Read(ReadChunkData(*chunk)).markers.size()), true};
}

void HVFAudioFile::GetMarkerList(UInt32& ioSize, void* outList) {
  const UInt32 room = std::exchange(ioSize, 0);
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_Markers);
  if (!chunk) return;
  const HVFMarkerChunk found = HVFMarkerChunk::Read(ReadChunkData(*chunk));
  const std::span<AudioFileMarker> markers = StartMarkerList(outList, room, found.markers.size());
  ConvertMarkers(found.markers, GetStringTable(), markers);
  if (room < MarkerListSize(0)) return;
  static_cast<AudioFileMarkerList*>(outList)->smpteTimeType = found.smpteTimeType;
  ioSize = MarkerListSize(markers.size());
}

void HVFAudioFile::SetMarkerList(UInt32 size, const void* list) {
  if (size < MarkerListSize(0)) Throw(kFileError_BadPropertySize);
  const std::span<const AudioFileMarker> markers = MarkersOfList(list, size);
  HVFStringsWrapper names = GetStringTable();
  CopyNames(markers, names);
  SetStringTable(names);

  const UInt32 smpteTimeType = static_cast<const AudioFileMarkerList*>(list)->smpteTimeType;
  ByteWriter body;
  HVFMarkerChunk{smpteTimeType, {markers.begin(), markers.end()}}.Write(body);
  AddUniqueChunk(kHVFChunk_Markers, body.Span());
}

HVFRegionChunk HVFAudioFile::GetRegions() {
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_Regions);
  return chunk ? HVFRegionChunk::Read(ReadChunkData(*chunk)) : HVFRegionChunk{};
}

AudioFileValueInfo HVFAudioFile::GetRegionListSize() {
  if (!GetChunkByID(kHVFChunk_Regions)) return {0, true};
  UInt64 size = kRegionListHeaderSize;
  for (const HVFRegionChunk::Region& region : GetRegions().regions) size += SizeOfRegion(region.markers.size());
  if (size > UINT32_MAX) Throw(kFileError_InvalidChunk);
  return {static_cast<UInt32>(size), true};
}

void HVFAudioFile::GetRegionList(UInt32& ioSize, void* outList) {
  const UInt32 room = std::exchange(ioSize, 0);
  const UInt32 size = GetRegionListSize().size;
  if (size == 0) return;
  if (room < size) Throw(kFileError_BadPropertySize);
  const HVFRegionChunk found = GetRegions();
  const HVFStringsWrapper names = GetStringTable();
  auto* list = static_cast<AudioFileRegionList*>(outList);
  list->smpteTimeType = found.smpteTimeType;
  list->numberRegions = static_cast<UInt32>(found.regions.size());
  auto* next = reinterpret_cast<UInt8*>(list->regions);
  for (const HVFRegionChunk::Region& region : found.regions) {
    auto* out = reinterpret_cast<AudioFileRegion*>(next);
    out->regionID = region.regionID;
    out->name = QLRetained(names.Get(region.regionID));
    out->flags = region.flags;
    out->numberMarkers = static_cast<UInt32>(region.markers.size());
    ConvertMarkers(region.markers, names, {out->markers, region.markers.size()});
    next += SizeOfRegion(region.markers.size());
  }
  ioSize = size;
}

void HVFAudioFile::SetRegionList(UInt32 size, const void* list) {
  if (size < kRegionListHeaderSize) Throw(kFileError_BadPropertySize);
  HVFStringsWrapper names = GetStringTable();
  HVFRegionChunk chunk{static_cast<const AudioFileRegionList*>(list)->smpteTimeType};
  ForEachRegion(size, list, [&](const AudioFileRegion& region, std::span<const AudioFileMarker> markers) {
    if (region.name) {
      names.Put(region.regionID, region.name);
      CopyNames(markers, names);
    }
    chunk.regions.push_back({region.regionID, region.flags, {markers.begin(), markers.end()}});
  });
  SetStringTable(names);
  ByteWriter body;
  chunk.Write(body);
  AddUniqueChunk(kHVFChunk_Regions, body.Span());
}

HVFStringsWrapper HVFAudioFile::GetStringTable() {
  HVFStringsWrapper strings;
  if (const ChunkInfo* chunk = GetChunkByID(kHVFChunk_Strings)) strings.ImportHVFStrings(ReadChunkData(*chunk));
  return strings;
}

void HVFAudioFile::SetStringTable(const HVFStringsWrapper& strings) {
  AddUniqueChunk(kHVFChunk_Strings, strings.ExportHVFStrings());
}

void HVFAudioFile::ReadInfo(HvQLDictionary& dictionary) {
  if (const ChunkInfo* chunk = GetChunkByID(kHVFChunk_Info)) parseInfoStringsChunk(ReadChunkData(*chunk), dictionary);
}

void HVFAudioFile::GetInfoDictionary(HvQLDictionary& dictionary) {
  ReadInfo(dictionary);
  ChunkyAudioFile::GetInfoDictionary(dictionary);
}

void HVFAudioFile::SetInfoDictionary(const HvQLDictionary& dictionary) {
  AddUniqueChunk(kHVFChunk_Info, MakeHVFInfoChunk(dictionary));
}

std::optional<SInt32> HVFAudioFile::GetSourceBitDepth() {
  if (const SInt32 depth = GetSourceBitDepthFromASBD(mDataFormat)) return depth;
  HvQLDictionary info;
  ReadInfo(info);
  QLStringRef text = nullptr;
  info.GetString(InfoDictionaryKeys::sAFDictionary_SourceBitDepth, text);
  return SourceBitDepthFromText(HvQLString::GetText(text, kQLEncoding_UTF8));
}

void HVFAudioFile::SetSourceBitDepth(SInt32 depth) {
  if (depth == 0) return;
  HvQLDictionary info;
  ReadInfo(info);
  info.AddCString(InfoDictionaryKeys::sAFDictionary_SourceBitDepth, TextOfSourceBitDepth(depth).c_str());
  SetInfoDictionary(info);
}

AudioFileValueInfo HVFAudioFile::GetFormatListInfo() {
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_FormatList);
  if (!chunk) return ChunkyAudioFile::GetFormatListInfo();
  const UInt64 items = chunk->DataSize() / HVFAudioFormatListItem::kSize;
  if (chunk->DataSize() % HVFAudioFormatListItem::kSize != 0 || items > UINT32_MAX / sizeof(AudioFormatListItem)) {
    Throw(kFileError_InvalidChunk);
  }
  return {static_cast<UInt32>(items * sizeof(AudioFormatListItem)), true};
}

void HVFAudioFile::GetFormatList(UInt32& ioSize, void* outItems) {
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_FormatList);
  if (!chunk) return ChunkyAudioFile::GetFormatList(ioSize, outItems);
  if (ioSize < sizeof(AudioFormatListItem)) Throw(kFileError_BadPropertySize);
  const size_t count = std::min(ioSize, GetFormatListInfo().size) / sizeof(AudioFormatListItem);
  const std::vector<UInt8> bytes = mDataSource->ReadBlock(chunk->DataOffset(), count * HVFAudioFormatListItem::kSize);
  ByteReader reader(bytes, kFileError_InvalidChunk);
  for (size_t i = 0; i < count; ++i) {
    const AudioFormatListItem item = HVFtoAF_FormatListItem(reader);
    std::memcpy(static_cast<UInt8*>(outItems) + i * sizeof item, &item, sizeof item);
  }
  ioSize = static_cast<UInt32>(count * sizeof(AudioFormatListItem));
}

void HVFAudioFile::SetFormatList(UInt32 size, const void* items) {
  ByteWriter body;
  for (size_t i = 0; i < size / sizeof(AudioFormatListItem); ++i) {
    AFtoHVF_FormatListItem(
        LoadNative<AudioFormatListItem>(static_cast<const UInt8*>(items) + i * sizeof(AudioFormatListItem)), body);
  }
  AddUniqueChunk(kHVFChunk_FormatList, body.Span());
}
