#include "SteadySound.h"

#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "server/engine/HardwareValue.h"

SInt16 SteadySound::At(UInt32 frame) {
  const auto position = static_cast<SInt32>(frame % kPeriod);
  return static_cast<SInt16>(kHighest - std::abs(position - (kHighest - kLowest)));
}

SteadyListener::SteadyListener(AudioDeviceID device) : mDevice(device) {
  SetHardwareValue(mDevice, kDevice_AddOutputTap, mTap);
}

SteadyListener::~SteadyListener() { SetHardwareValue(mDevice, kDevice_RemoveOutputTap, mTap); }

bool SteadyListener::Watch() {
  constexpr int kMostSeconds = 300;  // a busy machine needs some
  mFaultless = 0;
  for (int i = 0; i < kMostSeconds * 100; ++i) {
    if (mFaultless > SteadySound::kSampleRate / 2) {
      mIsWatching = true;
      return true;
    }
    usleep(10'000);
  }
  return false;
}

OSStatus SteadyListener::Hear(AudioDeviceID device, const AudioTimeStamp*, const AudioBufferList* played,
                              const AudioTimeStamp*, AudioBufferList*, const AudioTimeStamp*, void* self) {
  // Another sample rate leaves ripples.
  constexpr SInt32 kMostRipple = 200;
  Float64 rate = 0;
  GetHardwareValue(device, kDevice_SampleRate, rate);
  static_cast<SteadyListener*>(self)->Hear(played->buffers[0], rate == SteadySound::kSampleRate ? 1 : kMostRipple);
  return 0;
}

void SteadyListener::Hear(const AudioBuffer& played, SInt32 mostStep) {
  const auto* sample = static_cast<const SInt16*>(played.data);
  const UInt32 frames = played.dataByteSize / sizeof *sample / played.numberChannels;
  for (UInt32 i = 0; i < frames; ++i, sample += played.numberChannels) {
    const SInt32 before = std::exchange(mLast, *sample);
    const SInt32 step = std::abs(mLast - before);
    if (mLast != 0 && step <= mostStep && (step == 1 || mostStep > 1)) {
      ++mFaultless;
    } else {
      mFaultless = 0;
      if (mIsWatching && mFaults++ == 0) {
        mFirstFault = mFrames.load();
        mBefore = before;
        mAfter = mLast;
      }
    }
    mWatched += mIsWatching;
    ++mFrames;
  }
}

std::string SteadyListener::Report() const {
  const std::string watched = std::to_string(mWatched / static_cast<UInt64>(SteadySound::kSampleRate)) + " s watched";
  if (!HasFault()) return watched + ", without a gap";
  return watched + ", " + std::to_string(mFaults) + " faults, the first one at frame " + std::to_string(mFirstFault) +
         " from " + std::to_string(mBefore) + " to " + std::to_string(mAfter);
}
