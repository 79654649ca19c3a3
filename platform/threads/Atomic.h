#pragma once

#include <cstdint>

/// Atomic operations on plain words, for records that other processes or C structures share. All are
/// sequentially consistent. Words of our own are std::atomic.

/// Returns the new value.
inline int32_t OSAtomicAdd32(int32_t amount, volatile int32_t* word) {
  return __atomic_add_fetch(word, amount, __ATOMIC_SEQ_CST);
}

/// Stores the new value if the word still holds the old one, and tells whether it did.
inline bool OSAtomicCompareAndSwap32(int32_t oldValue, int32_t newValue, volatile int32_t* word) {
  return __atomic_compare_exchange_n(word, &oldValue, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

/// Sets a bit of the word and returns what it was.
inline bool OSAtomicTestAndSet(uint32_t bit, volatile uint32_t* word) {
  const uint32_t mask = 1u << (bit & 31);
  return __atomic_fetch_or(word, mask, __ATOMIC_SEQ_CST) & mask;
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wtsan"  // the thread sanitizer does not follow fences
inline void OSMemoryBarrier() { __atomic_thread_fence(__ATOMIC_SEQ_CST); }
#pragma GCC diagnostic pop
