#pragma once

#include "music/MusicEvent.h"

/// How beats and seconds go together.
class TempoMap {
 public:
  static constexpr Float64 kDefaultTempo = 120;  // beats per minute

  /// Tempos come in the order of their beats.
  void Add(Float64 beat, Float64 beatsPerMinute);

  /// A change counts from behind its beat.
  Float64 TempoAt(Float64 beats) const;
  Float64 SecondsOf(Float64 beats) const;
  Float64 BeatsOf(Float64 seconds) const;

 private:
  struct Entry {
    Float64 beat;
    Float64 seconds;
    Float64 tempo;
  };
  /// The last entry before a beat or second, or the first.
  const Entry& Before(Float64 Entry::*unit, Float64 value) const;

  std::vector<Entry> mEntries{{0, 0, kDefaultTempo}};
  bool mIsDefault = true;
};

/// How beats and bars go together.
class MeterTrack {
 public:
  struct Meter {
    Float64 beat = 0;  // where it begins
    SInt32 bar = 1;    // that begins there
    UInt16 numerator = 4;
    UInt16 denominator = 4;

    Float64 BeatLength() const { return 4.0 / denominator; }
    Float64 BarLength() const { return numerator * BeatLength(); }
  };

  /// Meters come in the order of their beats. One that makes no bars is left out.
  void Add(Float64 beat, UInt32 numerator, UInt32 denominatorPower);

  /// Null for a tempo track that was never edited.
  const Meter* First() const { return mMeters.empty() ? nullptr : mMeters.data(); }
  HvBarBeatTime BarBeatTimeOf(Float64 beats, UInt16 subbeatDivisor) const;
  Float64 BeatsOf(const HvBarBeatTime& time) const;

 private:
  /// The last meter that begins at or before a beat or bar, or the first.
  template <class Unit>
  Meter At(Unit Meter::*unit, Unit value) const;

  std::vector<Meter> mMeters;
};

/// What a tempo track says.
struct SequenceMaps {
  SequenceMaps() = default;
  explicit SequenceMaps(const MusicEventList& tempoTrack);

  TempoMap tempo;
  MeterTrack meter;
};

/// How beats and the ticks of MIDI files go together. Above 0 a resolution counts the ticks of a beat. Below, its high
/// byte is less the number of frames in a second, and its low one that of ticks in a frame.
Float64 TicksPerBeat(SInt16 resolution);
