#pragma once

#include <unistd.h>

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// Keeps real-time threads out of what control threads change, without a lock. Each side announces itself
/// before it looks at the other.
class HvAtomicSignaler {
 public:
  /// The control side: while one lives, no new tryer gets in and those that were in have left.
  class Hold {
   public:
    explicit Hold(HvAtomicSignaler& signaler) : mSignaler(signaler) {
      mSignaler.mBusy.fetch_add(1);
      while (mSignaler.mTryers.load() != 0) usleep(kPollMicroseconds);
    }
    ~Hold() { mSignaler.mBusy.fetch_sub(1); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    HvAtomicSignaler& mSignaler;
  };

  /// The real-time side: waits so long at most (0: for ever). Whoever is not in by then skips its work.
  class PersistentTryer {
   public:
    PersistentTryer(HvAtomicSignaler& signaler, UInt32 limitMicroseconds) : mSignaler(signaler) {
      mSignaler.mTryers.fetch_add(1);
      UInt32 waited = 0;
      while (!(mIsIn = mSignaler.mBusy.load() == 0) && (limitMicroseconds == 0 || waited < limitMicroseconds)) {
        mSignaler.mTryers.fetch_sub(1);
        usleep(kPollMicroseconds);
        waited += kPollMicroseconds;
        mSignaler.mTryers.fetch_add(1);
      }
    }
    ~PersistentTryer() { mSignaler.mTryers.fetch_sub(1); }
    PersistentTryer(const PersistentTryer&) = delete;
    PersistentTryer& operator=(const PersistentTryer&) = delete;

    bool IsIn() const { return mIsIn; }

   private:
    HvAtomicSignaler& mSignaler;
    bool mIsIn = false;
  };

 private:
  static constexpr UInt32 kPollMicroseconds = 500;

  std::atomic<SInt32> mBusy = 0;
  std::atomic<SInt32> mTryers = 0;
};
