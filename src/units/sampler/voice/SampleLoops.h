#pragma once

#include "Sonorix/SonorixBase.h"

/// Where a voice reads its sample.
struct SampleWalk {
  Float64 position;   // in frames
  Float64 increment;  // to the next one
  Float64 slope;      // how much longer each step is than the one before

  void Advance(UInt32 frames) {
    position += frames * (increment + slope * (static_cast<Float64>(frames) - 1) / 2);
    increment += frames * slope;
  }
};

/// The loops of a sounding zone over plain arrays, as fast as the processor has them.
struct SampleLoops {
  /// Reads between the frames. The one behind the last position is read, too. The walk must stay below 2^31.
  void (*readMono)(const Float32* frames, const SampleWalk& walk, UInt32 count, Float32* out);
  void (*readStereo)(const Float32* frames, const SampleWalk& walk, UInt32 count, Float32* left, Float32* right);
  /// Adds samples at a level that moves evenly.
  void (*mix)(const Float32* samples, UInt32 count, Float32 gain, Float32 slope, Float32* sum);

  static const SampleLoops& Get();
};
