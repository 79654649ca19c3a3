/*
 * Walks through a sample at a changing speed and writes the frames read between its own. Start
 * picks memory or a stream, and Render then calls RenderPart until the output is full or the
 * sample ends. Each part covers frames that lie in one piece, and Read hands it to the loop for
 * its channels and moves mWalk on. Start must come before anything that uses mSample, and Stop
 * gives the stream back.
 */
#include "units/sampler/voice/Oscillator.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"

bool Oscillator::Start(const Held<const Sample>& sample, SampleStreams& streams, const SampleStream::Path& path) {
  mSample = sample;
  mPath = path;
  mWalk = {static_cast<Float64>(path.start), 1, 0};
  mStreams = &streams;
  mStream = nullptr;
  if (!sample->IsStreamed()) return true;
  // What a stream gives is counted from 0, wherever in the sample the path begins.
  mWalk.position = 0;
  mStream = streams.Start(sample, path);
  return mStream;
}

void Oscillator::Stop() {
  // The exchange leaves null behind, so a second Stop does not give the stream back twice.
  if (mStream) mStreams->Stop(*std::exchange(mStream, nullptr));
  mSample = {};
}

bool Oscillator::SetPath(const SampleStream::Path& path) {
  if (mStream) {
    if (!path.isLooping) mStream->LeaveLoop();
    return true;
  }
  mPath = path;
  // False when the position is already behind the new end, as there would be nothing to play.
  return mWalk.position < static_cast<Float64>(path.isLooping ? path.loopEnd + 1 : path.end);
}

void Oscillator::LeaveLoop() {
  mPath.isLooping = false;
  if (mStream) mStream->LeaveLoop();
}

UInt32 Oscillator::Render(UInt32 frames, Float64 increment, Float32* left, Float32* right) {
  // Spreads the change over all frames: from 1 to 1.5 in 100 frames, each step is 0.005 longer
  // than the one before.
  mWalk.slope = (increment - mWalk.increment) / frames;
  UInt32 done = 0;
  while (done < frames) {
    const UInt32 count = RenderPart(frames - done, left + done, right + done);
    if (count == 0) break;
    done += count;
  }
  // Sets the exact goal, free of the rounding that the parts add up.
  mWalk.increment = increment;
  return done;
}

/// Renders as far as the frames lie in one piece. Returns 0 at the end of the sample.
UInt32 Oscillator::RenderPart(UInt32 frames, Float32* left, Float32* right) {
  // The steps change evenly, so the longest is at one of the two ends.
  const Float64 fastest = std::max(mWalk.increment, mWalk.increment + frames * mWalk.slope);
  // How many positions surely lie before the end. From 10.5 to 12 at speed 1 these are ceil(1.5) =
  // 2, at 10.5 and 11.5. While the speed rises it may be too few, and Render asks again.
  const auto countTo = [&](Float64 end) {
    const Float64 count = std::ceil((end - mWalk.position) / fastest);
    return count < frames ? static_cast<UInt32>(std::max(count, 0.0)) : frames;
  };

  if (mStream) {
    const UInt64 first = SaturateTo<UInt64>(mWalk.position);
    constexpr UInt32 kSpare = 2;
    const Float64 window = static_cast<Float64>(first + SampleStream::kMostFrames - kSpare);
    const UInt32 count = countTo(std::min(window, static_cast<Float64>(mStream->Length())));
    if (count == 0) return 0;
    // From 100.5, 10 steps of 1.5 need 0.5 + 15, cut to 15, and 2 spare ones: 17 frames. The spare
    // ones cover the cut fraction and the neighbour behind the last position.
    const auto needed = static_cast<UInt32>(mWalk.position - first + count * fastest) + kSpare;
    Read(mStream->GetFrames(first, std::min(needed, SampleStream::kMostFrames)), first, count, left, right);
    return count;
  }

  const UInt32 channels = mSample->Channels();
  const Float32* const data = mSample->Frames().data();
  const auto frameAt = [&](UInt64 frame) { return data + frame * channels; };
  if (mPath.isLooping) {
    const auto loopLength = static_cast<Float64>(mPath.loopEnd + 1 - mPath.loopStart);
    const Float64 beyond = mWalk.position - static_cast<Float64>(mPath.loopEnd + 1);
    // A fast walk can pass the end by more than a whole loop, hence the remainder. In a loop from
    // 100 to 199, position 201.5 becomes 101.5.
    if (beyond >= 0) mWalk.position = static_cast<Float64>(mPath.loopStart) + std::fmod(beyond, loopLength);
    // Stops before loopEnd, whose right neighbour in memory is not the one that the loop needs.
    if (const UInt32 count = countTo(static_cast<Float64>(mPath.loopEnd))) {
      const UInt64 first = SaturateTo<UInt64>(mWalk.position);
      Read(frameAt(first), first, count, left, right);
      return count;
    }
    // Behind the loop's last frame comes its first one.
    Float32 seam[3 * 2];
    std::copy_n(frameAt(mPath.loopEnd), channels, seam);
    std::copy_n(frameAt(mPath.loopStart), 2 * channels, seam + channels);
    const UInt32 count = countTo(static_cast<Float64>(mPath.loopEnd + 1));
    Read(seam, mPath.loopEnd, count, left, right);
    return count;
  }
  const UInt32 count = countTo(static_cast<Float64>(mPath.end));
  // The last position may lie just before mPath.end, and then the frame at mPath.end is read as
  // its neighbour. It must be there in memory.
  const UInt64 first = SaturateTo<UInt64>(mWalk.position);
  if (count != 0) Read(frameAt(first), first, count, left, right);
  return count;
}

void Oscillator::Read(const Float32* frames, UInt64 first, UInt32 count, Float32* left, Float32* right) {
  SampleWalk walk = mWalk;
  // Counted from the first frame handed over, which keeps the numbers small enough for the loops'
  // 32 bit indices. mWalk itself goes on in the sample's own count.
  walk.position -= static_cast<Float64>(first);
  if (mSample->Channels() == 2) {
    SampleLoops::Get().readStereo(frames, walk, count, left, right);
  } else {
    SampleLoops::Get().readMono(frames, walk, count, left);
  }
  mWalk.Advance(count);
}
