#include "units/sampler/banks/DlsInstrument.h"

#include <cmath>

Float32 SecondsOfTimeCents(SInt32 timeCents) {
  return timeCents == kNoTime ? 0 : static_cast<Float32>(std::exp2(timeCents / (1200.0 * 65536)));
}

namespace {

/// Some banks mean "for ever" by a very long release.
Float32 ReleaseOf(SInt32 timeCents) {
  constexpr Float32 kTooLong = 30, kInstead = 5;
  const Float32 seconds = SecondsOfTimeCents(timeCents);
  return seconds >= kTooLong ? kInstead : seconds;
}

/// The stages of an envelope have their slots in a row.
EnvelopeSpec EnvelopeAt(const Articulations& articulations, ArticulationSlot delay) {
  const auto value = [&](UInt32 stage) {
    return articulations.GetParameterValue(static_cast<ArticulationSlot>(delay + stage));
  };
  return {SecondsOfTimeCents(value(0)), SecondsOfTimeCents(value(1)),           SecondsOfTimeCents(value(2)),
          SecondsOfTimeCents(value(3)), static_cast<Float32>(value(4) * 0.001), ReleaseOf(value(5))};
}

}  // namespace

EnvelopeSpec DlsRegion::GetVolumeEnvelopeSpec() const { return EnvelopeAt(articulations, kSlot_EG1Delay); }
EnvelopeSpec DlsRegion::GetModulationEnvelopeSpec() const { return EnvelopeAt(articulations, kSlot_EG2Delay); }
