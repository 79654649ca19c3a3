#include "units/sampler/samples/FileSampleInfo.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"
#include "file/extended/PropertyCalls.h"
#include "platform/Saturate.h"
#include "utility/ByteReader.h"

namespace {

/// Empty when the file has no such chunk.
std::vector<UInt8> ReadChunk(AudioFileID file, OSType id) {
  UInt32 size = 0;
  if (AudioFileGetUserDataSize(file, id, 0, &size) != kNoError) return {};
  size = std::min(size, 65536u);
  std::vector<UInt8> bytes(size);
  if (size != 0 && AudioFileGetUserData(file, id, 0, &size, bytes.data()) != kNoError) return {};
  bytes.resize(size);
  return bytes;
}

/// Those that lie in the first bytes of a list, without their names.
std::vector<AudioFileMarker> TakeMarkers(const AudioFileMarker* markers, UInt64 count, UInt64 bytes) {
  std::vector<AudioFileMarker> taken(markers, markers + std::min(count, bytes / sizeof *markers));
  for (AudioFileMarker& marker : taken) QLRelease(std::exchange(marker.name, nullptr));
  return taken;
}

std::vector<UInt8> ReadList(AudioFileID file, UInt32 property) {
  return GetFileBytes(file, property, "get a sample's markers");
}

std::vector<AudioFileMarker> ReadMarkers(AudioFileID file) {
  constexpr size_t kHeader = offsetof(AudioFileMarkerList, markers);
  const std::vector<UInt8> bytes = ReadList(file, kFileProperty_MarkerList);
  if (bytes.size() < kHeader) return {};
  const auto& list = *reinterpret_cast<const AudioFileMarkerList*>(bytes.data());
  return TakeMarkers(list.markers, list.numberMarkers, bytes.size() - kHeader);
}

struct Region {
  UInt32 id;
  UInt32 flags;
  std::vector<AudioFileMarker> markers;
};

std::vector<Region> ReadRegions(AudioFileID file) {
  constexpr size_t kHeader = offsetof(AudioFileRegion, markers);
  const std::vector<UInt8> bytes = ReadList(file, kFileProperty_RegionList);
  std::vector<Region> regions;
  for (size_t at = offsetof(AudioFileRegionList, regions); at + kHeader <= bytes.size();) {
    const auto& region = *reinterpret_cast<const AudioFileRegion*>(bytes.data() + at);
    at += kHeader;
    QLRelease(region.name);
    regions.push_back(
        {region.regionID, region.flags, TakeMarkers(region.markers, region.numberMarkers, bytes.size() - at)});
    at += region.numberMarkers * sizeof(AudioFileMarker);
  }
  return regions;
}

UInt64 FrameOf(const AudioFileMarker& marker) { return SaturateTo<SInt64>(std::max(marker.framePosition, 0.0)); }

template <class Markers, class Field, class Value>
std::optional<UInt64> FindFrame(const Markers& markers, Field field, const Value& value) {
  const auto found = std::ranges::find(markers, value, field);
  return found == markers.end() ? std::nullopt : std::optional(FrameOf(*found));
}

void ReadRanges(ByteReader& reader, SampleInfo& info) {
  info.lowKey = reader.U8();
  info.highKey = reader.U8();
  info.lowVelocity = reader.U8();
  info.highVelocity = reader.U8();
}

SampleInfo ReadAIFSampleInfo(AudioFileID file) {
  SampleInfo info;
  const std::vector<UInt8> chunk = ReadChunk(file, FourCC("INST"));
  if (chunk.size() != 20) return info;
  ByteReader reader(chunk);
  info.rootKey = reader.U8();
  info.detune = static_cast<SInt8>(reader.U8());
  ReadRanges(reader, info);
  info.gain = reader.Big<SInt16>();

  const UInt16 playMode = reader.Be16(), begin = reader.Be16(), end = reader.Be16();
  if (playMode == 0) return info;
  const std::vector<AudioFileMarker> markers = ReadMarkers(file);
  const auto loopStart = FindFrame(markers, &AudioFileMarker::markerID, begin);
  const auto loopEnd = FindFrame(markers, &AudioFileMarker::markerID, end);
  if (!loopStart || !loopEnd) return info;
  info.loopType = playMode == 1 ? kSamplerLoop_Forward : kSamplerLoop_Alternating;
  info.loopStart = *loopStart;
  info.loopEnd = *loopEnd - std::min<UInt64>(*loopEnd, 1);  // the marker stands behind the last frame
  return info;
}

void ReadWAVInstrument(ByteSpan chunk, SampleInfo& info) {
  if (chunk.size() < 7) return;
  ByteReader reader(chunk);
  info.rootKey = reader.U8();
  info.detune = static_cast<SInt8>(reader.U8());
  info.gain = static_cast<SInt8>(reader.U8());
  ReadRanges(reader, info);
}

void ReadWAVSampler(ByteSpan chunk, SampleInfo& info) {
  constexpr size_t kHeader = 36, kLoop = 24;
  if (chunk.size() < kHeader) return;
  ByteReader reader(chunk);
  reader.Skip(12);  // manufacturer, product, sample period
  info.rootKey = static_cast<UInt8>(std::min(reader.Le32(), 127u));
  info.detune = static_cast<Float32>(reader.Le32() * 100.0 / 0x1p32);
  info.gain = 0;
  reader.Skip(8);  // SMPTE format and offset
  const UInt64 loops = std::min<UInt64>(reader.Le32(), (chunk.size() - kHeader) / kLoop);
  if (loops == 0) return;
  reader.Seek(kHeader + (loops - 1) * kLoop);  // the last one counts
  reader.Skip(4);
  const UInt32 type = reader.Le32();
  constexpr UInt32 kTypes[] = {kSamplerLoop_Forward, kSamplerLoop_Alternating, kSamplerLoop_Backward};
  if (type < std::size(kTypes)) info.loopType = kTypes[type];
  info.loopStart = reader.Le32();
  info.loopEnd = reader.Le32();
}

SampleInfo ReadWAVSampleInfo(AudioFileID file) {
  SampleInfo info;
  ReadWAVInstrument(ReadChunk(file, FourCC("inst")), info);
  ReadWAVSampler(ReadChunk(file, FourCC("smpl")), info);
  return info;
}

void ReadHVFLoop(AudioFileID file, UInt32 regionID, UInt64 frames, SampleInfo& info) {
  enum : UInt32 { kIsLoop = 1, kForward = 2, kBackward = 4 };
  const std::vector<Region> regions = ReadRegions(file);
  const auto region = std::ranges::find(regions, regionID, &Region::id);
  if (regionID == 0 || region == regions.end() || !(region->flags & kIsLoop)) return;
  const bool isForward = region->flags & kForward, isBackward = region->flags & kBackward;
  if (!isForward && !isBackward) Throw(-1);
  info.loopType = !isBackward ? kSamplerLoop_Forward : isForward ? kSamplerLoop_Alternating : kSamplerLoop_Backward;
  info.loopStart = FindFrame(region->markers, &AudioFileMarker::type, FourCC("slbg")).value_or(0);
  info.loopEnd = FindFrame(region->markers, &AudioFileMarker::type, FourCC("slen")).value_or(frames - 1);
}

SampleInfo ReadHVFSampleInfo(AudioFileID file, UInt64 frames) {
  SampleInfo info;
  const std::vector<UInt8> chunk = ReadChunk(file, FourCC("inst"));
  if (chunk.size() < 28) {
    const std::vector<AudioFileMarker> markers = ReadMarkers(file);
    if (markers.size() == 2) {
      info.loopType = kSamplerLoop_Forward;
      info.loopStart = FrameOf(markers[0]);
      info.loopEnd = FrameOf(markers[1]);
    }
    return info;
  }

  ByteReader reader(chunk);
  const Float32 baseNote = reader.Big<Float32>();
  const bool isKey = baseNote >= 0 && baseNote <= 127;
  info.rootKey = isKey ? static_cast<UInt8>(baseNote) : 64;
  info.detune = isKey ? (baseNote - std::floor(baseNote)) * 100 : 0;
  ReadRanges(reader, info);
  info.highKey = std::max(info.lowKey, info.highKey);
  info.highVelocity = std::max(info.lowVelocity, info.highVelocity);
  const Float32 gain = reader.Big<Float32>();
  info.gain = gain > -96 ? std::min(gain, 12.0f) : -96;
  reader.Skip(4);  // the region of the attack
  ReadHVFLoop(file, reader.Be32(), frames, info);
  return info;
}

}  // namespace

SampleInfo ReadSampleInfo(AudioFileID file, UInt64 frames) {
  OSType type = 0;
  if (GetFileProperty(file, kFileProperty_FileType, type) != kNoError) Throw(-1);
  SampleInfo info = type == kFileType_AIFF || type == kFileType_AIFC ? ReadAIFSampleInfo(file)
                    : type == kFileType_WAVE                         ? ReadWAVSampleInfo(file)
                                                                     : ReadHVFSampleInfo(file, frames);
  info.loopEnd = std::min(info.loopEnd, frames - 1);
  if (info.loopType == 0 || info.loopStart >= info.loopEnd) {
    info.loopType = 0;
    info.loopStart = info.loopEnd = 0;
  }
  return info;
}
