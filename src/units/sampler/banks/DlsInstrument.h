#pragma once

#include <string>
#include <vector>

#include "units/sampler/banks/Articulations.h"

Float32 SecondsOfTimeCents(SInt32 timeCents);

struct EnvelopeSpec {
  Float32 delay = 0;  // seconds, as all times here
  Float32 attack = 0;
  Float32 hold = 0;
  Float32 decay = 0;
  Float32 sustainLevel = 1;
  Float32 release = 0;
};

/// How a wave is tuned and looped.
struct WaveSampleInfo {
  SInt32 unityNote = 60;
  SInt32 fineTune = 0;     // cents
  SInt32 attenuation = 0;  // 1/655360 dB; negative values make it softer
  UInt32 loopType = 0;     // 1: until the key is released
  UInt32 loopStart = 0;    // frames
  UInt32 loopLength = 0;   // 0: no loop. The file may place a loop beyond the wave's end.
};

/// The wave of a region that has none.
constexpr UInt32 kNoWaveID = 0xFFFFFFFF;

/// The part of an instrument that answers some keys and velocities with one wave.
struct DlsRegion {
  UInt16 keyLow = 0;
  UInt16 keyHigh = 127;
  UInt16 velocityLow = 0;
  UInt16 velocityHigh = 127;
  UInt16 options = 0;  // bit 0: a key that is struck again does not end its earlier note
  UInt16 keyGroup = 0;
  WaveSampleInfo sampleInfo;
  UInt32 waveID = kNoWaveID;
  Articulations articulations;

  EnvelopeSpec GetVolumeEnvelopeSpec() const;
  EnvelopeSpec GetModulationEnvelopeSpec() const;
  Float64 GetGain() const { return sampleInfo.attenuation / 655360.0; }  // dB
  bool HasSameArticulations(const DlsRegion& other) const { return articulations == other.articulations; }
};

/// One sound of a bank. It does not change once the bank has handed it out.
struct DlsInstrument {
  std::string name;
  std::vector<DlsRegion> regions;
};

/// A damaged bank could ask for billions.
constexpr size_t kMostRegions = 65536;
