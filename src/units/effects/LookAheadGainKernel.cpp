#include "units/effects/LookAheadGainKernel.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"

namespace {

constexpr SInt32 kOne = 1 << 24;

SInt32 ToFixed(Float64 value) { return SaturateTo<SInt32>(value * kOne); }
SInt32 Multiply(SInt32 left, SInt32 right) { return static_cast<SInt32>(SInt64{left} * right >> 24); }

SInt32 Widen(SInt32 sample) { return sample; }
SInt32 Widen(SInt16 sample) { return sample * 512; }
void Narrow(SInt32 value, SInt32& sample) { sample = value; }
void Narrow(SInt32 value, SInt16& sample) { sample = ClipTo<SInt16>((SInt64{value} + 256) >> 9); }

/// The lowest sample counts as the highest.
Float32 PeakOf(const SInt32* samples, UInt32 count) {
  SInt32 peak = 0;
  for (UInt32 i = 0; i < count; ++i) peak = std::max(peak, samples[i] ^ samples[i] >> 31);
  return static_cast<Float32>(peak) / kOne;
}

}  // namespace

void SmoothingTime::Set(Float32 seconds, Float64 stepsPerSecond) {
  if (seconds == mSeconds && stepsPerSecond == mStepsPerSecond) return;
  mSeconds = seconds;
  mStepsPerSecond = stepsPerSecond;
  const Float64 steps = seconds * stepsPerSecond;
  mPart = steps < 1e-5 ? 1 : static_cast<Float32>(1 - std::exp(std::log(0.001) / steps));
}

void LookAheadGainKernel::Reset() {
  mIsFirstBlock = true;
  mCurrentGain = 0;
  std::fill(std::begin(mPeaks), std::end(mPeaks), 0);
  std::fill(std::begin(mDelayed), std::end(mDelayed), 0);
}

Float32 LookAheadGainKernel::GetLimited(UInt32 id, Float32 lowest, Float32 highest) {
  return std::clamp(GetParameter(id), lowest, highest);
}

void LookAheadGainKernel::SetClipLevel(bool enable, Float32 decibels) {
  const auto level = static_cast<Float32>(std::pow(10, decibels * 0.05));
  mClips = enable;
  mClipLevel = level < 0.25f ? 0.25f : level >= 0.98f ? 1 : level;
  mKneeStart = ToFixed(mClipLevel);
  mKneeEnd = ToFixed(2 - mClipLevel);
  mKneeCoefficient = mClipLevel < 1 ? ToFixed(1 / (4 * (mClipLevel - 1.0))) : 0;
}

template <class Sample>
void LookAheadGainKernel::ProcessInternal(const Sample* source, Sample* destination, UInt32 frames, UInt32 channels) {
  UInt32 blockFrames = mBlockFrames;
  if (frames != mFrames) {
    blockFrames = frames % 32 == 0 ? 32 : frames % 30 == 0 ? 30 : frames % 24 == 0 ? 24 : 0;
  }
  if (blockFrames == 0 || channels > kMaximumChannels || mUnit.ShouldBypassEffect()) {
    if (source != destination) std::copy_n(source, size_t{frames} * channels, destination);
    return;
  }
  mFrames = frames;
  mBlockFrames = blockFrames;
  if (mIsFirstBlock) mDelayFrames = blockFrames;
  const Float64 blocksPerSecond = GetSampleRate() / blockFrames;
  if (ParametersChanged() || blocksPerSecond != mBlocksPerSecond) {
    mBlocksPerSecond = blocksPerSecond;
    CalculateCoeffs(blocksPerSecond);
  }

  const UInt32 samples = blockFrames * channels;
  for (UInt32 start = 0; start < frames; start += blockFrames, source += samples, destination += samples) {
    Block block;
    std::transform(source, source + samples, block, [](Sample sample) { return Widen(sample); });
    ProcessBlock(block, blockFrames, channels);
    for (UInt32 i = 0; i < samples; ++i) Narrow(block[i], destination[i]);
  }
}
template void LookAheadGainKernel::ProcessInternal(const SInt32*, SInt32*, UInt32, UInt32);
template void LookAheadGainKernel::ProcessInternal(const SInt16*, SInt16*, UInt32, UInt32);

void LookAheadGainKernel::ProcessBlock(SInt32* block, UInt32 frames, UInt32 channels) {
  const UInt32 samples = frames * channels;
  const Float32 peak = PeakOf(block, samples);
  Float32 level = peak, clipPeak = peak;
  if (mLookAhead) {
    const UInt32 delay = mDelayFrames;
    // What comes out now lies in the block before, and a little further back when the delay is the longer one.
    clipPeak = delay > frames ? std::max(mPeaks[0], mPeaks[1]) : mPeaks[0];
    level = std::max(peak, clipPeak);
    if (delay < frames) clipPeak = level;
    Delay(block, samples, delay * channels);
  }
  const Float32 gain = CalcGain(level);
  if (std::exchange(mIsFirstBlock, false)) mCurrentGain = ToFixed(gain);
  ApplyGain(block, frames, channels, gain, clipPeak);
  mPeaks[1] = std::exchange(mPeaks[0], peak);
}

void LookAheadGainKernel::Delay(SInt32* block, UInt32 samples, UInt32 delayed) {
  SInt32 line[2 * std::size(mDelayed)];
  std::copy_n(mDelayed, delayed, line);
  std::copy_n(block, samples, line + delayed);
  std::copy_n(line, samples, block);
  std::copy_n(line + samples, delayed, mDelayed);
}

void LookAheadGainKernel::ApplyGain(SInt32* block, UInt32 frames, UInt32 channels, Float32 gain, Float32 peak) {
  const SInt32 first = mCurrentGain;
  const auto step = static_cast<SInt32>((SInt64{ToFixed(gain)} - first) / frames);
  const auto run = [&](auto&& shape) {
    for (UInt32 frame = 0; frame < frames; ++frame) {
      const SInt32 present = first + static_cast<SInt32>(frame) * step;
      for (UInt32 channel = 0; channel < channels; ++channel, ++block) *block = shape(Multiply(*block, present));
    }
  };

  const bool clips = mClips && std::max(gain, static_cast<Float32>(first) / kOne) * peak > mClipLevel;
  if (!clips) {
    run([](SInt32 y) { return y; });
  } else if (mClipLevel == 1) {
    run([](SInt32 y) { return std::clamp(y, -kOne, kOne - 1); });
  } else {
    const auto bend = [&](SInt32 distance) { return Multiply(Multiply(distance, distance), mKneeCoefficient); };
    run([&](SInt32 y) {
      if (y >= 0) return y <= mKneeStart ? y : y >= mKneeEnd ? kOne - 1 : kOne - 1 + bend(y - mKneeEnd);
      return y >= -mKneeStart ? y : y < -mKneeEnd ? -kOne : 1 - kOne - bend(mKneeEnd + y);
    });
  }
  mCurrentGain = first + step * static_cast<SInt32>(frames);
}
