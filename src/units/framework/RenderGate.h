#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "Sonorix/SonorixBase.h"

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
        mEntry = gate.mPauses == 0 ? kOpen : kPaused;
      } else {
        mEntry = gate.IsInsideRender() ? kOpen : kBusy;
      }
    }
    ~Pass() {
      if (!mIsOutermost) return;
      sInnermost = mOuter;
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
  };

  /// While it lives, no render touches the object. Made inside a render, it is the render's own business.
  class Pause {
   public:
    explicit Pause(RenderGate& gate) : mGate(gate) {
      ++gate.mPauses;
      gate.WaitForRender();
    }
    ~Pause() { --mGate.mPauses; }
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    RenderGate& mGate;
  };

  /// Whether this thread is rendering the object.
  bool IsInsideRender() const;
  /// Returns when the render in progress has ended: what was exchanged before the call is no longer in use.
  /// Inside that render it returns at once.
  void WaitForRender() const;
  /// Frees something that new renders no longer find, as soon as none is left that may have found it.
  void Retire(std::shared_ptr<const void> piece);

 private:
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local Pass* sInnermost = nullptr;

  std::atomic<UInt32> mCycle{0};  // odd during a render
  std::atomic<UInt32> mPauses{0};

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
