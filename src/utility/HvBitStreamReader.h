/*
 * Reads bit fields from a span by loading a window of bytes at the current position and shifting
 * the wanted bits out of it. The position stops at the end of the data, so BitsLeft cannot wrap
 * below zero.
 */
#pragma once

#include <algorithm>

#include "utility/ByteReader.h"

/// Reads bit fields, the first bit the most significant. Bits past the end read as zeros; ask BitsLeft
/// where that matters.
class HvBitStreamReader {
 public:
  explicit HvBitStreamReader(ByteSpan bytes) : mBytes(bytes) {}
  HvBitStreamReader(const void* bytes, size_t size) : mBytes(static_cast<const UInt8*>(bytes), size) {}

  UInt64 BitsLeft() const { return UInt64{mBytes.size()} * 8 - mPosition; }
  UInt64 BitPosition() const { return mPosition; }

  UInt32 ReadBits(UInt32 count) {
    if (count > 32) Throw(kParameterError);
    UInt64 window = 0;
    // Five bytes suffice: at most 7 bits already read plus 32 wanted make 39.
    for (UInt64 byte = mPosition / 8, i = 0; i < 5; ++i, ++byte) {
      window = window << 8 | (byte < mBytes.size() ? mBytes[byte] : 0);
    }
    const UInt64 bits = window << (24 + mPosition % 8);
    mPosition += std::min<UInt64>(count, BitsLeft());
    // Shifting a 64-bit value by 64 is undefined, hence the case for 0.
    return count == 0 ? 0 : static_cast<UInt32>(bits >> (64 - count));
  }
  bool ReadBit() { return ReadBits(1) != 0; }
  void SkipBits(UInt64 count) { mPosition += std::min(count, BitsLeft()); }
  void AlignToByte() { SkipBits((8 - mPosition % 8) % 8); }

 private:
  ByteSpan mBytes;
  UInt64 mPosition = 0;
};
