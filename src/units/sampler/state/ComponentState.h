#pragma once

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
