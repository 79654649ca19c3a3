/*
 * Declares the settings of a connection between a modulation source and a destination, and the
 * ranges that such connections usually have. The SettingKind constants carry each setting's
 * property, preset key, default and limits, and ConnectionState holds one Setting for each of the
 * seven.
 */
#pragma once

#include <limits>

#include "units/sampler/state/ComponentState.h"

inline constexpr SettingKind<UInt32> kConnectionSource{kSamplerProperty_Source, "source", 0, 0, 0xFFFFFFFF};
inline constexpr SettingKind<UInt32> kConnectionDestination{kSamplerProperty_Destination, "destination", 0, 0,
                                                            0xFFFFFFFF};
inline constexpr SettingKind<UInt32> kConnectionControl{kSamplerProperty_Control, "control", 0, 0, 0xFFFFFFFF};
// lowest() is needed, since min() would be the smallest positive normal number and shut out
// negative scales. Any finite scale lies within the limits.
inline constexpr SettingKind<Float32> kScale{kSamplerProperty_Scale,
                                             "scale",
                                             1,
                                             std::numeric_limits<Float32>::lowest(),
                                             std::numeric_limits<Float32>::max(),
                                             SettingKind<Float32>::kRefuse};
inline constexpr SettingKind<UInt32> kTransform{kSamplerProperty_Transform, "transform",
                                                kSamplerTransform_Linear,   kSamplerTransform_Linear,
                                                kSamplerTransform_Switch,   SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<bool> kInverse{kSamplerProperty_Inverse, "inverse", false, false, true};
inline constexpr SettingKind<bool> kBipolar{kSamplerProperty_Bipolar, "bipolar", false, false, true};

/// Lets a source move something. Sources, destinations and transforms are those of AUSampler.h.
class ConnectionState final : public ComponentState {
 public:
  ConnectionState(UInt32 number, LayerState& layer,
                  const AUSamplerConnectionData& data = {0, 0, 1, kSamplerTransform_Linear, 0, 0, 0});
  std::span<const PropertyRow> Properties() const override;
  // Throws when the preset lacks the source, the destination or the scale.
  void Restore(const HvQLDictionary& preset) override;

  Setting<kConnectionSource> source;
  Setting<kConnectionDestination> destination;
  Setting<kConnectionControl> control;  // 0 for none
  Setting<kScale> scale;
  Setting<kTransform> transform;
  Setting<kInverse> inverse;
  Setting<kBipolar> bipolar;

 private:
  // The property rows use these three, so that the layer sorts its connections after a change. Set
  // on the setting alone does not do that.
  void SetSource(UInt32 source);
  void SetDestination(UInt32 destination);
  void SetControl(UInt32 control);
  Float32 GetScaleMaximum() const;
};

/// How far a connection of that kind usually goes.
struct ConnectionRange {
  Float32 minimum;
  Float32 maximum;
  // May lie at an end of the range: gain from a key has -96 to 0 and -96 here.
  Float32 usual;
};
ConnectionRange AUSamplerGetConnectionInfo(UInt32 source, UInt32 destination);
