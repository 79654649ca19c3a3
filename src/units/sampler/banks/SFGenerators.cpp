/*
 * Keeps the generator values of a zone, adds those of a preset to them and translates the result
 * into the slots and fields of a region. Values stay in the units of the file until ParseGenerator
 * converts them. Beside each value stands a mark that it was set, which decides what AddPreset
 * adds and what the region builder parses again at the sample.
 */
#include "units/sampler/banks/SFGenerators.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"

namespace {

constexpr UInt16 kOffsets[] = {kSF_StartOffset,           kSF_EndOffset,          kSF_LoopStartOffset,
                               kSF_LoopEndOffset,         kSF_StartCoarseOffset,  kSF_EndCoarseOffset,
                               kSF_LoopStartCoarseOffset, kSF_LoopEndCoarseOffset};

struct Range {
  // The low byte holds the low end: 0x3C24 is 36 to 60.
  explicit Range(SInt16 amount) : low(amount & 0xFF), high(amount >> 8 & 0xFF) {}
  SInt16 Amount() const { return static_cast<SInt16>(high << 8 | low); }
  int low;
  int high;
};

/// What both allow. It is empty, its low end above its high one, where they have nothing in common.
SInt16 Intersection(SInt16 zoneAmount, SInt16 presetAmount) {
  // 36 to 60 and 50 to 127 leave 50 to 60, but 36 to 40 would leave 50 to 40, which AnswersNothing
  // detects.
  Range range(zoneAmount);
  const Range preset(presetAmount);
  range.low = std::max(range.low, preset.low);
  range.high = std::min(range.high, preset.high);
  return range.Amount();
}

SInt32 Whole(SInt16 value) { return value * 65536; }
SInt32 Tenth(SInt16 value) { return static_cast<SInt32>(SInt64{value} * 65536 / 10); }
SInt32 Plain(SInt16 value) { return value; }
SInt32 Pan(SInt16 value) { return std::clamp<SInt32>(value, -500, 500); }

/// From cents above the format's lowest frequency to the pitch of a key.
SInt32 Frequency(SInt16 value) {
  // 8.176 Hz is the pitch of key 0 and 440 Hz that of key 69, so 6900 comes out as 6900 cents
  // again, but for rounding.
  const double hertz = 8.176 * std::exp2(value / 1200.0);
  return SaturateTo<SInt32>((1200 * std::log2(hertz / 440) + 6900) * 65536);
}

/// From centibels below full level to tenths of a percent of the 96 dB over which a volume envelope goes.
SInt32 VolumeSustain(SInt16 value) { return 1000 - std::clamp<SInt32>(value, 0, 960) * 1000 / 960; }
/// From what the level has lost to what is left, in tenths of a percent.
SInt32 ModulationSustain(SInt16 value) { return 1000 - std::clamp<SInt32>(value, 0, 1000); }

struct Translation {
  UInt16 generator;
  ArticulationSlot slot;
  SInt32 (*convert)(SInt16 value);
};

constexpr Translation kTranslations[] = {
    {5, kSlot_LFOToPitch, Tenth},
    {6, kSlot_VibratoToPitch, Tenth},
    {7, kSlot_EG2ToPitch, Tenth},
    {8, kSlot_FilterCutoff, Whole},
    {9, kSlot_FilterQ, Whole},
    {10, kSlot_LFOToCutoff, Tenth},
    {11, kSlot_EG2ToCutoff, Tenth},
    {13, kSlot_LFOToGain, Tenth},
    {15, kSlot_ChorusSend, Plain},
    {16, kSlot_ReverbSend, Plain},
    {17, kSlot_Pan, Pan},
    {21, kSlot_LFODelay, Whole},
    {22, kSlot_LFOFrequency, Frequency},
    {23, kSlot_VibratoDelay, Whole},
    {24, kSlot_VibratoFrequency, Frequency},
    {25, kSlot_EG2Delay, Whole},
    {26, kSlot_EG2Attack, Whole},
    {27, kSlot_EG2Hold, Whole},
    {28, kSlot_EG2Decay, Whole},
    {29, kSlot_EG2Sustain, ModulationSustain},
    {30, kSlot_EG2Release, Whole},
    {33, kSlot_EG1Delay, Whole},
    {34, kSlot_EG1Attack, Whole},
    {35, kSlot_EG1Hold, Whole},
    {36, kSlot_EG1Decay, Whole},
    {37, kSlot_EG1Sustain, VolumeSustain},
    {38, kSlot_EG1Release, Whole},
};

void SetRange(SInt16 value, UInt16& low, UInt16& high) {
  const Range range(value);
  low = static_cast<UInt16>(range.low);
  high = static_cast<UInt16>(range.high);
}

}  // namespace

SFGenerators::SFGenerators() {
  constexpr SInt16 kShortest = -12000, kAllKeys = 127 << 8;
  // Defaults go straight into mValues, so they do not count as set. -12000 time cents are 2^-10
  // seconds, about a millisecond.
  for (const int time : {21, 23, 25, 26, 27, 28, 30, 33, 34, 35, 36, 38}) mValues[time] = kShortest;
  mValues[kSF_FilterCutoff] = 13500;
  mValues[kSF_KeyRange] = mValues[kSF_VelocityRange] = kAllKeys;
  // -1 stands for none. For the root key, SetSample then turns to the recorded key.
  mValues[kSF_Key] = mValues[kSF_Velocity] = mValues[kSF_RootKey] = -1;
  mValues[kSF_ScaleTuning] = 100;
}

void SFGenerators::Set(UInt16 generator, SInt16 value) {
  // A value that changes nothing leaves the mark alone, so a generator that merely repeats its
  // default does not become set.
  if (mValues[generator] != value) Force(generator, value);
}

void SFGenerators::Force(UInt16 generator, SInt16 value) {
  mValues[generator] = value;
  mIsSet[generator] = true;
}

bool SFGenerators::HasOffsets() const {
  return std::ranges::any_of(kOffsets, [&](UInt16 offset) { return mValues[offset] != 0; });
}

bool SFGenerators::AnswersNothing() const {
  return std::ranges::any_of(std::array{kSF_KeyRange, kSF_VelocityRange}, [&](UInt16 generator) {
    const Range range(mValues[generator]);
    return range.low > range.high;
  });
}

void SFGenerators::AddPreset(const SFGenerators& preset) {
  for (UInt16 generator = 0; generator < kSFGenerators; ++generator) {
    const bool isIndex = generator == kSF_Instrument || generator == kSF_Sample;
    // Only marked values are added: an unset cutoff of the preset still reads 13500, and adding it
    // would make 27000. Offsets stay out because IndexPresets counts waves without looking at the
    // preset's values; with them, SetSample could take numbers that were not counted.
    if (preset.IsSet(generator) && !isIndex && std::ranges::count(kOffsets, generator) == 0) {
      SumValueFrom(generator, preset);
    }
  }
}

void SFGenerators::SumValueFrom(UInt16 generator, const SFGenerators& preset) {
  switch (generator) {
    case kSF_KeyRange:
    case kSF_VelocityRange:
      return Force(generator, Intersection(mValues[generator], preset[generator]));
    case kSF_Key:
    case kSF_Velocity:
    case kSF_RootKey:
      // These replace the zone's value, as -1 for none is nothing to add to.
      return Force(generator, preset[generator]);
    default:
      return Force(generator, static_cast<SInt16>(mValues[generator] + preset[generator]));
  }
}

void SFZone::ParseGenerator(UInt16 generator, SInt16 value) {
  constexpr SInt16 kLoop = 1, kLoopUntilRelease = 3;
  Articulations& articulations = region.articulations;
  const auto* found = std::ranges::find(kTranslations, generator, &Translation::generator);
  // A slot keeps the first value it gets. The second round at the sample therefore fills just the
  // slots that the zone's own generators left open, while the ranges and the attenuation below
  // take the latest value.
  if (found != std::end(kTranslations) && !articulations.IsSet(found->slot)) {
    articulations.SetParameterValue(found->slot, found->convert(value));
  }
  switch (generator) {
    case kSF_FilterCutoff:
      articulations.SetParameterValue(kSlot_VelocityToCutoff, Whole(2400));
      break;
    case kSF_KeyRange:
      SetRange(value, region.keyLow, region.keyHigh);
      break;
    case kSF_VelocityRange:
      SetRange(value, region.velocityLow, region.velocityHigh);
      break;
    case kSF_Attenuation:
      // 100 centibels are 10 dB: -4 * 655360 is -2621440, which GetGain turns into -4 dB.
      region.sampleInfo.attenuation = -4 * Tenth(value);  // banks are balanced for players that count 0.4 of it
      break;
    case kSF_SampleModes:
      // SetSample sets no loop points unless this is true.
      isLooping = isLooping || value == kLoop || value == kLoopUntilRelease;
      region.sampleInfo.loopType = value == kLoopUntilRelease ? 1 : 0;
      break;
    case kSF_ExclusiveClass:
      region.keyGroup = static_cast<UInt16>(value);
      break;
  }
}
