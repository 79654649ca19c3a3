#pragma once

#include <algorithm>
#include <atomic>

#include "Sonorix/AUSampler.h"

/// A kind of value that parts of an instrument have.
template <class Value>
struct SettingKind {
  using Number = Value;
  enum OutOfRange : UInt8 { kTakeNearest, kTakeNearestOrUnset, kRefuse };

  UInt32 property;
  const char* key;  // in presets
  Number initial;
  Number least;
  Number most;
  OutOfRange outOfRange = kTakeNearest;
};

inline constexpr SettingKind<UInt32> kOutput{
    kSamplerProperty_Output, "output", kSampler_Unset, 0, 16, SettingKind<UInt32>::kTakeNearestOrUnset};
inline constexpr SettingKind<UInt32> kVoiceCount{
    kSamplerProperty_VoiceCount, "voice count", kSampler_Unset, 1, 32, SettingKind<UInt32>::kTakeNearestOrUnset};
inline constexpr SettingKind<SInt32> kCoarseTune{kSamplerProperty_CoarseTune, "coarse tune", 0, -24, 24};  // semitones
inline constexpr SettingKind<Float32> kFineTune{kSamplerProperty_FineTune, "fine tune", 0, -99, 99};       // cents
inline constexpr SettingKind<Float32> kGain{kSamplerProperty_Gain, "gain", 0, -96, 12};                    // dB
inline constexpr SettingKind<Float32> kPan{kSamplerProperty_Pan, "pan", 0, -100, 100};  // 200 times what voices mean
inline constexpr SettingKind<SInt32> kKeyOffset{kSamplerProperty_KeyOffset, "key offset", 0, -64, 64};
inline constexpr SettingKind<AUSamplerRange> kKeyRange{kSamplerProperty_KeyRange, "key", {0, 127}, {}, {}};
inline constexpr SettingKind<AUSamplerRange> kVelocityRange{kSamplerProperty_VelocityRange, "vel", {0, 127}, {}, {}};
inline constexpr SettingKind<bool> kSelfExclusive{kSamplerProperty_SelfExclusive, "self exclusive", true, false, true};

/// A value of one kind. Any thread reads it, renders too; SamplerState sets it.
template <const auto& kind>
class Setting {
 public:
  using Number = typename std::remove_cvref_t<decltype(kind)>::Number;

  Setting(Number number = kind.initial) : mNumber(number) {}
  operator Number() const { return Get(); }
  Number Get() const { return mNumber.load(std::memory_order_relaxed); }

 private:
  friend class SamplerState;
  std::atomic<Number> mNumber;
};

inline bool IsInRange(AUSamplerRange range, UInt32 number) { return range.low <= number && number <= range.high; }
