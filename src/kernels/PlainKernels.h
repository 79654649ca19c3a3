#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/ByteOrder.h"
#include "platform/Saturate.h"

// Loops that the compiler makes vectors of, and those that few formats need.

template <class Real, bool kSwap>
struct RealSample {
  static Real Load(const void* samples, size_t index) {
    const Real value = static_cast<const Real*>(samples)[index];
    return kSwap ? ByteSwap(value) : value;
  }
  static void Store(void* samples, size_t index, Real value) {
    static_cast<Real*>(samples)[index] = kSwap ? ByteSwap(value) : value;
  }
};
using NativeFloat32 = RealSample<Float32, false>;
using NativeFloat64 = RealSample<Float64, false>;
using SwapFloat64 = RealSample<Float64, true>;

template <class From, class To>
void CopyReals(const void* source, void* destination, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i) To::Store(destination, i, From::Load(source, i));
}

// Integers at the bottom of native 32-bit words: the argument is their number of bits. Above them the word is 0.

inline void LowIntegersToReals(const void* source, void* destination, UInt32 samples, SInt32 bits) {
  for (size_t i = 0; i < samples; ++i) {
    const auto word = static_cast<SInt32>(static_cast<const UInt32*>(source)[i] << (32 - bits));
    static_cast<Float32*>(destination)[i] = static_cast<Float32>(word) * 0x1p-31f;
  }
}
inline void LowIntegersToFixed824(const void* source, void* destination, UInt32 samples, SInt32 bits) {
  for (size_t i = 0; i < samples; ++i) {
    static_cast<SInt32*>(destination)[i] =
        static_cast<SInt32>(static_cast<const UInt32*>(source)[i] << (32 - bits)) >> 7;
  }
}
inline void LowIntegersToInt16(const void* source, void* destination, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i)
    static_cast<UInt16*>(destination)[i] = static_cast<UInt16>(static_cast<const UInt32*>(source)[i]);
}
inline void Int16ToLowIntegers(const void* source, void* destination, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i) static_cast<UInt32*>(destination)[i] = static_cast<const UInt16*>(source)[i];
}
/// The working format has room above full scale; here that is held at the ends of the range.
inline void Fixed824ToLowIntegers(const void* source, void* destination, UInt32 samples, SInt32 bits) {
  const SInt32 highest = (SInt32{1} << (bits - 1)) - 1;
  for (size_t i = 0; i < samples; ++i) {
    const SInt32 sample = std::clamp(static_cast<const SInt32*>(source)[i] >> (25 - bits), -highest - 1, highest);
    static_cast<UInt32*>(destination)[i] = static_cast<UInt32>(sample) << (32 - bits) >> (32 - bits);
  }
}
inline void RealsToLowIntegers(const void* source, void* destination, UInt32 samples, SInt32 bits) {
  const Float64 half = std::ldexp(1.0, -bits);
  for (size_t i = 0; i < samples; ++i) {
    SInt32 word = SaturateTo<SInt32>((static_cast<const Float32*>(source)[i] + half) * 0x1p31);
    if (word < 0 && word != std::numeric_limits<SInt32>::min()) --word;
    static_cast<UInt32*>(destination)[i] = static_cast<UInt32>(word) >> (32 - bits);
  }
}

/// Interleaved stereo to mono at the same loudness: the sum times the square root of one half.
inline void MixStereoReals(const void* stereo, void* mono, UInt32 frames) {
  const auto* source = static_cast<const Float32*>(stereo);
  for (size_t i = 0; i < frames; ++i)
    static_cast<Float32*>(mono)[i] = (source[2 * i] + source[2 * i + 1]) * 0.70710677f;
}
/// The root as an integer of one bit less than the samples.
template <class Integer, SInt64 kRootOfHalf>
void MixStereoIntegers(const void* stereo, void* mono, UInt32 frames) {
  const auto* source = static_cast<const Integer*>(stereo);
  for (size_t i = 0; i < frames; ++i) {
    const SInt64 sum = SInt64{source[2 * i]} + source[2 * i + 1];
    static_cast<Integer*>(mono)[i] = ClipTo<Integer>(sum * kRootOfHalf >> (8 * sizeof(Integer) - 1));
  }
}
