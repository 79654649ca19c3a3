#include "file/extended/AsyncFrames.h"

#include <algorithm>

#include "Sonorix/ExtAudioFile.h"

namespace {

void RequireRing(AudioRingBufferError result, OSStatus status, const char* operation) {
  if (result != kRingBuffer_OK) throw HvXException(operation, status);
}

}  // namespace

AsyncFrames::AsyncFrames(const HvStreamBasicDescription& format, UInt32 framesPerWrite)
    : mFramesPerWrite(framesPerWrite), mFetched("AsyncFrames.mFetched", format) {
  // Room for the stretch that is being written and two more.
  mRing.Allocate(static_cast<SInt32>(format.NumberBuffers()), format.bytesPerFrame, 3 * framesPerWrite);
  mFetched.AllocateBuffers(framesPerWrite * format.bytesPerFrame);
}

bool AsyncFrames::Store(UInt32 frames, const AudioBufferList& data) {
  RequireRing(mRing.Store(data, frames, mStored), kExtFileError_AsyncWriteTooLarge, "store ring buffer: too much");
  mStored += frames;
  return mStored - mTaken.load(std::memory_order_relaxed) >= mFramesPerWrite;
}

UInt32 AsyncFrames::Waiting() {
  SInt64 start, end;
  RequireRing(mRing.GetTimeBounds(start, end), kExtFileError_AsyncWriteOverrun, "get ring buffer bounds on fetch");
  if (start > mTaken) {
    KeepError(kExtFileError_AsyncWriteOverrun);
    mTaken = start;
  }
  return static_cast<UInt32>(end - mTaken);
}

const AudioBufferList& AsyncFrames::Fetch(UInt32 frames) {
  AudioBufferList& list = mFetched.GetBufferList();
  for (AudioBuffer& buffer : Buffers(list)) buffer.dataByteSize = frames * mRing.BytesPerFrame();
  const AudioRingBufferError result = mRing.Fetch(list, frames, mTaken);
  if (result != kRingBuffer_OK) throw HvXException("fetch ring buffer", kExtFileError_AsyncWriteOverrun);
  mTaken += frames;
  return list;
}

void AsyncFrames::KeepError(OSStatus error) {
  OSStatus none = 0;
  mError.compare_exchange_strong(none, error);
}
