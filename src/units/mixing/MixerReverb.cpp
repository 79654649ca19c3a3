/*
 * Adds the echoes of a mono sound to a stereo pair, through a feedback delay network and a
 * parametric filter. MakeRoom builds a network and SetFilter puts a filter in place at once.
 * Process runs both and moves gradually to a changed filter, with mCurrent as the one in use and
 * mTarget as the one asked for.
 */
#include "units/mixing/MixerReverb.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "units/dsp/BiquadCoefficients.h"
#include "units/dsp/SampleMath.h"

// The room indexes the table, so it must be below kRooms. It also picks the seed: room 2 gets 66.
FeedbackDelayNetwork<SInt32> MixerReverb::MakeRoom(UInt32 room, Float64 sampleRate) {
  struct Times {
    Float32 minimumDelay, maximumDelay, lowDecay, highDecay;  // seconds
  };
  static constexpr Times kTimes[kRooms] = {
      {0.002f, 0.014f, 0.3f, 0.08f}, {0.005f, 0.045f, 0.85f, 0.3f}, {0.01f, 0.07f, 1.0f, 0.6f},
      {0.01f, 0.07f, 2.1f, 1.1f},    {0.018f, 0.1f, 2.9f, 2.0f},    {0.005f, 0.045f, 7.0f, 2.5f},
      {0.01f, 0.028f, 1.2f, 0.37f},  {0.01f, 0.028f, 2.0f, 0.67f},  {0.03f, 0.2f, 9.0f, 3.0f},
      {0.0065f, 0.08f, 1.0f, 0.6f},  {0.006f, 0.04f, 2.1f, 1.1f},   {0.008f, 0.055f, 2.1f, 1.1f},
      {0.006f, 0.04f, 2.9f, 2.0f},
  };
  constexpr UInt32 kSeeds = 33;  // from one room's to the next one's
  const Times& times = kTimes[room];
  FeedbackDelayNetwork<SInt32> network;
  network.SetDelayTime(times.minimumDelay, times.maximumDelay, sampleRate, kSeeds * room);
  network.SetDecayTime(times.lowDecay, times.highDecay);
  return network;
}

void MixerReverb::SetFilter(const Filter& filter, Float64 sampleRate) {
  mTarget = mCurrent = filter;
  Design(sampleRate);
}

void MixerReverb::Design(Float64 sampleRate) {
  BiquadCoefficients section;
  // The frequency is in radians per sample: 12000 at a rate of 48000 gives pi / 2.
  section.SetBW(BiquadCoefficients::kParametric, 2 * std::numbers::pi * mCurrent.frequency / sampleRate,
                mCurrent.bandwidth, mCurrent.gain);
  for (Biquad_8dot24::State& state : mStates) {
    state.SetCoefficients(section.a1, section.a2, section.b0, section.b1, section.b2);
  }
}

void MixerReverb::Process(UInt32 frames, const SInt32* input, const Filter& filter, Float64 sampleRate, SInt32* left,
                          SInt32* right) {
  // Without gain there is nothing to filter, so the echoes go straight to the outputs. mCurrent
  // stays where it is, and a later filter is approached from there.
  if (filter.gain == 0) return room.ProcessMonoInStereoMixOutAllWet(frames, input, left, right);

  mTarget = filter;
  if (mCurrent != mTarget) {
    const bool isClose = std::abs(mTarget.frequency - mCurrent.frequency) < 0.5f &&
                         std::abs(mTarget.bandwidth - mCurrent.bandwidth) < 0.1f &&
                         std::abs(mTarget.gain - mCurrent.gain) < 0.1f;
    // Goes a tenth of the way in each call, however many frames it has: from 1000 towards 2000 it
    // gives 1100, then 1190. The steps keep shrinking, so close values jump to the target instead.
    const auto approach = [](Float32& value, Float32 target) { value += (target - value) * 0.1f; };
    if (isClose) {
      mCurrent = mTarget;
    } else {
      approach(mCurrent.frequency, mTarget.frequency);
      approach(mCurrent.bandwidth, mTarget.bandwidth);
      approach(mCurrent.gain, mTarget.gain);
    }
    Design(sampleRate);
  }
  // Blocks limit the room needed on the stack: 600 frames run as 256, 256 and 88.
  constexpr UInt32 kBlock = 256;
  for (UInt32 start = 0; start < frames; start += kBlock) {
    const UInt32 count = std::min(frames - start, kBlock);
    // Zeroed for each block, because the network mixes onto what is there.
    std::array<SInt32, kBlock> echoes[2] = {};
    room.ProcessMonoInStereoMixOutAllWet(count, input + start, echoes[0].data(), echoes[1].data());
    for (UInt32 side : {0, 1}) {
      SInt32* samples = echoes[side].data();
      Biquad_8dot24::Process824mTo824m(samples, samples, count, mStates[side]);
      SInt32* sum = (side == 0 ? left : right) + start;
      for (UInt32 i = 0; i < count; ++i) sum[i] = Add(sum[i], samples[i]);
    }
  }
}
