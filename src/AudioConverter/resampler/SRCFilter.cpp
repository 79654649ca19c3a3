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

// Of the lower rate's bandwidth.
constexpr Float32 kRisingCutoff = 0.8f;
constexpr Float32 kFallingCutoff = 0.95f;
constexpr Float32 kUnity = 32768;

constexpr size_t kMostKeptFilters = 16;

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

/// A row of taps for each phase. The loudest row has a gain of one. The errors of many rounded taps add up to gains
/// that differ audibly from row to row, unless each tap carries on the error of the one before it.
std::vector<SInt16> DesignRows(UInt32 phases, UInt32 taps, Float32 cutoff, bool carriesErrors) {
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
  Float32 error = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (i % taps == 0) error = 0;
    const Float32 value = rows[i] * scale + error;
    result[i] = SaturateTo<SInt16>(std::floor(value));
    if (carriesErrors) error = value - result[i];
  }
  return result;
}

}  // namespace

SRCFilter::SRCFilter(UInt32 inputRate, UInt32 outputRate, UInt32 taps)
    : rowLength(std::max(taps, FilterKernels::kLeastTaps)), rowOfPhase(outputRate) {
  const UInt32 phases = outputRate;
  const bool isFalling = inputRate > outputRate;
  const Float32 cutoff = isFalling ? kFallingCutoff * outputRate / inputRate : kRisingCutoff;
  const std::vector<SInt16> designed = DesignRows(phases, taps, cutoff, isFalling);

  const UInt32 count = phases + kBlockFrames + kVectorFrames;
  rows = hwy::AllocateAligned<SInt16>(count * rowLength);
  if (!rows) throw std::bad_alloc();
  std::fill_n(rows.get(), count * rowLength, SInt16{0});
  positions.resize(count);
  for (UInt32 row = 0; row < count; ++row) {
    const UInt64 place = UInt64{row} * inputRate;
    const auto phase = static_cast<UInt32>(place % phases);
    positions[row] = static_cast<UInt32>(place / phases);
    if (row < phases) rowOfPhase[phase] = static_cast<UInt16>(row);
    std::copy_n(designed.begin() + phase * taps, taps, &rows[row * rowLength]);
  }
}

std::shared_ptr<const SRCFilter> SRCFilter::Get(UInt32 inputRate, UInt32 outputRate, UInt32 taps) {
  // Never destroyed: threads may still convert while the process exits.
  static auto& filters = *new std::map<std::tuple<UInt32, UInt32, UInt32>, std::shared_ptr<const SRCFilter>>;
  const ResamplerInitLocker lock;
  const std::tuple key(inputRate, outputRate, taps);
  if (const auto found = filters.find(key); found != filters.end()) return found->second;
  if (filters.size() >= kMostKeptFilters) {
    std::erase_if(filters, [](const auto& filter) { return filter.second.use_count() == 1; });
  }
  return filters.emplace(key, std::make_shared<const SRCFilter>(inputRate, outputRate, taps)).first->second;
}
