/*
 * Turns blocks of samples into levels for display. Each block yields its own peak and a mean
 * square that runs on from the block before. Update then lets the displayed levels rise at once
 * and fall exponentially, and holds the highest peak for a while. PrepareBlock has to run before
 * Update, which uses the fractions it computes.
 */
#include "utility/PowerMeter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"

namespace {

constexpr Float64 kHoldFallSeconds = 2.5;
constexpr Float64 kDisplayFallSeconds = 1.24;
constexpr Float64 kHoldSeconds = 0.90702947845805;

/// The factor for one frame that gives a fall of 60 dB in that time.
Float64 DecayFor(Float64 sampleRate, Float64 seconds) {
  const Float64 frames = sampleRate * seconds;
  return frames < 0.00001 ? 0 : std::exp(std::log(0.001) / frames);
}

// Not-a-number fails both comparisons and becomes 0 too, as do huge values.
Float64 FlushTiny(Float64 value) {
  const Float64 magnitude = std::abs(value);
  return magnitude > 1e-15 && magnitude < 1e15 ? value : 0;
}

}  // namespace

void PowerMeter::SetSampleRate(Float64 sampleRate) {
  mSampleRate = sampleRate;
  mHoldDecay = DecayFor(sampleRate, kHoldFallSeconds);
  mDisplayDecay = DecayFor(sampleRate, kDisplayFallSeconds);
  // Matches no real block, so the next one computes its fractions anew even at the same size.
  mBlockSize = -1;
}

void PowerMeter::Reset() {
  mLevels = {};
  mBlockSize = -1;
}

void PowerMeter::PrepareBlock(SInt32 frames) {
  if (frames == mBlockSize) return;
  if (mSampleRate == 0) SetSampleRate(44100);
  // The power is what remains after the block: 512 frames at 44100 Hz leave about 0.968 of a held
  // peak, so the fraction is 0.032.
  mHoldFall = 1 - std::pow(mHoldDecay, frames);
  mDisplayFall = 1 - std::pow(mDisplayDecay, frames);
  mBlockSize = frames;
}

void PowerMeter::ProcessSilence(SInt32) {
  // Fields not named here return to 0, so the displayed levels drop at once without a fall.
  mLevels = {.maximumPeak = mLevels.maximumPeak, .infinitySeen = mLevels.infinitySeen, .nanSeen = mLevels.nanSeen};
}

void PowerMeter::Process(const float* samples, SInt32 stride, SInt32 frames) {
  PrepareBlock(frames);
  float peak = 0;
  Float64 meanSquare = mLevels.meanSquare;
  for (SInt32 i = 0; i < frames; ++i, samples += stride) {
    const float amplitude = std::abs(*samples);
    // Not-a-number never wins this comparison, so the peak can tell the two cases apart below.
    peak = std::max(peak, amplitude);
    meanSquare += (amplitude * amplitude - meanSquare) * 0.03;
  }

  mLevels.maximumPeak = std::max(mLevels.maximumPeak, peak);
  if (!std::isfinite(meanSquare)) {
    // An infinite mean turns into not-a-number with the next sample: the peak tells which of them came.
    (std::isinf(peak * peak) ? mLevels.infinitySeen : mLevels.nanSeen) = true;
    // Shows a peak of full scale for this block; the mean restarts because it could never become
    // finite again.
    peak = 1;
    meanSquare = 0;
  }
  mLevels.meanSquare = FlushTiny(meanSquare);
  Update(peak, std::sqrt(meanSquare) * std::numbers::sqrt2, frames);
  for (Float64* level : {&mLevels.displayedAverage, &mLevels.displayedPeak, &mLevels.heldPeak}) {
    *level = FlushTiny(*level);
  }
}

/// Shift takes the samples to 15 fractional bits.
template <int Shift, class Sample>
void PowerMeter::ProcessInteger(const Sample* samples, SInt32 stride, SInt32 frames) {
  PrepareBlock(frames);
  SInt32 peak = 0;
  SInt64 meanSquare = mLevels.integerMeanSquare;
  for (SInt32 i = 0; i < frames; ++i, samples += stride) {
    // Widened before abs, so that -32768 gives 32768.
    const SInt32 amplitude = std::abs(SInt32{*samples} >> Shift);
    peak = std::max(peak, amplitude);
    // The shift rounds down, so in silence the mean does reach 0: from 10 the step is -10 >> 5,
    // which is -1.
    meanSquare += (SInt64{amplitude} * amplitude - meanSquare) >> 5;
  }
  mLevels.integerMeanSquare = meanSquare;
  // Squares have 30 fractional bits. A full-scale sine has a mean square of 0.5, and the root of 2
  // brings its level to 1.
  const Float64 rms = std::sqrt(std::ldexp(static_cast<Float64>(meanSquare), -30)) * std::numbers::sqrt2;
  Update(std::ldexp(static_cast<Float64>(peak), -15), rms, frames);
}

void PowerMeter::Process_Int16(const SInt16* samples, SInt32 stride, SInt32 frames) {
  ProcessInteger<0>(samples, stride, frames);
}

void PowerMeter::Process_Int32(const SInt32* samples, SInt32 stride, SInt32 frames) {
  ProcessInteger<9>(samples, stride, frames);
}

void PowerMeter::Update(Float64 peak, Float64 rms, SInt32 frames) {
  const auto approach = [this](Float64 displayed, Float64 latest) {
    return displayed > latest && !mNoSmoothing ? displayed + (latest - displayed) * mDisplayFall : latest;
  };
  mLevels.displayedPeak = approach(mLevels.displayedPeak, peak);

  mLevels.framesHeld += frames;
  // About 40000 frames at 44100 Hz.
  const auto holdFrames = SaturateTo<SInt32>(mSampleRate * kHoldSeconds);
  if (mLevels.framesHeld >= holdFrames) {
    mLevels.framesHeld = holdFrames;  // counts no further
    mLevels.heldPeak -= mLevels.heldPeak * mHoldFall;
  }
  if (mLevels.heldPeak < mLevels.displayedPeak) {
    mLevels.heldPeak = mLevels.displayedPeak;
    mLevels.framesHeld = 0;
  }
  // The cap matters for signals such as a square wave, whose scaled average would be 1.41 times
  // its peak.
  mLevels.displayedAverage = std::min(approach(mLevels.displayedAverage, rms), mLevels.heldPeak);
}
