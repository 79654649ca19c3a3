#include "file/formats/FrameWindow.h"

#include <algorithm>

#include "id3/ID3TagBase.h"

namespace {

constexpr UInt64 kLargestWindow = 1 << 16;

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

SInt64 EndOfID3Tags(FrameWindow& part, SInt64 position, SInt64 fileEnd) {
  while (true) {
    const UInt32 size = ID3Size(part.BytesAt(position, ID3TagBase::kTagHeaderSize));
    if (size == 0 || size > fileEnd - position) return position;
    position += size;
  }
}
