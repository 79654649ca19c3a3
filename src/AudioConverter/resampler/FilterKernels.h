#pragma once

#include "Sonorix/SonorixBase.h"

/// The inner loops of a change of sample rate. An output frame is the sum of the samples from its position on, each
/// times its tap of the frame's row; 32768 is a gain of one. A loop may read and write up to SRCFilter::kVectorFrames
/// frames more than it is asked for.
struct FilterKernels {
  static constexpr UInt32 kLeastTaps = 8;

  using Filter16 = void (*)(const SInt16* samples, const UInt32* positions, const SInt16* rows, UInt32 frames,
                            SInt16* output);
  /// The samples in two halves: each is 65536 times its high half and its signed low half.
  using Filter32 = void (*)(const SInt16* high, const SInt16* low, const UInt32* positions, const SInt16* rows,
                            UInt32 frames, SInt32* output);

  static const FilterKernels& Get();

  Filter16 filter16With8Taps;
  Filter16 filter16With16Taps;
  Filter32 filter32With8Taps;
  Filter32 filter32With16Taps;
};
