#include "server/engine/voice/VoiceMix.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Sonorix/AudioQueue.h"
#include "platform/Saturate.h"
#include "utility/HvBufferList.h"

namespace {

constexpr Float64 kGlideSeconds = 0.02;  // from silence to full volume

Float32 Towards(Float32 end, Float32 from, Float32 step) { return std::clamp(end, from - step, from + step); }

/// The voice's samples are the mix's own, but for their type.
template <class Sample>
void Add(const AudioBuffer& buffer, UInt32 frames, const Float32* voice, const Float32* levels) {
  auto* sample = static_cast<Sample*>(buffer.data);
  for (UInt32 frame = 0; frame < frames; ++frame) {
    for (UInt32 channel = 0; channel < buffer.numberChannels; ++channel, ++sample) {
      const Float32 sum = static_cast<Float32>(*sample) * levels[frame] + voice[frame];
      if constexpr (std::is_integral_v<Sample>) {
        *sample = SaturateTo<Sample>(std::nearbyint(sum));
      } else {
        *sample = sum;
      }
    }
  }
}

}  // namespace

VoiceMix::VoiceMix() : mSamples(kMostCycleFrames), mLevels(kMostCycleFrames) {}

// For control threads

void VoiceMix::Reset() {
  mDucksOthers = true;
  mIsMuted = false;
  mFadeSeconds = 0;
  mFadeVolume = 1;
}

OSStatus VoiceMix::SetParameter(UInt32 id, Float32 value) {
  if (!std::isfinite(value)) return kParameterError;
  switch (id) {
    case kQueueParameter_ProcessMute:
      mIsMuted = value == 0;
      return kNoError;
    case kQueueParameter_FadeRampTime:
      mFadeSeconds = std::max(value, 0.0f);
      return kNoError;
    case kQueueParameter_FadeVolume:
      mFadeVolume = value;
      return kNoError;
    case kQueueParameter_Ducking:
      mDucksOthers = value > 0;
      return kNoError;
    default:
      return kQueueError_UnknownParameter;
  }
}

bool VoiceMix::FadeOut() {
  mIsEnding = true;
  return mVoiceGain != 0;
}

// For the I/O thread

/// A fade that nobody hears is over at once.
void VoiceMix::MoveFade(Float64 sampleRate, bool isHeard) {
  const Float32 end = mFadeVolume;
  if (std::exchange(mFadeEnd, end) != end) {
    const Float64 frames = std::max(mFadeSeconds * sampleRate, 1.0);
    mFadeStep = static_cast<Float32>(std::abs(end - mFade) / frames);
  }
  if (!isHeard) mFade = end;
}

void VoiceMix::Apply(const Voice* voice, AudioBufferList& mix, const HvStreamBasicDescription& mixFormat,
                     UInt32 frames) {
  if (frames > kMostCycleFrames) return;
  HvStreamBasicDescription::CommonPCMFormat type = HvStreamBasicDescription::kOther;
  mixFormat.IdentifyCommonPCMFormat(type);
  const Float32 scale = type == HvStreamBasicDescription::kInt16      ? 0x1p15f
                        : type == HvStreamBasicDescription::kFixed824 ? 0x1p24f
                                                                      : 1;
  const bool isHeard = voice && !mIsEnding;
  MoveFade(mixFormat.sampleRate, isHeard);
  const Float32 loudest = isHeard && !mIsMuted ? voice->gain : 0;
  const Float32 othersEnd = isHeard && mDucksOthers ? voice->othersGain : 1;
  const auto step = static_cast<Float32>(1 / (kGlideSeconds * mixFormat.sampleRate));
  Float32 gain = voice ? mVoiceGain.load() : 0;
  for (UInt32 i = 0; i < frames; ++i) {
    mFade = Towards(mFadeEnd, mFade, mFadeStep);
    gain = Towards(loudest * mFade, gain, step);
    mLevels[i] = mOthersGain = Towards(othersEnd, mOthersGain, step);
    mSamples[i] = voice ? voice->samples[i] * gain * scale : 0;
  }
  mVoiceGain = gain;
  for (const AudioBuffer& buffer : Buffers(mix)) {
    if (type == HvStreamBasicDescription::kInt16) {
      Add<SInt16>(buffer, frames, mSamples.data(), mLevels.data());
    } else if (type == HvStreamBasicDescription::kFixed824) {
      Add<SInt32>(buffer, frames, mSamples.data(), mLevels.data());
    } else if (type == HvStreamBasicDescription::kFloat32) {
      Add<Float32>(buffer, frames, mSamples.data(), mLevels.data());
    }
  }
}
