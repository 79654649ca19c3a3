#include "kernels/StereoKernels.h"

namespace {

// Without overlap the compiler makes vectors of the loop.
template <class Sample>
void Interleave(const Sample* __restrict left, const Sample* __restrict right, Sample* __restrict stereo,
                UInt32 frames) {
  for (size_t i = 0; i < frames; ++i) {
    stereo[2 * i] = left[i];
    stereo[2 * i + 1] = right[i];
  }
}

}  // namespace

void UpmixMonoToStereoInterleaved16_ARM(const SInt16* mono, SInt16* stereo, UInt32 frames) {
  Interleave(mono, mono, stereo, frames);
}

void UpmixMonoToStereoInterleaved32_ARM(const void* mono, void* stereo, UInt32 frames) {
  const auto* samples = static_cast<const UInt32*>(mono);
  Interleave(samples, samples, static_cast<UInt32*>(stereo), frames);
}

void StereoInterleave16_ARM(const SInt16* left, const SInt16* right, SInt16* stereo, UInt32 frames) {
  Interleave(left, right, stereo, frames);
}
