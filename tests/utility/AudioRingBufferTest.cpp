/*
 * Checks a ring buffer that stores audio frames under their sample times. Frames carry their own
 * time as their value, so a fetch shows at once whether it returned the right ones. Store adds a
 * range, GetTimeBounds tells what is held, and Fetch answers with an error code when the range
 * asked for is not all there. The last test runs one writer against two readers.
 */
#include "utility/AudioRingBuffer.h"

#include <gtest/gtest.h>

#include <new>
#include <numeric>
#include <thread>
#include <vector>

#include "utility/HvBufferList.h"

namespace {

/// Two channels of frames that say their own sample time, the second one negated.
struct Frames {
  std::vector<SInt32> left, right;
  BufferListStorage list{2};

  explicit Frames(UInt32 frames, SInt64 start = 0) : left(frames), right(frames) {
    std::iota(left.begin(), left.end(), static_cast<SInt32>(start));
    for (UInt32 i = 0; i < frames; ++i) right[i] = -left[i];
    // The list only points into the vectors, so these must keep their size while it is in use.
    list[0].data = left.data();
    list[1].data = right.data();
  }
};

AudioRingBufferError Store(AudioRingBuffer& ring, SInt64 start, UInt32 frames) {
  // The temporary Frames lives until the whole expression ends, so its samples outlast the call.
  return ring.Store(Frames(frames, start).list.List(), frames, start);
}

TEST(AudioRingBuffer, AnswersHowARangeLiesToTheStoredFrames) {
  AudioRingBuffer ring;
  ring.Allocate(2, 4, 1000);
  EXPECT_EQ(ring.Capacity(), 1024u);
  ASSERT_EQ(Store(ring, 0, 1000), 0);
  // The stored frames are 0 to 999. Negative results mean the range starts too early, 1 that it
  // runs past the end, 2 that it lies wholly after it. The last case would overflow if start and
  // length were simply added.
  const struct {
    SInt64 start;
    UInt32 frames;
    int result;
  } cases[] = {{0, 1000, 0},  {990, 0, 0},  {995, 10, 1},  {1005, 10, 2},
               {-20, 10, -2}, {-5, 10, -1}, {-5, 2000, 3}, {INT64_MAX - 5, 10, 2}};
  Frames fetched(2000);
  for (const auto& test : cases) {
    EXPECT_EQ(ring.Fetch(fetched.list.List(), test.frames, test.start), test.result) << test.start;
    if (test.result == 0) {
      EXPECT_EQ(fetched.list[1].dataByteSize, 4 * test.frames);
    }
  }
}

TEST(AudioRingBuffer, HoldsTheLatestFramesWithSilenceInGaps) {
  AudioRingBuffer ring;
  ring.Allocate(2, 4, 1024);
  EXPECT_EQ(Store(ring, 0, 1025), kRingBuffer_TooMuch);
  EXPECT_EQ(Store(ring, 1, 1024), 0);
  EXPECT_EQ(Store(ring, 1100, 500), 0);  // wraps, with the gap

  SInt64 start, end;
  ASSERT_EQ(ring.GetTimeBounds(start, end), 0);
  // The second store ends at 1100 + 500 = 1600, and a capacity of 1024 leaves 576 as the oldest
  // time.
  EXPECT_EQ(start, 1600 - 1024);
  EXPECT_EQ(end, 1600);
  Frames fetched(1024);
  ASSERT_EQ(ring.Fetch(fetched.list.List(), 1024, start), 0);
  for (SInt32 i = 0; i < 1024; ++i) {
    const SInt32 time = static_cast<SInt32>(start) + i;
    const SInt32 expected = time >= 1025 && time < 1100 ? 0 : time;
    ASSERT_EQ(fetched.left[i], expected);
    ASSERT_EQ(fetched.right[i], -expected);
  }

  // Going back drops what was stored.
  EXPECT_EQ(Store(ring, 700, 10), 0);
  EXPECT_EQ(ring.CheckTimeBounds(700, 710), 0);
  EXPECT_EQ(ring.CheckTimeBounds(699, 710), kRingBuffer_StartsBefore);
}

TEST(AudioRingBuffer, RefusesWhatNoMemoryHolds) {
  AudioRingBuffer ring;
  // The product of the three numbers is 2^90, which does not fit in 64 bits, so the size must not
  // be allowed to wrap to something small.
  EXPECT_THROW(ring.Allocate(1 << 30, 1 << 30, 1 << 30), std::bad_alloc);
  EXPECT_EQ(ring.Capacity(), 0u);
  EXPECT_EQ(Store(ring, 0, 1), kRingBuffer_TooMuch);
}

TEST(AudioRingBufferThreads, ReadersNeverTakeOverwrittenFramesForValid) {
  AudioRingBuffer ring;
  ring.Allocate(2, 4, 256);
  std::atomic<bool> done = false;
  std::vector<std::thread> readers;
  std::atomic<int> fetches = 0;
  for (int i = 0; i < 2; ++i) {
    readers.emplace_back([&] {
      Frames fetched(64);
      while (!done) {
        SInt64 start, end;
        if (ring.GetTimeBounds(start, end) != 0 || end - start < 64) continue;
        // The two bounds must belong together: a start from before a store with an end from after
        // it could span more than the capacity.
        ASSERT_LE(end - start, 256);
        // The writer may overwrite these frames after the bounds were read. Fetch then has to
        // report an error, and the reader simply tries again.
        if (ring.Fetch(fetched.list.List(), 64, start) != 0) continue;
        ++fetches;
        for (SInt32 frame = 0; frame < 64; ++frame) ASSERT_EQ(fetched.left[frame], start + frame);
      }
    });
  }
  for (SInt64 time = 0; time < 400'000 || fetches < 100; time += 50) ASSERT_EQ(Store(ring, time, 50), 0);
  done = true;
  for (auto& reader : readers) reader.join();
}

}  // namespace
