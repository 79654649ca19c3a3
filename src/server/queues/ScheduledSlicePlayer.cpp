#include "server/queues/ScheduledSlicePlayer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "server/engine/AQIONodeClient.h"
#include "server/engine/FiniteSamples.h"
#include "server/queues/ScheduledSliceAllocator.h"
#include "utility/HvHostTimeBase.h"

namespace {

/// Turns a stack, whose last element comes first, into the order in which the elements were put on it.
ScheduledSlice* Reverse(ScheduledSlice* stack) {
  ScheduledSlice* first = nullptr;
  while (stack) {
    ScheduledSlice* next = stack->next;
    stack->next = first;
    first = stack;
    stack = next;
  }
  return first;
}

/// Lets a buffer list show only some of its frames.
class Window {
 public:
  Window(AudioBufferList& list, UInt32 bytesPerFrame, UInt32 offset, UInt32 frames)
      : mList(list), mSkipped(offset * bytesPerFrame) {
    for (AudioBuffer& buffer : Buffers(mList)) {
      buffer.data = static_cast<UInt8*>(buffer.data) + mSkipped;
      buffer.dataByteSize = frames * bytesPerFrame;
    }
  }
  ~Window() {
    for (AudioBuffer& buffer : Buffers(mList)) buffer.data = static_cast<UInt8*>(buffer.data) - mSkipped;
  }
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

 private:
  AudioBufferList& mList;
  const UInt32 mSkipped;
};

}  // namespace

void ScheduledSlicePlayer::ScheduleSlice(ScheduledSlice& slice) {
  mScheduledFrames += slice.frames;
  ++mScheduledSlices;
  mIncoming.Push(&slice);
}

ScheduledSlice* ScheduledSlicePlayer::TakePlayed() { return Reverse(mPlayed.PopAll()); }

UInt32 ScheduledSlicePlayer::Render(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& output,
                                    bool handOverAllowed, SInt64& outPosition) {
  UInt32 written = 0;
  UInt32 silent = 0;
  std::optional<UInt32> firstSound;
  SInt64 headFramesPlayed = 0;
  if (mIsEnabled && (mResolvedStart || ResolveStart(nodeTime, frames))) {
    SInt64 cursor = nodeTime.sampleTime - *mResolvedStart;
    const SInt64 end = cursor + frames;
    const auto beSilentUntil = [&](SInt64 position) {
      position = std::min(position, end);
      if (position <= cursor) return;
      const auto count = static_cast<UInt32>(position - cursor);
      Silence(output, written, count);
      written += count;
      silent += count;
      cursor = position;
    };
    outPosition = cursor;
    mEndOfLastRender = end;
    TakeIncoming();
    if (mSilenceUntil) beSilentUntil(*mSilenceUntil);

    while (mHead && cursor < end && FindStart(*mHead, nodeTime, frames, cursor)) {
      ScheduledSlice& slice = *mHead;
      const SInt64 sliceStart = slice.time.sampleTime;
      const SInt64 sliceEnd = sliceStart + slice.frames;
      if (sliceStart >= end) break;
      if (!slice.hasBegun) mListener.SliceBegins(slice);
      slice.hasBegun = true;
      if (sliceEnd < cursor) {  // came too late
        const bool isMark = slice.frames == 0;
        CompleteHead();
        if (isMark) mEndOfLastSlice.reset();  // silence up to a time that has passed takes nothing from what follows
        continue;
      }
      beSilentUntil(sliceStart);

      const auto count = static_cast<UInt32>(std::min(sliceEnd, end) - cursor);
      const auto sliceOffset = static_cast<UInt32>(cursor - sliceStart);
      bool handedOver = false;
      if (count > 0) {
        if (!slice.audio[0].data) {
          Silence(output, written, count);
          silent += count;
        } else {
          handedOver = handOverAllowed && !mFadeIn && count == frames && HandOver(slice, sliceOffset, output, frames);
          if (!handedOver) CopySlice(slice, sliceOffset, output, written, count);
          if (!firstSound) firstSound = written;
        }
      }
      cursor += count;
      written += count;
      mLastWrittenPosition = cursor;
      if (sliceEnd > cursor || handedOver) {
        headFramesPlayed = cursor - sliceStart;
        break;
      }
      CompleteHead();
    }
    // What comes after a gap is heard when it comes: live sound would be late for ever.
    if (!mHead && mEndOfLastSlice && end - *mEndOfLastSlice > mLongestSlip) mEndOfLastSlice.reset();
  }
  Silence(output, written, frames - written);
  silent += frames - written;
  mHeadFramesPlayed = headFramesPlayed;
  if (mFadeIn && firstSound) FadeIn(output, *firstSound, frames - *firstSound);
  // With nothing to go on with, the next sound has a beginning of its own.
  if (mFadeIn && !firstSound && mResolvedStart && outPosition >= mSilenceUntil) mFadeIn.reset();

  UInt32 result = 0;
  if (silent >= frames) result |= kDequeue_NoData;
  if (mStreamEnds && HasRunDry()) result |= kDequeue_Ended;
  return result;
}

bool ScheduledSlicePlayer::ResolveStart(const XAudioTimeStamp& nodeTime, UInt32 frames) {
  SInt64 start = nodeTime.sampleTime;
  if (HasSampleTime(mRequestedStart)) {
    start = mRequestedStart.sampleTime;
  } else if (HasHostTime(mRequestedStart) && HasHostTime(nodeTime) && mRequestedStart.hostTime != 0) {
    const auto offset = OffsetOf(mRequestedStart.hostTime, nodeTime, frames);
    if (!offset) return false;
    start += *offset;
  }
  mResolvedStart = start;
  mListener.StartTimeResolved(start);
  return true;
}

bool ScheduledSlicePlayer::FindStart(ScheduledSlice& slice, const XAudioTimeStamp& nodeTime, UInt32 frames,
                                     SInt64 cursor) const {
  if (HasSampleTime(slice.time)) return true;
  SInt64 start = mEndOfLastSlice.value_or(cursor);
  if (HasHostTime(slice.time) && HasHostTime(nodeTime) && slice.time.hostTime != 0) {
    const auto offset = OffsetOf(slice.time.hostTime, nodeTime, frames);
    if (!offset) return false;
    start = nodeTime.sampleTime + *offset - *mResolvedStart;
  }
  slice.time = AtSampleTime(start);
  return true;
}

std::optional<SInt64> ScheduledSlicePlayer::OffsetOf(UInt64 hostTime, const XAudioTimeStamp& nodeTime,
                                                     UInt32 frames) const {
  Float64 rate = mFormat.sampleRate;
  if (nodeTime.flags & kAudioTimeStamp_RateScalarValid && nodeTime.rateScalar > 0) rate /= nodeTime.rateScalar;
  const auto ticks = static_cast<SInt64>(hostTime - nodeTime.hostTime);
  const SInt64 offset = std::llround(static_cast<Float64>(ticks) / HvHostTimeBase::GetFrequency() * rate);
  if (offset >= frames) return std::nullopt;
  return offset;
}

void ScheduledSlicePlayer::TakeIncoming() {
  ScheduledSlice* first = Reverse(mIncoming.PopAll());
  if (!first) return;
  (mHead ? mTail->next : mHead) = first;
  for (mTail = first; mTail->next;) mTail = mTail->next;
}

void ScheduledSlicePlayer::CompleteHead() {
  ScheduledSlice& slice = *mHead;
  mEndOfLastSlice = slice.time.sampleTime + slice.frames;
  mHead = slice.next;
  mHasPlayedBuffers |= slice.buffer != nullptr;
  mScheduledFrames -= slice.frames;
  mPlayed.Push(&slice);
  --mScheduledSlices;  // so that who sees that there are none left finds all among the played
}

void ScheduledSlicePlayer::FadeIn(AudioBufferList& output, UInt32 offset, UInt32 frames) {
  {
    const Window window(output, mFormat.bytesPerFrame, offset, frames);
    mFadeIn->ApplyInPlace(output, frames);
  }
  for (AudioBuffer& buffer : Buffers(output)) buffer.dataByteSize = (offset + frames) * mFormat.bytesPerFrame;
  if (mFadeIn->level.current == mFadeIn->level.target) mFadeIn.reset();
}

void ScheduledSlicePlayer::Silence(AudioBufferList& output, UInt32 offset, UInt32 frames) const {
  if (frames == 0) return;
  const UInt32 bytesPerFrame = mFormat.bytesPerFrame;
  for (AudioBuffer& buffer : Buffers(output)) {
    std::memset(static_cast<UInt8*>(buffer.data) + offset * bytesPerFrame, 0, frames * bytesPerFrame);
    buffer.dataByteSize = (offset + frames) * bytesPerFrame;
  }
}

bool ScheduledSlicePlayer::HandOver(const ScheduledSlice& slice, UInt32 sliceOffset, AudioBufferList& output,
                                    UInt32 frames) const {
  if (slice.allocator.GetConversion() != ScheduledSliceAllocator::kNone) return false;
  const AudioBufferList& source = slice.audio.List();
  const UInt32 bytesPerFrame = mFormat.bytesPerFrame;
  const uintptr_t wordSize = std::max<UInt32>(mFormat.SampleWordSize(), 1);
  for (const AudioBuffer& buffer : Buffers(source)) {
    // A buffer of the caller's may lie anywhere.
    if (reinterpret_cast<uintptr_t>(buffer.data) % wordSize != 0) return false;
  }
  for (UInt32 i = 0; i < output.numberBuffers; ++i) {
    output.buffers[i].data = static_cast<UInt8*>(source.buffers[i].data) + sliceOffset * bytesPerFrame;
    output.buffers[i].dataByteSize = frames * bytesPerFrame;
  }
  return true;
}

/// Integers have no place for them: the converter made them as loud as can be. Nodes look after floats.
void ScheduledSlicePlayer::SilenceNonNumbers(const ScheduledSlice& slice, AudioBufferList& output,
                                             UInt32 frames) const {
  HvStreamBasicDescription::CommonPCMFormat samples;
  const HvStreamBasicDescription& format = slice.allocator.Format();
  if (mFormat.IsFloat() || !format.IdentifyCommonPCMFormat(samples) || samples != HvStreamBasicDescription::kFloat32) {
    return;
  }
  const UInt32 bytesPerFrame = mFormat.bytesPerFrame;
  for (const AudioBuffer& buffer : Buffers(slice.audio.List())) {
    const auto* sample = static_cast<const Float32*>(buffer.data);
    for (size_t i = 0; i < size_t{frames} * buffer.numberChannels; ++i) {
      if (IsFiniteSample(sample[i])) continue;
      const size_t frame = i / buffer.numberChannels;
      for (AudioBuffer& to : Buffers(output)) {
        std::memset(static_cast<UInt8*>(to.data) + frame * bytesPerFrame, 0, bytesPerFrame);
      }
    }
  }
}

void ScheduledSlicePlayer::CopySlice(ScheduledSlice& slice, UInt32 sliceOffset, AudioBufferList& output, UInt32 offset,
                                     UInt32 frames) const {
  const UInt32 bytesPerFrame = mFormat.bytesPerFrame;
  bool isWritten = false;
  {
    const Window from(slice.audio.List(), slice.allocator.Format().bytesPerFrame, sliceOffset, frames);
    const Window to(output, bytesPerFrame, offset, frames);
    switch (slice.allocator.GetConversion()) {
      case ScheduledSliceAllocator::kNone:
        for (UInt32 i = 0; i < output.numberBuffers; ++i) {
          std::memcpy(output.buffers[i].data, slice.audio[i].data, frames * bytesPerFrame);
        }
        isWritten = true;
        break;
      case ScheduledSliceAllocator::kConverted:
        isWritten = AudioConverterConvertComplexBuffer(slice.allocator.Converter(), frames, &slice.audio.List(),
                                                       &output) == kNoError;
        if (isWritten) SilenceNonNumbers(slice, output, frames);
        break;
      case ScheduledSliceAllocator::kImpossible:
        break;
    }
  }
  for (AudioBuffer& buffer : Buffers(output)) buffer.dataByteSize = (offset + frames) * bytesPerFrame;
  if (!isWritten) Silence(output, offset, frames);
}

void ScheduledSlicePlayer::Start(const XAudioTimeStamp& start, std::optional<SInt64> silenceUntil) {
  mRequestedStart = start;
  mResolvedStart.reset();
  mSilenceUntil = silenceUntil;
  mIsEnabled = true;
  mFadeIn.reset();
  HvStreamBasicDescription::CommonPCMFormat samples;
  if (silenceUntil && mFormat.IdentifyCommonPCMFormat(samples) && samples != HvStreamBasicDescription::kOther) {
    mFadeIn = Volume{.level = {0, 1, MCDezipper(mFormat.sampleRate)}, .samples = samples};
  }
}

void ScheduledSlicePlayer::Disable() {
  mIsEnabled = false;
  mRequestedStart = {};
  mResolvedStart.reset();
  mSilenceUntil.reset();
  mEndOfLastSlice.reset();
  mEndOfLastRender = kNoSampleTime;
  mLastWrittenPosition = 0;
}

void ScheduledSlicePlayer::ClearSchedule() {
  TakeIncoming();
  while (mHead) CompleteHead();
  mEndOfLastSlice.reset();
  mHeadFramesPlayed = 0;
  mStreamEnds = false;
}

SInt64 ScheduledSlicePlayer::FramesToRender() {
  TakeIncoming();
  if (!mHead) return 0;
  const SInt64 rendered = mEndOfLastRender == kNoSampleTime ? 0 : mEndOfLastRender.load();
  SInt64 end = mEndOfLastSlice.value_or(rendered);
  for (const ScheduledSlice* slice = mHead; slice; slice = slice->next) {
    if (HasSampleTime(slice->time)) end = slice->time.sampleTime;
    end += slice->frames;
  }
  return end - rendered;
}
