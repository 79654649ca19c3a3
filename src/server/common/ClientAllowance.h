#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "utility/Status.h"

/// How much of something, such as bytes of memory, one client may make the media server hold.
class ClientAllowance {
 public:
  explicit ClientAllowance(UInt64 amount) : mLeft(amount) {}

  /// A part of it, given back at its end.
  class Share {
   public:
    Share() = default;
    /// Throws -108 when not that much is left.
    Share(std::shared_ptr<ClientAllowance> allowance, UInt64 amount) {
      UInt64 left = allowance->mLeft;
      do {
        if (left < amount) Throw(kMemoryFullError);
      } while (!allowance->mLeft.compare_exchange_weak(left, left - amount));
      mAllowance = std::move(allowance);
      mAmount = amount;
    }
    Share(Share&& other) noexcept : mAllowance(std::move(other.mAllowance)), mAmount(std::exchange(other.mAmount, 0)) {}
    Share& operator=(Share&& other) noexcept {
      std::swap(mAllowance, other.mAllowance);
      std::swap(mAmount, other.mAmount);
      return *this;
    }
    ~Share() {
      if (mAllowance) mAllowance->mLeft += mAmount;
    }

   private:
    std::shared_ptr<ClientAllowance> mAllowance;
    UInt64 mAmount = 0;
  };

 private:
  std::atomic<UInt64> mLeft;
};
