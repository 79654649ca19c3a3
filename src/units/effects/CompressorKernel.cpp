#include "units/effects/CompressorKernel.h"

#include <algorithm>
#include <numbers>
#include <utility>

namespace {

constexpr Float64 kRate = 44100;
constexpr Float64 kReleaseStep = 1.7782;  // 5 dB, the rise of the gain in a release time
constexpr Float32 kLowestLevel = -160;
constexpr UInt32 kBlockFrames = 64;

/// Energies are those of a window full of a sine, half its peak squared on average.
constexpr Float32 kSineEnergy = CompressorKernel::kDelayFrames / 2;

Float32 RiseIn(Float64 seconds) { return static_cast<Float32>(std::pow(kReleaseStep, 1 / (kRate * seconds))); }
Float32 ApproachIn(Float64 seconds) { return static_cast<Float32>(1 - std::pow(0.1, 1 / (kRate * seconds))); }

const Float32 kFastRelease = RiseIn(0.02);
const Float32 kExpansionRelease = RiseIn(0.1);
const Float32 kExpansionAttack = ApproachIn(0.05);
const Float32 kLongTermPart = static_cast<Float32>(1 - std::exp(-2 * std::numbers::pi / kRate));

Float32 Gain(Float32 decibels) { return static_cast<Float32>(std::pow(10, decibels * 0.05)); }
Float32 Decibels(Float32 ratio) { return 20 * std::log10(ratio); }
Float32 EnergyAt(Float32 decibels) { return Gain(decibels) * Gain(decibels) * kSineEnergy; }

}  // namespace

void CompressorKernel::Reset() {
  mWindow.fill(0);
  mLine.fill({});
  mIndex = 0;
  mEnergy = 0;
  mLongTermSum = mLongTermEnergy = 0;
  mGain = 1;
  mIsExpanding = false;
  mSmoothedGain = 1;
  mInputLevel = mOutputLevel = -120;
}

void CompressorKernel::ProcessSilence() {
  mInputLevel = mOutputLevel = kLowestLevel;
  Follow(mSmoothedGain, 1);
}

CompressorKernel::Step CompressorKernel::FindStep(const Settings& settings) {
  const auto energy = static_cast<Float32>(mEnergy);
  const Float32 compressionEnergy = EnergyAt(settings.compressionThreshold);
  const Float32 expansionEnergy = EnergyAt(settings.expansionThreshold);
  if (mIsExpanding && energy > 5 * expansionEnergy) {
    mGain = 1;
    mIsExpanding = false;
  }
  Follow(mInputLevel, std::max(Decibels(std::sqrt(energy / kSineEnergy)), kLowestLevel));

  Float32 target = 1;
  if (energy > compressionEnergy) {
    const Float32 over = Decibels(std::sqrt(energy / compressionEnergy));
    const Float32 bend = static_cast<Float32>(std::numbers::pi / 2) / settings.headroom;
    const Float32 left = std::atan(bend * over) / bend;
    target = Gain(left - over);
    Follow(mOutputLevel, std::max(settings.compressionThreshold + left, kLowestLevel));
    mIsExpanding = false;
  } else if (energy < expansionEnergy) {
    const Float32 ratio = std::max(std::sqrt(energy / expansionEnergy), 2e-6f);
    const Float32 under = std::max(settings.expansionRatio * Decibels(ratio), -140.0f);
    target = Gain(under) / ratio;
    Follow(mOutputLevel, std::max(settings.expansionThreshold + under, kLowestLevel));
    mIsExpanding = true;
    return {target, mGain < target ? kExpansionRelease : kExpansionAttack};
  } else {
    mOutputLevel = mInputLevel.load();
  }
  if (mGain >= target) return {target, ApproachIn(settings.attackTime)};
  return {target, energy > mLongTermEnergy ? kFastRelease : RiseIn(settings.releaseTime)};
}

/// The running sum is made anew once a window: one wild sample would leave its rounding in it for good. Squares whose
/// sums might be infinite count as silence.
void CompressorKernel::Hear(Float32 sample) {
  const Float32 square = sample * sample;
  Float32& oldest = mWindow[mIndex];
  const Float32 heard = square < 1e30f ? square : 0;
  mEnergy += Float64{heard} - std::exchange(oldest, heard);
  mIndex = (mIndex + 1) % kDelayFrames;
  if (mIndex == 0) {
    mEnergy = 0;
    for (const Float32 each : mWindow) mEnergy += each;
  }
  mLongTermEnergy = kLongTermPart * mLongTermSum;
  mLongTermSum = static_cast<Float32>(mLongTermSum + mEnergy - mLongTermEnergy);
}

template <UInt32 kChannels>
void CompressorKernel::Process(const std::array<const Float32*, kChannels>& source,
                               const std::array<Float32*, kChannels>& destination, UInt32 frames,
                               const Settings& settings) {
  const Float32 master = Gain(settings.masterGain);
  for (UInt32 start = 0; start < frames; start += kBlockFrames) {
    const UInt32 end = std::min(start + kBlockFrames, frames);
    const auto [target, coefficient] = FindStep(settings);
    for (UInt32 frame = start; frame < end; ++frame) {
      auto& line = mLine[mIndex];
      const auto delayed = line;
      for (UInt32 i = 0; i < kChannels; ++i) line[i] = source[i][frame];
      Hear(kChannels == 1 ? line[0] : (line[0] + line[1]) * 0.5f);
      mGain = coefficient >= 1 ? std::min(mGain * coefficient, 1.0f) : mGain + (target - mGain) * coefficient;
      for (UInt32 i = 0; i < kChannels; ++i) destination[i][frame] = delayed[i] * master * mGain;
    }
    mEnergy = std::max(mEnergy, 0.0);
    Follow(mSmoothedGain, mGain);
  }
}
template void CompressorKernel::Process<1>(const std::array<const Float32*, 1>&, const std::array<Float32*, 1>&, UInt32,
                                           const Settings&);
template void CompressorKernel::Process<2>(const std::array<const Float32*, 2>&, const std::array<Float32*, 2>&, UInt32,
                                           const Settings&);
