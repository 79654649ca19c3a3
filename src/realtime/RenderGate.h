#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "Sonorix/SonorixBase.h"
#include "platform/threads/Thread.h"

/// Lets other threads change an object that is being rendered. Control threads take turns with it, and pause it for
/// the changes that a render must not meet. Renders take no lock.
class RenderGate {
 public:
  enum Entry {
    kOpen,    // render
    kPaused,  // be silent, and touch only what is published
    kBusy     // another thread is rendering
  };

  /// What a render does that finds the gate closed. Real-time threads never wait, others half a second at most. Only an
  /// object whose changes wait for no other object's renders may have them wait.
  enum Manners { kGoOn, kWaitForChange };

  /// One render. Further passes of the same thread inside it are part of it.
  class Pass {
   public:
    explicit Pass(RenderGate& gate, Manners manners = kGoOn) : mGate(gate) {
      if (!Begin()) {
        mEntry = gate.IsInsideRender() ? kOpen : kBusy;
      } else {
        mEntry = gate.mIsClosed ? MeetClosedGate(manners) : kOpen;
      }
    }
    ~Pass() {
      if (mIsOutermost) End();
    }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

    operator Entry() const { return mEntry; }

   private:
    friend class RenderGate;

    bool Begin() {
      UInt32 cycle = mGate.mCycle.load(std::memory_order_relaxed);
      if (cycle % 2 != 0 || !mGate.mCycle.compare_exchange_strong(cycle, cycle + 1)) return false;
      mIsOutermost = true;
      mOuter = std::exchange(sInnermost, this);
      mThreadRender = mOuter ? mOuter->mThreadRender : BeginThreadRender();
      mGate.mThreadRender.store(mThreadRender, std::memory_order_release);
      return true;
    }
    void End() {
      mIsOutermost = false;
      sInnermost = mOuter;
      if (!mOuter) sPlace->store(0, std::memory_order_release);
      mGate.mCycle.store(mGate.mCycle.load(std::memory_order_relaxed) + 1, std::memory_order_release);
      // From here on the gate may be gone: its owner may have waited for just this.
      if (sSleepers.load(std::memory_order_relaxed) != 0) WakeSleepers();
    }
    Entry MeetClosedGate(Manners manners);

    RenderGate& mGate;
    Entry mEntry;
    bool mIsOutermost = false;
    Pass* mOuter = nullptr;
    UInt64 mThreadRender = 0;
  };

  /// How long a thread waits for its turn and for the render to end. Half a second is long enough for every change
  /// and every render; but a render may itself be waiting, in an application's callback, for a lock that the thread
  /// holds. Then kUnitError_CannotDoInCurrentContext is thrown. A render can spare a moment: some microseconds.
  enum Patience { kAMoment, kHalfASecond, kForEver };

  /// While it lives, other control threads leave the object alone. Renders go on. A thread that has the turn already
  /// needs no further one. Nor does one that is inside the object's render, unless it changes what others read in their
  /// turns: then it tries for a moment.
  class Turn {
   public:
    explicit Turn(RenderGate& gate, Patience patience = kHalfASecond);
    /// Does not throw: HasIt tells.
    Turn(RenderGate& gate, Patience patience, std::nothrow_t);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool HasIt() const { return mHasIt; }

   private:
    RenderGate& mGate;
    bool mIsOutermost = false;
    bool mHasIt = true;
  };

  /// While it lives, others may have the turn of this thread, which waits for what they do.
  class Break {
   public:
    explicit Break(RenderGate& gate) : mGate(gate), mHadTurn(gate.IsMyTurn()) {
      if (mHadTurn) gate.EndTurn();
    }
    ~Break() {
      if (mHadTurn) mGate.BeginTurn(kForEver);
    }
    Break(const Break&) = delete;
    Break& operator=(const Break&) = delete;

   private:
    RenderGate& mGate;
    const bool mHadTurn;
  };

  /// A turn during which no render touches the object, either. Made inside the object's render it only keeps other
  /// threads away, and with kForEver not even them.
  class Pause {
   public:
    explicit Pause(RenderGate& gate, Patience patience = kHalfASecond);
    ~Pause();
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    const Turn mTurn;
    RenderGate& mGate;
    bool mIsOutermost = false;
  };

  /// Whether this thread is rendering the object.
  bool IsInsideRender() const;
  /// Whether this thread is rendering anything.
  static bool IsInsideAnyRender() { return sInnermost != nullptr; }
  bool IsMyTurn() const { return mTurn.load(std::memory_order_relaxed) == CurrentThread(); }

  // Both calls return at once inside the render that they wait for, and after half a second in any case.

  /// Returns when the render in progress has ended: what was exchanged before the call is no longer in use.
  void WaitForRender() const { WaitForRender(kHalfASecond); }
  /// Returns when whoever had this object rendered has ended its own render, too: until then it may be at work on the
  /// object's buffers.
  void WaitForPuller() const;
  /// Frees something that new renders no longer find, as soon as none is left that may have found it.
  void Retire(std::shared_ptr<const void> piece);

 private:
  bool WaitForRender(Patience patience) const;
  void Open();
  bool BeginTurn(Patience patience);
  void EndTurn();

  /// Numbers a render that is not inside another one: the thread, then its renders. The number stands in a place of its
  /// own until the render ends.
  static UInt64 BeginThreadRender() {
    const UInt64 render = CurrentThread() << 32 | ++sRenders;
    UInt64 free = 0;
    if (!sPlace || !sPlace->compare_exchange_strong(free, render)) sPlace = TakePlace(render);
    return render;
  }
  struct Places;
  static Places sPlaces;
  static std::atomic<UInt64>* TakePlace(UInt64 render);
  static const std::atomic<UInt64>* FindPlace(UInt64 render);

  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local Pass* sInnermost = nullptr;
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local UInt32 sRenders = 0;
  /// Of the thread's render, or that of its last one.
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local std::atomic<UInt64>* sPlace = nullptr;

  // All threads that wait for any gate sleep in one place, which outlives the gates.
  static inline constinit std::atomic<UInt32> sSleepers{0};
  static void WakeSleepers();
  static UInt64 EndOf(Patience patience);
  template <class Condition>
  static bool SleepUntil(Condition&& isTrue, UInt64 end);

  std::atomic<UInt32> mCycle{0};         // odd during a render
  std::atomic<bool> mIsClosed{false};    // by the thread whose turn it is
  std::atomic<UInt64> mThreadRender{0};  // in which this object was rendered last

  std::atomic<ThreadID> mTurn{0};      // whose it is
  std::atomic<ThreadID> mLastTurn{0};  // whose it was
  std::atomic<UInt32> mWaiting{0};     // threads, for their turn

  struct Retired {
    UInt32 cycle;
    std::shared_ptr<const void> piece;
  };
  std::mutex mRetiredLock;
  std::vector<Retired> mRetired;
};

/// An immutable value, or none, that renders read while other threads exchange it for a new one.
template <class T>
class Published {
 public:
  bool IsSet() const { return mForRender != nullptr; }

  /// For renders only, and until the pass ends.
  const T* ForRender() const { return mForRender; }

  std::shared_ptr<const T> Get() const {
    const std::lock_guard lock(mLock);
    return mValue;
  }

  /// The same without a lock inside a render.
  std::shared_ptr<const T> Get(const RenderGate& gate) const {
    return gate.IsInsideRender() ? std::shared_ptr<const T>(std::shared_ptr<const T>(), mForRender) : Get();
  }

  void Set(RenderGate& gate, std::shared_ptr<const T> value) {
    {
      const std::lock_guard lock(mLock);
      Exchange(value);
    }
    gate.Retire(std::move(value));
  }

  /// Publishes a copy that the function has changed.
  template <class Function>
  void Edit(RenderGate& gate, Function&& change) {
    std::shared_ptr<const T> value;
    {
      const std::lock_guard lock(mLock);
      auto copy = mValue ? std::make_shared<T>(*mValue) : std::make_shared<T>();
      change(*copy);
      value = std::move(copy);
      Exchange(value);
    }
    gate.Retire(std::move(value));
  }

 private:
  void Exchange(std::shared_ptr<const T>& value) {
    mForRender = value.get();
    mValue.swap(value);
  }

  mutable std::mutex mLock;
  std::shared_ptr<const T> mValue;
  std::atomic<const T*> mForRender{nullptr};
};
