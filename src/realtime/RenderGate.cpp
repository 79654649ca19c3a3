#include "realtime/RenderGate.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "Sonorix/AudioUnit.h"
#include "platform/threads/HostClock.h"
#include "utility/Status.h"

// Renders in progress

/// None is ever freed: others may look at any of them at any time.
struct RenderGate::Places {
  struct alignas(64) Place {
    std::atomic<UInt64> render{0};
  };
  Place places[256];
  std::atomic<Places*> more{nullptr};
};
constinit RenderGate::Places RenderGate::sPlaces;

/// Takes memory only when more threads than ever before render at the same time. Without any left it waits for a place.
std::atomic<UInt64>* RenderGate::TakePlace(UInt64 render) {
  for (Places* places = &sPlaces;;) {
    for (auto& place : places->places) {
      UInt64 free = 0;
      if (place.render == 0 && place.render.compare_exchange_strong(free, render)) return &place.render;
    }
    Places* more = places->more;
    if (!more) {
      std::unique_ptr<Places> added(new (std::nothrow) Places);
      if (added && places->more.compare_exchange_strong(more, added.get())) more = added.release();
    }
    places = more ? more : &sPlaces;
  }
}

/// Null when the render is over.
const std::atomic<UInt64>* RenderGate::FindPlace(UInt64 render) {
  for (const Places* places = &sPlaces; places; places = places->more) {
    for (const auto& place : places->places) {
      if (place.render == render) return &place.render;
    }
  }
  return nullptr;
}

// Sleeping and waking

static constinit std::atomic<UInt32> sWakeups{0};

void RenderGate::WakeSleepers() {
  ++sWakeups;
  syscall(SYS_futex, &sWakeups, FUTEX_WAKE_PRIVATE, INT32_MAX, nullptr, nullptr, 0);
}

UInt64 RenderGate::EndOf(Patience patience) {
  if (patience == kForEver) return UINT64_MAX;
  return HostTimeAfter(patience == kAMoment ? 5'000 : NanosecondsOf(0.5));
}

/// Returns whether it came true before the host time.
template <class Condition>
bool RenderGate::SleepUntil(Condition&& isTrue, UInt64 end) {
  if (isTrue()) return true;
  ++sSleepers;
  // Most changes and many renders are over before a thread has fallen asleep and is awake again. Besides, the end of a
  // render spares itself the fence with which it would see everybody who has only just come.
  const UInt64 bedtime = HostTimeAfter(5'000);
  constexpr timespec kNap{0, 1'000'000};  // should a render have missed this thread all the same
  bool isInTime = true;
  while (isInTime) {
    const UInt32 wakeups = sWakeups;
    if (isTrue()) break;
    const UInt64 now = mach_absolute_time();
    isInTime = now < end;
    if (isInTime && now >= bedtime) {
      syscall(SYS_futex, &sWakeups, FUTEX_WAIT_PRIVATE, wakeups, &kNap, nullptr, 0);
    }
  }
  --sSleepers;
  return isInTime;
}

// Renders

RenderGate::Entry RenderGate::Pass::MeetClosedGate(Manners manners) {
  bool mayWait = manners == kWaitForChange && !mGate.IsMyTurn() && !IsRealTimeThread();
  const UInt64 end = EndOf(kHalfASecond);
  while (mGate.mIsClosed) {
    if (!mayWait) return kPaused;
    End();
    mayWait = SleepUntil([&] { return !mGate.mIsClosed; }, end);
    if (!Begin()) return kBusy;
  }
  return kOpen;
}

bool RenderGate::IsInsideRender() const {
  for (const Pass* pass = sInnermost; pass; pass = pass->mOuter) {
    if (&pass->mGate == this) return true;
  }
  return false;
}

// Control threads

RenderGate::Turn::Turn(RenderGate& gate, Patience patience, std::nothrow_t) : mGate(gate) {
  if (gate.IsMyTurn() || (patience != kAMoment && gate.IsInsideRender())) return;
  mHasIt = mIsOutermost = gate.BeginTurn(patience);
}

RenderGate::Turn::Turn(RenderGate& gate, Patience patience) : Turn(gate, patience, std::nothrow) {
  if (!mHasIt) Throw(kUnitError_CannotDoInCurrentContext);
}

RenderGate::Turn::~Turn() {
  if (mIsOutermost) mGate.EndTurn();
}

/// False when others kept it for too long.
bool RenderGate::BeginTurn(Patience patience) {
  const ThreadID thread = CurrentThread();
  const auto take = [&] {
    ThreadID nobody = 0;
    return mTurn.compare_exchange_strong(nobody, thread);
  };
  if (mWaiting == 0 && take()) return true;
  ++mWaiting;
  // Whoever had the last turn lets the others go first.
  const bool hasIt = SleepUntil([&] { return (mLastTurn != thread || mWaiting == 1) && take(); }, EndOf(patience));
  --mWaiting;
  return hasIt;
}

void RenderGate::EndTurn() {
  mLastTurn.store(CurrentThread(), std::memory_order_relaxed);
  mTurn = 0;
  if (sSleepers != 0) WakeSleepers();
}

RenderGate::Pause::Pause(RenderGate& gate, Patience patience)
    : mTurn(gate, patience == kHalfASecond && gate.IsInsideRender() ? kAMoment : patience), mGate(gate) {
  if (gate.mIsClosed || gate.IsInsideRender()) return;
  gate.mIsClosed = true;
  mIsOutermost = true;
  if (gate.WaitForRender(patience)) return;
  gate.Open();
  Throw(kUnitError_CannotDoInCurrentContext);
}

RenderGate::Pause::~Pause() {
  if (mIsOutermost) mGate.Open();
}

void RenderGate::Open() {
  mIsClosed = false;
  if (sSleepers != 0) WakeSleepers();
}

bool RenderGate::WaitForRender(Patience patience) const {
  const UInt32 cycle = mCycle;
  if (cycle % 2 == 0 || IsInsideRender()) return true;
  return SleepUntil([&] { return mCycle != cycle; }, EndOf(patience));
}

void RenderGate::WaitForPuller() const {
  const UInt64 render = mThreadRender;
  if (render == 0 || render >> 32 == CurrentThread()) return;
  const auto* const place = FindPlace(render);
  if (place) SleepUntil([&] { return *place != render; }, EndOf(kHalfASecond));
}

void RenderGate::Retire(std::shared_ptr<const void> piece) {
  const std::lock_guard lock(mRetiredLock);
  const UInt32 cycle = mCycle;
  if (piece) mRetired.push_back({cycle, std::move(piece)});
  std::erase_if(mRetired, [cycle](const Retired& retired) { return retired.cycle % 2 == 0 || retired.cycle != cycle; });
}
