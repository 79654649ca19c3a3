/*
 * Reads samples between their frames and mixes them, in loops that Highway builds once for each
 * processor target. The readers work in blocks: Places first finds all positions of a block, then
 * the frames are fetched and blended. Get picks the set for the running processor at its first
 * call and keeps it.
 */
#include "units/sampler/voice/SampleLoops.h"

#include <algorithm>

#include "platform/InPlaceLoop.h"

// The loops are plain ones. They are compiled for every kind of processor, and the compiler uses the vectors it has.
#undef HWY_TARGET_INCLUDE
// Highway includes this very file again for each target, so the code up to HWY_AFTER_NAMESPACE is
// compiled several times.
#define HWY_TARGET_INCLUDE "units/sampler/voice/SampleLoops.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

constexpr UInt32 kBlock = 64;

/// The frames before the next positions, and how far these are beyond them.
struct Places {
  // Works out each position from the start of the walk, not from the one before, so no step waits
  // for another and no error adds up. With position 0, increment 1 and slope 0.5 the positions are
  // 0, 1 and 2.5, as SampleWalk::Advance has them.
  Places(const SampleWalk& walk, UInt32 first, UInt32 count) {
    const Float64 increment = walk.increment - walk.slope / 2;
    const Float64 slope = walk.slope / 2;
    const auto start = static_cast<SInt32>(first);
    for (SInt32 i = 0; i < static_cast<SInt32>(count); ++i) {
      const Float64 step = start + i;
      const Float64 position = walk.position + step * (increment + step * slope);
      // The cast cuts towards zero, which is the frame before only while positions are not
      // negative.
      frames[i] = static_cast<SInt32>(position);
      fractions[i] = static_cast<Float32>(position - frames[i]);
    }
  }

  SInt32 frames[kBlock];
  Float32 fractions[kBlock];
};

// For 100 frames, take gets a block of 64 and then one of 36.
template <class Take>
void ForBlocks(const SampleWalk& walk, UInt32 count, Take&& take) {
  for (UInt32 done = 0; done < count; done += kBlock) {
    const UInt32 block = std::min(kBlock, count - done);
    const Places places(walk, done, block);
    take(places, done, block);
  }
}

void ReadMono(const Float32* frames, const SampleWalk& walk, UInt32 count, Float32* out) {
  ForBlocks(walk, count, [&](const Places& places, UInt32 done, UInt32 block) {
    Float32* const to = out + done;
    for (UInt32 i = 0; i < block; ++i) {
      const Float32* const from = frames + places.frames[i];
      to[i] = from[0] + (from[1] - from[0]) * places.fractions[i];
    }
  });
}

void ReadStereo(const Float32* frames, const SampleWalk& walk, UInt32 count, Float32* left, Float32* right) {
  ForBlocks(walk, count, [&](const Places& places, UInt32 done, UInt32 block) {
    for (UInt32 i = 0; i < block; ++i) {
      // Twice the frame number may not fit in 32 bits.
      const Float32* const from = frames + 2 * SInt64{places.frames[i]};
      left[done + i] = from[0] + (from[2] - from[0]) * places.fractions[i];
      right[done + i] = from[1] + (from[3] - from[1]) * places.fractions[i];
    }
  });
}

void Mix(const Float32* samples, UInt32 count, Float32 gain, Float32 slope, Float32* sum) {
  IN_PLACE_LOOP
  for (SInt32 i = 0; i < static_cast<SInt32>(count); ++i) {
    // The first sample gets the gain itself, and the slope counts for each sample, not for the
    // whole run.
    sum[i] += samples[i] * (gain + slope * static_cast<Float32>(i));
  }
}

SampleLoops MakeSampleLoops() { return {ReadMono, ReadStereo, Mix}; }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
// The part under HWY_ONCE is compiled a single time and holds the table of all targets' versions.
HWY_EXPORT(MakeSampleLoops);
}

const SampleLoops& SampleLoops::Get() {
  static const SampleLoops loops = HWY_DYNAMIC_DISPATCH(MakeSampleLoops)();
  return loops;
}

#endif
