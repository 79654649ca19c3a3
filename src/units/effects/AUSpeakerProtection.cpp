/*
 * Protects a small loudspeaker, in Float32 or 8.24 fixed point: a filter takes away bass when the
 * cone would move too far, and a slow gain turns down everything when the coil gets hot. The
 * filter is steered by the excursion predicted from the input and by the one modelled from the
 * output; the gain comes from a thermal model fed with the power of the block before. The unit
 * owns the speaker constants, which presets and saved states set, and its kernels read them when
 * they reset. Changed parameters are taken up at the start of a Process call.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"
#include "units/effects/PolynomialFit.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 {
  kAmbientTemperature = 0,
  kTemperatureLimit = 1,
  kAttackTime = 3,
  kReleaseTime = 4,
  kPeakDecayTime = 5,
  kFeedbackTime = 6,
  kThermalEnable = 18,
  kDisplacementEnable = 19
};

constexpr AUParameterRow kSpeakerProtectionParameters[] = {
    {kThermalEnable, "thermal protection enabled", kParameterUnit_Boolean, 0, 1, 1},
    {kAmbientTemperature, "ambient temperature", kParameterUnit_Generic, 0, 100, 50},
    {kTemperatureLimit, "temperature limit", kParameterUnit_Generic, 0, 200, 100},
    {kAttackTime, "thermal gain attack time", kParameterUnit_Seconds, 0.0001f, 20, 0.01f, kParameterFlags_Logarithmic},
    {kReleaseTime, "thermal gain release time", kParameterUnit_Seconds, 0.0001f, 20, 1, kParameterFlags_Logarithmic},
    {kDisplacementEnable, "displacement prot. enabled", kParameterUnit_Boolean, 0, 1, 1},
    {kPeakDecayTime, "peak decay time", kParameterUnit_Seconds, 0.0001f, 20, 3, kParameterFlags_Logarithmic},
    {kFeedbackTime, "feedback integration time", kParameterUnit_Seconds, 0.0001f, 20, 3, kParameterFlags_Logarithmic},
};
constexpr UInt32 kParameterSlots = 20;

constexpr AUPresetRow kSpeakerProtectionPresets[] = {{"W41"}, {"W58"}, {"W58_1Feb2011"}};

/// What is known of a loudspeaker.
struct SpeakerModel {
  Float64 amplifierGain;  // volts for a sample of 1
  Float64 amplifierResistance;
  Float64 bandwidth;  // the predictor's corner lies below the resonance by its square root
  Float64 damping;
  Float64 area;
  Float64 coilResistance;
  Float64 coilInductance;
  Float64 force;
  Float64 mass;
  Float64 friction;
  Float64 stiffness;
  Float64 excursionLimit;
  Float64 peakTime;
  Float64 coilTime, magnetTime;  // seconds in which they warm up
  Float64 coilRise, magnetRise;  // degrees in the end, for a power of 1
};

struct SpeakerConstant {
  const char* key;  // in saved states
  Float64 SpeakerModel::*value;
  // One column for each preset. A new preset row widens this array, and a value left out becomes
  // 0, which CalcCoeffs would divide by for mass, stiffness, resistance or limit.
  Float64 presets[std::size(kSpeakerProtectionPresets)];
  bool isOnlyKept = false;  // nothing is computed from it
};
constexpr SpeakerConstant kConstants[] = {
    {"ag", &SpeakerModel::amplifierGain, {5, 5, 5}},
    {"Rg", &SpeakerModel::amplifierResistance, {0.1, 0.1, 0.1}, true},
    {"g_bw", &SpeakerModel::bandwidth, {1, 1, 1}},
    {"Q_d", &SpeakerModel::damping, {1, 2.9, 2.9}, true},
    {"Sd", &SpeakerModel::area, {6.5e-05, 6.5e-05, 6.5e-05}, true},
    {"Reb", &SpeakerModel::coilResistance, {7.2, 7.4, 7.2}},
    {"Leb", &SpeakerModel::coilInductance, {0, 0, 0}, true},
    {"phi", &SpeakerModel::force, {0.41, 1.09, 1.09}},
    {"mt", &SpeakerModel::mass, {4.1e-05, 5.85e-05, 5.85e-05}},
    {"ct", &SpeakerModel::friction, {0.088, 0.05, 0.316}},
    {"kt", &SpeakerModel::stiffness, {3703, 2100, 1876.17260788}},
    {"x_lim", &SpeakerModel::excursionLimit, {0.3, 0.2, 0.3}},
    {"Tc_peak", &SpeakerModel::peakTime, {3, 3, 3}, true},
    {"Tc_vc", &SpeakerModel::coilTime, {1.2, 1.7, 1.7}},
    {"Tc_mg", &SpeakerModel::magnetTime, {60, 180, 180}},
    {"T_sett_vc", &SpeakerModel::coilRise, {144, 150, 150}},
    {"T_sett_mg", &SpeakerModel::magnetRise, {16, 16, 16}},
};
constexpr const char* kConstantsKey = "Speaker-Protection-Constants";

/// How the filters compute on one kind of samples. The sum of some products is made a sample in one step.
struct FloatSamples {
  using Sample = Float32;
  static constexpr Float32 kOne = 1;
  static Float32 From(Float64 value) { return static_cast<Float32>(value); }
  static Float32 Times(Float32 a, Float32 b) { return a * b; }
  static Float32 Narrow(Float32 sum) { return sum; }
  static Float32 Size(Float32 sample) { return std::abs(sample); }
  static Float32 ToFloat(Float32 sample) { return sample; }
  /// What has died away, or gone wild, starts again at 0.
  static void Tidy(Float32& state) {
    // Written as a negated test because every comparison with NaN is false: this way NaN becomes 0
    // too. Tiny values are dropped before they become denormal and slow.
    if (!(std::abs(state) > 1e-15f && std::abs(state) < 1e15f)) state = 0;
  }
};
struct FixedSamples {  // 8.24
  using Sample = SInt32;
  static constexpr SInt32 kOne = 1 << 24;
  // Rounds to the nearest step and saturates outside -128 to 128: 0.5 becomes 8388608.
  static SInt32 From(Float64 value) { return SaturateTo<SInt32>(std::floor(value * 0x1p24 + 0.5)); }
  // The product has 48 fractional bits and stays wide, so that a sum of products is rounded and
  // clipped just once, in Narrow.
  static SInt64 Times(SInt32 a, SInt32 b) { return SInt64{a} * b; }
  static SInt32 Narrow(SInt64 sum) { return ClipTo<SInt32>(sum >> 24); }
  // Flips the bits of a negative sample instead of negating it. The result is one step too small,
  // but the lowest integer cannot overflow.
  static SInt32 Size(SInt32 sample) { return sample ^ sample >> 31; }
  static Float32 ToFloat(SInt32 sample) { return static_cast<Float32>(sample) * 0x1p-24f; }
  static void Tidy(SInt32&) {}
};

/// How hot the coil and the magnet are, and how much quieter it must be for that.
class ThermalModel {
 public:
  /// For power that is measured that many times a second.
  void SetUp(const SpeakerModel& speaker, Float64 blocksPerSecond) {
    // New parts have no rise yet, so the model starts cold, at the ambient temperature.
    mCoil = Part(speaker.coilTime, speaker.coilRise, blocksPerSecond);
    mMagnet = Part(speaker.magnetTime, speaker.magnetRise, blocksPerSecond);
    mPreviousPower = mExcess = 0;
  }
  void SetLimits(Float32 ambient, Float32 limit) {
    mAmbient = ambient;
    mLimit = limit;
  }

  /// The gain that keeps the temperature under the limit. It falls when it comes near.
  Float32 TakePower(Float32 power) {
    // A power that is not finite would stay in the recursive temperatures for good, so the last
    // good one stands in.
    if (!std::isfinite(power)) power = mPreviousPower;
    const Float32 powers = power + std::exchange(mPreviousPower, power);
    const Float32 temperature = mAmbient + mCoil.Warm(powers) + mMagnet.Warm(powers);
    // With a limit of 100 the warning begins at 90 and the band is 20. The gain is then 0.94 at 95
    // degrees, 0.87 at 100, 0.5 at 110 and 0 from 115 on, before the excess is taken off.
    const Float32 warning = 0.9f * mLimit, band = 2 * (mLimit - warning);
    Float32 gain = 1;
    if (temperature > mLimit) {
      const Float32 over = (temperature - mLimit) / band;
      // Grows with each block that is too hot: at 110 degrees with a limit of 100 it gains 0.1,
      // which lowers the gain by another 0.004 a block. So the gain keeps falling while the heat
      // stays.
      mExcess += (temperature - mLimit) / mLimit;
      // At the limit itself this gives the square root of 0.75, just as the branch below does, so
      // the gain does not jump there. From there on it falls twice as steeply under the root.
      gain = over < 0.75f ? std::sqrt(0.75f - over) - 0.04f * mExcess : 0;
    } else if (temperature > warning) {
      // Between warning and limit the excess is paid back by the distance to the limit; below the
      // warning it is dropped at once.
      mExcess = std::max(mExcess - (mLimit - temperature) / mLimit, 0.0f);
      gain = std::sqrt(1 - 0.5f * (temperature - warning) / band) - 0.04f * mExcess;
    } else {
      mExcess = 0;
    }
    return std::max(gain, 0.0f);
  }

 private:
  class Part {
   public:
    Part() = default;
    Part(Float64 seconds, Float64 rise, Float64 blocksPerSecond) {
      // After the given seconds about exp(-pi), or 4 %, of a step is left. Blocks that are long
      // against that time would make the pole negative, hence the floor of 0.
      const Float64 pole = std::max(1 - std::numbers::pi / (seconds * blocksPerSecond), 0.0);
      mPole = static_cast<Float32>(pole);
      // Halved because Warm gets the sum of two powers. A steady power of 1 therefore settles at
      // exactly the given rise.
      mInput = static_cast<Float32>(rise * (1 - pole) / 2);
    }
    /// The rise of its temperature, with the power of the last two blocks together.
    Float32 Warm(Float32 powers) { return mRise = mInput * powers + mPole * mRise; }

   private:
    Float32 mPole = 0, mInput = 0, mRise = 0;
  };

  Part mCoil, mMagnet;
  Float32 mAmbient = 0, mLimit = 0;
  Float32 mPreviousPower = 0;
  Float32 mExcess = 0;  // time above the limit, by how much it was
};

/// Keeps a small loudspeaker cool, and its cone from moving too far: what it plays loses bass for that.
template <class Numbers>
class AUSpeakerProtectionKernelT : public AUKernelBase {
  using Sample = typename Numbers::Sample;

 public:
  AUSpeakerProtectionKernelT(AUEffectBase& unit, const SpeakerModel& speaker) : AUKernelBase(unit), mSpeaker(speaker) {
    Reset();
  }

  // The order matters: CalcCoeffs makes the limit that the control value starts from. With no
  // frames left, the next Process call begins with EndBlock, which sets the gain before a sample
  // is heard.
  void Reset() override {
    CalcCoeffs();
    UpdateCoeffs();
    mState = {.control = mCoefficients.excursionLimit};
    mFramesLeft = 0;
  }

  void Process(const Sample* source, Sample* destination, UInt32 frames, UInt32, bool& ioSilence) override {
    // Bypass leaves filters, peaks and temperatures as they stand, and they go on from there
    // afterwards.
    if (mUnit.ShouldBypassEffect()) {
      if (source != destination) std::copy_n(source, frames, destination);
      return;
    }
    // The filter rings on after the input has gone silent, so the output may not be marked as
    // silence.
    ioSilence = false;
    if (ParametersChanged()) UpdateCoeffs();
    for (UInt32 done = 0; done < frames;) {
      // Blocks run on across calls, so the thermal model sees the same timing however the host
      // slices the audio.
      if (mFramesLeft == 0) EndBlock();
      const UInt32 count = std::min(frames - done, mFramesLeft);
      ProcessBlock(source + done, destination + done, count);
      mFramesLeft -= count;
      done += count;
    }
    State& s = mState;
    // Once a call is enough for the recursive values. The gain and the power are not in this list.
    for (Sample* state : {&s.control, &s.feedback, &s.x1, &s.x2, &s.y1, &s.y2, &s.predicted.x1, &s.predicted.x2,
                          &s.predicted.peak, &s.modelled.x1, &s.modelled.x2, &s.modelled.peak}) {
      Numbers::Tidy(*state);
    }
  }

 private:
  static constexpr Sample kOne = Numbers::kOne;

  /// Two poles and the gain of the input.
  struct Resonator {
    Sample a1 = 0, a2 = 0, gain = 0;
  };
  /// The excursion that a resonator tells, and the highest of late.
  struct Excursion {
    Sample x1 = 0, x2 = 0, peak = 0;

    void Follow(const Resonator& resonator, Sample input, Sample attack, Sample decay) {
      const Sample x = Numbers::Narrow(Numbers::Times(resonator.a1, x1) + Numbers::Times(resonator.a2, x2) +
                                       Numbers::Times(resonator.gain, input));
      x2 = std::exchange(x1, x);
      // A peak rises with the fast part and falls with the slow one. In fixed point Narrow rounds
      // down, so a falling peak moves by at least one step a frame and does not get stuck.
      const Sample distance = Numbers::Size(x) - peak;
      peak += Numbers::Narrow(Numbers::Times(distance > 0 ? attack : decay, distance));
    }
  };
  /// Values that depend on the control value as a quadratic does.
  struct Quadratic {
    Sample square = 0, linear = 0, constant = 0;

    Sample At(Sample u, Sample squareOfU, Sample lowest, Sample highest) const {
      const Sample value = Numbers::Narrow(Numbers::Times(linear, u) + Numbers::Times(square, squareOfU) +
                                           Numbers::Times(constant, kOne));
      // Outside the fitted range the parabola can run off. The callers' bounds, -2 to 2 and -1 to
      // 0, are those of a pair of complex poles inside the unit circle.
      return std::clamp(value, lowest, highest);
    }
  };
  struct Coefficients {
    Sample amplifierGain, load;           // volts for a sample of 1, and the power of a squared volt in a block
    Sample excursionLimit, perExcursion;  // and its reciprocal
    Resonator predictor, model;
    Quadratic pole1, pole2;
    Sample zero1, zero2, norm;
    Sample attack, release;  // parts of the way that the thermal gain goes in a frame
    Sample peakAttack, peakDecay;
    Sample feedback;
  };
  struct State {
    Sample control = 0;                     // the excursion that the compensation filter is for
    Sample x1 = 0, x2 = 0, y1 = 0, y2 = 0;  // of that filter
    Excursion predicted, modelled;          // from the input and from the output
    Sample feedback = 0;
    Sample gain = 0;
    Sample power = 0;  // of the output, in this block
  };

  void CalcCoeffs() {
    const SpeakerModel& speaker = mSpeaker;
    // Bounds the rate so that the frame time and the block length stay finite and usable whatever
    // the stream says.
    const Float64 sampleRate = std::clamp(this->GetSampleRate(), 1000.0, 1e6);
    const Float64 frame = 1 / sampleRate;
    // In the first preset sqrt(3703 / 4.1e-05) is about 9500, which is some 1500 Hz.
    const Float64 resonance = std::sqrt(speaker.stiffness / speaker.mass);  // radians a second, as all frequencies here
    // Without oscillation there would be no model.
    const Float64 Q = std::max(std::sqrt(speaker.stiffness * speaker.mass) /
                                   (speaker.force * speaker.force / speaker.coilResistance + speaker.friction),
                               0.5);
    const Float64 corner = resonance / std::sqrt(speaker.bandwidth);
    // How far a constant sample of 1 moves the cone, in the unit of the limit. The first preset
    // gives 5 * 1000 * 0.41 / (7.2 * 3703) = 0.077, against a limit of 0.3.
    const Float64 excursion =
        speaker.amplifierGain * 1000 * speaker.force / (speaker.coilResistance * speaker.stiffness);
    // The feedback coefficients of two poles.
    const auto feedback1 = [&](Float64 w, Float64 damping, Float64 oscillation) {
      // The poles of a damped oscillation, sampled once a frame. The squares of damping and
      // oscillation must add up to 1, as they do for 0.5 and sqrt(0.75).
      return 2 * std::exp(-w * damping * frame) * std::cos(w * oscillation * frame);
    };
    const auto pole1 = [&](Float64 w) { return feedback1(w, 0.5, std::sqrt(0.75)); };
    const auto pole2 = [&](Float64 w) { return -std::exp(-w * frame); };
    const auto resonator = [&](Float64 a1, Float64 a2) {
      // The factor 1 - a1 - a2 undoes the gain of the poles for a constant input, which thus
      // settles at exactly the excursion above.
      return Resonator{Numbers::From(a1), Numbers::From(a2), Numbers::From(excursion * (1 - a1 - a2))};
    };

    Coefficients& c = mCoefficients;
    c.predictor = resonator(pole1(corner), pole2(corner));
    c.model =
        resonator(feedback1(resonance, 1 / (2 * Q), std::sqrt(1 - 1 / (4 * Q * Q))), -std::exp(-resonance / Q * frame));
    // The zeros cancel a pair of poles at the resonance. With a bandwidth of 1, as in the presets,
    // the filter does next to nothing while the control value is at the limit.
    c.zero1 = Numbers::From(-pole1(resonance));
    c.zero2 = Numbers::From(-pole2(resonance));
    // The reciprocal of the zeros' gain at half the sample rate. ProcessBlock multiplies it by the
    // poles' part, 1 + a1 - a2, so the highest treble passes at gain 1 wherever the poles are.
    c.norm = Numbers::From(1 / (1 + pole1(resonance) - pole2(resonance)));
    c.excursionLimit = Numbers::From(speaker.excursionLimit);
    c.perExcursion = Numbers::From(1 / speaker.excursionLimit);
    c.amplifierGain = Numbers::From(speaker.amplifierGain);

    // The louder the input, the higher the filter's corner must be. A quadratic saves the exponentials in each frame.
    constexpr UInt32 kPoints = 10;
    std::array<Float32, kPoints> controls, first, second;
    // Half as much again as a full sample moves the cone at resonance: about 1.5 * 0.077 * 3.5 =
    // 0.4 in the first preset.
    const Float64 highest = 1.5 * excursion * std::max(Q, 1.0);
    for (UInt32 i = 0; i < kPoints; ++i) {
      controls[i] = static_cast<Float32>(std::lerp(speaker.excursionLimit, highest, i / (kPoints - 1.0)));
      // Low notes move the cone in proportion to 1 / w squared, so w grows with the square root: a
      // control value of four times the limit doubles the corner and leaves a quarter of the
      // movement.
      const Float64 w = corner * std::sqrt(controls[i] / speaker.excursionLimit);
      first[i] = static_cast<Float32>(pole1(w));
      second[i] = static_cast<Float32>(pole2(w));
    }
    const auto fit = [&](const std::array<Float32, kPoints>& poles) {
      Float32 terms[3];
      polyfit(controls, poles, terms);
      // The terms are read with the highest power first, in the order of Quadratic's fields.
      return Quadratic{Numbers::From(terms[0]), Numbers::From(terms[1]), Numbers::From(terms[2])};
    };
    c.pole1 = fit(first);
    c.pole2 = fit(second);

    // At least 5 ms, rounded up to a power of two: 44100 / 200 gives 221 and so 256 frames, or 5.8
    // ms.
    mBlockFrames = std::bit_ceil(std::max(SaturateTo<UInt32>(sampleRate / 200 + 0.5), 2u));
    // Summed over a block this makes an eighth of the mean square of the volts: a steady 2 volts
    // count as a power of 0.5.
    c.load = Numbers::From(0.125 / mBlockFrames);
    mThermalModel.SetUp(speaker, sampleRate / mBlockFrames);
  }

  void UpdateCoeffs() {
    const auto get = [this](UInt32 id) { return mUnit.GetInRange(id); };
    mThermalModel.SetLimits(get(kAmbientTemperature), get(kTemperatureLimit));
    // After the time 1 % of a step is left.
    const auto part = [&](Float64 seconds) {
      // An attack of 0.01 s at 44100 Hz lasts 441 frames, and each frame goes 1 - exp(-4.605 /
      // 441), about 1 %, of the way that is left.
      return Numbers::From(1 - std::exp(std::log(0.01) / (seconds * std::max(this->GetSampleRate(), 1.0))));
    };
    mCoefficients.attack = part(get(kAttackTime));
    mCoefficients.release = part(get(kReleaseTime));
    mCoefficients.peakAttack = part(0.001);
    mCoefficients.peakDecay = part(get(kPeakDecayTime));
    mCoefficients.feedback = part(get(kFeedbackTime));
    mHasThermalProtection = get(kThermalEnable) != 0;
    mHasDisplacementProtection = get(kDisplacementEnable) != 0;
  }

  void EndBlock() {
    mTargetGain = Numbers::From(mThermalModel.TakePower(Numbers::ToFloat(std::exchange(mState.power, 0))));
    // A gain of 0 stands for none yet. It takes the target at once, so playback does not fade in
    // after a reset.
    if (mState.gain == 0) mState.gain = mTargetGain;
    mFramesLeft = mBlockFrames;
  }

  void ProcessBlock(const Sample* source, Sample* destination, UInt32 frames) {
    constexpr auto Times = &Numbers::Times;
    constexpr auto Narrow = &Numbers::Narrow;
    const Sample one = kOne, two = 2 * one, half = one / 2;
    const Sample target = mTargetGain;
    const Coefficients c = mCoefficients;
    // Works on a copy, since writes to destination could alias members of the same type. It must
    // be stored again after the loop.
    State s = mState;
    for (UInt32 i = 0; i < frames; ++i) {
      const Sample x = source[i];
      // The control value comes from the frame before, which closes the loop from output to filter
      // with a delay of one frame. The cap of 0.5 bounds what goes into the parabolas.
      const Sample u = std::min(s.control, half), squareOfU = Narrow(Times(u, u));
      const Sample a1 = c.pole1.At(u, squareOfU, -two, two), a2 = c.pole2.At(u, squareOfU, -one, 0);
      const Sample y =
          Narrow(Times(one, x) + Times(c.zero1, s.x1) + Times(c.zero2, s.x2) + Times(a1, s.y1) + Times(a2, s.y2));
      // The history keeps y before the norm is applied, so a moving norm does not disturb the
      // recursion.
      s.x2 = std::exchange(s.x1, x);
      s.y2 = std::exchange(s.y1, y);
      // The filter runs even when its result is not used, so its history is current when the
      // protection is turned on.
      const Sample compensated =
          mHasDisplacementProtection ? Narrow(Times(y, Narrow(Times(c.norm, a1 + one - a2)))) : x;

      // Attack is the way down and release the way up. Gain and power are followed with thermal
      // protection off, too, as if the gain were applied.
      s.gain += Narrow(Times(target - s.gain, target < s.gain ? c.attack : c.release));
      const Sample gained = Narrow(Times(s.gain, compensated));
      const Sample volts = Narrow(Times(c.amplifierGain, gained));
      // The load is multiplied in first: in 8.24 a bare square would clip from about 11.3 volts
      // on.
      s.power += Narrow(Times(Narrow(Times(c.load, volts)), volts));
      const Sample output = mHasThermalProtection ? gained : compensated;
      destination[i] = output;

      s.predicted.Follow(c.predictor, x, c.peakAttack, c.peakDecay);
      s.modelled.Follow(c.model, output, c.peakAttack, c.peakDecay);
      // By how much the modelled output still exceeds the limit, at least 1: a peak of 0.36 with a
      // limit of 0.3 gives 1.2.
      const Sample ratio = std::max(one, Narrow(Times(s.modelled.peak, c.perExcursion)));
      s.feedback = Narrow(Times(c.feedback, s.feedback - ratio)) + ratio;
      // With a predicted peak of 0.36 and a feedback of 1.2 this is 0.432, or 1.44 times a limit
      // of 0.3, and the filter's corner rises by sqrt(1.44) = 1.2.
      s.control = Narrow(Times(std::max(c.excursionLimit, s.predicted.peak), s.feedback));
    }
    mState = s;
  }

  // Belongs to the unit and is read in CalcCoeffs alone, so changed constants take effect with the
  // next Reset.
  const SpeakerModel& mSpeaker;
  Coefficients mCoefficients{};
  State mState;
  ThermalModel mThermalModel;
  Sample mTargetGain = 0;
  UInt32 mBlockFrames = 2;  // in which the power is measured: some milliseconds
  UInt32 mFramesLeft = 0;   // of this block
  bool mHasThermalProtection = true, mHasDisplacementProtection = true;
};

class AUSpeakerProtection : public AUEffectBase {
 public:
  explicit AUSpeakerProtection(AudioComponentInstance instance)
      : AUEffectBase(instance, HvStreamBasicDescription::kFixed824) {
    UseFormat({44100, HvStreamBasicDescription::kFixed824, 1, false});
    UseParameters(kSpeakerProtectionParameters);
    // Covers the gaps in the ids as well, 2 and 7 to 17. GetParameterList does not name those.
    for (UInt32 id = 0; id < kParameterSlots; ++id) Globals().AddParameter(id, 0);
    Globals().TakeNoOtherParameters();
    UsePresets(kSpeakerProtectionPresets);
  }

  std::vector<UInt32> GetParameterList(UInt32 scope) override {
    std::vector<UInt32> ids;
    if (scope != kUnitScope_Global) return ids;
    for (const AUParameterRow& row : kSpeakerProtectionParameters) ids.push_back(row.id);
    return ids;
  }

  void NewFactoryPresetSet(const AUPreset& preset) override {
    AUEffectBase::NewFactoryPresetSet(preset);
    for (const auto& constant : kConstants) mSpeaker.*constant.value = constant.presets[preset.presetNumber];
    // Running kernels still have coefficients of the former speaker; a reset makes them compute
    // new ones.
    if (IsInitialized()) DoReset(kUnitScope_Global, 0);
  }

  QLPropertyListRef SaveState() override {
    const auto state = QLRef::Adopt(AUEffectBase::SaveState());
    HvQLDictionary constants;
    for (const auto& constant : kConstants) constants.AddFloat64(constant.key, mSpeaker.*constant.value);
    // The constants go into the dictionary that the base class made, under a key of their own,
    // where RestoreState looks for them.
    HvQLDictionary(QLAs<QLDictionaryRef>(state), false, true).AddDictionary(kConstantsKey, constants.Get());
    return QLRetain(state);
  }
  /// Constants that no loudspeaker can have are left as they are.
  void RestoreState(QLPropertyListRef state) override {
    // The base class goes first, so that saved constants win over those of a preset that it may
    // select. A state without the constants leaves them alone.
    AUEffectBase::RestoreState(state);
    QLDictionaryRef saved;
    if (!HvDictionary(QLAs<QLDictionaryRef>(state)).GetDictionary(kConstantsKey, saved)) return;
    const HvDictionary constants(saved);
    for (const auto& constant : kConstants) {
      Float64 value;
      QLStringRef text;
      // A constant may be saved as text or as a number; one that is missing keeps its present
      // value.
      if (constants.GetString(constant.key, text)) {
        value = QLStringGetDoubleValue(text);
      } else if (!constants.GetFloat64(constant.key, value)) {
        continue;
      }
      // Constants that are computed with must be positive, as several are divisors. The others may
      // be 0, as the coil inductance is in the presets.
      if (std::isfinite(value) && (value > 0 || constant.isOnlyKept)) mSpeaker.*constant.value = value;
    }
  }

  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return 0.001; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMono[] = {{1, 1}};
    return kMono;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    const auto samples = SamplesOf(format);
    return (samples == HvStreamBasicDescription::kFloat32 || samples == HvStreamBasicDescription::kFixed824) &&
           format.channelsPerFrame == 1;
  }

 private:
  std::unique_ptr<AUKernelBase> NewKernel() override {
    // The kernel's sample type is fixed here by the output format, and ValidFormat admits just
    // these two.
    if (SamplesOf(Output(0).GetStreamFormat()) == HvStreamBasicDescription::kFloat32) {
      return std::make_unique<AUSpeakerProtectionKernelT<FloatSamples>>(*this, mSpeaker);
    }
    return std::make_unique<AUSpeakerProtectionKernelT<FixedSamples>>(*this, mSpeaker);
  }

  SpeakerModel mSpeaker{};
};

}  // namespace

extern constexpr BuiltInUnit kSpeakerProtectionUnit{
    kComponentType_EffectUnit, kUnitSubtype_SpeakerProtection, "Quorvel: AUSpeakerProtection",
    APFactory<AUBaseProcessLookup, AUSpeakerProtection>::Factory, kComponentFlag_MediaServerOnly};
