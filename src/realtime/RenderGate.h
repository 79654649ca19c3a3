#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "Sonorix/SonorixBase.h"
#include "platform/threads/Thread.h"

/// Lets other threads change an object that is being rendered. Renders never wait; the changing threads do.
class RenderGate {
 public:
  enum Entry {
    kOpen,    // render
    kPaused,  // be silent and touch nothing of the object
    kBusy     // another thread is rendering
  };

  /// One render. Further passes of the same thread inside it are part of it.
  class Pass {
   public:
    explicit Pass(RenderGate& gate) : mGate(gate) {
      UInt32 cycle = gate.mCycle.load(std::memory_order_relaxed);
      if (cycle % 2 == 0 && gate.mCycle.compare_exchange_strong(cycle, cycle + 1)) {
        mIsOutermost = true;
        mOuter = std::exchange(sInnermost, this);
        mThreadRender = mOuter ? mOuter->mThreadRender : BeginThreadRender();
        gate.mThreadRender.store(mThreadRender, std::memory_order_relaxed);
        mEntry = gate.mPauses == 0 ? kOpen : kPaused;
      } else {
        mEntry = gate.IsInsideRender() ? kOpen : kBusy;
      }
    }
    ~Pass() {
      if (!mIsOutermost) return;
      sInnermost = mOuter;
      if (!mOuter) InProgress(mThreadRender).store(0, std::memory_order_release);
      mGate.mCycle.store(mGate.mCycle.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

    operator Entry() const { return mEntry; }

   private:
    friend class RenderGate;

    RenderGate& mGate;
    Entry mEntry;
    bool mIsOutermost = false;
    Pass* mOuter = nullptr;
    UInt64 mThreadRender = 0;
  };

  /// While it lives, no render touches the object. Made inside a render, it is the render's own business.
  class Pause {
   public:
    explicit Pause(RenderGate& gate) : mGate(gate) {
      ++gate.mPauses;
      gate.WaitForRender(true);
    }
    ~Pause() { --mGate.mPauses; }
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    RenderGate& mGate;
  };

  /// Whether this thread is rendering the object.
  bool IsInsideRender() const;
  // Both calls return at once inside the render that they wait for. They give up after half a second: the render may
  // itself be waiting, in an application's callback, for a lock that the calling thread holds.

  /// Returns when the render in progress has ended: what was exchanged before the call is no longer in use.
  void WaitForRender() const { WaitForRender(false); }
  /// Returns when whoever had this object rendered has ended its own render, too: until then it may be at work on the
  /// object's buffers.
  void WaitForPuller() const;
  /// Frees something that new renders no longer find, as soon as none is left that may have found it.
  void Retire(std::shared_ptr<const void> piece);

 private:
  void WaitForRender(bool forEver) const;

  /// Numbers a render that is not inside another one: the thread, then its renders.
  static UInt64 BeginThreadRender() {
    const UInt64 render = CurrentThread() << 32 | ++sRenders;
    InProgress(render).store(render, std::memory_order_release);
    return render;
  }
  /// Where the number stands while the render is in progress. Threads may share a place: then a wait may end early.
  static std::atomic<UInt64>& InProgress(UInt64 render) { return sInProgress[(render >> 32) % kPlaces].render; }
  static constexpr size_t kPlaces = 256;
  struct alignas(64) Place {
    std::atomic<UInt64> render{0};
  };
  static Place sInProgress[kPlaces];

  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local Pass* sInnermost = nullptr;
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local UInt32 sRenders = 0;

  std::atomic<UInt32> mCycle{0};  // odd during a render
  std::atomic<UInt32> mPauses{0};
  std::atomic<UInt64> mThreadRender{0};  // in which this object was rendered last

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
