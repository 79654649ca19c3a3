#include "AudioConverter/resampler/FilterKernels.h"

#include <algorithm>
#include <array>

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

void InterpolateSingly(const SInt16* samples, UInt64 place, UInt64 step, UInt32 frames, SInt16* output) {
  for (UInt32 i = 0; i < frames; ++i, place += step) {
    const SInt16* sample = samples + (place >> 24);
    const auto part = static_cast<SInt32>(place >> 9 & 0x7FFF);
    output[i] = static_cast<SInt16>(sample[0] + ((sample[1] - sample[0]) * part >> 15));
  }
}

#if HWY_TARGET == HWY_SCALAR

constexpr auto Interpolate16 = InterpolateSingly;

void Split(const SInt32* samples, size_t stride, UInt32 frames, SInt16* high, SInt16* low) {
  SplitSingly(samples, stride, 0, frames, high, low);
}

SInt64 SumOfProducts(const SInt16* samples, const SInt16* row, UInt32 taps) {
  SInt64 sum = 0;
  for (UInt32 tap = 0; tap < taps; ++tap) sum += samples[tap] * row[tap];
  return sum;
}

void Filter16(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 taps, UInt32 frames,
              SInt16* output) {
  for (UInt32 i = 0; i < frames; ++i) {
    output[i] = ClipTo<SInt16>(SumOfProducts(samples + positions[i], rows + i * taps, taps) >> 15);
  }
}

void Filter32(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows, UInt32 taps,
              UInt32 frames, SInt32* output) {
  for (UInt32 i = 0; i < frames; ++i) {
    const SInt64 highSum = SumOfProducts(high + positions[i], rows + i * taps, taps);
    const SInt64 lowSum = SumOfProducts(low + positions[i], rows + i * taps, taps);
    output[i] = static_cast<SInt32>(2 * std::clamp<SInt64>(highSum, -kHighestSum, kHighestSum) + (lowSum >> 15));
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

/// In place of a number of taps: some sixteens, how many is known only when it runs.
constexpr UInt32 kManyTaps = 0;

/// The magnitudes of many taps may add up to more than twice the gain. Then a loud sum has a bit more than fits.
template <UInt32 kTaps>
constexpr int kBitsTooMany = kTaps == kManyTaps ? 1 : 0;

template <UInt32 kTaps>
constexpr hn::CappedTag<SInt16, kTaps == kManyTaps ? 16 : kTaps> kTapsTag;
template <UInt32 kTaps>
constexpr hn::RepartitionToWide<decltype(kTapsTag<kTaps>)> kSumsTag;

/// The sums of four output frames in one vector, without their lowest kBitsTooMany.
template <UInt32 kTaps, class Vector>
HWY_INLINE Integers JoinSums(const Vector (&sums)[4]) {
  constexpr auto kTag = kSumsTag<kTaps>;
  constexpr hn::Repartition<SInt64, decltype(kTag)> kPairsTag;
  const auto addHalves = [&](Vector first, Vector second) {
    return hn::BitCast(kPairsTag, hn::ShiftRight<kBitsTooMany<kTaps> >(AddHalves(kTag, first, second)));
  };
  const auto pair = addHalves(sums[0], sums[1]);
  const auto otherPair = addHalves(sums[2], sums[3]);
  const auto all = hn::Add(hn::BitCast(kTag, hn::InterleaveLower(kPairsTag, pair, otherPair)),
                           hn::BitCast(kTag, hn::InterleaveUpper(kPairsTag, pair, otherPair)));
  if constexpr (hn::MaxLanes(kTag) == 8) {
    return hn::Add(hn::LowerHalf(all), hn::UpperHalf(kIntegers, all));
  } else {
    return all;
  }
}

/// Four output frames of each signal, each the sum over its row of taps.
template <UInt32 kTaps, size_t kSignals>
HWY_INLINE std::array<Integers, kSignals> FilterFourFrames(const std::array<const SInt16*, kSignals>& signals,
                                                           const UInt32* positions, const SInt16* rows, UInt32 taps) {
  constexpr auto kTag = kTapsTag<kTaps>;
  using Sums = hn::Vec<decltype(kSumsTag<kTaps>)>;
  Sums sums[kSignals][4], otherSums[kSignals][4];
  for (size_t i = 0; i < kSignals; ++i) {
    for (UInt32 frame = 0; frame < 4; ++frame) sums[i][frame] = otherSums[i][frame] = hn::Zero(kSumsTag<kTaps>);
  }
  for (UInt32 tap = 0; tap < taps; tap += hn::Lanes(kTag)) {
    for (UInt32 frame = 0; frame < 4; ++frame) {
      const auto row = hn::LoadU(kTag, rows + frame * taps + tap);
      for (size_t i = 0; i < kSignals; ++i) {
        const auto samples = hn::LoadU(kTag, signals[i] + positions[frame] + tap);
        sums[i][frame] =
            hn::ReorderWidenMulAccumulate(kSumsTag<kTaps>, samples, row, sums[i][frame], otherSums[i][frame]);
      }
    }
  }
  std::array<Integers, kSignals> result;
  for (size_t i = 0; i < kSignals; ++i) {
    for (UInt32 frame = 0; frame < 4; ++frame) sums[i][frame] = hn::Add(sums[i][frame], otherSums[i][frame]);
    result[i] = JoinSums<kTaps>(sums[i]);
  }
  return result;
}

template <UInt32 kTaps>
void FilterRows16(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 taps, UInt32 frames,
                  SInt16* output) {
  constexpr int kShift = 15 - kBitsTooMany<kTaps>;
  for (UInt32 i = 0; i < frames; i += 8) {
    const auto [first] = FilterFourFrames<kTaps, 1>({samples}, positions + i, rows + i * taps, taps);
    const auto [second] = FilterFourFrames<kTaps, 1>({samples}, positions + i + 4, rows + (i + 4) * taps, taps);
    hn::StoreU(hn::ReorderDemote2To(kShorts, hn::ShiftRight<kShift>(first), hn::ShiftRight<kShift>(second)), kShorts,
               output + i);
  }
}

template <UInt32 kTaps>
void FilterRows32(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows, UInt32 taps,
                  UInt32 frames, SInt32* output) {
  constexpr int kMissing = kBitsTooMany<kTaps>;
  const auto highest = hn::Set(kIntegers, kHighestSum >> kMissing);
  for (UInt32 i = 0; i < frames; i += 4) {
    const auto [highSums, lowSums] = FilterFourFrames<kTaps, 2>({high, low}, positions + i, rows + i * taps, taps);
    const auto held = hn::Min(hn::Max(highSums, hn::Neg(highest)), highest);
    hn::StoreU(hn::Add(hn::ShiftLeft<1 + kMissing>(held), hn::ShiftRight<15 - kMissing>(lowSums)), kIntegers,
               output + i);
  }
}

void Filter16(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 taps, UInt32 frames,
              SInt16* output) {
  if (taps == 8) return FilterRows16<8>(samples, positions, rows, 8, frames, output);
  if (taps == 16) return FilterRows16<16>(samples, positions, rows, 16, frames, output);
  FilterRows16<kManyTaps>(samples, positions, rows, taps, frames, output);
}

void Filter32(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows, UInt32 taps,
              UInt32 frames, SInt32* output) {
  if (taps == 8) return FilterRows32<8>(high, low, positions, rows, 8, frames, output);
  if (taps == 16) return FilterRows32<16>(high, low, positions, rows, 16, frames, output);
  FilterRows32<kManyTaps>(high, low, positions, rows, taps, frames, output);
}

void Interpolate16(const SInt16* samples, UInt64 place, UInt64 step, UInt32 frames, SInt16* output) {
  constexpr hn::CappedTag<SInt32, 8> kLanes;
  constexpr hn::Rebind<SInt16, decltype(kLanes)> kHalves;
  constexpr UInt64 kLongestStep = 1 << 27;  // eight of them are numbered in 31 bits
  if (step > kLongestStep) return InterpolateSingly(samples, place, step, frames, output);
  const auto steps = hn::Mul(hn::Iota(kLanes, 0), hn::Set(kLanes, static_cast<SInt32>(step)));
  for (UInt32 i = 0; i < frames; i += hn::Lanes(kLanes), place += hn::Lanes(kLanes) * step) {
    const auto places = hn::Add(hn::Set(kLanes, static_cast<SInt32>(place & 0xFFFFFF)), steps);
    const auto offsets = hn::ShiftLeft<1>(hn::ShiftRight<24>(places));
    const auto part = hn::And(hn::ShiftRight<9>(places), hn::Set(kLanes, 0x7FFF));
    const auto pairs = hn::GatherOffset(kLanes, reinterpret_cast<const SInt32*>(samples + (place >> 24)), offsets);
    const auto first = hn::ShiftRight<16>(hn::ShiftLeft<16>(pairs));
    const auto rise = hn::Mul(hn::Sub(hn::ShiftRight<16>(pairs), first), part);
    hn::StoreU(hn::DemoteTo(kHalves, hn::Add(first, hn::ShiftRight<15>(rise))), kHalves, output + i);
  }
}

#endif

FilterKernels MakeFilterKernels() { return {Split, Filter16, Filter32, Interpolate16}; }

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
