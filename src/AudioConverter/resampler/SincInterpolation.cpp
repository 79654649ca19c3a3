#include "AudioConverter/resampler/SincInterpolation.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "AudioConverter/resampler/SincInterpolation.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// A sum of products is made of eight, over every eighth tap. How many vectors hold the eight depends on the processor.
constexpr hn::CappedTag<Float32, 8> kTag;
constexpr size_t kLanes = hn::MaxLanes(kTag);
struct EightSums {
  hn::Vec<hn::CappedTag<Float32, 8>> vectors[8 / kLanes];
};

#if HWY_TARGET == HWY_SCALAR

HWY_INLINE void AddUp(const EightSums (&all)[4], Float32 (&results)[4]) {
  for (int i = 0; i < 4; ++i) {
    const auto quarter = [&](int lane) { return all[i].vectors[lane].raw + all[i].vectors[lane + 4].raw; };
    results[i] = (quarter(0) + quarter(2)) + (quarter(1) + quarter(3));
  }
}

#else

constexpr hn::FixedTag<Float32, 4> kFourTag;
using Four = hn::Vec<hn::FixedTag<Float32, 4>>;

template <class Sums>
HWY_INLINE Four AddHalves(const Sums& sums) {
  if constexpr (kLanes == 8) {
    return hn::Add(hn::LowerHalf(sums.vectors[0]), hn::UpperHalf(kFourTag, sums.vectors[0]));
  } else {
    return hn::Add(sums.vectors[0], sums.vectors[1]);
  }
}
HWY_INLINE Four AddHalves(Four first, Four second) {
  return hn::Add(hn::ConcatLowerLower(kFourTag, second, first), hn::ConcatUpperUpper(kFourTag, second, first));
}

HWY_INLINE void AddUp(const EightSums (&all)[4], Float32 (&results)[4]) {
  const Four first = AddHalves(AddHalves(all[0]), AddHalves(all[1]));
  const Four second = AddHalves(AddHalves(all[2]), AddHalves(all[3]));
  hn::StoreU(hn::Add(hn::ConcatEven(kFourTag, second, first), hn::ConcatOdd(kFourTag, second, first)), kFourTag,
             results);
}

#endif

/// Where an output frame lies.
struct Place {
  const Float32* row;
  size_t index;
  Float32 part;  // of the way to the next row
};

/// All sums for one output frame: left, left with the next row, right, right with the next row.
template <bool kIsStereo, bool kIsBlended>
HWY_INLINE void MultiplyAndAdd(const SincInterpolation& job, UInt32 taps, const Place& place, Float32 (&results)[4]) {
  const Float32* left = job.samples[0] + place.index;
  const Float32* right = job.samples[1] + place.index;
  EightSums sums[4];
  for (EightSums& each : sums) {
    for (auto& vector : each.vectors) vector = hn::Zero(kTag);
  }
  for (UInt32 tap = 0; tap < taps; tap += 8) {
    for (size_t part = 0; part < 8 / kLanes; ++part) {
      const size_t at = tap + part * kLanes;
      const auto add = [&](EightSums& sum, auto samples, auto coefficients) {
        sum.vectors[part] = hn::Add(sum.vectors[part], hn::Mul(samples, coefficients));
      };
      const auto leftSamples = hn::LoadU(kTag, left + at);
      const auto coefficients = hn::LoadU(kTag, place.row + at);
      add(sums[0], leftSamples, coefficients);
      if constexpr (kIsBlended) add(sums[1], leftSamples, hn::LoadU(kTag, place.row + taps + at));
      if constexpr (kIsStereo) {
        const auto rightSamples = hn::LoadU(kTag, right + at);
        add(sums[2], rightSamples, coefficients);
        if constexpr (kIsBlended) add(sums[3], rightSamples, hn::LoadU(kTag, place.row + taps + at));
      }
    }
  }
  AddUp(sums, results);
}

/// Short filters take the row before an output frame, long ones blend it with the next one. Each pass over some frames
/// is free of the other ones' delays.
template <bool kIsStereo, bool kIsBlended>
void Interpolate(const SincInterpolation& job) {
  constexpr UInt32 kMostFrames = 64;
  Place places[kMostFrames];
  Float32 results[kMostFrames][4];
  const UInt32 taps = job.kernel.Length();
  const UInt32 phases = job.kernel.Phases();
  Float64 position = job.position;
  for (UInt32 done = 0; done < job.frames;) {
    const UInt32 frames = HWY_MIN(job.frames - done, kMostFrames);
    for (UInt32 i = 0; i < frames; ++i, position += job.rate) {
      const auto index = static_cast<SInt64>(position);
      const Float64 distance = (position - index) * phases;
      const auto phase = static_cast<SInt32>(distance);
      places[i] = {job.kernel.Rows() + size_t{taps} * phase, static_cast<size_t>(index),
                   kIsBlended ? static_cast<Float32>(distance - phase) : 0};
    }
    for (UInt32 i = 0; i < frames; ++i) MultiplyAndAdd<kIsStereo, kIsBlended>(job, taps, places[i], results[i]);
    for (UInt32 i = 0; i < frames; ++i, ++done) {
      const auto blend = [&](int first) {
        return results[i][first] + (results[i][first + 1] - results[i][first]) * places[i].part;
      };
      job.output[0][done * job.stride] = kIsBlended ? blend(0) : results[i][0];
      if constexpr (kIsStereo) job.output[1][done * job.stride] = kIsBlended ? blend(2) : results[i][2];
    }
  }
}

void InterpolateSinc(const SincInterpolation& job) {
  const bool isBlended = job.kernel.Length() > 16;
  if (job.samples[1]) {
    isBlended ? Interpolate<true, true>(job) : Interpolate<true, false>(job);
  } else {
    isBlended ? Interpolate<false, true>(job) : Interpolate<false, false>(job);
  }
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(InterpolateSinc);
}

void SincInterpolation::Run() const { HWY_DYNAMIC_DISPATCH(InterpolateSinc)(*this); }

#endif
