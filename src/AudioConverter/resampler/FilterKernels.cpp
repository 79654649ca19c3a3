#include "AudioConverter/resampler/FilterKernels.h"

#include <algorithm>

#include "utility/Saturate.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "AudioConverter/resampler/FilterKernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// Far above full scale, sums of high halves are held back where the whole sample would change its sign.
constexpr SInt32 kHighestSum = (1 << 30) - (1 << 17);

#if HWY_TARGET == HWY_SCALAR

template <UInt32 kTaps>
SInt32 SumOfProducts(const SInt16* samples, const SInt16* row) {
  SInt32 sum = 0;
  for (UInt32 tap = 0; tap < kTaps; ++tap) sum += samples[tap] * row[tap];
  return sum;
}

template <UInt32 kTaps>
void Filter16(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 frames, SInt16* output) {
  for (UInt32 i = 0; i < frames; ++i) {
    output[i] = ClipTo<SInt16>(SumOfProducts<kTaps>(samples + positions[i], rows + i * kTaps) >> 15);
  }
}

template <UInt32 kTaps>
void Filter32(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows, UInt32 frames,
              SInt32* output) {
  for (UInt32 i = 0; i < frames; ++i) {
    const SInt32 highSum = SumOfProducts<kTaps>(high + positions[i], rows + i * kTaps);
    const SInt32 lowSum = SumOfProducts<kTaps>(low + positions[i], rows + i * kTaps);
    output[i] = 2 * std::clamp(highSum, -kHighestSum, kHighestSum) + (lowSum >> 15);
  }
}

#else

constexpr hn::FixedTag<SInt16, 8> kShorts;
constexpr hn::FixedTag<SInt32, 4> kIntegers;
using Integers = hn::Vec<hn::FixedTag<SInt32, 4> >;

/// Four sums that make one when they are added up.
template <UInt32 kTaps>
Integers SumsOfProducts(const SInt16* samples, const SInt16* row) {
  Integers sums = hn::Zero(kIntegers);
  Integers moreSums = hn::Zero(kIntegers);
  for (UInt32 tap = 0; tap < kTaps; tap += 8) {
    sums = hn::ReorderWidenMulAccumulate(kIntegers, hn::LoadU(kShorts, samples + tap), hn::LoadU(kShorts, row + tap),
                                         sums, moreSums);
  }
  return hn::Add(sums, moreSums);
}

Integers AddNeighbours(Integers first, Integers second) {
  return hn::Add(hn::ConcatEven(kIntegers, second, first), hn::ConcatOdd(kIntegers, second, first));
}

template <UInt32 kTaps>
Integers FilterFourFrames(const SInt16* samples, const UInt32* positions, const SInt16* rows) {
  const auto sums = [=](UInt32 frame) {
    return SumsOfProducts<kTaps>(samples + positions[frame], rows + frame * kTaps);
  };
  return AddNeighbours(AddNeighbours(sums(0), sums(1)), AddNeighbours(sums(2), sums(3)));
}

template <UInt32 kTaps>
void Filter16(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 frames, SInt16* output) {
  for (UInt32 i = 0; i < frames; i += 8) {
    const auto first = FilterFourFrames<kTaps>(samples, positions + i, rows + i * kTaps);
    const auto second = FilterFourFrames<kTaps>(samples, positions + i + 4, rows + (i + 4) * kTaps);
    hn::StoreU(hn::ReorderDemote2To(kShorts, hn::ShiftRight<15>(first), hn::ShiftRight<15>(second)), kShorts,
               output + i);
  }
}

template <UInt32 kTaps>
void Filter32(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows, UInt32 frames,
              SInt32* output) {
  for (UInt32 i = 0; i < frames; i += 4) {
    const auto highSums = FilterFourFrames<kTaps>(high, positions + i, rows + i * kTaps);
    const auto lowSums = FilterFourFrames<kTaps>(low, positions + i, rows + i * kTaps);
    const auto held = hn::Min(hn::Max(highSums, hn::Set(kIntegers, -kHighestSum)), hn::Set(kIntegers, kHighestSum));
    hn::StoreU(hn::Add(hn::ShiftLeft<1>(held), hn::ShiftRight<15>(lowSums)), kIntegers, output + i);
  }
}

#endif

FilterKernels MakeFilterKernels() { return {Filter16<8>, Filter16<16>, Filter32<8>, Filter32<16>}; }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeFilterKernels);
}

const FilterKernels& FilterKernels::Get() {
  static const FilterKernels kernels = HWY_DYNAMIC_DISPATCH(MakeFilterKernels)();
  return kernels;
}

#endif
