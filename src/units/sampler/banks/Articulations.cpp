/*
 * Keeps the settings a bank makes for an instrument or region, each in a numbered slot. The table
 * of default connections does two jobs: the position of an entry is its slot number, and its scale
 * is the value of a slot that was never set. AddConnection finds the slot for a connection from a
 * file, SetParameterValue brings its value to one form, and UseInstrumentDefaults fills the gaps
 * of a region from its instrument. Since mIsSet tells a set slot from an unset one, a bank can
 * also set 0.
 */
#include "units/sampler/banks/Articulations.h"

#include <algorithm>

namespace {

// The numbers are those of the DLS format and are compared with the file's directly. From 0x80 to
// 0xFF the low seven bits are a MIDI controller: 0x87 is controller 7, volume, and 0xDB is
// controller 91, reverb. From 0x100 on they are registered parameters, 0x100 being number 0, the
// bend range.
enum Source : UInt16 {
  kSource_None = 0,
  kSource_LFO = 1,
  kSource_Velocity = 2,
  kSource_Key = 3,
  kSource_EG2 = 5,
  kSource_Bend = 6,
  kSource_Pressure = 8,
  kSource_Vibrato = 9,
  kSource_Wheel = 0x81,
  kSource_Volume = 0x87,
  kSource_Pan = 0x8A,
  kSource_Expression = 0x8B,
  kSource_Reverb = 0xDB,
  kSource_Chorus = 0xDD,
  kSource_BendRange = 0x100,
  kSource_FineTune = 0x101,
  kSource_CoarseTune = 0x102,
};

// These too must match the numbers in the file. Each EG2 stage lies 0x104 above the same stage of
// EG1, as 0x206 and 0x30A for the attack; the shutdown exists for EG1 only.
enum Destination : UInt16 {
  kTo_Gain = 1,
  kTo_Pitch = 3,
  kTo_Pan = 4,
  kTo_Key = 5,
  kTo_Chorus = 0x80,
  kTo_Reverb = 0x81,
  kTo_LFOFrequency = 0x104,
  kTo_LFODelay = 0x105,
  kTo_VibratoFrequency = 0x114,
  kTo_VibratoDelay = 0x115,
  kTo_EG1Attack = 0x206,
  kTo_EG1Decay = 0x207,
  kTo_EG1Release = 0x209,
  kTo_EG1Sustain = 0x20A,
  kTo_EG1Delay = 0x20B,
  kTo_EG1Hold = 0x20C,
  kTo_EG1Shutdown = 0x20D,
  kTo_EG2Attack = 0x30A,
  kTo_EG2Decay = 0x30B,
  kTo_EG2Release = 0x30D,
  kTo_EG2Sustain = 0x30E,
  kTo_EG2Delay = 0x30F,
  kTo_EG2Hold = 0x310,
  kTo_Cutoff = 0x500,
  kTo_Q = 0x501,
};

struct DefaultConnection {
  UInt16 source;
  UInt16 control;
  UInt16 destination;
  SInt32 scale;
};

constexpr SInt32 kOne = 65536;
// Pitch in cents, with 6900 at 440 Hz, times 65536: 1200 * log2(5 / 440) + 6900 is about -851.3.
constexpr SInt32 kFiveHertz = -55791972;
// Time cents are 1200 * log2(seconds), so 0.01 s is about -7972.6, here times 65536. One second
// would be 0, which is why no time at all needs a value of its own, kNoTime.
constexpr SInt32 kTenMilliseconds = -522494111;
constexpr SInt32 kFifteenMilliseconds = -476490788;
constexpr SInt32 kFilterOff = 0x7FFFFFFF;

/// In the order of the slots.
constexpr DefaultConnection kDefaults[] = {
    {kSource_None, kSource_None, kTo_LFOFrequency, kFiveHertz},
    {kSource_None, kSource_None, kTo_LFODelay, kTenMilliseconds},
    {kSource_None, kSource_None, kTo_VibratoFrequency, kFiveHertz},
    {kSource_None, kSource_None, kTo_VibratoDelay, kTenMilliseconds},
    {kSource_None, kSource_None, kTo_EG1Delay, kNoTime},
    {kSource_None, kSource_None, kTo_EG1Attack, kNoTime},
    {kSource_None, kSource_None, kTo_EG1Hold, kNoTime},
    {kSource_None, kSource_None, kTo_EG1Decay, kNoTime},
    {kSource_None, kSource_None, kTo_EG1Sustain, 1000},
    {kSource_None, kSource_None, kTo_EG1Release, kNoTime},
    {kSource_None, kSource_None, kTo_EG1Shutdown, kFifteenMilliseconds},
    {kSource_Velocity, kSource_None, kTo_EG1Attack, kNoTime},
    {kSource_Key, kSource_None, kTo_EG1Decay, kNoTime},
    {kSource_Key, kSource_None, kTo_EG1Hold, kNoTime},
    {kSource_None, kSource_None, kTo_EG2Delay, kNoTime},
    {kSource_None, kSource_None, kTo_EG2Attack, kNoTime},
    {kSource_None, kSource_None, kTo_EG2Hold, kNoTime},
    {kSource_None, kSource_None, kTo_EG2Decay, kNoTime},
    {kSource_None, kSource_None, kTo_EG2Sustain, 1000},
    {kSource_None, kSource_None, kTo_EG2Release, kNoTime},
    {kSource_Velocity, kSource_None, kTo_EG2Attack, kNoTime},
    {kSource_Key, kSource_None, kTo_EG2Decay, kNoTime},
    {kSource_Key, kSource_None, kTo_EG2Hold, kNoTime},
    {kSource_Key, kSource_None, kTo_Key, 12800 * kOne},
    {kSource_CoarseTune, kSource_None, kTo_Key, 6400 * kOne},
    {kSource_None, kSource_None, kTo_Cutoff, kFilterOff},
    {kSource_None, kSource_None, kTo_Q, 0},
    {kSource_LFO, kSource_None, kTo_Cutoff, 0},
    {kSource_LFO, kSource_Wheel, kTo_Cutoff, 0},
    {kSource_LFO, kSource_Pressure, kTo_Cutoff, 0},
    {kSource_EG2, kSource_None, kTo_Cutoff, 0},
    {kSource_Velocity, kSource_None, kTo_Cutoff, 0},
    {kSource_Key, kSource_None, kTo_Cutoff, 0},
    {kSource_LFO, kSource_None, kTo_Gain, 0},
    {kSource_LFO, kSource_Wheel, kTo_Gain, 0},
    {kSource_LFO, kSource_Pressure, kTo_Gain, 0},
    {kSource_Velocity, kSource_None, kTo_Gain, -960 * kOne},
    {kSource_Volume, kSource_None, kTo_Gain, -960 * kOne},
    {kSource_Expression, kSource_None, kTo_Gain, -960 * kOne},
    {kSource_None, kSource_None, kTo_Pitch, 0},
    {kSource_Bend, kSource_BendRange, kTo_Pitch, 12800 * kOne},
    {kSource_Key, kSource_None, kTo_Pitch, 12800 * kOne},
    {kSource_FineTune, kSource_None, kTo_Pitch, 100 * kOne},
    {kSource_Vibrato, kSource_None, kTo_Pitch, 0},
    {kSource_Vibrato, kSource_Wheel, kTo_Pitch, 0},
    {kSource_Vibrato, kSource_Pressure, kTo_Pitch, 0},
    {kSource_LFO, kSource_None, kTo_Pitch, 0},
    {kSource_LFO, kSource_Wheel, kTo_Pitch, 0},
    {kSource_LFO, kSource_Pressure, kTo_Pitch, 0},
    {kSource_EG2, kSource_None, kTo_Pitch, 0},
    {kSource_None, kSource_None, kTo_Pan, 0},
    {kSource_Pan, kSource_None, kTo_Pan, 508},
    {kSource_Reverb, kSource_None, kTo_Reverb, 1000},
    {kSource_None, kSource_None, kTo_Reverb, 0},
    {kSource_Chorus, kSource_None, kTo_Chorus, 1000},
    {kSource_None, kSource_None, kTo_Chorus, 0},
};
// This checks the number of entries, not their order. A new slot has to go into the enumeration
// and the table at the same position, or connections end up in the wrong slots.
static_assert(std::size(kDefaults) == kArticulationSlots);

/// Some banks write small numbers as they are, others with 16 binary digits after the point.
SInt32 Normalized(ArticulationSlot slot, SInt32 value) {
  switch (slot) {
    case kSlot_EG1Sustain:
    case kSlot_EG2Sustain:
    case kSlot_ReverbControlToSend:
    case kSlot_ChorusControlToSend:
      // 1000 stays 1000, and 1000 * 65536 becomes 1000 as well. Plain values reach only to 1000
      // for a full level, far below kOne, so the two forms do not meet in that range.
      return value >= kOne ? value >> 16 : value;
    case kSlot_Pan:
      // The shift by 15 with the lowest bit cleared gives twice the whole part: 100 * 65536
      // becomes 200, and -100 * 65536 becomes -200. Values from -508 to 508 are taken as plain
      // numbers and stay.
      return value < -508 || value > 508 ? value >> 15 & ~1 : value;
    default:
      return value;
  }
}

}  // namespace

SInt32 Articulations::GetParameterValue(ArticulationSlot slot) const {
  // An unset slot holds 0 in mValues, which is not its default, so the flag has to be asked first.
  return mIsSet[slot] ? mValues[slot] : kDefaults[slot].scale;
}

void Articulations::SetParameterValue(ArticulationSlot slot, SInt32 value) {
  // When a slot is set more than once, the last value stands.
  mValues[slot] = Normalized(slot, value);
  mIsSet[slot] = true;
}

void Articulations::AddConnection(const ConnectionBlock& block) {
  // The transform is not compared. A block with no source, no control and the vibrato delay as
  // destination matches entry 3, which is kSlot_VibratoDelay.
  const auto* found = std::ranges::find_if(kDefaults, [&](const DefaultConnection& connection) {
    return connection.source == block.source && connection.control == block.control &&
           connection.destination == block.destination;
  });
  if (found != std::end(kDefaults)) {
    SetParameterValue(static_cast<ArticulationSlot>(found - kDefaults), block.scale);
  }
}

void Articulations::UseInstrumentDefaults(const Articulations& instrument) {
  for (UInt32 slot = 0; slot < kArticulationSlots; ++slot) {
    // The instrument's value is already in its final form and is copied as it is. Slots set in
    // neither keep 0, so two objects with the same settings compare as equal.
    if (!mIsSet[slot] && instrument.mIsSet[slot]) mValues[slot] = instrument.mValues[slot];
  }
  // The flags are joined only after the loop; joined before it, every slot of the instrument would
  // seem to be set here and no value would be copied.
  mIsSet |= instrument.mIsSet;
}
