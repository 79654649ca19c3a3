#pragma once

#include <hwy/aligned_allocator.h>

#include <memory>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// The low-pass filter of a change of sample rate. One row of taps makes one output frame. The rows stand in the order
/// in which a stream needs them, so that a conversion reads them from one end to the other.
struct SRCFilter {
  static constexpr UInt32 kMostPhases = 640;  // places of an output frame between two input frames
  /// So many for rates that would need more: each output frame takes the place that is nearest.
  static constexpr UInt32 kFinePhases = 4096;
  static constexpr UInt32 kMostTaps = 1024;
  static constexpr UInt32 kBlockFrames = 256;
  static constexpr UInt32 kVectorFrames = 8;  // a kernel may go that far past the end of a block

  /// The rates are given without common divisors. Converters share a filter. Some are kept for the next converter when
  /// nobody uses them.
  static std::shared_ptr<const SRCFilter> Get(UInt32 inputRate, UInt32 outputRate, UInt32 taps);

  SRCFilter(UInt32 inputRate, UInt32 outputRate, UInt32 taps);

  UInt32 rowLength;                          // the taps, filled up with zeros to what the kernels take
  hwy::AlignedFreeUniquePtr<SInt16[]> rows;  // the first phases' rows, then as many again as a block needs
  std::vector<UInt32> positions;             // of each row's first input frame, from that of the first row
  std::vector<UInt16> rowOfPhase;            // where a stream starts that is so many parts after an input frame
};
