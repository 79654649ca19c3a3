#include <algorithm>
#include <cmath>

#include "support/Units.h"
#include "utility/HvHostTimeBase.h"

namespace {

/// A tone whose channels differ in level. It notes what it was asked for.
struct ToneSource {
  Float64 frequency;
  Float64 sampleRate = 44100;
  UInt64 frames = 0;
  UInt32 largestPull = 0;
  std::vector<AudioTimeStamp> times = {};

  static OSStatus Render(void* self, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames,
                         AudioBufferList* data) {
    auto& source = *static_cast<ToneSource*>(self);
    EXPECT_EQ(time->sampleTime, source.frames);
    source.times.push_back(*time);
    source.largestPull = std::max(source.largestPull, frames);
    for (UInt32 i = 0; i < frames; ++i, ++source.frames) {
      const Float64 sample = 0.5 * std::sin(2 * M_PI * source.frequency * source.frames / source.sampleRate);
      for (UInt32 channel = 0; channel < data->numberBuffers; ++channel) {
        static_cast<Float32*>(data->buffers[channel].data)[i] = static_cast<Float32>(sample / (channel + 1));
      }
    }
    return 0;
  }
};

Unit OpenVarispeed(ToneSource& source, Float32 rate, UInt32 channels = 1, Float64 outputRate = 44100,
                   UInt32 maximumFrames = 1156) {
  Unit unit = OpenBuiltInUnit(kComponentType_FormatConverterUnit, kUnitSubtype_Varispeed);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    const HvStreamBasicDescription format(scope == kUnitScope_Input ? source.sampleRate : outputRate,
                                          HvStreamBasicDescription::kFloat32, channels, false);
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
  }
  EXPECT_EQ(unit.Set(kUnitProperty_MaximumFramesPerSlice, maximumFrames), 0);
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{ToneSource::Render, &source}, kUnitScope_Input);
  EXPECT_EQ(AudioUnitSetParameter(unit, kVarispeedParameter_PlaybackRate, kUnitScope_Global, 0, rate, 0), 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}

/// Renders slice after slice and returns every channel.
std::vector<std::vector<Float32>> PlayAtRate(AudioUnit unit, UInt32 channels, UInt32 slices, UInt32 frames = 500,
                                             Float64 start = 0) {
  std::vector<std::vector<Float32>> output(channels);
  ChannelSamples slice(channels, frames);
  for (UInt32 i = 0; i < slices; ++i) {
    AudioTimeStamp time = SampleTime(start + i * frames);
    EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, frames, &slice.Prepare()), 0);
    for (UInt32 c = 0; c < channels; ++c) output[c].insert(output[c].end(), slice[c].begin(), slice[c].end());
  }
  return output;
}

struct FoundTone {
  Float64 level;  // dB
  Float64 rest;   // dB: all that is not the tone
};

/// The sine of that frequency that fits the samples best, after the filters have filled.
FoundTone FindTone(const std::vector<Float32>& samples, Float64 cyclesPerFrame) {
  Float64 ss = 0, sc = 0, cc = 0, xs = 0, xc = 0;
  const auto visit = [&](auto&& take) {
    for (size_t i = 1000; i < samples.size(); ++i) {
      const Float64 phase = 2 * M_PI * cyclesPerFrame * i;
      take(samples[i], std::sin(phase), std::cos(phase));
    }
  };
  visit([&](Float64 x, Float64 s, Float64 c) { ss += s * s, sc += s * c, cc += c * c, xs += x * s, xc += x * c; });
  const Float64 determinant = ss * cc - sc * sc;
  const Float64 a = (xs * cc - xc * sc) / determinant, b = (xc * ss - xs * sc) / determinant;
  Float64 rest = 0;
  visit([&](Float64 x, Float64 s, Float64 c) { rest += std::pow(x - a * s - b * c, 2); });
  const Float64 power = (a * a + b * b) / 2;
  return {10 * std::log10(2 * power), 10 * std::log10(rest / (samples.size() - 1000) / power)};
}

TEST(Varispeed, PlaysCleanTonesAtTheirNewPitch) {
  struct Case {
    Float32 rate;
    Float64 inputRate, outputRate;
    UInt32 channels;
    Float64 rest;
  };
  for (const auto& [rate, inputRate, outputRate, channels, rest] :
       {Case{2, 44100, 44100, 1, -120}, Case{1.37f, 44100, 44100, 2, -95}, Case{0.8f, 44100, 44100, 6, -95},
        Case{1, 44100, 22050, 2, -95}}) {
    for (const Float64 frequency : {1000, 5000, 8000}) {
      ToneSource source{frequency, inputRate};
      const Unit unit = OpenVarispeed(source, rate, channels, outputRate);
      const auto output = PlayAtRate(unit, channels, 40);
      for (UInt32 channel = 0; channel < channels; ++channel) {
        const FoundTone tone = FindTone(output[channel], frequency * rate / outputRate);
        EXPECT_NEAR(tone.level, 20 * std::log10(0.5 / (channel + 1)), 0.02) << rate << ' ' << frequency;
        EXPECT_LT(tone.rest, rest) << rate << ' ' << frequency;
      }
    }
  }
}

TEST(Varispeed, RateAndPitchFollowEachOther) {
  const Unit unit = OpenBuiltInUnit(kComponentType_FormatConverterUnit, kUnitSubtype_Varispeed);
  const auto set = [&](UInt32 id, Float32 value, UInt32 scope = kUnitScope_Global) {
    return AudioUnitSetParameter(unit, id, scope, 0, value, 0);
  };
  EXPECT_EQ(set(kVarispeedParameter_PlaybackRate, 2), 0);
  EXPECT_EQ(unit.Parameter(kVarispeedParameter_PlaybackPitch), 1200);
  EXPECT_EQ(set(kVarispeedParameter_PlaybackPitch, -1200), 0);
  EXPECT_EQ(unit.Parameter(kVarispeedParameter_PlaybackRate), 0.5f);
  EXPECT_EQ(set(2, 1), kUnitError_InvalidParameter);
  EXPECT_EQ(set(kVarispeedParameter_PlaybackRate, 1, kUnitScope_Input), kUnitError_InvalidScope);
}

TEST(Varispeed, ARampOfOneMovesTheOther) {
  ToneSource source{1000};
  const Unit unit = OpenVarispeed(source, 1);
  struct Case {
    UInt32 id;
    Float32 start, end, rate, pitch;
  };
  Float64 now = 0;
  for (const auto& [id, start, end, rate, pitch] : {Case{kVarispeedParameter_PlaybackPitch, 0, 1200, 2, 1200},
                                                    Case{kVarispeedParameter_PlaybackRate, 2, 0.5f, 0.5f, -1200}}) {
    AudioUnitParameterEvent event{.parameterID = id, .eventType = kParameterEvent_Ramped};
    event.eventValues.ramp = {.durationInFrames = 500, .startValue = start, .endValue = end};
    ASSERT_EQ(AudioUnitScheduleParameters(unit, &event, 1), 0);
    PlayAtRate(unit, 1, 1, 500, now);
    EXPECT_EQ(unit.Parameter(kVarispeedParameter_PlaybackRate), rate);
    EXPECT_EQ(unit.Parameter(kVarispeedParameter_PlaybackPitch), pitch);
    const UInt64 before = source.frames;
    PlayAtRate(unit, 1, 10, 500, now += 500);
    EXPECT_NEAR(source.frames - before, 5000 * rate, 2);
    now += 5000;
  }
}

/// One output frame may need more input than the source gives at once.
TEST(Varispeed, LimitsTheRateAndAsksForNoMoreThanASlice) {
  struct Case {
    Float32 asked;
    Float64 rate;
  };
  for (const auto& [asked, rate] : {Case{100, 32}, Case{0, 1 / 32.0}, Case{-1, 1 / 32.0}, Case{4, 4}}) {
    ToneSource source{100};
    const Unit unit = OpenVarispeed(source, asked, 2, 44100, 16);
    PlayAtRate(unit, 2, 200, 16);
    EXPECT_NEAR(source.frames, 3200 * rate, 1) << asked;
    EXPECT_LE(source.largestPull, 16u);
  }
}

TEST(Varispeed, ANewQualityKeepsFormatsAndPitch) {
  ToneSource source{1000, 48000};
  const Unit unit = OpenVarispeed(source, 1.5f, 1, 48000);
  int changes = 0;
  AudioUnitAddPropertyListener(
      unit, kUnitProperty_RenderQuality,
      [](void* count, AudioUnit, UInt32, UInt32, UInt32) { ++*static_cast<int*>(count); }, &changes);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, 128), kGenericError_Parameter);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, 127), 0);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, 64), 0);
  EXPECT_EQ(changes, 2);
  EXPECT_EQ(unit.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output).sampleRate, 48000);
  EXPECT_LT(FindTone(PlayAtRate(unit, 1, 20)[0], 1500 / 48000.0).rest, -60);
}

TEST(Varispeed, BypassPassesTheInputOnAfterTheLatency) {
  ToneSource source{1000};
  const Unit unit = OpenVarispeed(source, 2);
  const auto latency = [&] { return unit.Get<Float64>(kUnitProperty_Latency) * 44100; };
  const Float64 atDoubleSpeed = latency();
  unit.Set<UInt32>(kUnitProperty_Bypass, 1);
  EXPECT_NEAR(latency(), 2 * atDoubleSpeed, 1e-6);
  const std::vector<Float32> output = PlayAtRate(unit, 1, 4)[0];
  const auto isSound = [](Float32 sample) { return sample != 0; };
  const UInt32 delay = std::find_if(output.begin(), output.end(), isSound) - output.begin() - 1;
  EXPECT_NEAR(delay, latency(), 1);
  for (UInt32 i = delay; i < output.size(); ++i) {
    ASSERT_NEAR(output[i], 0.5 * std::sin(2 * M_PI * 1000 * (i - delay) / 44100), 1e-6) << i;
  }
  EXPECT_EQ(source.frames, output.size());
}

/// The source's host times are those at which its frames are heard.
TEST(Varispeed, HostTimesFollowTheOutput) {
  ToneSource source{1000};
  const Unit unit = OpenVarispeed(source, 4, 1, 44100, 1000);
  ChannelSamples slice(1, 1000);
  AudioTimeStamp time = SampleTime(0);
  time.hostTime = 1000000000;
  time.flags |= kAudioTimeStamp_HostTimeValid;
  ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 1000, &slice.Prepare()), 0);
  ASSERT_EQ(source.times.size(), 4u);
  for (const AudioTimeStamp& asked : source.times) {
    const Float64 seconds = asked.sampleTime / 4 / 44100;
    EXPECT_NEAR(static_cast<Float64>(asked.hostTime - time.hostTime), HvHostTimeBase::FromSeconds(seconds), 2);
  }
}

}  // namespace
