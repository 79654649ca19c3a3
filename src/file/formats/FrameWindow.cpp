#include "file/formats/FrameWindow.h"

#include <algorithm>
#include <string_view>

#include "id3/ID3TagBase.h"
#include "utility/ByteReader.h"

namespace {

constexpr UInt64 kLargestWindow = 1 << 16;
constexpr size_t kAPEHeaderSize = 32;

/// APE tags begin and end with such a record; old ones only end with it.
SInt64 APESize(ByteSpan bytes) {
  constexpr std::string_view kStart = "APETAGEX";
  if (bytes.size() < kAPEHeaderSize || !std::ranges::equal(bytes.first(kStart.size()), kStart)) return 0;
  const bool isHeader = bytes[23] & 0x20;
  return kAPEHeaderSize + (isHeader ? SInt64{LoadLittle<UInt32>(&bytes[12])} : 0);
}

}  // namespace

FrameWindow::FrameWindow(DataSource& source, SInt64 end)
    : mSource(source),
      mEnd(end),
      mCapacity(std::min<UInt64>(std::max<SInt64>(0, end), kLargestWindow)),
      mBuffer(std::make_unique_for_overwrite<UInt8[]>(mCapacity)) {}

ByteSpan FrameWindow::BytesAt(SInt64 position, size_t count) {
  const bool isHere = position >= mStart && position - mStart + count <= mCount;
  if (!isHere) {
    mCount = 0;
    if (position >= mEnd) return {};
    mCount = mSource.PeekBytes(position, {mBuffer.get(), std::min<UInt64>(mCapacity, mEnd - position)});
    mStart = position;
  }
  return ByteSpan(mBuffer.get(), mCount).subspan(position - mStart);
}

SInt64 EndOfTags(FrameWindow& part, SInt64 position, SInt64 fileEnd) {
  while (true) {
    const ByteSpan header = part.BytesAt(position, kAPEHeaderSize);
    const SInt64 size = std::max<SInt64>(ID3Size(header), APESize(header));
    if (size == 0 || size > fileEnd - position) return position;
    position += size;
  }
}
