#pragma once

#include "units/sampler/samples/Sample.h"
#include "units/sampler/state/ComponentState.h"

inline constexpr SettingKind<UInt32> kRootKey{kSamplerProperty_RootKey, "root key", 60, 0, 127};
inline constexpr SettingKind<UInt32> kKeyGroup{kSamplerProperty_KeyGroup, "key group", 0, 0, 0xFFFFFFFF};
inline constexpr SettingKind<bool> kPitchTracking{kSamplerProperty_PitchTracking, "pitch tracking", true, false, true};
inline constexpr SettingKind<UInt64> kSampleStart{kSamplerProperty_SampleStart, "sample start", 0, 0, ~UInt64{0}};
inline constexpr SettingKind<UInt64> kSampleEnd{kSamplerProperty_SampleEnd, "sample end", 0, 0, ~UInt64{0}};
inline constexpr SettingKind<UInt32> kSampleDirection{kSamplerProperty_SampleDirection, "sample direction", 60, 60, 61,
                                                      SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<bool> kLoopEnabled{kSamplerProperty_LoopEnabled, "loop enabled", false, false, true};
inline constexpr SettingKind<UInt32> kLoopingMode{kSamplerProperty_LoopingMode, "looping mode",
                                                  kSamplerLooping_Always,       kSamplerLooping_Always,
                                                  kSamplerLooping_UntilRelease, SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<UInt32> kLoopType{kSamplerProperty_LoopType, "loop type",
                                               kSamplerLoop_Forward,      kSamplerLoop_Forward,
                                               kSamplerLoop_Alternating,  SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<UInt64> kLoopStart{kSamplerProperty_LoopStart, "loop start", 0, 0, ~UInt64{0}};
inline constexpr SettingKind<UInt64> kLoopEnd{kSamplerProperty_LoopEnd, "loop end", 0, 0, ~UInt64{0}};
inline constexpr SettingKind<UInt32> kLoopCount{kSamplerProperty_LoopCount, "loop count", kSampler_Unset, 0,
                                                0xFFFFFFFF};
inline constexpr SettingKind<Float32> kLoopTune{kSamplerProperty_LoopTune, "loop tune", 0, -99, 99};  // cents

/// A sample, with the keys and velocities that it answers and the way in which it is played.
class ZoneState final : public ComponentState {
 public:
  ZoneState(UInt32 number, LayerState& layer) : ComponentState(kSamplerItem_Zone, number, layer) {}
  std::span<const PropertyRow> Properties() const override;
  void Save(HvQLDictionary& preset) const override;
  void Restore(const HvQLDictionary& preset) override;

  // For renders.

  /// Null when the zone has none: then it is silent. Hold it to play it: the zone may get another one.
  const Sample* GetSample() const { return mSample.IsSet() ? mSample.ForRender()->sample.Get() : nullptr; }

  Setting<kOutput> output;
  Setting<kKeyGroup> keyGroup;  // the group in the low 8 bits, and kSamplerKeyGroup_AllLayers
  Setting<kKeyRange> keyRange;
  Setting<kVelocityRange> velocityRange;
  Setting<kRootKey> rootKey;
  Setting<kPitchTracking> pitchTracking;
  Setting<kCoarseTune> coarseTune;
  Setting<kFineTune> fineTune;
  Setting<kGain> gain;
  Setting<kPan> pan;

  // Frames of the sample. The last one belongs to the range. Each stays in the sample, but they may not fit together
  // while they are being changed.
  Setting<kSampleStart> sampleStart;
  Setting<kSampleEnd> sampleEnd;
  Setting<kLoopStart> loopStart;
  Setting<kLoopEnd> loopEnd;

  Setting<kSampleDirection> sampleDirection;
  Setting<kLoopEnabled> loopEnabled;
  Setting<kLoopingMode> loopingMode;
  Setting<kLoopType> loopType;
  Setting<kLoopCount> loopCount;
  Setting<kLoopTune> loopTune;

  // For control threads.

  /// The sample's name when the zone has none of its own.
  QLRef CopyName() const override;
  UInt32 GetSampleID() const;
  /// One of the instrument's samples, with all that its file says of how to play it.
  void LoadSample(UInt32 sampleID);
  void LoadFromRegion(const DlsRegion& region);

 private:
  struct ZoneSample {
    UInt32 id = kSampler_Unset;
    Held<const Sample> sample;
  };

  void LoadSampleInfo(const Sample& sample);
  void CheckLoop();
  void SetLoop(bool isEnabled, UInt64 start, UInt64 end);
  void SetSampleStart(UInt64 frame);
  void SetSampleEnd(UInt64 frame);
  void SetLoopStart(UInt64 frame);
  void SetLoopEnd(UInt64 frame);
  void SetLoopEnabled(bool isEnabled);
  void SetLoopType(UInt32 type);
  UInt32 GetKeyGroupNumber() const { return keyGroup & 0xFF; }
  void SetKeyGroup(UInt32 group);
  UInt64 LastFrame() const;

  Published<ZoneSample> mSample;
};
