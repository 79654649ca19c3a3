#pragma once

#include <atomic>
#include <bit>
#include <memory>
#include <new>

#include "Sonorix/SonorixBase.h"

/// A list that one thread may lengthen while others read it without a lock: items never move.
template <class T>
class GrowingList {
 public:
  GrowingList() = default;
  ~GrowingList() {
    for (auto& chunk : mChunks) delete[] chunk.load(std::memory_order_relaxed);
  }
  GrowingList(const GrowingList&) = delete;
  GrowingList& operator=(const GrowingList&) = delete;

  UInt32 Count() const { return mCount.load(std::memory_order_acquire); }
  /// Below Count().
  T& operator[](UInt32 index) const {
    const Place place(index);
    return mChunks[place.chunk].load(std::memory_order_relaxed)[place.offset];
  }

  void Append(T item) {
    const UInt32 count = mCount.load(std::memory_order_relaxed);
    const Place place(count);
    if (place.chunk >= kChunks) throw std::bad_alloc();
    auto& chunk = mChunks[place.chunk];
    if (!chunk.load(std::memory_order_relaxed)) chunk.store(new T[kFirst << place.chunk], std::memory_order_relaxed);
    (*this)[count] = std::move(item);
    mCount.store(count + 1, std::memory_order_release);
  }
  /// Only while nobody reads the list.
  void RemoveLast() {
    const UInt32 last = Count() - 1;
    (*this)[last] = T();
    mCount.store(last, std::memory_order_release);
  }

 private:
  static constexpr UInt32 kFirst = 8;  // items of the first chunk; each further one holds twice as many
  static constexpr UInt32 kChunks = 24;

  struct Place {
    explicit Place(UInt32 index)
        : chunk(std::bit_width(index / kFirst + 1) - 1), offset(index - kFirst * ((1u << chunk) - 1)) {}
    UInt32 chunk;
    UInt32 offset;
  };

  std::atomic<UInt32> mCount{0};
  std::atomic<T*> mChunks[kChunks] = {};
};
