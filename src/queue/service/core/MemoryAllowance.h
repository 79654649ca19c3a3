#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "utility/Status.h"

/// How much memory one client may make the media server hold.
class MemoryAllowance {
 public:
  explicit MemoryAllowance(UInt64 bytes) : mLeft(bytes) {}

  /// A part of it, given back at its end.
  class Share {
   public:
    Share() = default;
    /// Throws -108 when not that much is left.
    Share(std::shared_ptr<MemoryAllowance> allowance, UInt64 bytes) {
      UInt64 left = allowance->mLeft;
      do {
        if (left < bytes) Throw(kMemoryFullError);
      } while (!allowance->mLeft.compare_exchange_weak(left, left - bytes));
      mAllowance = std::move(allowance);
      mBytes = bytes;
    }
    Share(Share&& other) noexcept : mAllowance(std::move(other.mAllowance)), mBytes(std::exchange(other.mBytes, 0)) {}
    Share& operator=(Share&& other) noexcept {
      std::swap(mAllowance, other.mAllowance);
      std::swap(mBytes, other.mBytes);
      return *this;
    }
    ~Share() {
      if (mAllowance) mAllowance->mLeft += mBytes;
    }

   private:
    std::shared_ptr<MemoryAllowance> mAllowance;
    UInt64 mBytes = 0;
  };

 private:
  std::atomic<UInt64> mLeft;
};
