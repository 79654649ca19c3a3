#pragma once

#include "Sonorix/SonorixBase.h"

/// Loops that take interleaved stereo apart, or join two channels, and convert the samples in the same pass. They use
/// the widest vectors that the processor has.
using StereoDeinterleaveKernel = void (*)(const void* stereo, void* left, void* right, UInt32 frames);
using StereoInterleaveKernel = void (*)(const void* left, const void* right, void* stereo, UInt32 frames);

struct StereoKernels {
  StereoDeinterleaveKernel deinterleaveInt16ToInt824;
  StereoDeinterleaveKernel deinterleaveInt16ToFloat32;
  StereoDeinterleaveKernel deinterleaveInt824ToFloat32;
  StereoInterleaveKernel interleaveInt824ToInt16;
  StereoInterleaveKernel interleaveFloat32ToInt16;
  StereoInterleaveKernel interleaveFloat32ToInt824;

  static const StereoKernels& Get();
};
