/*
 * Builds the table of mix loops by sample formats and computes the dezipper's coefficient. Highway
 * compiles the upper part once for each target, and the part under HWY_ONCE picks the variant for
 * the running processor. The first call of Get builds the table and adds the loops from 16-bit
 * samples; later calls only look it up.
 */
#include "kernels/MixLoop.h"

#include <array>
#include <cmath>

#include "kernels/MixLoopsFromInt16.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/MixLoop.cpp"
#include <hwy/foreach_target.h>

#include "kernels/MixLoops-inl.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

/// From each kind of samples to each other one.
using Table = std::array<std::array<MixLoop, 4>, 4>;

Table MakeMixLoops() {
  using enum HvStreamBasicDescription::CommonPCMFormat;
  // Pairs that neither this function nor Get fills in keep null function pointers.
  Table table{};
  table[kFloat32][kFloat32] = LoopOf<Float32, Float32>();
  table[kFixed824][kInt16] = LoopOf<SInt32, SInt16>();
  table[kFixed824][kFixed824] = LoopOf<SInt32, SInt32>();
  return table;
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeMixLoops);
}

const MixLoop& MixLoop::Get(Samples source, Samples destination) {
  static const auto table = [] {
    auto made = HWY_DYNAMIC_DISPATCH(MakeMixLoops)();
    const MixLoopsFromInt16 fromInt16 = MixLoopsFromInt16::Find();
    made[HvStreamBasicDescription::kInt16][HvStreamBasicDescription::kInt16] = fromInt16.toInt16;
    made[HvStreamBasicDescription::kInt16][HvStreamBasicDescription::kFixed824] = fromInt16.toFixed824;
    return made;
  }();
  return table[source][destination];
}

MCDezipper::MCDezipper(Float64 sampleRate) {
  constexpr Float64 kSeconds = 0.022;
  constexpr Float64 kDistance = 6.907755278982137;  // 60 dB
  const Float64 frames = sampleRate * kSeconds;
  // At 44100 Hz, 970.2 frames give about 0.9929, whose 970th power is near 0.001. The test avoids
  // a division by zero; a coefficient of 0 reaches the target after one frame.
  coefficient = frames < 1e-5 ? 0 : static_cast<Float32>(std::exp(-kDistance / frames));
}

#endif
