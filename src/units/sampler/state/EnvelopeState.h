#pragma once

#include <array>

#include "units/sampler/state/ComponentState.h"

/// A level that follows a note through its stages.
class EnvelopeState final : public ComponentState {
 public:
  enum Stage : UInt32 { kDelay, kAttack, kHold, kDecay, kSustain, kRelease, kClosing, kOff };
  static constexpr UInt32 kMostStages = 10;

  /// Those that shape the loudness attack along a convex curve.
  EnvelopeState(UInt32 number, LayerState& layer, bool isForAmplitude = false);
  std::span<const PropertyRow> Properties() const override;

  // For any thread. Stages are below kMostStages.

  UInt32 GetStageCount() const { return mStageCount; }
  /// kSampler_Unset when the decay runs on to the release.
  UInt32 GetSustainStage() const { return mSustainStage; }
  /// In seconds. A sustain stage of silence takes none.
  Float32 GetTime(UInt32 stage) const;
  Float32 GetLevel(UInt32 stage) const { return mLevels[stage]; }
  /// kSamplerCurve_...
  UInt32 GetCurveType(UInt32 stage) const { return mCurves[stage]; }

  // For control threads. They throw a status for a stage that has no such value.

  void SetStageCount(UInt32 count);
  void SetSustainStage(UInt32 stage);
  void SetTime(UInt32 stage, Float32 seconds);
  void SetLevel(UInt32 stage, Float32 level);
  void SetCurveType(UInt32 stage, UInt32 curve);

  void LoadFromSpec(const EnvelopeSpec& spec);
  void Save(HvQLDictionary& preset) const override;
  void Restore(const HvQLDictionary& preset) override;

 private:
  void CheckStage(UInt32 stage) const;
  Float32 GetSustainLevel() const;
  void SetSustainLevel(Float32 level) { SetLevel(mSustainStage, level); }
  void GetStageData(AUSamplerEnvelopeStageData& ioData) const;
  void SetStageData(AUSamplerEnvelopeStageData data);

  std::atomic<UInt32> mStageCount{7};
  std::atomic<UInt32> mSustainStage{kSustain};
  std::array<std::atomic<Float32>, kMostStages> mTimes;
  std::array<std::atomic<Float32>, kMostStages> mLevels;
  std::array<std::atomic<UInt32>, kMostStages> mCurves;
};
