#include "units/sampler/samples/MemorySample.h"

#include <cmath>
#include <numbers>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"

MemorySample::MemorySample(QLURLRef url, Waveform waveform) {
  constexpr UInt32 kFrames = 12000;
  constexpr Float64 kPeriods = 120;
  mURL = QLRef::Retain(url);
  mName = QLRef::Adopt(QLStringCreateWithUTF8(waveform == kSine ? "Sine 440 Built-in" : "Silence (failed load)"));
  mFormat = {44100, HvStreamBasicDescription::kFloat32, 1, true};
  mFrameCount = kFrames;
  mWave.resize(kFrames + kSpareFrames);
  for (UInt32 i = 0; waveform == kSine && i < kFrames; ++i) {
    mWave[i] = static_cast<Float32>(std::sin(2 * std::numbers::pi * kPeriods * i / kFrames));
  }
  mFrames = std::span(mWave).first(kFrames);
  mInfo.rootKey = 69;
  mInfo.detune = -3.9f;  // cents from 441 Hz to 440
  mInfo.loopType = kSamplerLoop_Forward;
  mInfo.loopEnd = kFrames - 1;
}
