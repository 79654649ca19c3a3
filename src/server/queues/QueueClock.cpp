#include "server/queues/QueueClock.h"

#include <algorithm>
#include <utility>

#include "utility/Status.h"

namespace {

constexpr size_t kMostTimelines = 4096;

}  // namespace

void QueueClock::BeginCycle(SInt64 nodeSampleTime, UInt32 frames) {
  const SInt64 expected = mNextCycle.load(std::memory_order_relaxed);
  if (expected != kNoSampleTime && expected != nodeSampleTime) ++mGaps;
  mLastCycle = nodeSampleTime;
  mNextCycle = nodeSampleTime + frames;
}

void QueueClock::Restart() {
  mAnchor = kNoSampleTime;
  ForgetCycles();
}

UInt32 QueueClock::CreateTimeline() {
  auto place = std::find_if(mTimelines.begin(), mTimelines.end(), [](const Timeline& one) { return one.isFree; });
  if (place == mTimelines.end()) {
    if (mTimelines.size() >= kMostTimelines) Throw(kMemoryFullError);
    place = mTimelines.insert(place, Timeline{});
  }
  *place = {false, mGaps};
  return static_cast<UInt32>(place - mTimelines.begin()) + 1;
}

void QueueClock::DisposeTimeline(UInt32 timeline) { Find(timeline).isFree = true; }

bool QueueClock::TakeDiscontinuity(UInt32 timeline) {
  UInt32& seen = Find(timeline).seenGaps;
  const UInt32 gaps = mGaps;
  return std::exchange(seen, gaps) != gaps;
}

QueueClock::Timeline& QueueClock::Find(UInt32 timeline) {
  if (timeline == 0 || timeline > mTimelines.size()) Throw(kParameterError);
  return mTimelines[timeline - 1];
}
