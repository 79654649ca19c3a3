#pragma once

#include <atomic>
#include <vector>

#include "server/engine/AQIONodeClient.h"
#include "server/queues/QueueTime.h"

/// Where a queue stands in the time of its node. The I/O thread moves it on, any thread looks.
class QueueClock {
 public:
  // The I/O thread's part.
  /// The queue begins to give or take these frames.
  void BeginCycle(SInt64 nodeSampleTime, UInt32 frames);
  /// The node's sample time at which queue time is 0.
  void SetAnchor(SInt64 nodeSampleTime) { mAnchor = nodeSampleTime; }

  /// No cycle is known any more.
  void Restart();
  void ForgetCycles() { mLastCycle = mNextCycle = kNoSampleTime; }

  // Each is kNoSampleTime before it is known.
  SInt64 Anchor() const { return mAnchor; }
  bool HasAnchor() const { return mAnchor != kNoSampleTime; }
  SInt64 LastCycle() const { return mLastCycle; }
  SInt64 NextCycle() const { return mNextCycle; }

  // Timelines tell whoever made one of the gaps since he asked last. With the queue's lock.
  UInt32 CreateTimeline();
  /// These throw -50 for a number that no timeline has.
  void DisposeTimeline(UInt32 timeline);
  bool TakeDiscontinuity(UInt32 timeline);

 private:
  struct Timeline {
    bool isFree;
    UInt32 seenGaps;
  };
  Timeline& Find(UInt32 timeline);

  std::atomic<SInt64> mAnchor{kNoSampleTime};
  std::atomic<SInt64> mLastCycle{kNoSampleTime};  // where the last cycle began
  std::atomic<SInt64> mNextCycle{kNoSampleTime};  // and where it ended
  std::atomic<UInt32> mGaps{0};
  std::vector<Timeline> mTimelines;
};
