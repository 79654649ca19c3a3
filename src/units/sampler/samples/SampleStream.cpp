/*
 * Plays samples of which only the beginning may be in memory, by keeping a short stretch ahead of
 * each voice in a ring. GetFrames publishes its position in mRead, asks LoadMore for a load and
 * returns resident frames, ring frames or a copy pieced together from both. Load runs on a
 * dispatch queue, fills the ring from mLoaded up to mRead plus the capacity and moves mLoaded on
 * after each part is written. mState allows one load at a time and settles whether Stop or the
 * ending load frees the stream.
 */
#include "units/sampler/samples/SampleStream.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/threads/Thread.h"

SampleStream::SampleStream() : WorkItem{[](WorkItem* item) { static_cast<SampleStream*>(item)->Load(); }} {}

void SampleStream::Start(const Held<const Sample>& sample, const Path& path) {
  mSample = sample;
  mChannels = sample->Channels();
  mCapacity = SampleStreams::kRingSamples / mChannels;
  mPath = path;
  mPath.end = std::clamp<UInt64>(path.end, 1, sample->FrameCount());
  mPath.start = std::min(path.start, mPath.end);
  mPath.loopEnd = std::min(path.loopEnd, mPath.end - 1);
  // A start behind the loop's last frame would give the first round a negative length, so such a
  // path plays without a loop.
  mPath.isLooping = path.isLooping && path.loopStart < mPath.loopEnd && mPath.start <= mPath.loopEnd;

  const UInt64 firstRoundEnd = mPath.isLooping ? mPath.loopEnd + 1 : mPath.end;
  mFirstRoundEnd = firstRoundEnd - mPath.start;
  const UInt64 resident = std::min(sample->ResidentFrames(), firstRoundEnd);
  // With start 100, loopEnd 999 and 600 resident frames, the first round is 900 positions long and
  // positions 0 to 499 come from memory; the ring takes over at 500.
  mFirstInRing = resident - std::min(resident, mPath.start);
  mWayOut = kEndless;
  mWantsToLeave = false;
  mRead = 0;
  mLoaded = mLoadedFrom = mFirstInRing;
  mLength = mPath.isLooping ? kEndless : mFirstRoundEnd;
  mState = kIdle;
  LoadMore();
}

/// A load in progress frees the stream when it ends.
void SampleStream::Stop() {
  State loading = kLoading;
  if (mState.compare_exchange_strong(loading, kStoppedWhileLoading)) return;
  mSample = {};
  mState = kFree;
}

const Float32* SampleStream::GetFrames(UInt64 position, UInt32 count) {
  // Lets the loader overwrite the frames before this position, and must come before LoadMore,
  // which measures from mRead.
  mRead = position;
  const UInt64 end = position + count;
  LoadMore();
  if (mLoaded < std::min(end, mLength.load()) && !IsRealTimeThread()) WaitFor(end);
  const UInt64 loaded = mLoaded;

  const Float32* const resident = mSample->Frames().data() + mPath.start * mChannels;
  if (end <= mFirstInRing) return resident + position * mChannels;
  const UInt64 inRing = position % mCapacity;
  if (position >= mFirstInRing && end <= loaded && inRing + count <= mCapacity) return mRing + inRing * mChannels;

  // In a stereo ring of 20000 frames, 200 frames from remainder 19900 on lie in two pieces of 100,
  // which are joined here. The unit's streams share this one buffer.
  Float32* const copy = mStreams->mCopy.data();
  Float32* next = copy;
  const auto take = [&](const Float32* frames, UInt64 number) {
    next = std::copy_n(frames, number * mChannels, next);
    position += number;
  };
  if (position < mFirstInRing) take(resident + position * mChannels, mFirstInRing - position);
  while (position < std::min(end, loaded)) {
    const UInt64 from = position % mCapacity;
    take(mRing + from * mChannels, std::min(std::min(end, loaded) - position, mCapacity - from));
  }
  std::fill(next, copy + count * mChannels, 0.0f);
  return copy;
}

/// For renders that nobody hears live: half a second at most.
void SampleStream::WaitFor(UInt64 end) {
  for (int tries = 0; tries < 500 && mLoaded < std::min(end, mLength.load()); ++tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    LoadMore();
  }
}

/// Keeps at least half of the ring filled.
void SampleStream::LoadMore() {
  const UInt64 loaded = mLoaded;
  if (loaded >= std::min(mRead + mCapacity / 2, mLength.load())) return;
  State idle = kIdle;
  if (!mState.compare_exchange_strong(idle, kLoading)) return;
  mKeeper = mStreams;
  dispatch_get_global_queue(DispatchPriority::kHigh)->Push(this);
}

void SampleStream::Load() {
  // Moved out before the state changes, since the next LoadMore may set mKeeper as soon as the
  // stream is kIdle.
  const Held<SampleStreams> keeper = std::move(mKeeper);  // the unit may be gone when this ends
  constexpr UInt64 kAtOnce = 4096;
  while (mState == kLoading) {
    const UInt64 read = mRead;
    if (read > mLoaded) mLoaded = mLoadedFrom = read;  // what comes too late is left out
    const UInt64 position = mLoaded;
    if (mWantsToLeave && mWayOut == kEndless && mPath.isLooping) FindWayOut(position);
    // A position shares its place with the one a capacity earlier, so stopping at read plus the
    // capacity spares the frames that may be in use.
    const UInt64 end = std::min(read + mCapacity, mLength.load());
    if (position >= end) break;
    const UInt64 count = std::min({end - position, mCapacity - position % mCapacity, kAtOnce});
    LoadPart(position, static_cast<UInt32>(count));
    mLoaded = position + count;
  }
  State loading = kLoading;
  if (mState.compare_exchange_strong(loading, kIdle)) return;
  mSample = {};
  mState = kFree;
}

void SampleStream::LoadPart(UInt64 position, UInt32 count) {
  const UInt64 loopLength = mPath.loopEnd + 1 - mPath.loopStart;
  while (count != 0) {
    Float32* const to = mRing + position % mCapacity * mChannels;
    const UInt64 frame = FrameAt(position);
    const bool isInLoop = mPath.isLooping && position < mWayOut;
    UInt64 part = std::min<UInt64>(count, (isInLoop ? mPath.loopEnd + 1 : mPath.end) - frame);
    // A loop that fits into the ring is there from its last round, unless this part would overwrite it.
    const bool isInRing =
        isInLoop && position >= std::max(mFirstRoundEnd, mLoadedFrom + loopLength) && loopLength + part <= mCapacity;
    // One loop length back lies the same frame. For a loop of 1000 frames, position 5000 copies
    // from 4000, provided that 4000 is not before mLoadedFrom.
    if (isInRing) {
      const UInt64 from = (position - loopLength) % mCapacity;
      part = std::min(part, mCapacity - from);
      std::copy_n(mRing + from * mChannels, part * mChannels, to);
    } else {
      const UInt32 found = mSample->Read(frame, static_cast<UInt32>(part), to);
      std::fill(to + found * mChannels, to + part * mChannels, 0.0f);
    }
    position += part;
    count -= static_cast<UInt32>(part);
  }
}

void SampleStream::FindWayOut(UInt64 position) {
  const UInt64 loopLength = mPath.loopEnd + 1 - mPath.loopStart;
  // Rounds up to the next loop boundary: with mFirstRoundEnd 900, a loop of 500 and position 1500,
  // two rounds give a way out at 1900.
  const UInt64 rounds = position <= mFirstRoundEnd ? 0 : (position - mFirstRoundEnd + loopLength - 1) / loopLength;
  mWayOut = mFirstRoundEnd + rounds * loopLength;
  mLength = mWayOut + mPath.end - (mPath.loopEnd + 1);
}

/// The frame of the sample that is played there.
UInt64 SampleStream::FrameAt(UInt64 position) const {
  if (position < mFirstRoundEnd) return mPath.start + position;
  if (position >= mWayOut) return mPath.loopEnd + 1 + (position - mWayOut);
  return mPath.loopStart + (position - mFirstRoundEnd) % (mPath.loopEnd + 1 - mPath.loopStart);
}

SampleStreams::SampleStreams()
    : mStreams(new SampleStream[kStreams]),
      mRings(std::make_unique_for_overwrite<Float32[]>(size_t{kStreams} * kRingSamples)) {
  for (UInt32 i = 0; i < kStreams; ++i) {
    mStreams[i].mStreams = this;
    mStreams[i].mRing = &mRings[size_t{i} * kRingSamples];
  }
}

SampleStream* SampleStreams::Start(const Held<const Sample>& sample, const SampleStream::Path& path) {
  // Finding and starting are separate steps, so two threads must not start streams of one unit at
  // once.
  const std::span streams(mStreams.get(), kStreams);
  const auto free =
      std::ranges::find_if(streams, [](const SampleStream& stream) { return stream.mState == SampleStream::kFree; });
  if (free == streams.end()) return nullptr;
  free->Start(sample, path);
  return &*free;
}
