#pragma once

#include "Sonorix/SonorixBase.h"

/// The loops that most audio goes through, written for the widest vectors that the processor has. All numbers are in
/// the processor's byte order; a count is of samples, or of frames for stereo.
struct VectorKernels {
  using Scaled = void (*)(const void* source, void* destination, Float32 scale, UInt32 samples);
  using Shifted = void (*)(const void* source, void* destination, UInt32 samples, SInt32 shift);
  using Deinterleave = void (*)(const void* stereo, void* left, void* right, UInt32 frames);
  using Interleave = void (*)(const void* left, const void* right, void* stereo, UInt32 frames);

  static const VectorKernels& Get();

  Scaled int16ToFloat32;
  Scaled int32ToFloat32;
  Scaled float32ToInt16;  // rounds to the nearest integer, halves to the even one; the scale is a power of two
  Scaled float32ToInt32;  // rounds toward zero
  Shifted int16ToInt32;   // shifts up
  Shifted int32ToInt16;   // shifts down by 2 or more, rounds halves up

  // Interleaved stereo taken apart or put together in the same pass. Fixed-point numbers have 24 bits of fraction.
  Deinterleave int16ToSplitInt824;
  Deinterleave int16ToSplitFloat32;
  Deinterleave int824ToSplitFloat32;
  Interleave splitInt824ToInt16;
  Interleave splitFloat32ToInt16;
  Interleave splitFloat32ToInt824;
};
