#pragma once

#include <vector>

#include "platform/runtime/QLRef.h"
#include "utility/TStream.h"

/// Bytes in memory: grows as it is written, or reads what it was given. Throws kEndOfDataError for a read
/// past the end and kWritePermissionError for a write to what is only to be read.
class MemoryStream : public TStream {
 public:
  /// Empty, to be written.
  MemoryStream();
  explicit MemoryStream(QLDataRef data);
  /// A copy of the next bytes of another stream, as many as it has.
  MemoryStream(TStream& source, SInt32 count);

  UInt32 Read(void* buffer, UInt32 count) override;
  UInt32 Write(const void* buffer, UInt32 count) override;
  void Seek(SInt64 position) override;
  SInt64 GetPosition() const override { return mPosition; }
  void Skip(SInt64 distance) override;
  SInt64 GetLength() const override { return mLength; }

  /// The written or given data, for the caller to release; null for a copy.
  QLDataRef GetData() const { return QLRetained<QLDataRef>(mData); }

 private:
  QLRef mData;
  std::vector<UInt8> mCopy;
  const UInt8* mBytes = nullptr;  // null while the stream is written
  SInt64 mLength = 0;
  SInt64 mPosition = 0;
};
