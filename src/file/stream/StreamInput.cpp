#include "file/stream/StreamInput.h"

#include <algorithm>
#include <limits>

// mKept holds [mPosition - mKeptUsed, ...) of the stream: first what earlier buffers left, then copies from the
// current one. It is in use exactly while mPosition lies before the current buffer, and stays as it is until the
// buffer ends: a client may still look at packets in it.

void StreamInput::AppendToKept(SInt64 end) {
  const SInt64 keptEnd = mPosition + static_cast<SInt64>(mKept.size() - mKeptUsed);
  const SInt64 copiedEnd = std::min(end, BufferEnd());
  if (copiedEnd <= keptEnd) return;
  const ByteSpan copied = mBuffer.subspan(keptEnd - mBufferStart, copiedEnd - keptEnd);
  mKept.insert(mKept.end(), copied.begin(), copied.end());
}

const UInt8* StreamInput::Peek(UInt64 count) {
  if (mPosition > BufferEnd() || count > static_cast<UInt64>(BufferEnd() - mPosition)) return nullptr;
  if (mPosition >= mBufferStart) return mBuffer.data() + (mPosition - mBufferStart);
  AppendToKept(mPosition + static_cast<SInt64>(count));
  return mKept.data() + mKeptUsed;
}

ByteSpan StreamInput::Available() const {
  if (mPosition < mBufferStart) return ByteSpan(mKept).subspan(mKeptUsed);
  return mPosition < BufferEnd() ? mBuffer.subspan(mPosition - mBufferStart) : ByteSpan();
}

void StreamInput::Skip(UInt64 count) {
  const auto farthest = static_cast<UInt64>(std::numeric_limits<SInt64>::max() - mPosition);
  mPosition += static_cast<SInt64>(std::min(count, farthest));
  mKeptUsed += count;
}

void StreamInput::BeginBuffer(ByteSpan bytes) {
  mBufferStart = BufferEnd();
  mBuffer = bytes;
}

void StreamInput::EndBuffer() {
  if (mPosition >= mBufferStart) {
    const ByteSpan rest = Available();
    mKept.assign(rest.begin(), rest.end());
  } else {
    AppendToKept(BufferEnd());
    mKept.erase(mKept.begin(), mKept.begin() + static_cast<SInt64>(mKeptUsed));
  }
  mKeptUsed = 0;
  mBufferStart = BufferEnd();
  mBuffer = {};
}

void StreamInput::ForgetKept() { mPosition = std::max(mPosition, mBufferStart); }

void StreamInput::ContinueAt(SInt64 position) {
  mBuffer = {};
  mBufferStart = mPosition = position;
}
