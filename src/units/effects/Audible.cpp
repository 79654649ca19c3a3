#include "units/effects/Audible.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "Sonorix/AudioUnit.h"

namespace {

template <class Sample, class IsSound>
bool Has(const AudioBufferList& list, IsSound&& isSound) {
  return std::ranges::any_of(Buffers(list), [&](const AudioBuffer& buffer) {
    return std::ranges::any_of(std::span(static_cast<const Sample*>(buffer.data), buffer.dataByteSize / sizeof(Sample)),
                               isSound);
  });
}

bool IsAudible(const AudioBufferList& list, HvStreamBasicDescription::CommonPCMFormat samples) {
  constexpr auto kAudible824 = static_cast<SInt32>(kAudible * (1 << 24));
  switch (samples) {
    case HvStreamBasicDescription::kFloat32:
      return Has<Float32>(list, [](Float32 sample) { return std::abs(sample) > kAudible; });
    case HvStreamBasicDescription::kFixed824:
      return Has<SInt32>(list, [](SInt32 sample) { return sample > kAudible824 || sample < -kAudible824; });
    case HvStreamBasicDescription::kInt16:
      // The filters round down: -1 is what any trace below zero becomes.
      return Has<SInt16>(list, [](SInt16 sample) { return sample > 0 || sample < -1; });
    default:
      return true;
  }
}

}  // namespace

void TakeBackSilence(UInt32& ioActionFlags, const AudioBufferList& output,
                     HvStreamBasicDescription::CommonPCMFormat samples) {
  if (ioActionFlags & kRenderAction_OutputIsSilence && IsAudible(output, samples)) {
    ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
  }
}
