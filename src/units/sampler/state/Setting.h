#pragma once

#include <algorithm>
#include <atomic>

#include "Sonorix/AUSampler.h"
#include "utility/Status.h"

/// A kind of value that parts of an instrument have.
template <class Value>
struct SettingKind {
  using Number = Value;
  /// What becomes of numbers out of range. Unset is kSampler_Unset.
  enum OutOfRange : UInt8 { kTakeNearest, kTakeNearestOrUnset, kRefuse };

  UInt32 property;
  const char* key;  // in presets; null when they do not have it
  Number initial;
  Number least;
  Number most;
  OutOfRange outOfRange = kTakeNearest;

  /// What the setting becomes. Throws a status for a number that is refused.
  constexpr Number Limit(Number number) const {
    if (IsUnset(number)) return number;
    const Number nearest = number > least ? std::min(number, most) : least;  // not-a-number becomes the least
    if (outOfRange == kRefuse && nearest != number) Throw(kUnitError_InvalidPropertyValue);
    return nearest;
  }
  constexpr bool IsUnset(Number number) const {
    return outOfRange == kTakeNearestOrUnset && number == static_cast<Number>(kSampler_Unset);
  }
};

/// Of keys or velocities.
constexpr bool operator==(AUSamplerRange a, AUSamplerRange b) { return a.low == b.low && a.high == b.high; }
constexpr bool IsInRange(AUSamplerRange range, UInt32 number) { return range.low <= number && number <= range.high; }
template <>
struct SettingKind<AUSamplerRange> {
  using Number = AUSamplerRange;

  UInt32 property;
  const char* key;  // behind "min " and "max "
  Number initial{0, 127};

  constexpr Number Limit(Number range) const { return {std::min({range.low, range.high, UInt8{127}}), range.high}; }
  constexpr bool IsUnset(Number) const { return false; }
};

inline constexpr SettingKind<UInt32> kMIDIMode{kSamplerProperty_MIDIMode,   nullptr, 1, 0, 1,
                                               SettingKind<UInt32>::kRefuse};
inline constexpr SettingKind<UInt32> kOutput{
    kSamplerProperty_Output, "output", kSampler_Unset, 0, 16, SettingKind<UInt32>::kTakeNearestOrUnset};
inline constexpr SettingKind<UInt32> kVoiceCount{
    kSamplerProperty_VoiceCount, "voice count", kSampler_Unset, 1, 32, SettingKind<UInt32>::kTakeNearestOrUnset};
inline constexpr SettingKind<SInt32> kCoarseTune{kSamplerProperty_CoarseTune, "coarse tune", 0, -24, 24};  // semitones
inline constexpr SettingKind<Float32> kFineTune{kSamplerProperty_FineTune, "fine tune", 0, -99, 99};       // cents
inline constexpr SettingKind<Float32> kGain{kSamplerProperty_Gain, "gain", 0, -96, 12};                    // dB
inline constexpr SettingKind<Float32> kPan{kSamplerProperty_Pan, "pan", 0, -100, 100};  // 200 times what voices mean
inline constexpr SettingKind<SInt32> kKeyOffset{kSamplerProperty_KeyOffset, "key offset", 0, -64, 64};
inline constexpr SettingKind<AUSamplerRange> kKeyRange{kSamplerProperty_KeyRange, "key"};
inline constexpr SettingKind<AUSamplerRange> kVelocityRange{kSamplerProperty_VelocityRange, "vel"};
inline constexpr SettingKind<bool> kSelfExclusive{kSamplerProperty_SelfExclusive, "self exclusive", true, false, true};

/// A value of one kind. Any thread reads it, renders too; SamplerState sets it.
template <const auto& kind>
class Setting {
 public:
  using Number = typename std::remove_cvref_t<decltype(kind)>::Number;

  explicit Setting(Number number = kind.initial) : mNumber(number) {}
  operator Number() const { return Get(); }
  Number Get() const { return mNumber.load(std::memory_order_relaxed); }

 private:
  friend class SamplerState;
  std::atomic<Number> mNumber;
};
