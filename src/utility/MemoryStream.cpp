/*
 * Reads given or copied bytes through mBytes, or writes into mutable data that grows. Seek and
 * Skip keep the position between 0 and the length, and a read or write that throws leaves it where
 * it was.
 */
#include "utility/MemoryStream.h"

#include <algorithm>
#include <cstring>

#include "Quillon/QLData.h"
#include "utility/Status.h"

MemoryStream::MemoryStream() : mData(QLRef::Adopt(QLDataCreateMutable())) {}

MemoryStream::MemoryStream(QLDataRef data)
    : mData(QLRef::Retain(data)), mBytes(QLDataGetBytePtr(data)), mLength(QLDataGetLength(data)) {}

MemoryStream::MemoryStream(TStream& source, SInt32 count) {
  const SInt64 left = source.GetLength() - source.GetPosition();
  mCopy.resize(std::clamp<SInt64>(count, 0, std::max<SInt64>(left, 0)));
  // The second resize drops what the source did not deliver.
  if (!mCopy.empty()) mCopy.resize(source.Read(mCopy.data(), static_cast<UInt32>(mCopy.size())));
  mBytes = mCopy.data();
  mLength = static_cast<SInt64>(mCopy.size());
}

UInt32 MemoryStream::Read(void* buffer, UInt32 count) {
  if (count == 0) return 0;
  if (!mBytes || count > mLength - mPosition) Throw(kEndOfDataError);
  std::memcpy(buffer, mBytes + mPosition, count);
  mPosition += count;
  return count;
}

UInt32 MemoryStream::Write(const void* buffer, UInt32 count) {
  // Bytes up to the old end are replaced and the rest is appended: 10 bytes at position 6 of 8
  // replace 2, and the length becomes 16.
  const SInt64 replaced = std::min<SInt64>(count, mLength - mPosition);
  // Data that was given may be mutable, and its bytes would move away from the reader.
  if (mBytes || !QLDataReplaceBytes(mData, mPosition, replaced, buffer, count)) Throw(kWritePermissionError);
  mPosition += count;
  mLength = static_cast<SInt64>(QLDataGetLength(mData));
  return count;
}

void MemoryStream::Seek(SInt64 position) { mPosition = std::clamp<SInt64>(position, 0, mLength); }

void MemoryStream::Skip(SInt64 distance) {
  // Compares with the room on either side before adding, so that a huge distance cannot overflow.
  Seek(distance > mLength - mPosition ? mLength : distance < -mPosition ? 0 : mPosition + distance);
}
