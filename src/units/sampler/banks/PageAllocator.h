#pragma once

#include <sys/mman.h>

#include <memory>
#include <new>

/// Takes pages of its own for what is large, and gives them back to the system at once: the heap would keep hundreds of
/// megabytes of samples.
template <class T>
struct PageAllocator {
  using value_type = T;

  T* allocate(size_t count) {
    if (!IsLarge(count)) return std::allocator<T>().allocate(count);
    constexpr int kPrivate = MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE;
    void* const pages = mmap(nullptr, count * sizeof(T), PROT_READ | PROT_WRITE, kPrivate, -1, 0);
    if (pages == MAP_FAILED) throw std::bad_alloc();
    return static_cast<T*>(pages);
  }
  void deallocate(T* memory, size_t count) {
    IsLarge(count) ? void(munmap(memory, count * sizeof(T))) : std::allocator<T>().deallocate(memory, count);
  }
  bool operator==(const PageAllocator&) const = default;

 private:
  static constexpr bool IsLarge(size_t count) { return count * sizeof(T) >= 64 << 10; }
};
