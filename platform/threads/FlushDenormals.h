#pragma once

#include <cstdint>

#if defined(__x86_64__)
#include <xmmintrin.h>
#endif

/// Treats denormal numbers as zero while it lives, on this thread. Every render call holds one: filters
/// that fade out run many times slower without it.
class FlushDenormals {
 public:
  FlushDenormals() : mSaved(Read()) {
    if (!IsNested()) Write(mSaved | kFlush);
  }
  ~FlushDenormals() {
    if (!IsNested()) Write(mSaved);
  }
  FlushDenormals(const FlushDenormals&) = delete;
  FlushDenormals& operator=(const FlushDenormals&) = delete;

 private:
#if defined(__x86_64__)
  using ControlWord = uint32_t;
  static constexpr ControlWord kFlush = 0x8040;  // results and operands
  static ControlWord Read() { return _mm_getcsr(); }
  static void Write(ControlWord word) { _mm_setcsr(word); }
#elif defined(__aarch64__)
  using ControlWord = uint64_t;
  static constexpr ControlWord kFlush = 1 << 24;
  static ControlWord Read() {
    ControlWord word;
    asm volatile("mrs %0, fpcr" : "=r"(word));
    return word;
  }
  static void Write(ControlWord word) { asm volatile("msr fpcr, %0" : : "r"(word)); }
#endif

  /// Writing the word takes longer than reading it, and units in a chain render inside each other.
  bool IsNested() const { return (mSaved & kFlush) == kFlush; }

  const ControlWord mSaved;
};
