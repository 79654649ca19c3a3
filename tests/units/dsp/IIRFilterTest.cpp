#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>

#include "platform/Saturate.h"
#include "support/Units.h"
#include "units/dsp/IIRFilter.h"

namespace {

using Format = HvStreamBasicDescription;
using std::numbers::pi;
constexpr BiquadCoefficients kNothing;

Float64 ResponseAt(const BiquadCoefficients& section, Float64 hertz) {
  AudioUnitFrequencyResponseBin bin{hertz, 0};
  GetFrequencyResponse({&bin, 1}, {&section, 1}, 44100);
  return bin.magnitude;
}

TEST(BiquadCoefficients, DesignsWhatTheNamesSay) {
  struct Case {
    BiquadCoefficients::Type type;
    Float64 gain;
    Float64 low, atFrequency, high;  // dB at 20 Hz, 1 kHz and 20 kHz
  };
  constexpr Float64 kHalfPower = -3.0103, kCut = -40;
  for (const auto& [type, gain, low, atFrequency, high] :
       std::initializer_list<Case>{{BiquadCoefficients::kLowPass, 6, 6, 6 + kHalfPower, kCut},
                                   {BiquadCoefficients::kHighPass, 0, kCut, kHalfPower, 0},
                                   {BiquadCoefficients::kBandPass, 0, -25, 0, -25},
                                   {BiquadCoefficients::kBandStop, 0, 0, kCut, 0},
                                   {BiquadCoefficients::kParametric, 6, 0, 6, 0},
                                   {BiquadCoefficients::kParametric, -6, 0, -6, 0},
                                   {BiquadCoefficients::kLowShelf, 6, 6, 3, 0},
                                   {BiquadCoefficients::kHighShelf, -6, 0, -3, -6},
                                   {BiquadCoefficients::kParametricByBandwidth, 12, 0, 12, 0}}) {
    SCOPED_TRACE(type);
    BiquadCoefficients section;
    ASSERT_EQ(section.SetQ(type, 2 * pi * 1000 / 44100, std::numbers::sqrt2 / 2, gain), kNoError);
    const auto expect = [&](Float64 hertz, Float64 level) {
      const Float64 response = ResponseAt(section, hertz);
      if (level <= -25) {
        EXPECT_LT(response, level);
      } else {
        EXPECT_NEAR(response, level, 0.05) << hertz;
      }
    };
    expect(20, low);
    expect(1000, atFrequency);
    expect(20000, high);
  }
}

TEST(BiquadCoefficients, RefusesWhatCannotBeDesigned) {
  BiquadCoefficients section;
  ASSERT_EQ(section.Set(BiquadCoefficients::kLowPass, 1, 0), kNoError);
  const BiquadCoefficients before = section;
  EXPECT_EQ(section.Set(static_cast<BiquadCoefficients::Type>(11), 1, 0), kParameterError);
  EXPECT_EQ(section.a1, before.a1);
  EXPECT_EQ(section.SetBW(BiquadCoefficients::kLowPass, 0, 1, 0), kParameterError);
  EXPECT_TRUE(section.IsGainOnly());

  AudioUnitFrequencyResponseBin bins[] = {{0, 1}, {22050, 1}, {1000, 1}, {-1, 1}, {500, 1}};
  GetFrequencyResponse(bins, {&section, 1}, 44100);
  EXPECT_EQ(bins[0].magnitude, -200);
  EXPECT_EQ(bins[1].magnitude, -200);
  EXPECT_EQ(bins[2].magnitude, 0);
  EXPECT_EQ(bins[4].magnitude, 1) << "behind the end";
}

TEST(BiquadCoefficients, StaysBetweenBothSettingsOfAGain) {
  for (const auto type : {BiquadCoefficients::kParametric, BiquadCoefficients::kLowShelf,
                          BiquadCoefficients::kHighShelf, BiquadCoefficients::kParametricByBandwidth}) {
    for (const Float64 gain : {-36, 36}) {
      BiquadCoefficients section, target;
      section.SetQ(type, 2 * pi * 1000 / 44100, 2, -gain);
      target.SetQ(type, 2 * pi * 1000 / 44100, 2, gain);
      const BiquadCoefficients start = section;
      while (!section.Approach(target)) {
        for (const Float64 hertz : {100, 700, 1000, 1400, 10000}) {
          const auto [least, most] = std::minmax({ResponseAt(start, hertz), ResponseAt(target, hertz)});
          const Float64 response = ResponseAt(section, hertz);
          ASSERT_TRUE(response > least - 1 && response < most + 1) << type << ", " << hertz << " Hz: " << response;
        }
      }
      EXPECT_EQ(section, target);
    }
  }
}

std::vector<BiquadCoefficients> Cascade(UInt32 count) {
  std::vector<BiquadCoefficients> sections(count);
  for (UInt32 i = 0; i < count; ++i) sections[i].Set(BiquadCoefficients::kParametric, 0.1 * (i + 1), i % 2 ? -6 : 6);
  return sections;
}

TEST(IIRFilter, RunsAnyNumberOfSectionsOneAfterTheOther) {
  const Format format(44100, Format::kFloat32, 2, false);
  for (UInt32 count = 1; count <= 9; ++count) {
    const auto sections = Cascade(count);
    const auto filter = NewIIRFilter(format, format, 9);
    ASSERT_EQ(filter->Set(sections), kNoError);
    ASSERT_EQ(filter->ActiveSections(), count);

    ChannelSamples samples(2, 300);
    for (UInt32 i = 0; i < 300; ++i) samples[0][i] = std::sin(i * i * 0.001f), samples[1][i] = i == 7;
    ChannelSamples expected = samples;
    for (UInt32 channel = 0; channel < 2; ++channel) {
      for (const auto& section : sections) {
        BiquadHistory<Float64> history;
        Biquad_Process_Float64(300, expected[channel].data(), 1, expected[channel].data(), 1, section, history);
      }
    }
    AudioBufferList& list = samples.Prepare();
    ASSERT_EQ(filter->Process(300, list, list), kNoError);
    for (UInt32 i = 0; i < 300; ++i) {
      ASSERT_NEAR(samples[0][i], expected[0][i], 2e-5) << count << " sections, frame " << i;
      ASSERT_NEAR(samples[1][i], expected[1][i], 2e-5) << count << " sections, frame " << i;
    }
  }
}

TEST(IIRFilter, RecoversFromNumbersThatAreNone) {
  const Format format(44100, Format::kFloat32, 1, false);
  const auto filter = NewIIRFilter(format, format, 2);
  filter->Set(Cascade(2));
  for (const Float32 poison : {NAN, INFINITY, 1e30f}) {
    ChannelSamples samples(1, 64);
    samples[0][63] = poison;
    AudioBufferList& list = samples.Prepare();
    filter->Process(64, list, list);
    samples[0].assign(64, 0);
    filter->Process(64, list, list);
    EXPECT_EQ(samples[0][63], 0) << poison;
  }
}

TEST(IIRFilter, ComesToRestAfterIntegersRanOver) {
  const Format format(44100, Format::kFixed824, 1, true);
  const auto filter = NewIIRFilter(format, format, 1);
  BiquadCoefficients lowPass;
  lowPass.Set(BiquadCoefficients::kLowPass, 2 * M_PI * 1000 / 44100, 0);
  filter->Set({&lowPass, 1});
  std::vector<SInt32> samples(120);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = i < 80 ? 0x7FFFFFFF : -0x7FFFFFFF;
  AudioBufferList list{1, {{1, 480, samples.data()}}};
  filter->Process(120, list, list);
  for (int slice = 0; slice < 20; ++slice) {
    samples.assign(120, 0);
    filter->Process(120, list, list);
  }
  EXPECT_LT(std::abs(samples[119]), 100);
}

TEST(IIRFilter, LetsSectionsComeChangeAndGoWithoutABurst) {
  struct Case {
    BiquadCoefficients::Type type;
    Float64 gain;
  };
  BiquadCoefficients highPass, farAway;
  highPass.SetQ(BiquadCoefficients::kHighPass, 2 * pi * 80 / 44100, 0.7, 0);
  farAway.SetQ(BiquadCoefficients::kHighShelf, 2 * pi * 15000 / 44100, 0.7, -12);
  for (const auto& [type, gain] :
       {Case{BiquadCoefficients::kLowPass, 0}, Case{BiquadCoefficients::kBandPass, 0},
        Case{BiquadCoefficients::kHighShelf, -12}, Case{BiquadCoefficients::kParametric, -12}}) {
    BiquadCoefficients section;
    section.SetQ(type, 2 * pi * 80 / 44100, 0.7, gain);
    const BiquadCoefficients* const steps[] = {&kNothing, &section, &highPass, &section, &farAway, &section};
    for (const auto samples : {Format::kFloat32, Format::kFixed824}) {
      for (const Float64 hertz : {100, 5013}) {
        const Format format(44100, samples, 1, true);
        const auto filter = NewIIRFilter(format, format, 1);
        Float64 peak = 0;
        for (UInt32 frame = 0; frame < 69300; frame += 100) {
          if (frame % 6300 == 0) filter->Set({steps[frame / 6300 % 6], 1});
          std::array<Float32, 100> floats;
          std::array<SInt32, 100> integers;
          for (UInt32 i = 0; i < 100; ++i) {
            floats[i] = static_cast<Float32>(std::cos(2 * pi * hertz * (frame + i) / 44100));
            integers[i] = SaturateTo<SInt32>(floats[i] * (1 << 24));
          }
          void* const data = samples == Format::kFloat32 ? static_cast<void*>(floats.data()) : integers.data();
          AudioBufferList list{1, {{1, 400, data}}};
          ASSERT_EQ(filter->Process(100, list, list), kNoError);
          for (UInt32 i = 0; i < 100; ++i) {
            peak = std::max<Float64>(
                peak, std::abs(samples == Format::kFloat32 ? floats[i] : integers[i] / Float64{1 << 24}));
          }
        }
        EXPECT_LT(peak, 1.1) << type << ", " << samples << ", " << hertz << " Hz";
      }
    }
  }
}

TEST(IIRFilter, KnowsTheFormatsItCanFilter) {
  const auto exists = [](const Format& from, const Format& to) { return NewIIRFilter(from, to, 3) != nullptr; };
  const Format float1(44100, Format::kFloat32, 1, true), float2(44100, Format::kFloat32, 2, true);
  const Format int1(44100, Format::kInt16, 1, true), int2(44100, Format::kInt16, 2, true);
  const Format fixed2(44100, Format::kFixed824, 2, true), planar2(44100, Format::kFixed824, 2, false);
  const Format fast(48000, Format::kInt16, 1, true), int3(44100, Format::kInt16, 3, true);
  EXPECT_TRUE(exists(float1, float1) && exists(int1, int2) && exists(int2, fixed2) && exists(planar2, planar2));
  EXPECT_FALSE(exists(int1, fast) || exists(float2, float2) || exists(float1, int1) || exists(fixed2, planar2) ||
               exists(int1, fixed2) || exists(int3, int3));
}

TEST(IIRFilter, HandsItsHistoryToAFilterOfTheSameKind) {
  const Format mono(44100, Format::kInt16, 1, true), stereo(44100, Format::kInt16, 2, true);
  const auto narrow = NewIIRFilter(mono, mono, 3), wide = NewIIRFilter(mono, stereo, 3);
  narrow->Set(Cascade(3));
  EXPECT_EQ(wide->CopyStateFrom(*narrow), kNoError);
  EXPECT_EQ(wide->Set(Cascade(4)), kParameterError);
  EXPECT_EQ(wide->ActiveSections(), 3u);
}

}  // namespace
