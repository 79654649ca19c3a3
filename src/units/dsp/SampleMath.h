#pragma once

#include "Sonorix/SonorixBase.h"

// Arithmetic on samples that are floats, or integers with 24 bits of fraction. Integer sums wrap.

inline Float32 Add(Float32 x, Float32 y) { return x + y; }
inline Float32 Subtract(Float32 x, Float32 y) { return x - y; }
inline Float32 Multiply(Float32 x, Float32 y) { return x * y; }

inline SInt32 Add(SInt32 x, SInt32 y) { return static_cast<SInt32>(static_cast<UInt32>(x) + static_cast<UInt32>(y)); }
inline SInt32 Subtract(SInt32 x, SInt32 y) {
  return static_cast<SInt32>(static_cast<UInt32>(x) - static_cast<UInt32>(y));
}
inline SInt32 Multiply(SInt32 x, SInt32 y) { return static_cast<SInt32>(SInt64{x} * y >> 24); }
