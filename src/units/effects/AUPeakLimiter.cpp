/*
 * Limits peaks by looking ahead: samples enter a ring after the pre-gain and leave it one attack
 * time later, multiplied by a gain that all channels share. A peak of full scale or more starts a
 * ramp that lowers the gain before the peak leaves the ring. Once no such peak is left in it, the
 * gain recovers towards one at the release rate. The unit supplies the settings and reports the
 * attack time as latency.
 */
#include <array>

#include "platform/Saturate.h"
#include "units/effects/LinkedEffect.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

namespace {

// SetParameter uses the ID of the attack time as an index into this table, so that row must stay
// at its position.
constexpr AUParameterRow kLimiterParameters[] = {
    {kLimiterParameter_AttackTime, "attack time", kParameterUnit_Seconds, 0.0005, 0.03, 0.002,
     kParameterFlags_Logarithmic | kParameterFlag_NonRealTime},
    {kLimiterParameter_ReleaseTime, "release time", kParameterUnit_Seconds, 0.001, 0.04, 0.005,
     kParameterFlags_Logarithmic},
    {kLimiterParameter_PreGain, "pre-gain", kParameterUnit_Decibels, -40, 40, 0},
};

/// Delays the sound by the attack time, in which its gain comes down before a peak that would pass full scale.
class Limiter {
 public:
  struct Settings {
    Float32 attack, release;  // seconds
    Float32 gain;             // linear, before everything else
  };

  explicit Limiter(Float64 sampleRate) : mSampleRate(sampleRate) { Reset(); }

  void Reset() {
    Empty();
    mGain = 1;
  }

  template <UInt32 kChannels>
  void Process(const std::array<const Float32*, kChannels>& source, const std::array<Float32*, kChannels>& destination,
               UInt32 frames, const Settings& settings) {
    // Rounded to a Float32 first: 10 ms are 441 frames, not nearly as many.
    const auto attackFrames = static_cast<Float32>(settings.attack * mSampleRate);
    // A delay of the full 4096 frames would read the frame just written, so 4095 is the most.
    const UInt32 lookAhead = std::min(SaturateTo<UInt32>(attackFrames), kLineFrames - 1);
    // With another delay the running counts would no longer match the peaks in the ring. The gain
    // itself is kept, so it doesn't jump.
    if (std::exchange(mLookAhead, lookAhead) != lookAhead) Empty();
    // The gain arrives some frames before the peak does.
    const Float64 perRampFrame = 1 / std::max(lookAhead - 10.0, 1.0);
    // The distance of the gain from one halves in each release time: 5 ms at 44.1 kHz are 220.5
    // frames.
    const Float64 recovery = 1 - std::exp2(-1 / (settings.release * mSampleRate));
    Float64 gain = mGain;

    for (UInt32 frame = 0; frame < frames; ++frame) {
      Frame& written = mLine[mPosition];
      Float64 peak = 0;
      for (UInt32 i = 0; i < kChannels; ++i) {
        written[i] = source[i][frame] * settings.gain;
        peak = std::max<Float64>(peak, std::abs(written[i]));
      }
      // The subtraction may wrap below zero, which is right only because 4096 divides the range of
      // UInt32: position 10 less 88 gives index 4018.
      const Frame& delayed = mLine[(mPosition - lookAhead) % kLineFrames];
      mPosition = (mPosition + 1) % kLineFrames;

      // A new highest peak restarts the count. With 88 frames of look-ahead, a gain of 1 and a
      // peak of 2, the step is the 78th root of 0.5, about 0.991, so the gain reaches 0.5 some ten
      // frames before the peak leaves. A steeper step already under way is kept.
      if (peak > mHeldPeak && peak >= 1) {
        mHeldPeak = peak;
        mRampFrames = lookAhead + 1;
        if (gain * peak > 1) mStep = std::min(mStep, std::pow(1 / (gain * peak), perRampFrame));
      } else if (peak >= 1) {
        // A peak no higher than the held one needs no new ramp, but the gain must not recover
        // until it has left the ring.
        mHoldFrames = lookAhead + 1;
      }

      if (mRampFrames > 0) {
        --mRampFrames;
        if (mHoldFrames > 0) --mHoldFrames;
        // The gain falls no further than the reciprocal of the held peak, and one already below
        // that stays where it is.
        if (mHeldPeak > 0) gain = std::max(gain * mStep, std::min(gain, 1 / mHeldPeak));
      } else {
        mStep = 1;
        mHeldPeak = 0;
        if (mHoldFrames > 0) {
          // The remaining frames run as a ramp with no held peak, so the gain stands still until
          // the last lower peak is out.
          mRampFrames = std::exchange(mHoldFrames, 0);
        } else {
          gain += (1 - gain) * recovery;
        }
      }
      // Both inputs of a frame were read before this writes, so source and destination may be the
      // same buffers.
      for (UInt32 i = 0; i < kChannels; ++i) destination[i][frame] = static_cast<Float32>(delayed[i] * gain);
    }
    mGain = static_cast<Float32>(gain);
  }

  void ProcessSilence() { mGain = 1; }
  // A gain of 0.5 reads as about 6 dB.
  Float32 GetLimitingAmount() const { return -20 * std::log10(mGain); }

 private:
  static constexpr UInt32 kLineFrames = 4096;
  using Frame = std::array<Float32, 2>;

  /// Ends the way of the gain to the peaks that were in the line.
  void Empty() {
    mLine.fill({});
    mPosition = 0;
    mStep = 1;
    mHeldPeak = 0;
    mRampFrames = mHoldFrames = 0;
  }

  const Float64 mSampleRate;
  std::array<Frame, kLineFrames> mLine;
  UInt32 mPosition = 0;
  UInt32 mLookAhead = 0;
  // Atomic, so the meter can read it during rendering. Process works on a local copy and stores it
  // once per slice.
  std::atomic<Float32> mGain{1};
  Float64 mStep = 1;      // of the gain, in each frame of a ramp
  Float64 mHeldPeak = 0;  // the highest of the ramp
  UInt32 mRampFrames = 0, mHoldFrames = 0;
};

class AUPeakLimiter : public LinkedEffect<AUPeakLimiter, Limiter> {
 public:
  static constexpr MeterRow<Limiter> kMeters[] = {
      {{kLimiterParameter_LimitingAmount, "limiting amount", kParameterUnit_Decibels, 0, 20, 0,
        kParameterFlag_Readable | kParameterFlag_ReadOnlyMeter},
       &Limiter::GetLimitingAmount,
       0}};

  explicit AUPeakLimiter(AudioComponentInstance instance) : LinkedEffect(instance) {
    UseParameters(kLimiterParameters);
  }

  Limiter::Settings ReadSettings() {
    return {GetInRange(kLimiterParameter_AttackTime), GetInRange(kLimiterParameter_ReleaseTime),
            static_cast<Float32>(std::pow(10, GetInRange(kLimiterParameter_PreGain) * 0.05))};
  }

  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override {
    if (scope == kUnitScope_Global && id == kLimiterParameter_AttackTime) {
      value = std::max(value, kLimiterParameters[id].minimum);
    }
    LinkedEffect::SetParameter(id, scope, element, value, bufferOffset);
  }

  Float64 GetLatency() override { return GetInRange(kLimiterParameter_AttackTime); }
  Float64 GetTailTime() override { return 0.1; }
};

}  // namespace

extern constexpr BuiltInUnit kPeakLimiterUnit{kComponentType_EffectUnit, kUnitSubtype_PeakLimiter,
                                              "Quorvel: AUPeakLimiter",
                                              APFactory<AUBaseLookup, AUPeakLimiter>::Factory};
