/*
 * Converts between Float64 and the ten-byte form through a word of sign and exponent and a 64-bit
 * mantissa. Infinity and not-a-number are written alike, and both read back as infinity.
 */
#include "utility/IeeeExtended.h"

#include <cmath>
#include <cstring>
#include <limits>

#include "platform/ByteOrder.h"

namespace {

constexpr int kBias = 16383;
constexpr UInt16 kSign = 0x8000;
constexpr UInt16 kInfinite = 0x7FFF;

}  // namespace

void ConvertToIeeeExtended(Float64 number, UInt8* tenBytes) {
  std::memset(tenBytes, 0, 10);
  if (number == 0) return;
  const UInt16 sign = std::signbit(number) ? kSign : 0;
  if (!std::isfinite(number)) {
    StoreBig<UInt16>(tenBytes, sign | kInfinite);
    return;
  }
  int exponent;
  const Float64 fraction = std::frexp(std::fabs(number), &exponent);  // 0.5 to 1
  // The stored mantissa counts from 1 to 2 instead of 0.5 to 1, hence the 1 less: 44100 is about
  // 0.673 times 2 to the 16th, which stores 16398, or 0x400E.
  StoreBig<UInt16>(tenBytes, sign | (exponent + kBias - 1));
  StoreBig<UInt64>(tenBytes + 2, static_cast<UInt64>(std::ldexp(fraction, 64)));
}

Float64 ConvertFromIeeeExtended(const UInt8* tenBytes) {
  const auto head = LoadBig<UInt16>(tenBytes);
  const auto mantissa = LoadBig<UInt64>(tenBytes + 2);
  const int exponent = head & kInfinite;
  const Float64 magnitude = exponent == kInfinite ? std::numeric_limits<Float64>::infinity()
                                                  : std::ldexp(static_cast<Float64>(mantissa), exponent - kBias - 63);
  return head & kSign ? -magnitude : magnitude;
}
