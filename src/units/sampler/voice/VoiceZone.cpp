#include "units/sampler/voice/VoiceZone.h"

#include <cmath>

#include "platform/Saturate.h"
#include "units/sampler/state/GlobalState.h"
#include "units/sampler/voice/VoicePool.h"

namespace {

constexpr UInt32 kMovingFilterFrames = 64;
constexpr Float32 kShortestNotesASecond = 100;

/// Of a sound that is as loud wherever it is.
Float32 GainInTheMiddle(const Float32 (&sides)[2]) {
  return std::sqrt((sides[0] * sides[0] + sides[1] * sides[1]) / 2);
}

}  // namespace

bool VoiceZone::Start(ZoneState& zone, const VoicePool& pool, const VoiceStart& start) {
  mSample = zone.GetSample();
  if (!mSample) return false;
  mZone = &zone;
  mPool = &pool;
  mChanges = 0;
  zone.AddView(*this);

  mNetwork.Reset(start);
  mFilter.Reset();
  mStartIn = start.frame;
  mReleaseIn = mFadeIn = kNever;
  mIsReleased = mIsFastReleased = false;

  const bool canPlay = ReadSettings() && StartSample();
  const bool soundsWhileHeld = mGateMode != kSamplerGate_FromRelease;
  mShortestIn = soundsWhileHeld ? start.frame + SaturateTo<UInt32>(pool.SampleRate() / kShortestNotesASecond) : 0;
  if (!canPlay) End();
  return canPlay;
}

bool VoiceZone::StartSample() {
  mNetwork.Start(mGateMode != kSamplerGate_FromRelease);
  FollowNetwork();
  for (UInt32 side = 0; side < 2; ++side) mGains[side] = mFixedGain * mAmplifier.Gain(side);

  SampleStream::Path path = ReadPath();
  const Float64 offset = mNetwork[VoiceNetwork::kSampleStart] / 1000 * mSample->SampleRate();
  path.start = SaturateTo<UInt64>(std::min(path.start + offset, static_cast<Float64>(path.end - 1)));
  if (!mOscillator.Start(mSample, mPool->Streams(), path)) return false;
  mOscillator.SetIncrement(mIncrement);
  return true;
}

void VoiceZone::End() {
  mOscillator.Stop();
  mSample = {};
  std::exchange(mZone, nullptr)->RemoveView(*this);
}

// Settings

void VoiceZone::Update(UInt32 property) {
  const bool isOtherSound = property == kSamplerProperty_Sample || property == kUnitProperty_ClassInfo;
  mChanges.fetch_or(isOtherSound ? kSound : kSettings);
}

/// False when the note cannot go on. One that fades out does so as it is, whatever its zone has become.
bool VoiceZone::ApplyChanges() {
  if (mChanges.load(std::memory_order_relaxed) == 0) return true;
  const bool isOtherSound = (mChanges.exchange(0) & kSound) != 0;
  if (mIsFastReleased) return true;
  if (!isOtherSound && mZone->IsEnabled()) return ReadSettings() && mOscillator.SetPath(ReadPath());
  FastRelease(0);
  return true;
}

/// Adds up what the zone, its layer, the instrument and the unit say.
bool VoiceZone::ReadSettings() {
  const ZoneState& zone = *mZone;
  const LayerState& layer = zone.Layer();
  const InstrumentState& instrument = layer.Instrument();
  const GlobalState& global = instrument.Global();
  if (!mNetwork.Configure(zone, *mPool)) return false;

  const SampleInfo& info = mSample->GetInfo();
  const SInt32 semitones = zone.coarseTune + layer.coarseTune + instrument.coarseTune + global.coarseTune;
  const Float32 cents = zone.fineTune + layer.fineTune + instrument.fineTune + global.fineTune + info.detune;
  const Float32 rootKey = mNetwork.KeyScale() * static_cast<Float32>(zone.rootKey) / 128;  // plays the sample as it is
  mFixedCents = cents + 100.0f * static_cast<Float32>(semitones) - rootKey;
  mRateRatio = mSample->SampleRate() / mPool->SampleRate();
  mIncrement = 0;  // to be worked out anew
  const Float32 decibels = zone.gain + layer.gain + instrument.gain + global.gain + kGain.Limit(info.gain);
  mFixedGain = std::pow(10.0f, decibels / 20);
  mDecibels = layer.Amplifier().gain;
  mFixedPan = (zone.pan + layer.pan + instrument.pan + global.pan + layer.Amplifier().pan) / 200;

  const bool wasFiltered = std::exchange(mIsFiltered, layer.Filter().IsEnabled());
  if (!wasFiltered) mFilter.Reset();
  mCutoff = layer.Filter().cutoff;
  mResonance = layer.Filter().resonance;

  mGateMode = layer.gateMode;
  mLeavesLoop = zone.loopingMode == kSamplerLooping_UntilRelease;
  mOutput = 0;
  for (const UInt32 output : {zone.output.Get(), layer.output.Get(), instrument.output.Get(), global.output.Get()}) {
    if (output == kSampler_Unset) continue;
    mOutput = output;
    break;
  }
  return true;
}

SampleStream::Path VoiceZone::ReadPath() const {
  const ZoneState& zone = *mZone;
  const UInt64 end = std::clamp<UInt64>(zone.sampleEnd + 1, 1, mSample->FrameCount());
  SampleStream::Path path{.start = std::min(zone.sampleStart.Get(), end - 1), .end = end};
  path.loopStart = zone.loopStart;
  path.loopEnd = std::min(zone.loopEnd.Get(), end - 1);
  path.isLooping = zone.loopEnabled && zone.loopType != kSamplerLoop_Backward && path.loopStart < path.loopEnd &&
                   !(mLeavesLoop && mIsReleased);
  return path;
}

// Sound

/// Works out pitch, level and filter from what the network says.
void VoiceZone::FollowNetwork() {
  using enum VoiceNetwork::Output;
  const Float32 cents = mFixedCents + mNetwork[kPitch];
  if (cents != mCents || mIncrement == 0) {
    mCents = cents;
    const Float64 increment = std::exp2(cents / 1200.0) * mRateRatio;
    const bool isInRange = increment >= 0 && increment < Oscillator::kFastest;  // and a number
    mIncrement = isInRange ? increment : Oscillator::kFastest;
  }
  mAmplifier.Set(mDecibels + mNetwork[kGain], mFixedPan + mNetwork[kPan]);
  if (mIsFiltered) mFilter.Set(mCutoff * std::exp2(mNetwork[kCutoff] / 1200), mResonance + mNetwork[kResonance]);
}

void VoiceZone::FastRelease(UInt32 frame) {
  mIsFastReleased = true;
  mFadeIn = std::min(mFadeIn, frame);
}

/// With the frames of the slice that are left to wait. Returns how many these are now.
UInt32 VoiceZone::BeginRelease(UInt32 start) {
  const UInt32 release = std::max(std::exchange(mReleaseIn, kNever), start);
  mIsReleased = true;
  switch (mGateMode) {
    case kSamplerGate_UntilRelease:
      mNetwork.CloseGates(release - start);
      return start;
    case kSamplerGate_FromRelease:
      mNetwork.OpenGates();
      return release;
    default:
      return start;
  }
}

bool VoiceZone::IsHeld() const { return mNetwork.Loudness() ? mNetwork.Loudness()->IsHeld() : !mIsReleased; }

/// Whether the envelopes, or what stands for them, have brought the note to its end.
bool VoiceZone::IsOver() const {
  if (mNetwork.Loudness()) return mNetwork.Loudness()->IsOff();
  return (mIsFastReleased && mFadeIn == kNever) || (mIsReleased && mGateMode == kSamplerGate_UntilRelease);
}

UInt32 VoiceZone::RunFrames(UInt32 frames) const {
  return mNetwork.RunFrames(std::min(frames, mIsFiltered && mFilter.IsMoving() ? kMovingFilterFrames : kLongestRun));
}

bool VoiceZone::Process(UInt32 frames, std::span<AudioBufferList* const> outputs) {
  if (!ApplyChanges() || mOutput >= outputs.size()) return false;
  UInt32 done = std::min(mStartIn, frames);
  mStartIn -= done;
  mShortestIn -= std::min(mShortestIn, frames);
  if (mReleaseIn < frames) {
    done = BeginRelease(done);
  } else if (mReleaseIn != kNever) {
    mReleaseIn -= frames;
  }
  if (mGateMode == kSamplerGate_FromRelease && !mIsReleased) return !mIsFastReleased;

  while (done < frames) {
    if (mFadeIn <= done) {
      mFadeIn = kNever;
      mNetwork.FastRelease();
    }
    const UInt32 count = RunFrames(std::min(frames, mFadeIn) - done);
    mNetwork.Run(count);
    FollowNetwork();
    if (mLeavesLoop && mIsReleased && !IsHeld()) mOscillator.LeaveLoop();
    if (!Render(*outputs[mOutput], done, count) || IsOver()) return false;
    done += count;
  }
  if (mFadeIn != kNever) mFadeIn -= std::min(mFadeIn, frames);
  return true;
}

/// False when the sample has ended.
bool VoiceZone::Render(const AudioBufferList& output, UInt32 first, UInt32 frames) {
  Float32 samples[2][kLongestRun];
  const UInt32 count = mOscillator.Render(frames, mIncrement, samples[0], samples[1]);
  const UInt32 channels = mSample->Channels();
  if (mIsFiltered) {
    for (UInt32 i = 0; i < channels; ++i) mFilter.Process(samples[i], count, i);
  }
  const auto mix = [&](const Float32* from, Float32 start, Float32 end, UInt32 buffer) {
    auto* const sum = static_cast<Float32*>(output.buffers[buffer].data) + first;
    SampleLoops::Get().mix(from, count, start, (end - start) / static_cast<Float32>(frames), sum);
  };
  const bool isStereo = output.numberBuffers > 1;
  const Float32 before[] = {mGains[0], mGains[1]};
  for (UInt32 side = 0; side < 2; ++side) mGains[side] = mFixedGain * mAmplifier.Gain(side);
  if (!isStereo && channels == 1) {
    mix(samples[0], GainInTheMiddle(before), GainInTheMiddle(mGains), 0);
  } else {
    for (UInt32 side = 0; side < 2; ++side) {
      mix(samples[side % channels], before[side], mGains[side], isStereo ? side : 0);
    }
  }
  return count == frames;
}
