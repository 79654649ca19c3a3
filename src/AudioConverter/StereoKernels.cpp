#include "AudioConverter/StereoKernels.h"

#include <cmath>

#include "utility/Saturate.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "AudioConverter/StereoKernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<Float32> kFloats;
constexpr hn::ScalableTag<SInt32> kIntegers;
constexpr hn::ScalableTag<SInt16> kShorts;

// Each conversion is written for one sample and for a vector of them.

struct Int16ToInt824 {
  using From = SInt16;
  using To = SInt32;
  static SInt32 Convert(SInt16 sample) { return sample * 512; }
  template <class Vector>
  static auto Convert(Vector samples) {
    return hn::ShiftLeft<9>(samples);
  }
};

struct Int16ToFloat32 {
  using From = SInt16;
  using To = Float32;
  static Float32 Convert(SInt16 sample) { return static_cast<Float32>(sample) * 0x1p-15f; }
  template <class Vector>
  static auto Convert(Vector samples) {
    return hn::Mul(hn::ConvertTo(kFloats, samples), hn::Set(kFloats, 0x1p-15f));
  }
};

struct Int824ToFloat32 {
  using From = SInt32;
  using To = Float32;
  static Float32 Convert(SInt32 sample) { return static_cast<Float32>(sample) * 0x1p-24f; }
  template <class Vector>
  static auto Convert(Vector samples) {
    return hn::Mul(hn::ConvertTo(kFloats, samples), hn::Set(kFloats, 0x1p-24f));
  }
};

struct Int824ToInt16 {
  using From = SInt32;
  using To = SInt16;
  static SInt16 Convert(SInt32 sample) { return ClipTo<SInt16>(sample >> 9); }
  template <class Vector>
  static auto Convert(Vector samples) {
    const auto shifted = hn::ShiftRight<9>(samples);
    return hn::Min(hn::Max(shifted, hn::Set(kIntegers, -32768)), hn::Set(kIntegers, 32767));
  }
};

template <class Vector>
auto ZeroIfNaN(Vector samples) {
  return hn::IfThenElseZero(hn::Eq(samples, samples), samples);
}

struct Float32ToInt16 {
  using From = Float32;
  using To = SInt16;
  static SInt16 Convert(Float32 sample) { return SaturateTo<SInt16>(std::nearbyint(sample * 0x1p15f)); }
  template <class Vector>
  static auto Convert(Vector samples) {
    // Added to a number this large, a sample is rounded to the nearest integer and shows it in the lowest bits. In this
    // order the limits let not-a-number through, whose lowest bits are 0.
    const auto clipped = hn::Min(hn::Set(kFloats, 1 - 0x1p-15f), hn::Max(hn::Set(kFloats, -1), samples));
    return hn::BitCast(kIntegers, hn::MulAdd(clipped, hn::Set(kFloats, 0x1p15f), hn::Set(kFloats, 0x1.8p23f)));
  }
};

struct Float32ToInt824 {
  using From = Float32;
  using To = SInt32;
  static SInt32 Convert(Float32 sample) { return SaturateTo<SInt32>(sample * 0x1p24f + 0x1p-25f); }
  template <class Vector>
  static auto Convert(Vector samples) {
    const auto scaled = hn::Add(hn::Mul(samples, hn::Set(kFloats, 0x1p24f)), hn::Set(kFloats, 0x1p-25f));
    return hn::ConvertTo(kIntegers, ZeroIfNaN(scaled));
  }
};

/// Frame by frame: for processors without vectors, and for fewer frames than a vector holds.
template <class Conversion>
void DeinterleaveSingly(const void* stereo, void* left, void* right, UInt32 frames) {
  const auto* source = static_cast<const typename Conversion::From*>(stereo);
  for (size_t i = 0; i < frames; ++i) {
    static_cast<typename Conversion::To*>(left)[i] = Conversion::Convert(source[2 * i]);
    static_cast<typename Conversion::To*>(right)[i] = Conversion::Convert(source[2 * i + 1]);
  }
}
template <class Conversion>
void InterleaveSingly(const void* left, const void* right, void* stereo, UInt32 frames) {
  auto* destination = static_cast<typename Conversion::To*>(stereo);
  for (size_t i = 0; i < frames; ++i) {
    destination[2 * i] = Conversion::Convert(static_cast<const typename Conversion::From*>(left)[i]);
    destination[2 * i + 1] = Conversion::Convert(static_cast<const typename Conversion::From*>(right)[i]);
  }
}

#if HWY_TARGET == HWY_SCALAR

template <class Conversion>
constexpr StereoDeinterleaveKernel kDeinterleave = DeinterleaveSingly<Conversion>;
template <class Conversion>
constexpr StereoInterleaveKernel kInterleave = InterleaveSingly<Conversion>;

#else

template <class Vector>
void LoadStereo(const SInt16* source, Vector& left, Vector& right) {
  const auto frames = hn::LoadU(kIntegers, reinterpret_cast<const SInt32*>(source));
  left = hn::ShiftRight<16>(hn::ShiftLeft<16>(frames));
  right = hn::ShiftRight<16>(frames);
}
template <class Vector>
void LoadStereo(const SInt32* source, Vector& left, Vector& right) {
  hn::LoadInterleaved2(kIntegers, source, left, right);
}

/// The samples are the lower halves.
template <class Vector>
void StoreStereo(Vector left, Vector right, SInt16* destination) {
  const auto odd = hn::BitCast(kShorts, hn::ShiftLeft<16>(right));
  hn::StoreU(hn::OddEven(odd, hn::BitCast(kShorts, left)), kShorts, destination);
}
template <class Vector>
void StoreStereo(Vector left, Vector right, SInt32* destination) {
  hn::StoreInterleaved2(left, right, kIntegers, destination);
}

/// Runs the body from vector to vector. The last one overlaps the one before it.
template <class Body>
void ForVectors(size_t frames, Body body) {
  const size_t lanes = hn::Lanes(kIntegers);
  for (size_t i = 0; i + lanes <= frames; i += lanes) body(i);
  if (frames % lanes != 0) body(frames - lanes);
}

template <class Conversion>
void Deinterleave(const void* stereo, void* left, void* right, UInt32 frames) {
  if (frames < hn::Lanes(kIntegers)) return DeinterleaveSingly<Conversion>(stereo, left, right, frames);
  ForVectors(frames, [=](size_t i) {
    using To = typename Conversion::To;
    constexpr hn::ScalableTag<To> kTo;
    hn::Vec<hn::ScalableTag<SInt32> > leftSamples, rightSamples;
    LoadStereo(static_cast<const typename Conversion::From*>(stereo) + 2 * i, leftSamples, rightSamples);
    hn::StoreU(Conversion::Convert(leftSamples), kTo, static_cast<To*>(left) + i);
    hn::StoreU(Conversion::Convert(rightSamples), kTo, static_cast<To*>(right) + i);
  });
}

template <class Conversion>
void Interleave(const void* left, const void* right, void* stereo, UInt32 frames) {
  if (frames < hn::Lanes(kIntegers)) return InterleaveSingly<Conversion>(left, right, stereo, frames);
  ForVectors(frames, [=](size_t i) {
    using From = typename Conversion::From;
    constexpr hn::ScalableTag<From> kFrom;
    const auto leftSamples = Conversion::Convert(hn::LoadU(kFrom, static_cast<const From*>(left) + i));
    const auto rightSamples = Conversion::Convert(hn::LoadU(kFrom, static_cast<const From*>(right) + i));
    StoreStereo(leftSamples, rightSamples, static_cast<typename Conversion::To*>(stereo) + 2 * i);
  });
}

template <class Conversion>
constexpr StereoDeinterleaveKernel kDeinterleave = Deinterleave<Conversion>;
template <class Conversion>
constexpr StereoInterleaveKernel kInterleave = Interleave<Conversion>;

#endif

StereoKernels MakeStereoKernels() {
  return {kDeinterleave<Int16ToInt824>, kDeinterleave<Int16ToFloat32>, kDeinterleave<Int824ToFloat32>,
          kInterleave<Int824ToInt16>,   kInterleave<Float32ToInt16>,   kInterleave<Float32ToInt824>};
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeStereoKernels);
}

const StereoKernels& StereoKernels::Get() {
  static const StereoKernels kernels = HWY_DYNAMIC_DISPATCH(MakeStereoKernels)();
  return kernels;
}

#endif
