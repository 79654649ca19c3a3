#pragma once

#include "file/DataSource.h"

/// A stretch of a file in memory, for readers that go from frame to frame: few large reads in place of many small
/// ones. Notices no changes of the file.
class FrameWindow {
 public:
  /// Nothing from the end on is read.
  FrameWindow(DataSource& source, SInt64 end);

  SInt64 End() const { return mEnd; }
  /// The bytes from a position on: at least as many as that, unless the data ends there.
  ByteSpan BytesAt(SInt64 position, size_t count);

 private:
  DataSource& mSource;
  SInt64 mEnd;
  size_t mCapacity;
  std::unique_ptr<UInt8[]> mBuffer;
  SInt64 mStart = 0;
  size_t mCount = 0;
};

/// Where the tags end that lie at a position of a file, of which the window may be a part. Files that were joined have
/// some in their midst. One that tells of more bytes than the file has is damaged: what is behind it still counts.
SInt64 EndOfTags(FrameWindow& part, SInt64 position, SInt64 fileEnd);
