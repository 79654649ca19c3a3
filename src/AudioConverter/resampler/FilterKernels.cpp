#include "AudioConverter/resampler/FilterKernels.h"

#include <algorithm>

#include "platform/Saturate.h"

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

void SplitSingly(const SInt32* samples, size_t stride, size_t first, size_t frames, SInt16* high, SInt16* low) {
  for (size_t i = first; i < frames; ++i) {
    const SInt32 sample = samples[i * stride];
    high[i] = ClipTo<SInt16>((sample >> 16) + (sample >> 15 & 1));
    low[i] = static_cast<SInt16>(sample);
  }
}

#if HWY_TARGET == HWY_SCALAR

void Split(const SInt32* samples, size_t stride, UInt32 frames, SInt16* high, SInt16* low) {
  SplitSingly(samples, stride, 0, frames, high, low);
}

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

Integers LoadChannel(const SInt32* samples, size_t stride) {
  if (stride == 1) return hn::LoadU(kIntegers, samples);
  return hn::ConcatEven(kIntegers, hn::LoadU(kIntegers, samples + 4), hn::LoadU(kIntegers, samples));
}

Integers RoundToHighHalf(Integers samples) {
  return hn::Add(hn::ShiftRight<16>(samples), hn::And(hn::ShiftRight<15>(samples), hn::Set(kIntegers, 1)));
}

void Split(const SInt32* samples, size_t stride, UInt32 frames, SInt16* high, SInt16* low) {
  size_t i = 0;
  // With two channels a load goes one sample past the last frame: that frame is left to the end.
  for (; stride <= 2 && i + 8 < frames; i += 8) {
    const Integers first = LoadChannel(samples + i * stride, stride);
    const Integers second = LoadChannel(samples + (i + 4) * stride, stride);
    hn::StoreU(hn::ReorderDemote2To(kShorts, RoundToHighHalf(first), RoundToHighHalf(second)), kShorts, high + i);
    hn::StoreU(hn::ConcatEven(kShorts, hn::BitCast(kShorts, second), hn::BitCast(kShorts, first)), kShorts, low + i);
  }
  SplitSingly(samples, stride, i, frames, high, low);
}

/// Of each 128 bits: the sums of the first vector's halves beside those of the second one's.
template <class Tag, class Vector>
HWY_INLINE Vector AddHalves(Tag tag, Vector first, Vector second) {
  return hn::Add(hn::InterleaveLower(tag, first, second), hn::InterleaveUpper(tag, first, second));
}

/// The sums of four output frames, each over its row of taps.
template <UInt32 kTaps>
HWY_INLINE Integers FilterFourFrames(const SInt16* samples, const UInt32* positions, const SInt16* rows) {
  constexpr hn::CappedTag<SInt16, kTaps> kTapsTag;
  constexpr hn::RepartitionToWide<decltype(kTapsTag)> kSumsTag;
  constexpr hn::Repartition<SInt64, decltype(kSumsTag)> kPairsTag;
  const auto sums = [&](UInt32 frame) {
    auto first = hn::Zero(kSumsTag);
    auto second = hn::Zero(kSumsTag);
    for (UInt32 tap = 0; tap < kTaps; tap += hn::Lanes(kTapsTag)) {
      first = hn::ReorderWidenMulAccumulate(kSumsTag, hn::LoadU(kTapsTag, samples + positions[frame] + tap),
                                            hn::LoadU(kTapsTag, rows + frame * kTaps + tap), first, second);
    }
    return hn::Add(first, second);
  };
  const auto pair = hn::BitCast(kPairsTag, AddHalves(kSumsTag, sums(0), sums(1)));
  const auto otherPair = hn::BitCast(kPairsTag, AddHalves(kSumsTag, sums(2), sums(3)));
  const auto all = hn::Add(hn::BitCast(kSumsTag, hn::InterleaveLower(kPairsTag, pair, otherPair)),
                           hn::BitCast(kSumsTag, hn::InterleaveUpper(kPairsTag, pair, otherPair)));
  if constexpr (hn::MaxLanes(kSumsTag) == 8) {
    return hn::Add(hn::LowerHalf(all), hn::UpperHalf(kIntegers, all));
  } else {
    return all;
  }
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

FilterKernels MakeFilterKernels() { return {Split, Filter16<8>, Filter16<16>, Filter32<8>, Filter32<16>}; }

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
