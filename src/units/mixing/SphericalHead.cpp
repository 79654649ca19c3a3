#include "units/mixing/SphericalHead.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"
#include "units/dsp/SampleMath.h"

namespace {

constexpr Float64 kRadius = 0.089f;        // meters
constexpr Float64 kSpeedOfSound = 340.29;  // meters a second
constexpr Float64 kLongestDelay = 0.0042;  // seconds
constexpr UInt32 kLongestLine = 1 << 20;   // frames, whatever the sample rate

constexpr int kDelayBits = 22;  // of the fraction

Float64 Radians(Float64 degrees) { return degrees * std::numbers::pi / 180; }

}  // namespace

void SphericalHead::Allocate(Float64 sampleRate) {
  mSampleRate = sampleRate;
  const auto frames = SaturateTo<UInt32>(std::ceil(sampleRate * kLongestDelay));
  mLine.assign(std::bit_ceil(std::clamp(frames, UInt32{2}, kLongestLine)), 0);
  Reset();
}

void SphericalHead::Reset() {
  std::ranges::fill(mLine, 0);
  mPosition = 0;
  mEars = {};
}

std::array<UInt32, 2> SphericalHead::CalcInterAuralTimeDelays(Float32 azimuth, Float32 elevation, Float64 sampleRate) {
  const Float64 flat = std::cos(Radians(elevation));
  const Float64 side = std::abs(azimuth) > 90 ? 180 - std::abs(azimuth) : std::abs(azimuth);
  const auto framesFor = [&](Float64 distance) {
    return SaturateTo<UInt32>(std::ceil(distance / kSpeedOfSound * sampleRate));
  };
  // To the far ear the sound bends round the head.
  const UInt32 far = framesFor(Radians(side) * kRadius * flat + kRadius);
  const UInt32 near = framesFor(kRadius - kRadius * std::sin(Radians(side)) * flat);
  return azimuth >= 0 ? std::array{far, near} : std::array{near, far};
}

/// Takes 10 dB from everything well above that frequency.
SphericalHead::Shadow SphericalHead::ShadowAt(Float64 hertz, Float64 sampleRate) {
  constexpr Float64 kHighGain = 0.3;
  const Float64 corner = std::floor(2 * sampleRate * std::atan(std::floor(hertz) / (2 * sampleRate)));
  const Float64 ratio = 2 * sampleRate / (2 * std::numbers::pi * corner);
  const auto toQ15 = [](Float64 value) { return SaturateTo<SInt16>(value * 0x1p15); };
  return {.feedback = toQ15((ratio - 1) / (ratio + 1)),
          .direct = toQ15((1 + kHighGain * ratio) / (1 + ratio)),
          .previous = toQ15((1 - kHighGain * ratio) / (1 + ratio))};
}

void SphericalHead::SetDirection(Float32 azimuth, Float32 elevation) {
  constexpr Float64 kLowestCorner = 1000, kMiddle = 7500;  // hertz
  const auto delays = CalcInterAuralTimeDelays(azimuth, elevation, mSampleRate);
  const Float64 turn = std::sin(Radians(azimuth));
  for (UInt32 ear : {0, 1}) {
    mEars[ear].targetDelay = SInt64{delays[ear]} << kDelayBits;
    mEars[ear].targetShadow = ShadowAt(kLowestCorner + kMiddle * (ear == 0 ? 1 - turn : 1 + turn), mSampleRate);
  }
}

void SphericalHead::Process(const SInt16* input, UInt32 frames, const std::array<Gain, 2>& gains,
                            const std::array<SInt32*, 2>& output) {
  if (frames == 0) return;
  // Everything moves evenly from where it is to its target.
  const auto length = static_cast<SInt32>(frames);
  struct Steps {
    SInt64 delay;
    Shadow shadow;
    SInt32 gain;
  };
  std::array<Steps, 2> steps;
  std::array<SInt32, 2> levels;
  for (UInt32 side : {0, 1}) {
    const Ear& ear = mEars[side];
    levels[side] = SaturateTo<SInt32>(gains[side].start * 0x1p24);
    steps[side] = {(ear.targetDelay - ear.delay) / length, (ear.targetShadow - ear.shadow) / length,
                   SaturateTo<SInt32>((Float64{gains[side].end} - gains[side].start) / frames * 0x1p24)};
  }

  const UInt32 mask = static_cast<UInt32>(mLine.size()) - 1;
  const UInt32 block = static_cast<UInt32>(mLine.size()) / 2;  // leaves what the ears have not heard yet
  for (UInt32 start = 0; start < frames; start += block) {
    const UInt32 count = std::min(frames - start, block);
    for (UInt32 i = 0; i < count; ++i) mLine[(mPosition + i) & mask] = input[start + i];
    for (UInt32 side : {0, 1}) {
      Ear ear = mEars[side];
      SInt32 level = levels[side];
      for (UInt32 i = 0; i < count; ++i) {
        const SInt64 place = (SInt64{mPosition + i} << kDelayBits) - ear.delay;
        const SInt32 before = mLine[(place >> kDelayBits) & mask], after = mLine[((place >> kDelayBits) + 1) & mask];
        const auto weight = static_cast<SInt32>(place & ((1 << kDelayBits) - 1)) >> (kDelayBits - 15);
        const SInt32 sample = (before * 512 + ((after - before) * weight >> 6)) >> 9;

        const SInt32 heard = ear.state + (ear.shadow.direct * sample >> 6);  // with 24 bits of fraction
        ear.state = (ear.shadow.previous * sample + ear.shadow.feedback * (heard >> 9)) >> 6;
        SInt32& sum = output[side][start + i];
        sum = Add(sum, static_cast<SInt32>(SInt64{heard >> 8} * (level >> 10) >> 6));

        ear.shadow = ear.shadow + steps[side].shadow;
        ear.delay += steps[side].delay;
        level = Add(level, steps[side].gain);
      }
      mEars[side] = ear;
      levels[side] = level;
    }
    mPosition += count;
  }
}
