#pragma once

#include <vector>

#include "utility/ByteReader.h"

/// The bytes of a stream as they arrive. Parsers see them as one sequence: what the client's buffers cut apart is
/// put together here, and only that is copied. Memory follows the bytes that came, not the sizes they claim.
class StreamInput {
 public:
  /// Where the next byte to parse lies in the stream. The bytes there may not have come yet.
  SInt64 Position() const { return mPosition; }
  /// The next bytes of a stretch, in one piece, or null while not all of them are here.
  const UInt8* Peek(UInt64 count);
  /// What can be seen at the position without copying. After a successful Peek at least that.
  ByteSpan Available() const;
  /// Also over bytes that have not come yet.
  void Skip(UInt64 count);

  /// Where the client's current buffer starts in the stream.
  SInt64 BufferStart() const { return mBufferStart; }

  /// A buffer that follows the last one. It must stay until EndBuffer.
  void BeginBuffer(ByteSpan bytes);
  /// Keeps what was not parsed.
  void EndBuffer();
  /// The kept bytes do not belong to the current buffer: parsing goes on at its start.
  void ForgetKept();
  /// The next buffer will start there. What is here is dropped.
  void ContinueAt(SInt64 position);

 private:
  SInt64 BufferEnd() const { return mBufferStart + static_cast<SInt64>(mBuffer.size()); }
  void AppendToKept(SInt64 end);

  ByteSpan mBuffer;
  SInt64 mBufferStart = 0;
  SInt64 mPosition = 0;
  /// From the position on, while that lies before the current buffer.
  std::vector<UInt8> mKept;
  size_t mKeptUsed = 0;
};
