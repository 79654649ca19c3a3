#pragma once

#include <span>

#include "units/sampler/state/ComponentState.h"
#include "units/sampler/voice/ControlSource.h"

/// A slow oscillator of a sounding zone.
class VoiceLFO {
 public:
  /// What connections move: the delay and the rate, in octaves.
  static constexpr UInt32 kInputs = 2;
  using Inputs = std::span<const Float32, kInputs>;

  /// Before a new note.
  void Reset() {
    mRateOctaves = mPhase = 0;
    mDelayLeft = 0;
    mOutput = 0.5f;
  }
  /// Takes over the state's settings, also while it sounds.
  void Configure(const LFOState& state, Float32 sampleRate);
  void Start(Inputs inputs);
  void Modulate(Inputs inputs) {
    if (inputs[1] != mRateOctaves) SetRate(inputs[1]);
  }

  /// How far the next run may go: a quarter of a period, so that the shape is kept.
  UInt32 RunFrames(UInt32 frames) const;
  void Run(UInt32 frames);

  UInt32 ElementID() const { return mElementID; }
  /// From 0 to 1, and in the middle while it rests.
  const ControlSource& Output() const { return mOutput; }

 private:
  void SetRate(Float32 octaves);
  Float32 Wave() const;

  UInt32 mElementID = 0;
  UInt32 mWaveform = 0;
  Float32 mDelay = 0;  // seconds
  Float32 mRate = 0;   // Hz
  Float32 mSampleRate = 0;
  Float32 mRateOctaves = 0;

  UInt32 mDelayLeft = 0;  // frames
  Float32 mPhase = 0;     // below 1
  Float32 mStep = 0;      // of the phase in a frame
  ControlSource mOutput{0.5f};
};
