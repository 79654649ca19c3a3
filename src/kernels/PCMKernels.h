#pragma once

#include <array>

#include "Sonorix/SonorixBase.h"

/// Integer samples, by their layout in memory. Native is the processor's byte order, Swap the other one; 24 bits fill
/// three bytes. Unsigned samples have their middle at 0x80.
enum PCMSample : UInt32 {
  kPCMUInt8,
  kPCMSInt8,
  kPCMSInt16Native,
  kPCMSInt16Swap,
  kPCMSInt24Native,
  kPCMSInt24Swap,
  kPCMSInt32Native,
  kPCMSInt32Swap,
  kPCMSamples
};

/// The loops from any layout to any other, written for the widest vectors that the processor has. Source and
/// destination may be the same where samples keep their size.
struct PCMKernels {
  using Plain = void (*)(const void* source, void* destination, UInt32 samples);
  using Scaled = void (*)(const void* source, void* destination, Float32 scale, UInt32 samples);
  using Shifted = void (*)(const void* source, void* destination, UInt32 samples, SInt32 shift);

  static const PCMKernels& Get();

  /// The scale is a power of two. It is that of a 32-bit integer with the sample at its top.
  std::array<Scaled, kPCMSamples> toFloat32;
  /// Rounds to the nearest integer, halves away from zero but for the first one below it. Into 32 bits, fractions go
  /// down.
  std::array<Scaled, kPCMSamples> fromFloat32;
  /// From a row's layout to a column's. The shift leads from binary point to binary point: up is positive. The ends of
  /// the range hold. Lost bits round halves up, but are cut off between integers of one size and on the way to 8 bits.
  std::array<std::array<Shifted, kPCMSamples>, kPCMSamples> toInteger;

  // Whatever the samples are.
  Plain swap16;
  Plain swap32;
  Plain swap64;
};
