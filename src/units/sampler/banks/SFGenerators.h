#pragma once

#include <array>
#include <bitset>

#include "units/sampler/banks/DlsInstrument.h"

/// The generators of a SoundFont that are named here; the others go from number to articulation by a table.
enum SFGenerator : UInt16 {
  kSF_StartOffset = 0,
  kSF_EndOffset = 1,
  kSF_LoopStartOffset = 2,
  kSF_LoopEndOffset = 3,
  kSF_StartCoarseOffset = 4,
  kSF_FilterCutoff = 8,
  kSF_EndCoarseOffset = 12,
  kSF_KeyToEG2Hold = 31,
  kSF_KeyToEG2Decay = 32,
  kSF_KeyToEG1Hold = 39,
  kSF_KeyToEG1Decay = 40,
  kSF_Instrument = 41,
  kSF_KeyRange = 43,
  kSF_VelocityRange = 44,
  kSF_LoopStartCoarseOffset = 45,
  kSF_Key = 46,
  kSF_Velocity = 47,
  kSF_Attenuation = 48,
  kSF_LoopEndCoarseOffset = 50,
  kSF_CoarseTune = 51,
  kSF_FineTune = 52,
  kSF_Sample = 53,
  kSF_SampleModes = 54,
  kSF_ScaleTuning = 56,
  kSF_ExclusiveClass = 57,
  kSF_RootKey = 58,
  kSFGenerators = 61
};

/// The generators of one zone. Those that were not set have the format's defaults.
class SFGenerators {
 public:
  SFGenerators();

  SInt16 operator[](UInt16 generator) const { return mValues[generator]; }
  bool IsSet(UInt16 generator) const { return mIsSet[generator]; }
  /// A value that is there already does not count as set.
  void Set(UInt16 generator, SInt16 value);
  /// Counts as set whatever the value.
  void Force(UInt16 generator, SInt16 value);
  /// Combines what a preset sets with the values of an instrument's zone.
  void AddPreset(const SFGenerators& preset);
  /// Whether the zone plays its sample between other points than the rest.
  bool HasOffsets() const;
  /// Whether there is no key or no velocity in the zone's range.
  bool AnswersNothing() const;

 private:
  void SumValueFrom(UInt16 generator, const SFGenerators& preset);

  std::array<SInt16, kSFGenerators> mValues = {};
  std::bitset<kSFGenerators> mIsSet;
};

/// A region while its generators are read.
struct SFZone {
  /// Writes a generator into the region. An articulation keeps its first value.
  void ParseGenerator(UInt16 generator, SInt16 value);

  SFGenerators generators;
  DlsRegion region;
  bool isLooping = false;
};
