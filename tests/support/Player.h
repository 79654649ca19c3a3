/*
 * A thread renders blocks of 64 frames in two channels without pause, so that a test can change
 * the unit meanwhile; the destructor sets a flag and joins.
 */
#pragma once

#include <atomic>
#include <thread>

#include "support/Units.h"

/// Renders a unit, as fast as it goes, until the end of its life.
class Player {
 public:
  explicit Player(AudioUnit unit)
      : mThread([this, unit] {
          ChannelSamples samples(2, 64);
          for (Float64 time = 0; !mStop; time += 64) {
            const AudioTimeStamp stamp = SampleTime(time);
            UInt32 flags = 0;
            const OSStatus status = AudioUnitRender(unit, &flags, &stamp, 0, 64, &samples.Prepare());
            // The unit may be uninitialized or unconnected at times, so these two errors are
            // accepted.
            EXPECT_TRUE(status == 0 || status == kUnitError_Uninitialized || status == kUnitError_NoConnection)
                << status;
            ++mRenders;
          }
        }) {}
  ~Player() {
    mStop = true;
    mThread.join();
  }
  void WaitForRender() const {
    // Returns once a render has finished after the call, though it may have begun before.
    for (const int before = mRenders; mRenders == before;) std::this_thread::yield();
  }

 private:
  std::atomic<bool> mStop{false};
  std::atomic<int> mRenders{0};
  // Declared last, because the thread starts at once and uses the two atomics above.
  std::thread mThread;
};
