#include "server/queues/TrimQueue.h"

#include <algorithm>
#include <cstring>

#include "utility/HvBufferList.h"
#include "utility/XLog.h"

namespace {

void CutInFront(AudioBufferList& audio, UInt32 bytes) {
  for (AudioBuffer& buffer : Buffers(audio)) {
    buffer.data = static_cast<UInt8*>(buffer.data) + bytes;
    buffer.dataByteSize -= bytes;
  }
}

void CutBehind(AudioBufferList& audio, UInt32 kept, UInt32 bytes) {
  for (AudioBuffer& buffer : Buffers(audio)) {
    UInt8* gap = static_cast<UInt8*>(buffer.data) + kept;
    std::memmove(gap, gap + bytes, buffer.dataByteSize - kept - bytes);
    buffer.dataByteSize -= bytes;
  }
}

}  // namespace

void TrimQueue::Add(UInt32 bufferFrames, UInt32 trimAtStart, UInt32 trimAtEnd) {
  const UInt64 trimmed = UInt64{trimAtStart} + trimAtEnd;
  if (trimmed > bufferFrames) {
    XLog::Log(3, "AudioQueue: request to trim %u + %u = %llu frames from buffer containing %u frames", trimAtStart,
              trimAtEnd, static_cast<unsigned long long>(trimmed), bufferFrames);
    Append(true, bufferFrames);
    return;
  }
  Append(false, trimAtStart);
  Append(true, bufferFrames - trimAtStart - trimAtEnd);
  Append(false, trimAtEnd);
}

void TrimQueue::Append(bool keep, UInt32 frames) {
  if (frames == 0) return;
  if (mRuns.empty() || mRuns.back().keep != keep) mRuns.push_back({keep, 0});
  mRuns.back().frames += frames;
}

UInt32 TrimQueue::Trim(AudioBufferList& audio, UInt32 frames, UInt32 bytesPerFrame, UInt32& outCutInFront) {
  outCutInFront = 0;
  UInt32 kept = 0;
  while (kept < frames && !mRuns.empty()) {
    Run& run = mRuns.front();
    const auto count = static_cast<UInt32>(std::min<UInt64>(run.frames, frames - kept));
    if (run.keep) {
      kept += count;
    } else if (kept == 0) {
      CutInFront(audio, count * bytesPerFrame);
      outCutInFront += count;
      frames -= count;
    } else {
      CutBehind(audio, kept * bytesPerFrame, count * bytesPerFrame);
      frames -= count;
    }
    run.frames -= count;
    if (run.frames == 0) mRuns.pop_front();
  }
  return frames;
}
