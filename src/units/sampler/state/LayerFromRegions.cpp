/*
 * Turns a group of bank regions with the same articulations into one layer. The first region
 * supplies the envelopes, LFOs, filter and connections, and each region then adds a zone with its
 * own sample and ranges. Connections come from a table that pairs each articulation slot with a
 * source, a destination and a divisor. The items are gathered in a local set and published
 * together at the end.
 */
#include "units/sampler/state/LayerState.h"

// What banks say of a sound, as a layer plays it.

namespace {

// The offsets from the first item must agree with the numbers that LoadFromRegions gives the
// envelopes and LFOs it makes.
constexpr UInt32 kVolumeEnvelope = kSamplerItem_Envelope, kModulationEnvelope = kSamplerItem_Envelope + 1;
constexpr UInt32 kLFO = kSamplerItem_LFO, kVibrato = kSamplerItem_LFO + 1;
constexpr UInt32 kAmplifierGain = kSamplerItem_Amplifier | kSamplerDestination_Gain;
constexpr UInt32 kAmplifierPan = kSamplerItem_Amplifier | kSamplerDestination_Pan;
constexpr UInt32 kFilterCutoff = kSamplerItem_Filter | kSamplerDestination_Cutoff;
constexpr UInt32 kOscillatorPitch = kSamplerItem_Oscillator | kSamplerDestination_Pitch;
// The MIDI controller numbers of the modulation wheel, channel volume, pan and expression.
constexpr UInt32 kWheel = 1, kVolume = 7, kPanControl = 10, kExpression = 11;
constexpr UInt32 kPressure = kSamplerSource_ChannelPressure;

/// What a bank's number is divided by.
constexpr Float64 kCents = 65536, kDecibels = 655360, kOctaves = 65536 * 1200, kPans = 1000;

// One row for each articulation slot that becomes a connection. Several rows may share a source
// and destination and differ only in their control, so that the wheel and the pressure each bring
// their own depth.
constexpr struct {
  ArticulationSlot slot;
  UInt32 source;
  UInt32 destination;
  // The bank's value divided by this is the connection's scale. With kCents 6553600 becomes 100,
  // and with kOctaves 78643200 becomes 1.
  Float64 unit;
  UInt32 transform = kSamplerTransform_Linear;
  // Turns the source around, so that full velocity or volume adds nothing and lower values take
  // effect.
  bool inverse = false;
  bool bipolar = false;
  // A second source, such as the wheel, that governs how far the first one reaches. It is 0 in
  // rows that have none.
  UInt32 control = 0;
} kConnections[] = {
    {kSlot_EG2ToPitch, kModulationEnvelope, kOscillatorPitch, kCents},
    {kSlot_VelocityToEG1Attack, kSamplerSource_Velocity, kVolumeEnvelope | kSamplerDestination_AttackTime, kOctaves},
    {kSlot_KeyToEG1Decay, kSamplerSource_Key, kVolumeEnvelope | kSamplerDestination_DecayTime, kOctaves},
    {kSlot_KeyToEG1Hold, kSamplerSource_Key, kVolumeEnvelope | kSamplerDestination_HoldTime, kOctaves},
    {kSlot_VelocityToEG2Attack, kSamplerSource_Velocity, kModulationEnvelope | kSamplerDestination_AttackTime,
     kOctaves},
    {kSlot_KeyToEG2Decay, kSamplerSource_Key, kModulationEnvelope | kSamplerDestination_DecayTime, kOctaves},
    {kSlot_KeyToEG2Hold, kSamplerSource_Key, kModulationEnvelope | kSamplerDestination_HoldTime, kOctaves},
    {kSlot_LFOToCutoff, kLFO, kFilterCutoff, kCents},
    {kSlot_LFOToCutoffByWheel, kLFO, kFilterCutoff, kCents, kSamplerTransform_Linear, false, false, kWheel},
    {kSlot_LFOToCutoffByPressure, kLFO, kFilterCutoff, kCents, kSamplerTransform_Linear, false, false, kPressure},
    {kSlot_EG2ToCutoff, kModulationEnvelope, kFilterCutoff, kCents},
    {kSlot_VelocityToCutoff, kSamplerSource_Velocity, kFilterCutoff, kCents},
    {kSlot_KeyToCutoff, kSamplerSource_Key, kFilterCutoff, kCents},
    {kSlot_LFOToGain, kLFO, kAmplifierGain, kDecibels, kSamplerTransform_Linear, false, true},
    {kSlot_LFOToGainByWheel, kLFO, kAmplifierGain, kDecibels, kSamplerTransform_Linear, false, true, kWheel},
    {kSlot_LFOToGainByPressure, kLFO, kAmplifierGain, kDecibels, kSamplerTransform_Linear, false, true, kPressure},
    {kSlot_VelocityToGain, kSamplerSource_Velocity, kAmplifierGain, kDecibels, kSamplerTransform_Concave, true},
    {kSlot_VolumeToGain, kVolume, kAmplifierGain, kDecibels, kSamplerTransform_Concave, true},
    {kSlot_ExpressionToGain, kExpression, kAmplifierGain, kDecibels, kSamplerTransform_Concave, true},
    {kSlot_BendToPitch, kSamplerSource_PitchWheel, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true,
     kSamplerSource_BendRange},
    {kSlot_KeyToPitch, kSamplerSource_Key, kOscillatorPitch, kCents},
    {kSlot_FineTuneToPitch, kSamplerSource_FineTuning, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true},
    {kSlot_VibratoToPitch, kVibrato, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true},
    {kSlot_VibratoToPitchByWheel, kVibrato, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true, kWheel},
    {kSlot_VibratoToPitchByPressure, kVibrato, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true,
     kPressure},
    {kSlot_LFOToPitch, kLFO, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true},
    {kSlot_LFOToPitchByWheel, kLFO, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true, kWheel},
    {kSlot_LFOToPitchByPressure, kLFO, kOscillatorPitch, kCents, kSamplerTransform_Linear, false, true, kPressure},
    {kSlot_PanControlToPan, kPanControl, kAmplifierPan, kPans, kSamplerTransform_Linear, false, true},
};

// The smallest range that holds both, with any gap between them: 0 to 40 and 60 to 80 give 0 to
// 80.
AUSamplerRange UnionOf(AUSamplerRange a, AUSamplerRange b) {
  return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

}  // namespace

// Needs at least one region, and all of them with the articulations of the first, which
// GroupBySound sees to.
void LayerState::LoadFromRegions(std::span<const DlsRegion* const> regions) {
  const DlsRegion& region = *regions.front();
  const Articulations& articulations = region.articulations;
  LayerItems items;
  // Envelope 0 shapes loudness, and so gets the flag for the convex attack. Envelope 1 is for
  // modulation.
  for (const UInt32 number : {0, 1}) {
    const auto envelope = MakeHeld<EnvelopeState>(number, *this, number == 0);
    envelope->LoadFromSpec(number == 0 ? region.GetVolumeEnvelopeSpec() : region.GetModulationEnvelopeSpec());
    items.envelopes.push_back(envelope);
    const auto lfo = MakeHeld<LFOState>(number, *this);
    lfo->LoadFromArticulations(articulations);
    items.lfos.push_back(lfo);
  }
  mFilter->LoadFromArticulations(articulations);

  constexpr UInt16 kIsNotSelfExclusive = 1;
  // The option bit says the opposite of the setting: options of 0 make the layer self-exclusive,
  // and options of 1 do not.
  Set(selfExclusive, (region.options & kIsNotSelfExclusive) == 0);
  // The bank counts in 65536ths of a cent, so 3276800 tunes by 50 cents.
  Set(fineTune, static_cast<Float32>(articulations.GetParameterValue(kSlot_Pitch) / kCents));
  // A fifth of the bank's number: 250 becomes 50.
  Set(pan, static_cast<Float32>(articulations.GetParameterValue(kSlot_Pan) * 0.2));

  // No slot holds this link, so it is made for every layer here. Being inverse, it adds nothing at
  // envelope level 1 and -96 dB at level 0, which is how the envelope fades a note.
  AddOwnConnection(items, {kVolumeEnvelope, kAmplifierGain, -96, kSamplerTransform_Linear, true, false, 0});
  for (const auto& row : kConnections) {
    const SInt32 value = articulations.GetParameterValue(row.slot);
    // A scale of zero would move nothing, and kNoTime marks a slot without a usable value. Neither
    // is worth a connection.
    if (value == 0 || value == kNoTime) continue;
    AddOwnConnection(items, {row.source, row.destination, static_cast<Float32>(value / row.unit), row.transform,
                             row.inverse, row.bipolar, row.control});
    // Without this, a connection to the cutoff could move a filter that is switched off.
    if (row.destination == kFilterCutoff) mFilter->SetEnabled(true);
  }

  for (const DlsRegion* zoneRegion : regions) {
    // The zone's number is its place in the list, because the size is read before it is added.
    const auto zone = MakeHeld<ZoneState>(static_cast<UInt32>(items.zones.size()), *this);
    zone->LoadSample(zoneRegion->waveID);
    zone->LoadFromRegion(*zoneRegion);
    const bool isFirst = items.zones.empty();
    // The first zone replaces the layer's range instead of widening it, or else the range that the
    // layer had before would stay part of the union. Zones of 0 to 40 and 41 to 60 give 0 to 60.
    Set(keyRange, isFirst ? zone->keyRange : UnionOf(keyRange, zone->keyRange));
    Set(velocityRange, isFirst ? zone->velocityRange : UnionOf(velocityRange, zone->velocityRange));
    items.zones.push_back(zone);
  }
  // Comes last, so that the layer shows its envelopes, connections and zones only as a complete
  // set. If a step above throws, the items gathered so far are simply dropped.
  Publish(std::move(items));
}
