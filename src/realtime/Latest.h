#pragma once

#include <atomic>
#include <cstring>
#include <type_traits>

#include "Sonorix/SonorixBase.h"

/// A small record that one thread writes, as often as it likes, while others read the latest one and never half of it.
/// The writer never waits.
template <class T>
class Latest {
  static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(UInt64) == 0);

 public:
  void Set(const T& value) {
    UInt64 words[kWords];
    std::memcpy(words, &value, sizeof value);
    const UInt32 version = mVersion.load(std::memory_order_relaxed);
    mVersion.store(version + 1, std::memory_order_relaxed);  // odd while the words change
    for (size_t i = 0; i < kWords; ++i) mWords[i].store(words[i], std::memory_order_release);
    mVersion.store(version + 2, std::memory_order_release);
  }

  T Get() const {
    T value;
    while (!TryGet(value)) {
    }
    return value;
  }
  /// For a reader that must not wait either. False while the record is being written.
  bool TryGet(T& outValue) const {
    UInt64 words[kWords];
    const UInt32 version = mVersion.load(std::memory_order_acquire);
    for (size_t i = 0; i < kWords; ++i) words[i] = mWords[i].load(std::memory_order_acquire);
    if (version % 2 != 0 || mVersion.load(std::memory_order_relaxed) != version) return false;
    std::memcpy(&outValue, words, sizeof outValue);
    return true;
  }
  /// Changes with every record.
  UInt32 Version() const { return mVersion.load(std::memory_order_acquire); }

 private:
  static constexpr size_t kWords = sizeof(T) / sizeof(UInt64);

  std::atomic<UInt32> mVersion{0};
  std::atomic<UInt64> mWords[kWords] = {};
};
