#include "file/formats/MarkerList.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

constexpr UInt32 kMarkerListHeaderSize = offsetof(AudioFileMarkerList, markers);

UInt32 Capacity(UInt32 size) {
  return size < kMarkerListHeaderSize ? 0 : (size - kMarkerListHeaderSize) / sizeof(AudioFileMarker);
}

}  // namespace

UInt32 MarkerListSize(UInt64 markerCount) {
  const auto count = std::min<UInt64>(markerCount, Capacity(UINT32_MAX));
  return static_cast<UInt32>(kMarkerListHeaderSize + count * sizeof(AudioFileMarker));
}

std::span<AudioFileMarker> StartMarkerList(void* list, UInt32 size, UInt64 markerCount) {
  std::memset(list, 0, size);
  if (size < kMarkerListHeaderSize) return {};
  auto& header = *static_cast<AudioFileMarkerList*>(list);
  header.numberMarkers = static_cast<UInt32>(std::min<UInt64>(markerCount, Capacity(size)));
  return {header.markers, header.numberMarkers};
}

std::span<const AudioFileMarker> MarkersOfList(const void* list, UInt32 size) {
  if (size < kMarkerListHeaderSize) return {};
  const auto& header = *static_cast<const AudioFileMarkerList*>(list);
  return {header.markers, std::min(header.numberMarkers, Capacity(size))};
}
