/*
 * Checks that a stream delivers the right frames while most of its sample has to be read during
 * play. The frames of the test sample carry their own numbers, so what Play collects can be
 * compared with the list that FramesOf finds by plain stepping. Play retries until late frames
 * arrive, which keeps timing out of the comparison. The last test does the opposite and stops its
 * streams without waiting for them.
 */
#include "units/sampler/samples/SampleStream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "support/RealTime.h"

namespace {

/// A long sample whose frames are their own numbers, with the channel behind the point.
class Numbers final : public Sample {
 public:
  Numbers(UInt32 channels, UInt64 frames) : mMemory((kResident + kSpareFrames) * channels) {
    mFormat = {44100, HvStreamBasicDescription::kFloat32, channels, true};
    mFrameCount = frames;
    Fill(0, kResident, mMemory.data());
    mFrames = std::span(mMemory).first(kResident * channels);
  }

  // Counts the frames asked for, so that a test can tell whether the stream went back to the file
  // for frames it had already read.
  UInt32 Read(UInt64 first, UInt32 count, Float32* outFrames) const override {
    mFramesRead += count;
    Fill(first, count, outFrames);
    return count;
  }
  UInt64 FramesRead() const { return mFramesRead; }

  static constexpr UInt32 kResident = 1000;

 private:
  void Fill(UInt64 first, UInt32 count, Float32* outFrames) const {
    for (UInt32 i = 0; i < count * Channels(); ++i) {
      // The second channel of frame 69999 is 69999.25, which Float32 still holds exactly, so the
      // tests compare without a tolerance.
      outFrames[i] = static_cast<Float32>(first + i / Channels()) + 0.25f * static_cast<Float32>(i % Channels());
    }
  }

  std::vector<Float32> mMemory;
  mutable std::atomic<UInt64> mFramesRead{0};
};

/// Plays as a voice does, but waits for frames that are late. Gives the numbers of the frames.
std::vector<UInt64> Play(SampleStream& stream, UInt32 channels, UInt64 start, UInt64 count) {
  constexpr UInt32 kSlice = 700;
  std::vector<UInt64> played;
  for (UInt64 position = start; position < start + count; position += kSlice) {
    // Late frames come as zeros, so the last frame of a slice tells whether it has arrived. Past
    // the stream's length zeros are right, and waiting would use up the tries for nothing.
    const auto isThere = [&](const Float32* frames) {
      return frames[(kSlice - 1) * channels] != 0 || position + kSlice > stream.Length();
    };
    const Float32* frames;
    for (int tries = 0; tries < 20000; ++tries) {
      {
        // This scope ends before the sleep, so that it covers just the call a voice would make.
        const RealTime realTime;
        frames = stream.GetFrames(position, kSlice);
      }
      if (isThere(frames)) break;
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
    for (UInt32 i = 0; i < kSlice; ++i) {
      played.push_back(static_cast<UInt64>(frames[i * channels]));
      if (channels == 2 && frames[2 * i] != 0) {
        EXPECT_EQ(frames[2 * i + 1], frames[2 * i] + 0.25f);
      }
    }
  }
  // Whole slices overshoot: 100000 frames take 143 slices of 700, and the last 100 frames are cut
  // off.
  played.resize(count);
  return played;
}

/// The frames that a path goes over.
std::vector<UInt64> FramesOf(const SampleStream::Path& path, UInt64 count) {
  std::vector<UInt64> frames;
  for (UInt64 frame = path.start; frames.size() < count; ++frame) {
    frames.push_back(frame < path.end ? frame : 0);
    // The loop includes loopEnd. Going to one before loopStart lets the loop's own step land on
    // it: with 100 to 599, frame 599 is followed by 100.
    if (path.isLooping && frame == path.loopEnd) frame = path.loopStart - 1;
  }
  return frames;
}

TEST(SampleStream, FollowsItsPath) {
  const struct {
    const char* name;
    UInt32 channels;
    SampleStream::Path path;
    // The first 1000 frames are in memory, so playing 0 to 59999 may read 59000, and a loop that
    // ends at 14999 may read 14000.
    UInt64 read;  // frames of the file: no more than once, where there is room
  } cases[] = {
      {"to the end", 2, {0, 60'000}, 59'000},
      {"from the middle", 1, {30'000, 70'000}, 40'000},
      {"a loop that fits", 2, {10, 60'000, true, 5'000, 14'999}, 14'000},
      {"a short loop in memory", 2, {0, 60'000, true, 100, 599}, 500},
      {"a long loop", 2, {0, 60'000, true, 20'000, 49'999}, 1'000'000},
  };
  const Held<SampleStreams> streams = new SampleStreams;
  for (const auto& [name, channels, path, read] : cases) {
    SCOPED_TRACE(name);
    const Held<const Numbers> sample = new Numbers(channels, 70'000);
    SampleStream* const stream = streams->Start(sample, path);
    ASSERT_TRUE(stream);
    const UInt64 count = 100'000;
    const std::vector<UInt64> played = Play(*stream, channels, 0, count), wanted = FramesOf(path, count);
    const auto [wrong, right] = std::ranges::mismatch(played, wanted);
    EXPECT_EQ(wrong, played.end()) << "frame " << *wrong << " in place of " << *right << " at "
                                   << wrong - played.begin();
    EXPECT_LE(sample->FramesRead(), read);
    streams->Stop(*stream);
  }
}

TEST(SampleStream, GoesOnBehindItsLoop) {
  const Held<SampleStreams> streams = new SampleStreams;
  const Held<const Sample> sample = new Numbers(1, 70'000);
  SampleStream* const stream = streams->Start(sample, {0, 50'000, true, 2'000, 2'999});
  Play(*stream, 1, 0, 7'000);
  stream->LeaveLoop();
  const std::vector<UInt64> rest = Play(*stream, 1, 7'000, 100'000);
  const auto wayOut = std::ranges::find(rest, 3'000);
  ASSERT_NE(wayOut, rest.end());
  EXPECT_EQ(*(wayOut - 1), 2'999u);
  EXPECT_LT(wayOut - rest.begin(), 42'000);  // what was read ahead
  // Frame 3000 plus 46999 is 49999, the last of the path, and silence follows. With the way out
  // before 42000, these indexes stay below 89000 of the 100000 frames played.
  EXPECT_EQ(wayOut[46'999], 49'999u);
  EXPECT_EQ(wayOut[47'000], 0u);
  EXPECT_EQ(stream->Length(), 7'000u + (wayOut - rest.begin()) + 47'000);
}

TEST(SampleStreamThreads, VoicesComeAndGo) {
  Held<SampleStreams> streams = new SampleStreams;
  for (int round = 0; round < 40; ++round) {
    std::vector<SampleStream*> playing;
    const Held<const Sample> sample = new Numbers(1, 70'000);
    // The starts go from 0 to 29000, so position 20000 lies before the end of each path.
    for (UInt64 i = 0; i < 30; ++i) playing.push_back(streams->Start(sample, {i * 1000, 70'000}));
    for (SampleStream* stream : playing) {
      if (!stream) continue;  // the disk is slow
      stream->GetFrames(0, 100);
      stream->GetFrames(20'000, 100);
      streams->Stop(*stream);
    }
  }
  streams = {};  // while some still read
}

}  // namespace
