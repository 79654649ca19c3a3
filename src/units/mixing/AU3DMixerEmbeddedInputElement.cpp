#include "units/mixing/AU3DMixerEmbeddedInputElement.h"

#include <algorithm>
#include <cmath>

#include "kernels/BufferChannel.h"
#include "units/mixing/Ramps16.h"

AU3DMixerEmbeddedInputElement::AU3DMixerEmbeddedInputElement(AUBase& mixer) : AUInputElement(mixer) {
  SetStreamFormat({44100, HvStreamBasicDescription::kInt16, 1, true});
  SetDistanceParameters({.referenceDistance = 1, .maximumDistance = 1000, .maximumAttenuation = 60});
}

void AU3DMixerEmbeddedInputElement::Initialize() {
  mHead.Allocate(mUnit.Output(0).GetStreamFormat().sampleRate);
  Reset();
}

void AU3DMixerEmbeddedInputElement::Reset() {
  const Float64 sampleRate = mUnit.Output(0).GetStreamFormat().sampleRate;
  mTimes.Reset();
  mConverter.Reset();
  mOcclusion.Reset(GetParameter(k3DMixerParameter_Occlusion), sampleRate);
  mObstruction.Reset(GetParameter(k3DMixerParameter_Obstruction), sampleRate);
  mHead.Reset();
  mHasDirection = false;
  mGains = {};
  mHasGains = false;
  mReverbBlend = GetParameter(k3DMixerParameter_ReverbBlend);
  mIsFirstRender = true;
}

void AU3DMixerEmbeddedInputElement::SetStreamFormat(const HvStreamBasicDescription& format) {
  AUInputElement::SetStreamFormat(format);
  mConverter.Reset();
}

void AU3DMixerEmbeddedInputElement::SetPanningAlgorithm(UInt32 algorithm) {
  if (algorithm == mPanningAlgorithm) return;
  mPanningAlgorithm = algorithm;
  Initialize();
}

void AU3DMixerEmbeddedInputElement::SetDistanceParameters(const AUDistanceParameters& parameters) {
  mDistanceLaw.Set(mUnit.Gate(), std::make_shared<DistanceLaw>(parameters));
}

// Rendering

Float32 AU3DMixerEmbeddedInputElement::Decibels::FactorOf(Float32 newValue) {
  if (newValue != value) {
    value = newValue;
    factor = static_cast<Float32>(std::pow(10, 0.05 * value));
  }
  return factor;
}

void AU3DMixerEmbeddedInputElement::Render(UInt32 bus, UInt32 actionFlags, const AudioTimeStamp& timeStamp,
                                           UInt32 frames, const SpatialMix& mix) {
  if (!HasSource()) return;
  mIsEnabled = GetParameter(k3DMixerParameter_Enable) != 0;
  if (!mIsEnabled && !mWasEnabled) return;
  if (mIsFirstRender.exchange(false)) mHasGains = false;

  // Schedules and saved states may hold a higher one.
  const Float32 playbackRate = std::min(GetParameter(k3DMixerParameter_PlaybackRate), kHighestPlaybackRate);
  const Float64 rate = playbackRate * GetStreamFormat().sampleRate / mix.sampleRate;
  mTimes.AddOutputTime(timeStamp, frames, rate > 0 ? 1 / rate : 1);
  const bool isConverted = static_cast<Float32>(rate) != 1;
  if (isConverted) mConverter.SetRate(rate);
  const size_t channels = GetStreamFormat().channelsPerFrame;
  const UInt32 most = std::min(mix.maximumFrames, SourceFrames());
  UInt32 left = isConverted ? mConverter.InputFramesFor(frames) : frames, done = 0;
  do {
    const UInt32 pulled = std::min(left, most);
    left -= pulled;
    // A slow converter goes on for some slices with the frames that it has.
    if (pulled > 0 && !Pull(bus, actionFlags, pulled, mix)) return;
    const auto input = std::span(mix.pulled).first(channels);
    UInt32 ready = pulled;
    if (isConverted) {
      ready = mConverter.Convert(input, pulled, mix.converted, frames - done);
    } else {
      mConverter.Pass(input, pulled);
    }
    MainSignalChain(isConverted ? mix.converted : mix.pulled, ready, done, mix);
    done += ready;
  } while (left > 0);
  mWasEnabled = mIsEnabled;
}

/// Fetches the next frames as 16-bit channels. What the source does not give is silence.
bool AU3DMixerEmbeddedInputElement::Pull(UInt32 bus, UInt32 actionFlags, UInt32 frames, const SpatialMix& mix) {
  if (PullInput(actionFlags, mTimes.GenerateInputTime(frames), bus, frames) != kNoError) return false;
  const HvStreamBasicDescription& format = GetStreamFormat();
  const AudioBufferList& data = GetBufferList();
  const UInt32 given = actionFlags & kRenderAction_OutputIsSilence ? 0 : FramesIn(data, format, frames);
  for (UInt32 channel = 0; channel < format.channelsPerFrame; ++channel) {
    SInt16* samples = mix.pulled[channel];
    if (format.bitsPerChannel == 16) {
      CopyChannel<SInt16>(given, {data, format, channel}, {samples, 1});
    } else {
      // Around 128.
      const BufferChannel<const UInt8> bytes(data, format, channel);
      for (UInt32 i = 0; i < given; ++i) samples[i] = static_cast<SInt16>((bytes.data[i * bytes.stride] - 128) * 256);
    }
    std::fill(samples + given, samples + frames, 0);
  }
  return true;
}

void AU3DMixerEmbeddedInputElement::MainSignalChain(const SpatialMix::Stereo& input, UInt32 frames, UInt32 offset,
                                                    const SpatialMix& mix) {
  if (frames == 0) return;
  if (GetStreamFormat().channelsPerFrame == 2) {
    SumStereo(input, frames, offset, mix);
  } else {
    SumMono(input[0], frames, offset, mix);
  }
  mHasGains = true;
}

void AU3DMixerEmbeddedInputElement::SumMono(SInt16* samples, UInt32 frames, UInt32 offset, const SpatialMix& mix) {
  mOcclusion.Process(GetParameter(k3DMixerParameter_Occlusion), mix.sampleRate, samples, frames);
  if (mix.echoes) ProcessReverbBlend(samples, frames, mix.echoes + offset);
  mObstruction.Process(GetParameter(k3DMixerParameter_Obstruction), mix.sampleRate, samples, frames);
  if (mPanningAlgorithm == kPanningAlgorithm_SphericalHead) {
    SumSphericalHead(samples, frames, offset, mix);
  } else {
    SumEqualPower(samples, frames, offset, mix);
  }
}

/// Sends a part of the sound's power to the echoes and leaves the rest. They hear nothing of an input that is off.
void AU3DMixerEmbeddedInputElement::ProcessReverbBlend(SInt16* input, UInt32 frames, SInt32* echoes) {
  const auto part = [](Float32 percent) { return std::clamp(percent * 0.01f, 0.0f, 1.0f); };
  const Float32 before = part(std::exchange(mReverbBlend, GetParameter(k3DMixerParameter_ReverbBlend)));
  const Float32 now = part(mReverbBlend);
  const Float32 sent = std::sqrt(now) * mIsEnabled;
  Sum16(input, frames, mHasGains ? mSent : sent, sent, echoes);
  mSent = sent;
  Scale16(input, frames, std::sqrt(1 - before), std::sqrt(1 - now));
}

DistanceLaw::Effect AU3DMixerEmbeddedInputElement::EffectOfDistance() const {
  return mDistanceLaw.ForRender()->At(GetParameter(k3DMixerParameter_Distance), mDistanceModel);
}

/// What gain and distance make of a sound, inside the input's limits.
Float32 AU3DMixerEmbeddedInputElement::LevelAt(Float32 distanceGain) {
  const Float32 level = std::max(mGain.FactorOf(GetParameter(k3DMixerParameter_Gain)) * distanceGain,
                                 GetParameter(k3DMixerParameter_MinimumGain));
  return std::min(level, GetParameter(k3DMixerParameter_MaximumGain));
}

/// How a side's gain moves during this slice. It takes several slices to its target, unless the input was switched on
/// or off.
AU3DMixerEmbeddedInputElement::Way AU3DMixerEmbeddedInputElement::Approach(UInt32 side, Float32 target,
                                                                           const SpatialMix& mix) {
  constexpr Float32 kClose = 0.0001f;
  if (!std::isfinite(target)) target = 0;  // or it would never change again
  Way way{.start = mHasGains ? mGains[side] : target, .end = target};
  const bool isSwitched = mIsEnabled != mWasEnabled;
  way.moves = isSwitched || std::abs(way.start - target) >= kClose;
  if (way.moves && !isSwitched) way.end += (way.start - target) * mix.smoothing;
  mGains[side] = way.end;
  return way;
}

void AU3DMixerEmbeddedInputElement::SumEqualPower(const SInt16* input, UInt32 frames, UInt32 offset,
                                                  const SpatialMix& mix) {
  constexpr Float32 kCentre = 0.70710677f;
  const Float32 azimuth = GetParameter(k3DMixerParameter_Azimuth);
  if (azimuth != mPan.azimuth) mPan = {azimuth, EqualPowerGains(azimuth)};
  const DistanceLaw::Effect distance = EffectOfDistance();
  const Float32 level = LevelAt(distance.gain) * mix.gain * mIsEnabled;
  for (UInt32 side : {0, 1}) {
    const Float32 pan = mPan.gains[side] + (kCentre - mPan.gains[side]) * distance.nearness;
    const auto [start, end, moves] = Approach(side, level * pan, mix);
    Sum16(input, frames, moves ? start : end, end, mix.output[side] + offset);
  }
}

void AU3DMixerEmbeddedInputElement::SumSphericalHead(const SInt16* input, UInt32 frames, UInt32 offset,
                                                     const SpatialMix& mix) {
  constexpr Float32 kLossAtListener = 0.29289323f;  // 3 dB
  const std::array direction{GetParameter(k3DMixerParameter_Azimuth), GetParameter(k3DMixerParameter_Elevation)};
  const bool isTurned = !mHasDirection || direction != mDirection;
  if (isTurned) mHead.SetDirection(direction[0], direction[1]);
  mHasDirection = true;
  mDirection = direction;

  const DistanceLaw::Effect distance = EffectOfDistance();
  const Float32 level = LevelAt(distance.gain) * mix.gain * mIsEnabled * (1 - kLossAtListener * distance.nearness);
  std::array<SphericalHead::Gain, 2> gains;
  for (UInt32 side : {0, 1}) {
    const auto [start, end, moves] = Approach(side, level, mix);
    gains[side] = {start, moves || isTurned ? end : start};
  }
  mHead.Process(input, frames, gains, {mix.output[0] + offset, mix.output[1] + offset});
}

/// Without a place there is only the gain.
void AU3DMixerEmbeddedInputElement::SumStereo(const SpatialMix::Stereo& input, UInt32 frames, UInt32 offset,
                                              const SpatialMix& mix) {
  const Float32 gain = mGain.FactorOf(GetParameter(k3DMixerParameter_Gain)) * mix.gain * mIsEnabled;
  for (UInt32 side : {0, 1}) {
    const auto [start, end, moves] = Approach(side, gain, mix);
    Sum16(input[side], frames, start, moves ? end : start, mix.output[side] + offset);
  }
}
