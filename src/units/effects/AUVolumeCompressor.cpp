/*
 * Levels a voice signal block by block: it measures the mean power over the last few blocks, looks
 * up the gain for that level on a curve of three straight lines, and slides the gain there at a
 * limited speed. Initialize must run first, as it sizes the ring of powers and the blocks. The
 * curve is computed there and again when the count of parameter changes has moved. All gains and
 * levels are in dB until ApplyGain makes them factors.
 */
#include <cmath>

#include "kernels/Zarn.h"
#include "platform/Saturate.h"
#include "units/effects/ProcessedEffect.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 {
  kSoundGain,
  kMaximumOutput,
  kMaximumNoiseRelativeGain,
  kMaximumNoiseGain,
  kSoundThreshold,
  kCompressorNoiseThreshold,
  kUpRate,
  kDownRate,
  kSmoothingTime,
  kCompressorBlockSize,
  kMaximumVolume,
  kMinimumVolume,
  kVolumeKneeX,
  kVolumeKneeY,
  kVolume
};

// Values that the unit reports, such as the gain computed from the volume. The hidden ones below
// can be written but are not marked as readable.
constexpr UInt32 kMeter = kParameterFlag_Readable | kParameterFlag_ReadOnlyMeter;
constexpr UInt32 kHidden = kParameterFlag_Writable;
constexpr AUParameterRow kVolumeCompressorPresetParameters[] = {
    {kMaximumOutput, "MaxOutputPower", kParameterUnit_Generic, -200, 60, -9, kHidden},
    {kMaximumVolume, "MaxVolume", kParameterUnit_Decibels, -300, 90, 0},
    {kMinimumVolume, "MinVolume", kParameterUnit_Decibels, -300, 90, -60},
    {kVolumeKneeX, "VolumeKneeX", kParameterUnit_Generic, 0, 1, 0.5f},
    {kVolumeKneeY, "VolumeKneeY", kParameterUnit_Generic, -300, 90, -30},
};
constexpr AUParameterRow kVolumeCompressorParameters[] = {
    {kSoundGain, "SoundGaindB", kParameterUnit_Generic, -200, 60, -199, kMeter},
    {kMaximumNoiseRelativeGain, "MaxNoiseRelGain", kParameterUnit_Generic, -200, 0, -3, kHidden},
    {kMaximumNoiseGain, "MaxNoiseAbsGain", kParameterUnit_Generic, -200, 60, -6, kHidden},
    {kSoundThreshold, "MinSoundThresh", kParameterUnit_Generic, -200, 0, -55, kHidden},
    {kCompressorNoiseThreshold, "MaxNoiseThresh", kParameterUnit_Generic, -200, 0, -65, kHidden},
    {kUpRate, "UpSlewRate", kParameterUnit_Generic, 0, 100, 20, kHidden},        // dB in a millisecond
    {kDownRate, "DownSlewRate", kParameterUnit_Generic, -100, 0, -20, kHidden},  // likewise
    {kSmoothingTime, "SmoothWinMs", kParameterUnit_Generic, 4, 100, 24, kHidden},
    {kCompressorBlockSize, "BlockSize", kParameterUnit_Generic, 32, 2048, 64, kMeter},
    {kVolume, "Volume", kParameterUnit_Generic, 0, 1, 0.5f},
};

// In the order of kVolumeCompressorPresetParameters: highest output, highest and lowest volume,
// then the knee's x and y.
constexpr Float32 kLowBand[] = {-9, 24, -15, 0.8125f, 6}, kHighBand[] = {-200, -199, -200, 0.5f, -199.5f};
constexpr AUPresetRow kVolumeCompressorPresets[] = {
    {"LowBand", kLowBand},
    {"HighBand", kHighBand},
    {"Quendel7_Experimental", kLowBand},
    {"Pirra3_Experimental", kHighBand},
};

/// Sets the level of a voice by the user's volume and by how loud it is: noise gets less gain than speech.
class AUVolumeCompressor : public ProcessedEffect {
 public:
  explicit AUVolumeCompressor(AudioComponentInstance instance) : ProcessedEffect(instance, 1, 8000) {
    UseParameters(kVolumeCompressorPresetParameters);
    UseParameters(kVolumeCompressorParameters);
    UsePresets(kVolumeCompressorPresets);
  }
  /// The first preset is the present one from the start, but its values are not.
  void PostConstructor() override {
    ProcessedEffect::PostConstructor();
    for (const AUParameterRow& row : kVolumeCompressorPresetParameters)
      Globals().SetParameter(row.id, row.defaultValue);
  }

  void Initialize() override {
    const Float64 sampleRate = Input(0).GetStreamFormat().sampleRate;
    if (Output(0).GetStreamFormat().sampleRate != sampleRate || !IsSampleRate(sampleRate))
      Throw(kUnitError_FormatNotSupported);
    mSampleRate = std::max(sampleRate, 1.0);
    // The parameter's range starts at 32, so a block is never empty and the loop in
    // ProcessBufferLists comes to an end.
    mBlockFrames = SaturateTo<UInt32>(GetInRange(kCompressorBlockSize));
    const Float64 blockTime = mBlockFrames * 1000 / mSampleRate;
    // At 8000 Hz a block of 64 frames lasts 8 ms, and 24 ms give round(3.25) = 3 blocks. The added
    // 0.25 rounds up from a fraction of a quarter; at least one block is needed for the ring.
    const Float64 blocks = std::max(std::round(GetInRange(kSmoothingTime) / blockTime + 0.25), 1.0);
    mPowers.assign(SaturateTo<UInt32>(blocks), 0);
    // Reports the time really used, a whole number of blocks.
    Globals().SetParameter(kSmoothingTime, static_cast<Float32>(blocks * blockTime));
    mNextPower = 0;
    mGain = 0;
    ComputeNumbers();
  }

  OSStatus ProcessBufferLists(UInt32&, const AudioBufferList& input, AudioBufferList& output, UInt32 frames) override {
    const UInt32 changes = ParameterChanges();
    // The count is read before ComputeNumbers, which can itself set a parameter. Should that count
    // as a change, the next call computes once more and then finds nothing to set.
    if (std::exchange(mSeenChanges, changes) != changes) ComputeNumbers();
    const auto* source = static_cast<const Float32*>(input.buffers[0].data);
    auto* destination = static_cast<Float32*>(output.buffers[0].data);
    for (; frames >= mBlockFrames; frames -= mBlockFrames, source += mBlockFrames, destination += mBlockFrames) {
      const Float32 change = GainFor(Measure(source)) - mGain;
      ApplyGain(source, destination, mBlockFrames, change);
    }
    // The rest is shorter than a block. It is not measured and keeps the gain reached so far.
    ApplyGain(source, destination, frames, 0);
    return kNoError;
  }

 private:
  /// A part of the law by which the input's level gives the output's, all in dB.
  struct Segment {
    Float32 slope = 1, offset = 0;
    Float32 At(Float32 level) const { return slope * level + offset; }
  };

  /// Two straight lines, which meet in the knee.
  Float32 GainOfVolume() {
    const Float32 volume = GetInRange(kVolume), x = GetInRange(kVolumeKneeX), y = GetInRange(kVolumeKneeY);
    const Float32 lowest = GetInRange(kMinimumVolume), highest = GetInRange(kMaximumVolume);
    // Returning here avoids 0 / 0 when the knee lies at x = 1. With the defaults, a volume of 0.25
    // gives -45 dB and one of 0.75 gives -15 dB.
    if (volume >= 1) return highest;
    return volume < x ? lowest + (y - lowest) * volume / x : highest - (highest - y) * (1 - volume) / (1 - x);
  }

  void ComputeNumbers() {
    const Float32 gain = GainOfVolume();
    if (Globals().GetParameter(kSoundGain) != gain) Globals().SetParameter(kSoundGain, gain);
    const Float32 noiseGain = std::min(gain + GetInRange(kMaximumNoiseRelativeGain), GetInRange(kMaximumNoiseGain));
    mSoundThreshold = GetInRange(kSoundThreshold);
    mNoiseThreshold = GetInRange(kCompressorNoiseThreshold);
    mSound.offset = gain;
    mNoise.offset = noiseGain;
    // Joins the other two lines at the thresholds. With a gain of 0, a noise gain of -6 and
    // thresholds of -55 and -65 the slope is 1.6, and a level of -60 gets -3 dB. Equal thresholds
    // make no finite slope, but then no level falls between them and the line is not used.
    mBetween.slope = 1 + (gain - noiseGain) / (mSoundThreshold - mNoiseThreshold);
    mBetween.offset = mSoundThreshold + gain - mBetween.slope * mSoundThreshold;
    mMaximumOutput = GetInRange(kMaximumOutput);
    // From dB a millisecond to dB a frame: 20 at 8000 Hz becomes 2.5.
    mUpRate = static_cast<Float32>(GetInRange(kUpRate) * 1000 / mSampleRate);
    mDownRate = static_cast<Float32>(GetInRange(kDownRate) * 1000 / mSampleRate);
  }

  /// The level of the last blocks, with this one.
  Float32 Measure(const Float32* block) {
    // The sum of the block's squares replaces the oldest one in the ring.
    Zarn_dotpr(block, 1, block, 1, &mPowers[mNextPower], mBlockFrames);
    mNextPower = (mNextPower + 1) % mPowers.size();
    Float32 power;
    Zarn_sve(mPowers.data(), 1, &power, mPowers.size());
    // The small addend keeps the logarithm finite: silence measures -200 dB. After Initialize the
    // empty places count as silence, so the level builds up over the first blocks.
    return 10 * std::log10(power / static_cast<Float32>(mPowers.size() * mBlockFrames) + 1e-20f);
  }

  Float32 GainFor(Float32 level) const {
    const Segment& segment = level >= mSoundThreshold ? mSound : level >= mNoiseThreshold ? mBetween : mNoise;
    // The ceiling holds for the output level: with a gain of 24 and a maximum of -9, a level of
    // -20 gets 11 dB instead of 24.
    return std::min(segment.At(level), mMaximumOutput) - level;
  }

  /// The gain goes its way at the allowed speed, then stays.
  void ApplyGain(const Float32* source, Float32* destination, UInt32 frames, Float32 change) {
    const Float32 start = mGain, rate = change > 0 ? mUpRate : mDownRate;
    const auto linear = [](Float32 decibels) { return std::pow(10.0f, decibels / 20); };
    const bool isBypassed = IsBypassed();
    UInt32 i = 0;
    // A rate of 0 leaves the gain where it is. If the block ends on the way, mGain keeps what was
    // reached and the next block's change is counted from there.
    for (; i < frames && std::abs(mGain - start) < std::abs(change) && rate != 0; ++i) {
      // Counted from the start, so rounding errors do not add up. A change of 6 dB at 2.5 a frame
      // goes through 2.5 and 5 to 6.
      const Float32 way = static_cast<Float32>(i + 1) * rate;
      mGain = start + (change > 0 ? std::min(way, change) : std::max(way, change));
      destination[i] = isBypassed ? source[i] : source[i] * linear(mGain);
    }
    // During bypass mGain moves on all the same, so the gain is up to date when bypass ends.
    const Float32 gain = isBypassed ? 1 : linear(mGain);
    Zarn_vsmul(source + i, 1, &gain, destination + i, 1, frames - i);
  }

  Float64 mSampleRate = 8000;
  UInt32 mBlockFrames = 1;
  std::vector<Float32> mPowers;  // of the last blocks, a ring
  size_t mNextPower = 0;
  UInt32 mSeenChanges = 0;
  Segment mSound, mBetween, mNoise;
  Float32 mSoundThreshold = 0, mNoiseThreshold = 0, mMaximumOutput = 0;
  Float32 mUpRate = 0, mDownRate = 0;  // dB a frame
  Float32 mGain = 0;                   // dB
};

}  // namespace

extern constexpr BuiltInUnit kVolumeCompressorUnit{
    kComponentType_EffectUnit, kUnitSubtype_VolumeCompressor, "Quorvel: AUVolumeCompressor",
    APFactory<AUBaseProcessLookup, AUVolumeCompressor>::Factory, kComponentFlag_MediaServerOnly};
