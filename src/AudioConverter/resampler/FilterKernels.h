#pragma once

#include "Sonorix/SonorixBase.h"

/// The inner loops of a change of sample rate. An output frame is the sum of the samples from its position on, each
/// times its tap of the frame's row; 32768 is a gain of one. A loop may read and write up to SRCFilter::kVectorFrames
/// frames more than it is asked for.
struct FilterKernels {
  /// A row has that many taps or some sixteens.
  static constexpr UInt32 kLeastTaps = 8;

  /// Takes 32-bit samples apart: each is 65536 times its high half and its signed low half. The highest ones have no
  /// such halves and become a little lower.
  using Split32 = void (*)(const SInt32* samples, size_t stride, UInt32 frames, SInt16* high, SInt16* low);

  using Filter16 = void (*)(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 taps,
                            UInt32 frames, SInt16* output);
  /// The samples as split32 leaves them.
  using Filter32 = void (*)(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows,
                            UInt32 taps, UInt32 frames, SInt32* output);

  /// Each frame on the line between two samples. Places count from the first sample in 24 bits behind the point.
  using Interpolate16 = void (*)(const SInt16* samples, UInt64 place, UInt64 step, UInt32 frames, SInt16* output);

  static const FilterKernels& Get();

  Split32 split32;
  Filter16 filter16;
  Filter32 filter32;
  Interpolate16 interpolate16;
};
