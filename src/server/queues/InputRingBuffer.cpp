#include "server/queues/InputRingBuffer.h"

#include <algorithm>
#include <utility>

#include "server/queues/QueueTime.h"

namespace {

constexpr UInt32 kCapacityFrames = 32768;
constexpr UInt32 kSilenceFrames = 1024;

}  // namespace

InputRingBuffer::InputRingBuffer(const HvStreamBasicDescription& format)
    : mBuffers(format.NumberBuffers()),
      mChannelsPerBuffer(format.ChannelsPerBuffer()),
      mSilence(kSilenceFrames * format.bytesPerFrame),
      mRest(format),
      mReadPosition(kNoSampleTime) {
  Allocate(mBuffers, format.bytesPerFrame, kCapacityFrames);
}

void InputRingBuffer::StoreCycle(const AudioBufferList& list, UInt32 skipped, UInt32 frames, SInt64 sampleTime) {
  for (UInt32 i = 0; i < mBuffers; ++i) {
    const AudioBuffer& buffer = list.buffers[i];
    mRest[i] = {buffer.numberChannels, (frames - skipped) * BytesPerFrame(),
                static_cast<UInt8*>(buffer.data) + skipped * BytesPerFrame()};
  }
  SInt64 start = sampleTime + skipped - mSkipped;
  if (mReadPosition == kNoSampleTime) {
    SetTimeBounds(start, start);
    mReadPosition = start;
  }
  SInt64 first, end;
  if (std::exchange(mSkipsGap, false) && GetTimeBounds(first, end) == kRingBuffer_OK) {
    mSkipped += start - end;
    start = end;
  }
  Store(mRest.List(), frames - skipped, start);
}

SInt64 InputRingBuffer::FramesWaiting() const {
  SInt64 start, end;
  const SInt64 position = mReadPosition;
  return position != kNoSampleTime && GetTimeBounds(start, end) == kRingBuffer_OK ? end - position : 0;
}

UInt32 InputRingBuffer::FetchPtrs(UInt32 frames, AudioBufferList& outList, bool& outIsSilence) {
  outIsSilence = false;
  SInt64 start, end;
  const SInt64 position = mReadPosition;
  if (position == kNoSampleTime || GetTimeBounds(start, end) != kRingBuffer_OK || position >= end) return 0;

  outIsSilence = position < start;
  const size_t index = FrameIndex(position);
  const UInt64 room = outIsSilence ? std::min<UInt64>(start - position, kSilenceFrames)
                                   : std::min<UInt64>(end - position, Capacity() - index);
  const auto count = static_cast<UInt32>(std::min<UInt64>(frames, room));
  for (UInt32 i = 0; i < mBuffers; ++i) {
    UInt8* data = outIsSilence ? mSilence.data() : ChannelData(i) + index * BytesPerFrame();
    outList.buffers[i] = {mChannelsPerBuffer, count * BytesPerFrame(), data};
  }
  mReadPosition = position + count;
  return count;
}

void InputRingBuffer::Restart() {
  Clear();
  mReadPosition = kNoSampleTime;
}
