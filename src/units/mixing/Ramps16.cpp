#include "units/mixing/Ramps16.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "units/dsp/SampleMath.h"

namespace {

struct Ramp {
  Ramp(Float32 start, Float32 end, UInt32 frames)
      : gain(SaturateTo<SInt32>(start * 0x1p24f)),
        step(SaturateTo<SInt32>((end - start) / static_cast<Float32>(frames) * 0x1p24f)) {}

  SInt32 gain, step;  // with 24 bits of fraction
};

/// Up to a gain of 4 the products fit in 32 bits, which is faster.
template <class Product>
void Sum(const SInt16* input, UInt32 frames, Ramp ramp, SInt32* __restrict sum) {
  for (UInt32 i = 0; i < frames; ++i, ramp.gain = Add(ramp.gain, ramp.step)) {
    sum[i] = Add(sum[i], static_cast<SInt32>(Product{ramp.gain >> 10} * input[i] >> 5));
  }
}

}  // namespace

void Sum16(const SInt16* input, UInt32 frames, Float32 start, Float32 end, SInt32* sum) {
  if (start == 0 && end == 0) return;
  const bool isLoud = std::max(std::abs(start), std::abs(end)) >= 3.999f;  // on the way gains are rounded down
  (isLoud ? Sum<SInt64> : Sum<SInt32>)(input, frames, Ramp(start, end, frames), sum);
}

void Scale16(SInt16* samples, UInt32 frames, Float32 start, Float32 end) {
  if (start == 1 && end == 1) return;
  Ramp ramp(start, end, frames);
  for (UInt32 i = 0; i < frames; ++i, ramp.gain += ramp.step) {
    samples[i] = static_cast<SInt16>(samples[i] * (ramp.gain >> 10) >> 14);
  }
}
