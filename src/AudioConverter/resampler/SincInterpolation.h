#pragma once

#include "AudioConverter/resampler/SincKernel.h"

/// Output frames, each at its own place between the samples of one or two channels.
struct SincInterpolation {
  const SincKernel& kernel;   // with a length of whole eights
  const Float32* samples[2];  // the second one is null for one channel
  Float64 position;           // of the first frame, in samples
  Float64 rate;               // samples from frame to frame
  Float32* output[2];
  ptrdiff_t stride;  // samples from frame to frame
  UInt32 frames;

  void Run() const;
};
