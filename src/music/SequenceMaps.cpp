#include "music/SequenceMaps.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "platform/Saturate.h"

// Tempo

void TempoMap::Add(Float64 beat, Float64 beatsPerMinute) {
  beat = std::max(beat, 0.0);
  // Before a first tempo that comes later, the default one counts.
  if (std::exchange(mIsDefault, false) && beat == 0) {
    mEntries = {{beat, 0, beatsPerMinute}};
    return;
  }
  const Entry& last = mEntries.back();
  mEntries.push_back({beat, last.seconds + (beat - last.beat) / last.tempo * 60, beatsPerMinute});
}

const TempoMap::Entry& TempoMap::Before(Float64 Entry::*unit, Float64 value) const {
  const auto next = std::ranges::lower_bound(mEntries, value, {}, unit);
  return next == mEntries.begin() ? *next : *std::prev(next);
}

Float64 TempoMap::TempoAt(Float64 beats) const { return Before(&Entry::beat, std::max(beats, 0.0)).tempo; }

Float64 TempoMap::SecondsOf(Float64 beats) const {
  if (!(beats > 0)) return 0;
  const Entry& entry = Before(&Entry::beat, beats);
  return entry.seconds + (beats - entry.beat) / entry.tempo * 60;
}

Float64 TempoMap::BeatsOf(Float64 seconds) const {
  if (!(seconds > 0)) return 0;
  const Entry& entry = Before(&Entry::seconds, seconds);
  return entry.beat + (seconds - entry.seconds) / 60 * entry.tempo;
}

// Meter

namespace {

struct Quotient {
  SInt64 whole;
  SInt64 rest;
};

/// Rounded down, so that the rest is never below 0. Divided by 0 a number stays whole.
Quotient DivideDown(SInt64 number, SInt64 divisor) {
  if (divisor == 0) return {number, 0};
  const Quotient quotient{number / divisor, number % divisor};
  return quotient.rest < 0 ? Quotient{quotient.whole - 1, quotient.rest + divisor} : quotient;
}

}  // namespace

void MeterTrack::Add(Float64 beat, UInt32 numerator, UInt32 denominatorPower) {
  if (numerator == 0 || denominatorPower >= 16) return;
  const Meter last = mMeters.empty() ? Meter{} : mMeters.back();
  const auto bars = SaturateTo<SInt32>(std::max((beat - last.beat) / last.BarLength(), 0.0));
  mMeters.push_back({beat, ClipTo<SInt32>(SInt64{last.bar} + bars), static_cast<UInt16>(numerator),
                     static_cast<UInt16>(1 << denominatorPower)});
}

template <class Unit>
MeterTrack::Meter MeterTrack::At(Unit Meter::*unit, Unit value) const {
  if (mMeters.empty()) return {};
  const auto next = std::ranges::upper_bound(mMeters, value, {}, unit);
  return next == mMeters.begin() ? *next : *std::prev(next);
}

HvBarBeatTime MeterTrack::BarBeatTimeOf(Float64 beats, UInt16 subbeatDivisor) const {
  const Meter meter = At(&Meter::beat, beats);
  const auto subbeats = SaturateTo<SInt64>(std::round((beats - meter.beat) * subbeatDivisor));
  const SInt64 perBeat = subbeatDivisor * 4 / meter.denominator;
  const SInt64 perBar = SInt64{subbeatDivisor} * 4 * meter.numerator / meter.denominator;
  const Quotient bars = DivideDown(subbeats, perBar);
  const Quotient beat = DivideDown(bars.rest, perBeat);
  return {ClipTo<SInt32>(ClipTo<SInt32>(bars.whole) + SInt64{meter.bar}), static_cast<UInt16>(beat.whole + 1),
          static_cast<UInt16>(beat.rest), subbeatDivisor};
}

Float64 MeterTrack::BeatsOf(const HvBarBeatTime& time) const {
  const Meter meter = At(&Meter::bar, time.bar);
  const Float64 subbeats = time.subbeatDivisor == 0 ? 0 : Float64(time.subbeat) / time.subbeatDivisor;
  return meter.beat + (Float64(time.bar) - meter.bar) * meter.BarLength() + (time.beat - 1) * meter.BeatLength() +
         subbeats;
}

// Both

SequenceMaps::SequenceMaps(const MusicEventList& tempoTrack) {
  for (const MusicEvent& event : tempoTrack) {
    if (event.Kind() == kMusicEvent_ExtendedTempo) {
      tempo.Add(event.Time(), event.Tempo());
    } else if (event.IsMeta(kMeta_TimeSignature) && event.Bytes().size() >= 2) {
      meter.Add(event.Time(), event.Bytes()[0], event.Bytes()[1]);
    }
  }
  if (!meter.First()) meter.Add(0, 4, 2);
}

Float64 TicksPerBeat(SInt16 resolution) {
  if (resolution > 0) return resolution;
  return -(resolution >> 8) * (resolution & 0x7F);
}
