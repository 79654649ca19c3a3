/*
 * Runs a slow wave in steps of up to a quarter period and tells it as a source from 0 to 1. Start
 * works out the delay and goes back to phase 0; until the delay is over the output rests at 0.5.
 * Configure must come before Start, since the steps depend on the sample rate.
 */
#include "units/sampler/voice/VoiceLFO.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"

void VoiceLFO::Configure(const LFOState& state, Float32 sampleRate) {
  mElementID = state.GetElementID();
  mWaveform = state.IsEnabled() ? state.waveform.Get() : 0;
  mDelay = state.delay;
  mRate = state.rate;
  mSampleRate = sampleRate;
  // The step depends on both rates just set, and the octaves in force are kept.
  SetRate(mRateOctaves);
}

void VoiceLFO::Start(Inputs inputs) {
  // The delay's input counts only here; Modulate looks at the rate alone.
  const Float32 seconds = kLFODelay.Limit(mDelay * std::exp2(inputs[0]));
  mDelayLeft = SaturateTo<UInt32>(seconds * mSampleRate);
  mPhase = 0;
  SetRate(inputs[1]);
  // Tells the first value without moving on.
  Run(0);
}

void VoiceLFO::SetRate(Float32 octaves) {
  mRateOctaves = octaves;
  mStep = kLFORate.Limit(mRate * std::exp2(mRateOctaves)) / mSampleRate;
}

UInt32 VoiceLFO::RunFrames(UInt32 frames) const {
  if (mDelayLeft != 0) return std::min(frames, mDelayLeft);
  // At 5 Hz and 48000 frames a second this is about 2400 frames. At least 1, or a very fast wave
  // would never move.
  return std::min(frames, std::max(SaturateTo<UInt32>(0.25f / mStep), 1u));
}

Float32 VoiceLFO::Wave() const {
  switch (mWaveform) {
    case kSamplerWaveform_Sine:
      return std::sin(mPhase * 2 * std::numbers::pi_v<Float32>);
    case kSamplerWaveform_RisingSaw:
      return mPhase < 0.5f ? 2 * mPhase : 2 * mPhase - 2;
    case kSamplerWaveform_Triangle:
      return mPhase < 0.25f ? 4 * mPhase : mPhase < 0.75f ? 2 - 4 * mPhase : 4 * mPhase - 4;
    case kSamplerWaveform_Square:
      return mPhase < 0.5f ? 1 : -1;
    case kSamplerWaveform_FallingSaw:
      return mPhase < 0.5f ? -2 * mPhase : 2 - 2 * mPhase;
    default:
      return 0;
  }
}

/// Tells the value at the start of the run.
void VoiceLFO::Run(UInt32 frames) {
  if (mDelayLeft != 0) {
    mDelayLeft -= std::min(mDelayLeft, frames);
    return mOutput.store(0.5f, std::memory_order_relaxed);
  }
  mOutput.store((Wave() + 1) / 2, std::memory_order_relaxed);
  mPhase += static_cast<Float32>(frames) * mStep;
  // Takes off all whole periods, however many a run had.
  mPhase -= std::floor(mPhase);
}
