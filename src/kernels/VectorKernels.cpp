#include "kernels/VectorKernels.h"

#include <cmath>

#include "platform/Saturate.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/VectorKernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<Float32> kFloats;
constexpr hn::ScalableTag<SInt32> kIntegers;
constexpr hn::ScalableTag<SInt16> kShorts;

// Each conversion is written for one sample and for a vector of them. In vectors, 16-bit samples lie in 32-bit lanes:
// on the way in they fill them, on the way out only the lower halves count.

template <class Integer>
struct ToFloat32 {
  using From = Integer;
  using To = Float32;
  Float32 scale;

  Float32 One(Integer sample) const { return static_cast<Float32>(sample) * scale; }
  template <class Vector>
  auto Many(Vector samples) const {
    return hn::Mul(hn::ConvertTo(kFloats, samples), hn::Set(kFloats, scale));
  }
};

struct ToNearestInt16 {
  using From = Float32;
  using To = SInt16;
  Float32 scale;

  SInt16 One(Float32 sample) const { return SaturateTo<SInt16>(std::nearbyint(sample * scale)); }
  template <class Vector>
  auto Many(Vector samples) const {
    // Added to a number this large, a sample is rounded and shows its integer in the lowest bits.
    constexpr Float32 kLarge = 0x1.8p23f;
    const auto numbers = hn::IfThenElseZero(hn::Eq(samples, samples), samples);  // not-a-number is silence
    const auto sum = hn::MulAdd(numbers, hn::Set(kFloats, scale), hn::Set(kFloats, kLarge));
    return hn::BitCast(kIntegers,
                       hn::Min(hn::Max(sum, hn::Set(kFloats, kLarge - 32768)), hn::Set(kFloats, kLarge + 32767)));
  }
};

struct ToInt32 {
  using From = Float32;
  using To = SInt32;
  Float32 scale;
  Float32 offset;

  SInt32 One(Float32 sample) const { return SaturateTo<SInt32>(sample * scale + offset); }
  template <class Vector>
  auto Many(Vector samples) const {
    const auto scaled = hn::Add(hn::Mul(samples, hn::Set(kFloats, scale)), hn::Set(kFloats, offset));
    return hn::ConvertTo(kIntegers, hn::IfThenElseZero(hn::Eq(scaled, scaled), scaled));
  }
};

struct ShiftUp {
  using From = SInt16;
  using To = SInt32;
  SInt32 shift;

  SInt32 One(SInt16 sample) const { return static_cast<SInt32>(static_cast<UInt32>(sample) << shift); }
  template <class Vector>
  auto Many(Vector samples) const {
    return hn::ShiftLeftSame(samples, shift);
  }
};

struct ShiftDown {
  using From = SInt32;
  using To = SInt16;
  SInt32 shift;
  bool rounds;

  SInt16 One(SInt32 sample) const {
    return ClipTo<SInt16>(rounds ? ((sample >> (shift - 1)) + 1) >> 1 : sample >> shift);
  }
  template <class Vector>
  auto Many(Vector samples) const {
    const auto half = hn::ShiftRightSame(samples, shift - 1);
    const auto shifted = hn::ShiftRight<1>(rounds ? hn::Add(half, hn::Set(kIntegers, 1)) : half);
    return hn::Min(hn::Max(shifted, hn::Set(kIntegers, -32768)), hn::Set(kIntegers, 32767));
  }
};

// Sample by sample: for processors without vectors, and for what does not fill one.

template <class Conversion>
void ConvertSingly(const void* source, void* destination, size_t first, size_t end, Conversion conversion) {
  const auto* from = static_cast<const typename Conversion::From*>(source);
  auto* to = static_cast<typename Conversion::To*>(destination);
  for (size_t i = first; i < end; ++i) to[i] = conversion.One(from[i]);
}

template <auto kConversion>
void DeinterleaveSingly(const void* stereo, void* left, void* right, UInt32 frames) {
  using Conversion = decltype(kConversion);
  const auto* source = static_cast<const typename Conversion::From*>(stereo);
  for (size_t i = 0; i < frames; ++i) {
    static_cast<typename Conversion::To*>(left)[i] = kConversion.One(source[2 * i]);
    static_cast<typename Conversion::To*>(right)[i] = kConversion.One(source[2 * i + 1]);
  }
}

template <auto kConversion>
void InterleaveSingly(const void* left, const void* right, void* stereo, UInt32 frames) {
  using Conversion = decltype(kConversion);
  auto* destination = static_cast<typename Conversion::To*>(stereo);
  for (size_t i = 0; i < frames; ++i) {
    destination[2 * i] = kConversion.One(static_cast<const typename Conversion::From*>(left)[i]);
    destination[2 * i + 1] = kConversion.One(static_cast<const typename Conversion::From*>(right)[i]);
  }
}

#if HWY_TARGET == HWY_SCALAR

template <class Conversion>
void Convert(const void* source, void* destination, UInt32 samples, Conversion conversion) {
  ConvertSingly(source, destination, 0, samples, conversion);
}
template <auto kConversion>
constexpr VectorKernels::Deinterleave kDeinterleave = DeinterleaveSingly<kConversion>;
template <auto kConversion>
constexpr VectorKernels::Interleave kInterleave = InterleaveSingly<kConversion>;

#else

using Integers = hn::Vec<hn::ScalableTag<SInt32>>;

auto Load(const Float32* source) { return hn::LoadU(kFloats, source); }
auto Load(const SInt32* source) { return hn::LoadU(kIntegers, source); }
auto Load(const SInt16* source) {
  return hn::PromoteTo(kIntegers, hn::LoadU(hn::Rebind<SInt16, hn::ScalableTag<SInt32>>(), source));
}

void LoadStereo(const SInt16* source, Integers& left, Integers& right) {
  const auto frames = hn::LoadU(kIntegers, reinterpret_cast<const SInt32*>(source));
  left = hn::ShiftRight<16>(hn::ShiftLeft<16>(frames));
  right = hn::ShiftRight<16>(frames);
}
void LoadStereo(const SInt32* source, Integers& left, Integers& right) {
  hn::LoadInterleaved2(kIntegers, source, left, right);
}

void StoreStereo(Integers left, Integers right, SInt16* destination) {
  const auto odd = hn::BitCast(kShorts, hn::ShiftLeft<16>(right));
  hn::StoreU(hn::OddEven(odd, hn::BitCast(kShorts, left)), kShorts, destination);
}
void StoreStereo(Integers left, Integers right, SInt32* destination) {
  hn::StoreInterleaved2(left, right, kIntegers, destination);
}

/// Source and destination may be the same where samples keep their size.
template <class Conversion>
void Convert(const void* source, void* destination, UInt32 samples, Conversion conversion) {
  using To = typename Conversion::To;
  const auto* from = static_cast<const typename Conversion::From*>(source);
  auto* to = static_cast<To*>(destination);
  const size_t lanes = hn::Lanes(kIntegers);
  const size_t step = sizeof(To) == 2 ? 2 * lanes : lanes;
  size_t i = 0;
  for (; i + step <= samples; i += step) {
    const auto first = conversion.Many(Load(from + i));
    if constexpr (sizeof(To) == 2) {
      const auto second = conversion.Many(Load(from + i + lanes));
      hn::StoreU(hn::ConcatEven(kShorts, hn::BitCast(kShorts, second), hn::BitCast(kShorts, first)), kShorts, to + i);
    } else {
      hn::StoreU(first, hn::ScalableTag<To>(), to + i);
    }
  }
  ConvertSingly(source, destination, i, samples, conversion);
}

/// Runs the body from vector to vector. The last one overlaps the one before it.
template <class Body>
void ForVectors(size_t frames, Body body) {
  const size_t lanes = hn::Lanes(kIntegers);
  for (size_t i = 0; i + lanes <= frames; i += lanes) body(i);
  if (frames % lanes != 0) body(frames - lanes);
}

template <auto kConversion>
void Deinterleave(const void* stereo, void* left, void* right, UInt32 frames) {
  if (frames < hn::Lanes(kIntegers)) return DeinterleaveSingly<kConversion>(stereo, left, right, frames);
  ForVectors(frames, [=](size_t i) {
    using From = typename decltype(kConversion)::From;
    using To = typename decltype(kConversion)::To;
    Integers leftSamples, rightSamples;
    LoadStereo(static_cast<const From*>(stereo) + 2 * i, leftSamples, rightSamples);
    hn::StoreU(kConversion.Many(leftSamples), hn::ScalableTag<To>(), static_cast<To*>(left) + i);
    hn::StoreU(kConversion.Many(rightSamples), hn::ScalableTag<To>(), static_cast<To*>(right) + i);
  });
}

template <auto kConversion>
void Interleave(const void* left, const void* right, void* stereo, UInt32 frames) {
  if (frames < hn::Lanes(kIntegers)) return InterleaveSingly<kConversion>(left, right, stereo, frames);
  ForVectors(frames, [=](size_t i) {
    using From = typename decltype(kConversion)::From;
    using To = typename decltype(kConversion)::To;
    StoreStereo(kConversion.Many(Load(static_cast<const From*>(left) + i)),
                kConversion.Many(Load(static_cast<const From*>(right) + i)), static_cast<To*>(stereo) + 2 * i);
  });
}

template <auto kConversion>
constexpr VectorKernels::Deinterleave kDeinterleave = Deinterleave<kConversion>;
template <auto kConversion>
constexpr VectorKernels::Interleave kInterleave = Interleave<kConversion>;

#endif

template <class Conversion>
void ConvertScaled(const void* source, void* destination, Float32 scale, UInt32 samples) {
  Convert(source, destination, samples, Conversion{scale});
}

VectorKernels MakeVectorKernels() {
  return {
      .int16ToFloat32 = ConvertScaled<ToFloat32<SInt16>>,
      .int32ToFloat32 = ConvertScaled<ToFloat32<SInt32>>,
      .float32ToInt16 = ConvertScaled<ToNearestInt16>,
      .float32ToInt32 = ConvertScaled<ToInt32>,
      .int16ToInt32 = [](const void* source, void* destination, UInt32 samples,
                         SInt32 shift) { Convert(source, destination, samples, ShiftUp{shift}); },
      .int32ToInt16 =
          [](const void* source, void* destination, UInt32 samples, SInt32 shift) {
            Convert(source, destination, samples, ShiftDown{shift, true});
          },
      .int16ToSplitInt824 = kDeinterleave<ShiftUp{9}>,
      .int16ToSplitFloat32 = kDeinterleave<ToFloat32<SInt16>{0x1p-15f}>,
      .int824ToSplitFloat32 = kDeinterleave<ToFloat32<SInt32>{0x1p-24f}>,
      .splitInt824ToInt16 = kInterleave<ShiftDown{9, false}>,
      .splitFloat32ToInt16 = kInterleave<ToNearestInt16{0x1p15f}>,
      .splitFloat32ToInt824 = kInterleave<ToInt32{0x1p24f, 0x1p-25f}>,
  };
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeVectorKernels);
}

const VectorKernels& VectorKernels::Get() {
  static const VectorKernels kernels = HWY_DYNAMIC_DISPATCH(MakeVectorKernels)();
  return kernels;
}

#endif
