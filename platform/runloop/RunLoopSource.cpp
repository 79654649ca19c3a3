#include "platform/runloop/RunLoopSource.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "platform/runloop/RunLoop.h"
#include "platform/threads/HostClock.h"

namespace {

bool IsSame(const std::weak_ptr<RunLoop>& left, const std::weak_ptr<RunLoop>& right) {
  return !left.owner_before(right) && !right.owner_before(left);
}

uint64_t HostTimeOfDate(double date) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  const double untilDate = date - static_cast<double>(now.tv_sec) - static_cast<double>(now.tv_nsec) * 1e-9;
  return HostTimeAfter(NanosecondsOf(untilDate));
}

}  // namespace

/// Marks the source as being served by this thread.
class RunLoopSource::Serving {
 public:
  explicit Serving(RunLoopSource& source) : mSource(source) {
    const std::lock_guard lock(source.mMutex);
    mMay = source.mValid;
    if (mMay) source.mServing.push_back(CurrentThread());
  }
  ~Serving() {
    if (!mMay) return;
    const std::lock_guard lock(mSource.mMutex);
    auto& serving = mSource.mServing;
    serving.erase(std::find(serving.begin(), serving.end(), CurrentThread()));
    mSource.mServed.notify_all();
  }
  explicit operator bool() const { return mMay; }

 private:
  RunLoopSource& mSource;
  bool mMay;
};

bool RunLoopSource::ServeOneIfValid() {
  const Serving serving(*this);
  return serving && ServeOne();
}

bool RunLoopSource::IsServedElsewhere() const {
  return std::any_of(mServing.begin(), mServing.end(), [](ThreadID thread) { return thread != CurrentThread(); });
}

void RunLoopSource::Invalidate() {
  std::vector<std::weak_ptr<RunLoop>> loops;
  {
    const std::lock_guard lock(mMutex);
    mValid = false;
    loops.swap(mLoops);
  }
  for (const auto& joined : loops) {
    if (const auto loop = joined.lock()) loop->RemoveFromAllModes(*this);
  }
  std::unique_lock lock(mMutex);
  mServed.wait(lock, [this] { return !IsServedElsewhere(); });
}

bool RunLoopSource::IsValid() const {
  const std::lock_guard lock(mMutex);
  return mValid;
}

bool RunLoopSource::Join(const std::weak_ptr<RunLoop>& loop) {
  const std::lock_guard lock(mMutex);
  if (mValid && std::none_of(mLoops.begin(), mLoops.end(), [&](const auto& joined) { return IsSame(joined, loop); })) {
    mLoops.push_back(loop);
  }
  return mValid;
}

void RunLoopSource::Leave(const std::weak_ptr<RunLoop>& loop) {
  const std::lock_guard lock(mMutex);
  std::erase_if(mLoops, [&](const auto& joined) { return joined.expired() || IsSame(joined, loop); });
}

void RunLoopSource::WakeLoops() {
  for (size_t i = 0;; ++i) {
    std::shared_ptr<RunLoop> loop;  // let go of without the lock
    {
      const std::lock_guard lock(mMutex);
      if (i >= mLoops.size()) return;
      loop = mLoops[i].lock();
    }
    if (loop) loop->WakeUp();
  }
}

RunLoopTimer::RunLoopTimer(double fireDate, double interval, std::function<void()> fire)
    : RunLoopSource(Kind::kTimer),
      mInterval(NanosecondsOf(interval)),
      mFire(std::move(fire)),
      mFireTime(HostTimeOfDate(fireDate)) {}

void RunLoopTimer::SetNextFireDate(double fireDate) {
  mFireTime = HostTimeOfDate(fireDate);
  WakeLoops();
}

bool RunLoopTimer::ServeOne() {
  uint64_t due = mFireTime;
  const uint64_t now = mach_absolute_time();
  if (due > now) return false;
  // Intervals that were missed are left out.
  const uint64_t next = mInterval ? due + ((now - due) / mInterval + 1) * mInterval : UINT64_MAX;
  if (!mFireTime.compare_exchange_strong(due, next)) return false;
  mFire();
  return true;
}
