#pragma once

#include <array>

#include "units/sampler/banks/DlsInstrument.h"
#include "units/sampler/state/SamplerState.h"

class LayerState;

/// An item of a layer.
class ComponentState : public SamplerState {
 public:
  UInt32 GetElementID() const override;
  LayerState& Layer() const;
  /// Its number among the layer's items of its kind.
  UInt32 Number() const { return Index(); }

  // For control threads.

  const PropertyRow* FindProperty(UInt32 id) const override;
  virtual void Save(HvQLDictionary& preset) const;
  /// Throws a status for what is no such item.
  virtual void Restore(const HvQLDictionary& preset);

 protected:
  /// The kind is kSamplerItem_...
  ComponentState(UInt32 kind, UInt32 number, LayerState& layer);

 private:
  const UInt32 mKind;
};

class OscillatorState final : public ComponentState {
 public:
  explicit OscillatorState(LayerState& layer) : ComponentState(kSamplerItem_Oscillator, 0, layer) {}
  std::span<const PropertyRow> Properties() const override { return {}; }
};

/// Its gain and pan come on top of those of the layer.
class AmplifierState final : public ComponentState {
 public:
  explicit AmplifierState(LayerState& layer) : ComponentState(kSamplerItem_Amplifier, 0, layer) {}
  std::span<const PropertyRow> Properties() const override;

  Setting<kGain> gain;
  Setting<kPan> pan;
};

inline constexpr SettingKind<UInt32> kFilterType{kSamplerProperty_FilterType, "type", 40, 40, 40,
                                                 SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<Float32> kCutoff{kSamplerProperty_Cutoff, "cutoff", 10000, 200, 10000};  // Hz
inline constexpr SettingKind<Float32> kResonance{kSamplerProperty_Resonance, "resonance", 0, 0, 20};  // dB

/// Off at first.
class LPFilterState final : public ComponentState {
 public:
  explicit LPFilterState(LayerState& layer);
  std::span<const PropertyRow> Properties() const override;
  void LoadFromArticulations(const Articulations& articulations);

  Setting<kFilterType> type;
  Setting<kCutoff> cutoff;
  Setting<kResonance> resonance;
};

inline constexpr SettingKind<UInt32> kWaveform{
    kSamplerProperty_Waveform, "waveform", kSamplerWaveform_Triangle, 0, 29, SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<Float32> kLFODelay{kSamplerProperty_Delay, "delay", 0.01f, 0, 60};     // seconds
inline constexpr SettingKind<Float32> kLFORate{kSamplerProperty_Rate, "rate", 5, 1.0f / 128, 128};  // Hz

class LFOState final : public ComponentState {
 public:
  LFOState(UInt32 number, LayerState& layer) : ComponentState(kSamplerItem_LFO, number, layer) {}
  std::span<const PropertyRow> Properties() const override;
  /// The first LFO is the bank's for everything, the second one that for vibrato.
  void LoadFromArticulations(const Articulations& articulations);

  Setting<kWaveform> waveform;  // those below kSamplerWaveform_Sine are none
  Setting<kLFODelay> delay;
  Setting<kLFORate> rate;
};

/// A level that follows a note through its stages.
class EnvelopeState final : public ComponentState {
 public:
  enum Curve : UInt32 { kLinear, kConcave, kConvex };
  enum Stage : UInt32 { kDelay, kAttack, kHold, kDecay, kSustain, kRelease, kClosing, kOff };
  static constexpr UInt32 kMostStages = 10;

  /// Those that shape the loudness attack along a convex curve.
  EnvelopeState(UInt32 number, LayerState& layer, bool isForAmplitude);
  std::span<const PropertyRow> Properties() const override;
  void Save(HvQLDictionary& preset) const override;
  void Restore(const HvQLDictionary& preset) override;
  void LoadFromSpec(const EnvelopeSpec& spec);

  // For any thread. Stages are below kMostStages.

  UInt32 GetStageCount() const { return mStageCount; }
  /// kSampler_Unset when the decay runs on to the release.
  UInt32 GetSustainStage() const { return mSustainStage; }
  /// In seconds. A sustain stage of silence takes none.
  Float32 GetTime(UInt32 stage) const;
  Float32 GetLevel(UInt32 stage) const { return mLevels[stage]; }
  Curve GetCurveType(UInt32 stage) const { return mCurves[stage]; }

  // For control threads. Throw a status for a stage that has no such value.

  void SetStageCount(UInt32 count);
  void SetSustainStage(UInt32 stage);
  void SetTime(UInt32 stage, Float32 seconds);
  void SetLevel(UInt32 stage, Float32 level);
  /// kSamplerCurve_...
  void SetCurveType(UInt32 stage, UInt32 curve);

 private:
  void CheckStage(UInt32 stage) const;
  template <UInt32 stage>
  Float32 GetStageTime() const {
    return GetTime(stage);
  }
  template <UInt32 stage>
  void SetStageTime(Float32 seconds) {
    SetTime(stage, seconds);
  }
  Float32 GetSustainLevel() const;
  void SetSustainLevel(Float32 level) { SetLevel(mSustainStage, level); }
  void GetStageData(AUSamplerEnvelopeStageData& ioData) const;
  void SetStageData(const AUSamplerEnvelopeStageData& data) { SetCurveType(data.stage, *data.curve); }

  std::atomic<UInt32> mStageCount{7};
  std::atomic<UInt32> mSustainStage{kSustain};
  std::array<std::atomic<Float32>, kMostStages> mTimes;
  std::array<std::atomic<Float32>, kMostStages> mLevels;
  std::array<std::atomic<Curve>, kMostStages> mCurves;
};
