#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "utility/ByteOrder.h"
#include "utility/Saturate.h"

// Loops from one sample format to another, each made of a way to read a sample, a rule and a way to write it. Native is
// the processor's byte order, Swap the other one.

/// Integers of 1 to 4 bytes, as 32-bit words with the sample at the top.
template <class Integer, bool kSwap = false, UInt8 kMiddle = 0>
struct IntegerSample {
  static constexpr int kBits = 8 * sizeof(Integer);
  static SInt32 Load(const void* samples, size_t index) {
    Integer value = static_cast<const Integer*>(samples)[index];
    if constexpr (kSwap) value = ByteSwap(value);
    return static_cast<SInt32>(static_cast<UInt32>(static_cast<Integer>(value ^ kMiddle)) << (32 - kBits));
  }
  static void Store(void* samples, size_t index, SInt32 word) {
    const auto value = static_cast<Integer>(static_cast<Integer>(word >> (32 - kBits)) ^ kMiddle);
    static_cast<Integer*>(samples)[index] = kSwap ? ByteSwap(value) : value;
  }
};
template <bool kSwap>
struct PackedSample {
  static constexpr int kBits = 24;
  static SInt32 Load(const void* samples, size_t index) {
    const UInt8* bytes = static_cast<const UInt8*>(samples) + 3 * index;
    return static_cast<SInt32>(UInt32{bytes[kSwap ? 0 : 2]} << 24 | UInt32{bytes[1]} << 16 |
                               UInt32{bytes[kSwap ? 2 : 0]} << 8);
  }
  static void Store(void* samples, size_t index, SInt32 word) {
    UInt8* bytes = static_cast<UInt8*>(samples) + 3 * index;
    bytes[kSwap ? 0 : 2] = static_cast<UInt8>(word >> 24);
    bytes[1] = static_cast<UInt8>(word >> 16);
    bytes[kSwap ? 2 : 0] = static_cast<UInt8>(word >> 8);
  }
};

using UInt8Sample = IntegerSample<SInt8, false, 0x80>;
using SInt8Sample = IntegerSample<SInt8>;
using NativeInt16 = IntegerSample<SInt16>;
using SwapInt16 = IntegerSample<SInt16, true>;
using NativeInt24 = PackedSample<false>;
using SwapInt24 = PackedSample<true>;
using NativeInt32 = IntegerSample<SInt32>;
using SwapInt32 = IntegerSample<SInt32, true>;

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

template <class Word>
void SwapWords(const void* source, void* destination, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i)
    static_cast<Word*>(destination)[i] = ByteSwap(static_cast<const Word*>(source)[i]);
}

/// Rounds to the nearest integer of the target, half steps away from zero, and holds it at the ends of its range.
template <class To>
void RealsToIntegers(const void* source, void* destination, Float32 scale, UInt32 samples) {
  constexpr Float64 kHalf = To::kBits == 32 ? 0 : static_cast<Float64>(1u << (31 - To::kBits));
  for (size_t i = 0; i < samples; ++i) {
    const Float64 value = static_cast<Float64>(static_cast<const Float32*>(source)[i]) * scale + kHalf;
    SInt32 word = value >= 0x1p31 - 1 - kHalf ? std::numeric_limits<SInt32>::max() : SaturateTo<SInt32>(value);
    if (word < 0 && word != std::numeric_limits<SInt32>::min()) --word;
    To::Store(destination, i, word);
  }
}
template <class To>
void RealsToWholeIntegers(const void* source, void* destination, UInt32 samples) {
  RealsToIntegers<To>(source, destination, 0x1p31f, samples);
}

template <class From>
void IntegersToReals(const void* source, void* destination, Float32 scale, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i)
    static_cast<Float32*>(destination)[i] = static_cast<Float32>(From::Load(source, i)) * scale;
}
template <class From>
void WholeIntegersToReals(const void* source, void* destination, UInt32 samples) {
  IntegersToReals<From>(source, destination, 0x1p-31f, samples);
}

/// The sample's top bits; what the target has no room for is cut off.
template <class From, class To>
void CopyIntegers(const void* source, void* destination, UInt32 samples) {
  for (size_t i = 0; i < samples; ++i) To::Store(destination, i, From::Load(source, i));
}

/// Into a wider word that lies the shift above the sample's lowest bit.
template <class From, class To>
void WidenIntegers(const void* source, void* destination, UInt32 samples, SInt32 shift) {
  for (size_t i = 0; i < samples; ++i) To::Store(destination, i, From::Load(source, i) >> (32 - From::kBits - shift));
}

/// Drops the lowest bits, rounded half up, and holds the rest at the ends of the target's range.
template <class From, class To>
void NarrowIntegers(const void* source, void* destination, UInt32 samples, SInt32 shift) {
  constexpr SInt32 kHighest = (SInt32{1} << (To::kBits - 1)) - 1;
  for (size_t i = 0; i < samples; ++i) {
    const SInt32 rounded = ((From::Load(source, i) >> (shift - 1)) + 1) >> 1;
    const SInt32 clipped = rounded > kHighest ? kHighest : rounded < -kHighest - 1 ? -kHighest - 1 : rounded;
    To::Store(destination, i, static_cast<SInt32>(static_cast<UInt32>(clipped) << (32 - To::kBits)));
  }
}

/// Moves the binary point of 32-bit words: up with the ends of the range held, down with the lowest bits cut off.
template <class From, class To>
void ShiftIntegers(const void* source, void* destination, UInt32 samples, SInt32 shift) {
  const SInt32 up = std::clamp(shift, 0, 31);
  const SInt32 down = std::clamp(-shift, 0, 31);
  for (size_t i = 0; i < samples; ++i) {
    To::Store(destination, i, ClipTo<SInt32>(SInt64{From::Load(source, i) >> down} << up));
  }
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
