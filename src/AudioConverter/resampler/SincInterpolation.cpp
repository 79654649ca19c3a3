#include "AudioConverter/resampler/SincInterpolation.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "AudioConverter/resampler/SincInterpolation.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::CappedTag<Float32, 8> kTag;
using Vector = hn::Vec<hn::CappedTag<Float32, 8>>;

// Positions are integers, which takes fewer steps than floats. This leaves 18 bits for whole samples.
constexpr int kPartBits = 46;
constexpr UInt64 kParts = UInt64{1} << kPartBits;

/// Short filters take the row before an output frame, long ones blend it with the next one.
template <bool kIsStereo, bool kIsBlended>
void Interpolate(const SincInterpolation& job) {
  const size_t taps = job.kernel.Length();
  const auto rate = static_cast<UInt64>(job.rate * kParts);
  auto position = static_cast<UInt64>(job.position * kParts);
  for (UInt32 frame = 0; frame < job.frames; ++frame, position += rate) {
    const size_t index = position >> kPartBits;
    const UInt64 place = (position & (kParts - 1)) * job.kernel.Phases();
    const Float32* row = job.kernel.Rows() + 2 * taps * (place >> kPartBits);
    const Vector part =
        hn::Set(kTag, static_cast<Float32>(static_cast<SInt64>(place & (kParts - 1))) * (1.0f / kParts));

    Vector left = hn::Zero(kTag);
    Vector right = hn::Zero(kTag);
    for (size_t tap = 0; tap < taps; tap += hn::Lanes(kTag)) {
      Vector coefficients = hn::LoadU(kTag, row + tap);
      if constexpr (kIsBlended) coefficients = hn::MulAdd(hn::LoadU(kTag, row + taps + tap), part, coefficients);
      left = hn::MulAdd(hn::LoadU(kTag, job.samples[0] + index + tap), coefficients, left);
      if constexpr (kIsStereo) {
        right = hn::MulAdd(hn::LoadU(kTag, job.samples[1] + index + tap), coefficients, right);
      }
    }
    job.output[0][frame * job.stride] = hn::GetLane(hn::SumOfLanes(kTag, left));
    if constexpr (kIsStereo) job.output[1][frame * job.stride] = hn::GetLane(hn::SumOfLanes(kTag, right));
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
