#include "AudioConverter/resampler/SRCFilter.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <tuple>

#include "AudioConverter/resampler/FilterKernels.h"
#include "AudioConverter/resampler/ResamplerInitLocker.h"
#include "platform/Saturate.h"

namespace {

constexpr Float32 kCutoff = 0.8f;  // of the lower rate's bandwidth
constexpr Float32 kUnity = 32768;

/// A sinc under a Blackman window, with so many points from one input frame to the next.
std::vector<Float32> DesignPrototype(UInt32 phases, UInt32 taps, Float32 cutoff) {
  const SInt32 length = static_cast<SInt32>(taps * phases);
  const SInt32 centre = length / 2;
  std::vector<Float32> points(length + 1);

  const Float64 omega = std::numbers::pi * cutoff / phases;
  const Float64 twiceCosine = 2 * std::cos(omega);
  Float64 sine = std::sin((-1 - centre) * omega);
  Float64 previous = std::sin((-2 - centre) * omega);
  for (SInt32 k = 0; k < length; ++k) {
    const Float64 next = twiceCosine * sine - previous;
    previous = sine;
    sine = next;
    if (k != centre) points[k] = static_cast<Float32>(sine / ((k - centre) * omega));
  }
  points[0] = 0;
  points[centre] = 1;

  const Float64 turn = 2 * std::numbers::pi / (length - 1);
  for (SInt32 k = 0; k < length; ++k) {
    points[k] = static_cast<Float32>(points[k] * (0.42 - 0.5 * std::cos(turn * k) + 0.08 * std::cos(2 * turn * k)));
  }
  return points;
}

/// A row of taps for each phase. The loudest row has a gain of one.
std::vector<SInt16> DesignRows(UInt32 phases, UInt32 taps, Float32 cutoff) {
  const std::vector<Float32> prototype = DesignPrototype(phases, taps, cutoff);
  std::vector<Float32> rows(taps * phases);
  Float32 largestSum = 0;
  for (UInt32 phase = 0; phase < phases; ++phase) {
    Float32 sum = 0;
    for (UInt32 tap = 0; tap < taps; ++tap) {
      sum += rows[phase * taps + tap] = prototype[(tap + 1) * phases - phase];
    }
    largestSum = std::max(largestSum, sum);
  }
  const Float32 scale = kUnity / largestSum;
  std::vector<SInt16> result(rows.size());
  std::transform(rows.begin(), rows.end(), result.begin(),
                 [scale](Float32 value) { return SaturateTo<SInt16>(std::floor(value * scale)); });
  return result;
}

}  // namespace

SRCFilter::SRCFilter(UInt32 inputRate, UInt32 outputRate, UInt32 taps)
    : rowLength(std::max(taps, FilterKernels::kLeastTaps)), rowOfPhase(outputRate) {
  const UInt32 phases = outputRate;
  const auto cutoff = static_cast<Float32>(kCutoff * std::min(1.0, static_cast<Float64>(outputRate) / inputRate));
  const std::vector<SInt16> designed = DesignRows(phases, taps, cutoff);

  const UInt32 count = phases + kBlockFrames + kVectorFrames;
  rows.resize(count * rowLength);
  positions.resize(count);
  for (UInt32 row = 0; row < count; ++row) {
    const UInt64 place = UInt64{row} * inputRate;
    const auto phase = static_cast<UInt32>(place % phases);
    positions[row] = static_cast<UInt32>(place / phases);
    if (row < phases) rowOfPhase[phase] = static_cast<UInt16>(row);
    std::copy_n(designed.begin() + phase * taps, taps, rows.begin() + row * rowLength);
  }
}

const SRCFilter& SRCFilter::Get(UInt32 inputRate, UInt32 outputRate, UInt32 taps) {
  // Never destroyed: threads may still convert while the process exits.
  static auto& filters = *new std::map<std::tuple<UInt32, UInt32, UInt32>, const SRCFilter>;
  const ResamplerInitLocker lock;
  return filters.try_emplace({inputRate, outputRate, taps}, inputRate, outputRate, taps).first->second;
}
