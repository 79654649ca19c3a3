#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "units/sampler/state/EnvelopeState.h"
#include "units/sampler/voice/ControlSource.h"

/// An envelope of a sounding zone: from silence up when the gate opens, and down when it closes.
class VoiceEnvelope {
 public:
  /// What connections move, in the order of the stages: times in octaves, and a factor for the sustain level.
  static constexpr UInt32 kInputs = 6;
  static constexpr UInt32 kSustainInput = EnvelopeState::kSustain;
  using Inputs = std::span<const Float32, kInputs>;

  /// Before a new note.
  void Reset() {
    ShutDown();
    mLevel = 0;
    mInputs = {0, 0, 0, 0, 1, 0};
  }
  /// Takes over the state's shape, also while it sounds.
  void Configure(const EnvelopeState& state, Float32 sampleRate);
  void Modulate(Inputs inputs);

  void OpenGate();
  /// The frames count from the next run.
  void CloseGate(UInt32 frame);
  void FastRelease();
  void ShutDown();

  /// How far the next run may go: to the end of the stage.
  UInt32 RunFrames(UInt32 frames) const { return mStage == kOff ? frames : std::min({frames, mLeft, mUntilRelease}); }
  void Run(UInt32 frames);

  UInt32 ElementID() const { return mElementID; }
  /// From 0 to 1.
  const ControlSource& Output() const { return mOutput; }
  bool IsOff() const { return mStage == kOff; }
  bool IsHeld() const { return mStage <= kSustain; }

 private:
  using enum EnvelopeState::Stage;
  static constexpr UInt32 kForEver = 0xFFFFFFFF;

  struct Stage {
    Float32 start = 0;
    Float32 end = 0;
    Float32 seconds = 0;  // without what connections make of it
    UInt32 curve = kSamplerCurve_Linear;
    UInt32 frames = 0;
    Float64 factor = 0;  // of the curve, for each frame
  };

  void Shape(UInt32 stage);
  void Enter(UInt32 stage);
  Float32 LevelAfter(UInt32 frames) const;
  void Tell() { mOutput.store(mIsEnabled ? mLevel : 0, std::memory_order_relaxed); }

  std::array<Stage, kOff> mStages;
  std::array<Float32, kInputs> mInputs;
  UInt32 mElementID = 0;
  Float32 mSampleRate = 0;
  Float32 mSustainLevel = 1;
  bool mIsEnabled = true;
  bool mHasSustain = true;

  UInt32 mStage = kOff;
  bool mIsGateOpen = false;
  Float32 mLevel = 0;
  UInt32 mLeft = 0;  // frames of the stage
  UInt32 mUntilRelease = kForEver;
  ControlSource mOutput{0};
};
