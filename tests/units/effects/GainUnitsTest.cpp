#include <array>
#include <cmath>

#include "Filtering.h"

namespace {

constexpr SInt32 kOne = 1 << 24;

template <class Sample>
Unit OpenGainUnit(OSType subtype, const std::vector<ParameterSetting>& settings, UInt32 channels, bool interleaved) {
  Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, subtype);
  const auto samples = sizeof(Sample) == 2 ? HvStreamBasicDescription::kInt16 : HvStreamBasicDescription::kFixed824;
  const HvStreamBasicDescription format(44100, samples, channels, interleaved);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
  }
  for (const auto& [id, value] : settings) AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}

/// One buffer with all channels.
template <class Sample>
void ProcessSlice(AudioUnit unit, Sample* samples, UInt32 frames, UInt32 channels) {
  static Float64 sNow = 0;
  AudioBufferList list{1, {{channels, static_cast<UInt32>(frames * channels * sizeof(Sample)), samples}}};
  const AudioTimeStamp time = SampleTime(sNow += frames);
  ASSERT_EQ(AudioUnitProcess(unit, nullptr, &time, frames, &list), 0);
}

TEST(SoftClip, BendsBetweenTheLevels) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_SoftClip, {{SONORIX_4CC("hard"), -6}, {SONORIX_4CC("soft"), -12}});
  const std::vector<Float32> out = ProcessMono(unit, {0.2f, 0.3f, 0.5f, 0.8f, -0.2f, -0.3f, -0.5f, -0.8f, 50, -50});
  const Float32 expected[] = {0.2f,      0.29762f,  0.43809f,  0.50119f, -0.2f,
                              -0.29762f, -0.43809f, -0.50119f, 0.50119f, -0.50119f};
  for (size_t i = 0; i < out.size(); ++i) EXPECT_NEAR(out[i], expected[i], 1e-5) << i;
}

TEST(Biquad, ComesToRestAfterItRanOver) {
  const Unit unit =
      OpenGainUnit<SInt32>(kUnitSubtype_Biquad, {{SONORIX_4CC("bqtp"), 0}, {SONORIX_4CC("freq"), 1000}}, 1, true);
  std::vector<SInt32> samples(120);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = i < 80 ? 0x7FFFFFFF : -0x7FFFFFFF;
  ProcessSlice(unit, samples.data(), 120, 1);
  for (int slice = 0; slice < 20; ++slice) {
    samples.assign(120, 0);
    ProcessSlice(unit, samples.data(), 120, 1);
  }
  EXPECT_LT(std::abs(samples[119]), 100);
}

/// Who asks for no checks may come before the unit is initialized, and again afterwards.
TEST(Effects, PassOnSoundWithoutTheirFilters) {
  for (const OSType subtype : {kUnitSubtype_Biquad, kUnitSubtype_NBandEQ}) {
    const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, subtype);
    for (int round = 0; round < 2; ++round) {
      std::vector<SInt32> samples(64, 12345);
      AudioBufferList list{1, {{2, 256, samples.data()}}};
      const AudioTimeStamp time = SampleTime(0);
      UInt32 flags = kRenderAction_DoNotCheckArguments;
      EXPECT_EQ(AudioUnitProcess(unit, &flags, &time, 32, &list), 0);
      EXPECT_EQ(samples, std::vector<SInt32>(64, 12345));
      ASSERT_EQ(AudioUnitInitialize(unit), 0);
      ASSERT_EQ(AudioUnitUninitialize(unit), 0);
    }
  }
}

TEST(Volume, SettlesAtItsGainAndComesABlockLate) {
  const Unit unit = OpenGainUnit<SInt32>(kUnitSubtype_Volume, {{SONORIX_4CC("_swv"), -6.0206f}}, 2, true);
  EXPECT_DOUBLE_EQ(unit.Get<Float64>(kUnitProperty_Latency), 32 / 44100.0);
  std::vector<SInt32> samples(2 * 96);
  for (int slice = 0; slice < 300; ++slice) {
    for (UInt32 i = 0; i < samples.size(); ++i) samples[i] = (slice * 96 + SInt32(i / 2)) * 64;
    ProcessSlice(unit, samples.data(), 96, 2);
  }
  EXPECT_NEAR(samples[190], (299 * 96 + 95 - 32) * 32, 40);
  EXPECT_EQ(samples[190], samples[191]);
}

/// Slices whose blocks differ in length must neither drop frames nor repeat them.
TEST(Volume, KeepsEveryFrameWhenSliceLengthsChange) {
  const Unit unit = OpenGainUnit<SInt32>(kUnitSubtype_Volume, {{SONORIX_4CC("volt"), 0}}, 1, true);
  std::vector<SInt32> samples(720), output;
  SInt32 next = 0;
  for (const UInt32 frames : {512, 720, 512, 720, 48, 96}) {
    for (UInt32 i = 0; i < frames; ++i) samples[i] = ++next << 8;
    ProcessSlice(unit, samples.data(), frames, 1);
    output.insert(output.end(), samples.begin(), samples.begin() + frames);
  }
  for (size_t i = 32; i < output.size(); ++i) ASSERT_EQ((output[i] + 128) >> 8, SInt32(i) - 31) << i;
}

TEST(BoostClip, RaisesQuietSoundAndHoldsLoudSoundUnderTheCeiling) {
  struct Case {
    Float32 input, output;  // dB
  };
  // A boost of 1 takes everything to the threshold, as far as the highest gain allows.
  for (const auto& [input, output] : {Case{-6, 0}, Case{-20, -8}, Case{6, 0}}) {
    const Unit unit = OpenGainUnit<SInt32>(kUnitSubtype_BoostClip, {{SONORIX_4CC("boof"), 1}}, 1, true);
    const Float64 peak = std::pow(10, input / 20);
    std::vector<SInt32> samples(512);
    SInt32 highest = 0;
    for (int slice = 0; slice < 400; ++slice) {
      for (UInt32 i = 0; i < 512; ++i) samples[i] = SInt32(peak * kOne * std::sin((slice * 512 + i) * 0.7));
      ProcessSlice(unit, samples.data(), 512, 1);
      if (slice > 350) highest = std::max(highest, *std::max_element(samples.begin(), samples.end()));
    }
    EXPECT_NEAR(20 * std::log10(Float64(highest) / kOne), output, 0.1) << input;
  }
}

TEST(GainUnits, PassOnWhatDoesNotFitTheirBlocksAndOutliveAnyParameter) {
  for (const OSType subtype : {kUnitSubtype_Volume, kUnitSubtype_BoostClip}) {
    const Unit unit = OpenGainUnit<SInt16>(subtype, {{SONORIX_4CC("mode"), 0}, {SONORIX_4CC("volt"), 0}}, 1, true);
    std::vector<SInt16> samples(441, 1000);
    ProcessSlice(unit, samples.data(), 441, 1);
    EXPECT_EQ(samples, std::vector<SInt16>(441, 1000));
    // Nor may what the output held before be taken for sound.
    unit.Set<UInt32>(kUnitProperty_InPlaceProcessing, 0);
    const auto source = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                           AudioBufferList* data) -> OSStatus {
      std::fill_n(static_cast<SInt16*>(data->buffers[0].data), frames, 500);
      return 0;
    };
    unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{source, nullptr}, kUnitScope_Input);
    AudioBufferList list{1, {{1, 882, samples.data()}}};
    const AudioTimeStamp time = SampleTime(-1000);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 441, &list), 0);
    EXPECT_EQ(samples, std::vector<SInt16>(441, 500));

    for (const Float32 wild : {INFINITY, -INFINITY, 1e30f}) {
      for (const UInt32 code : {FourCC("boof"), FourCC("cutf"), FourCC("pcgn"), FourCC("_swv"), FourCC("volt"),
                                FourCC("thrs"), FourCC("nois"), FourCC("ceil")}) {
        Float32 before = 0;
        if (AudioUnitGetParameter(unit, code, kUnitScope_Global, 0, &before) != 0) continue;
        AudioUnitSetParameter(unit, code, kUnitScope_Global, 0, wild, 0);
        ProcessSlice(unit, std::vector<SInt16>(480, 1000).data(), 480, 1);
        AudioUnitSetParameter(unit, code, kUnitScope_Global, 0, before, 0);
      }
    }
    // Gains that are finite alone need not be so together.
    constexpr std::array kGains{FourCC("boof"), FourCC("pcgn"), FourCC("maxg"), FourCC("_swv"), FourCC("ceil")};
    std::array<Float32, kGains.size()> before{};
    for (size_t i = 0; i < kGains.size(); ++i) {
      AudioUnitGetParameter(unit, kGains[i], kUnitScope_Global, 0, &before[i]);
      AudioUnitSetParameter(unit, kGains[i], kUnitScope_Global, 0, 1e5f, 0);
    }
    ProcessSlice(unit, std::vector<SInt16>(480, 1000).data(), 480, 1);
    for (size_t i = 0; i < kGains.size(); ++i) {
      AudioUnitSetParameter(unit, kGains[i], kUnitScope_Global, 0, before[i], 0);
    }
    for (int slice = 0; slice < 2000; ++slice) {
      samples.assign(480, 1000);
      ProcessSlice(unit, samples.data(), 480, 1);
    }
    EXPECT_GE(samples[479], 999) << "the unit is dead";
  }
}

}  // namespace
