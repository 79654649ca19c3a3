#include <cmath>

#include "Filtering.h"

namespace {

std::vector<Float32> Tone(Float64 cycles, UInt32 frames, Float64 peak) {
  std::vector<Float32> tone(frames);
  for (UInt32 i = 0; i < frames; ++i) tone[i] = peak * std::sin(2 * M_PI * cycles * i);
  return tone;
}

TEST(PeakLimiter, HoldsEverythingAtFullScaleAndNotFarBelow) {
  std::vector<Float32> clicks(20000), sweep(20000);
  for (UInt32 i = 0; i < 20000; ++i) {
    clicks[i] = i % 1237 == 0 ? 4 : 0.01f;
    sweep[i] = 4 * std::sin(i * i * 1e-5);
  }
  const std::vector<Float32> signals[] = {Tone(0.01, 20000, 4), Noise(20000, 4), clicks, sweep};
  for (const Float64 rate : {8000.0, 44100.0, 192000.0}) {
    for (const Float32 attack : {0.0005f, 0.002f, 0.03f}) {
      for (const auto& signal : signals) {
        const Unit unit = OpenMonoEffect(kUnitSubtype_PeakLimiter, {{kLimiterParameter_AttackTime, attack}}, rate);
        const Float32 peak = Peak(ProcessMono(unit, signal), 8000);
        EXPECT_LE(peak, 1.0001f) << rate << " Hz, " << attack << " s, signal " << &signal - signals;
        EXPECT_GE(peak, 0.5f) << rate << " Hz, " << attack << " s, signal " << &signal - signals;
      }
    }
  }
}

TEST(PeakLimiter, HoldsFullScaleWhateverIsChanged) {
  std::vector<Float32> bursts = Noise(10000, 4);
  for (size_t i = 0; i < bursts.size(); ++i) bursts[i] *= i / 300 % 3 == 0 ? 1 : 0.3f;
  const Unit unit = OpenMonoEffect(kUnitSubtype_PeakLimiter, {});
  std::mt19937 generator(7);
  for (int change = 0; change < 1000; ++change) {
    const ParameterSetting settings[] = {{kLimiterParameter_AttackTime, (generator() % 600 + 10) * 5e-5f},
                                         {kLimiterParameter_ReleaseTime, (generator() % 40 + 1) * 1e-3f},
                                         {kLimiterParameter_PreGain, generator() % 80 - 40.0f}};
    const auto& [id, value] = settings[generator() % 3];
    ASSERT_EQ(AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0), 0);
    const auto start = bursts.begin() + generator() % 5000;
    ASSERT_LE(Peak(ProcessMono(unit, {start, start + 10 + generator() % 2000})), 1.0001f)
        << "change " << change << ": parameter " << id << " to " << value;
  }
}

TEST(PeakLimiter, OnlyDelaysQuietSound) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_PeakLimiter, {});
  const std::vector<Float32> noise = Noise(2000, 0.9f);
  const std::vector<Float32> output = ProcessMono(unit, noise);
  for (size_t i = 88; i < output.size(); ++i) ASSERT_EQ(output[i], noise[i - 88]) << i;
  EXPECT_EQ(unit.Parameter(kLimiterParameter_LimitingAmount), 0);

  // However the attack is written: the thousandth part of a second has no exact value.
  AudioUnitSetParameter(unit, kLimiterParameter_AttackTime, kUnitScope_Global, 0, 0.01f, 0);
  const std::vector<Float32> later = ProcessMono(unit, noise);
  for (size_t i = 441; i < later.size(); ++i) ASSERT_EQ(later[i], noise[i - 441]) << i;

  // An attack from nowhere is as long as the longest one.
  AudioUnitSetParameter(unit, kLimiterParameter_AttackTime, kUnitScope_Global, 0, 1e9f, 0);
  EXPECT_FLOAT_EQ(unit.Get<Float64>(kUnitProperty_Latency), 0.03);
}

TEST(PeakLimiter, TurnsBothSidesTogetherAndMetersThem) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_PeakLimiter);
  EXPECT_EQ(unit.Parameter(kLimiterParameter_LimitingAmount), 0) << "not initialized";
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const auto uneven = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                         AudioBufferList* data) -> OSStatus {
    std::fill_n(static_cast<Float32*>(data->buffers[0].data), frames, 2.0f);
    std::fill_n(static_cast<Float32*>(data->buffers[1].data), frames, 0.5f);
    return 0;
  };
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{uneven, nullptr}, kUnitScope_Input);
  ChannelSamples samples(2, 1024);
  const AudioTimeStamp time = SampleTime(0);
  ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 1024, &samples.Prepare()), 0);
  EXPECT_NEAR(samples[0][1023], 1, 1e-4);
  EXPECT_NEAR(samples[1][1023], 0.25, 1e-4);
  EXPECT_NEAR(unit.Parameter(kLimiterParameter_LimitingAmount), 6.02, 0.01);
}

TEST(DynamicsProcessor, BendsLoudSoundUnderTheHeadroomAndKeepsQuietSound) {
  struct Case {
    Float32 input, gain;  // dB
  };
  for (const auto& [input, gain] : {Case{-20, -15.5f}, Case{-45, 0}}) {
    const Unit unit = OpenMonoEffect(kUnitSubtype_DynamicsProcessor, {{kDynamicsParameter_CompressionThreshold, -40},
                                                                      {kDynamicsParameter_Headroom, 5}});
    const Float64 peak = std::pow(10, input / 20);
    const Float32 output = Peak(ProcessMono(unit, Tone(689.0625 / 44100, 44100, peak)), 40000);
    EXPECT_NEAR(20 * std::log10(output / peak), gain, 0.2) << input;
  }
}

TEST(DynamicsProcessor, HearsAgainAfterWildSamples) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_DynamicsProcessor, {});
  for (const Float32 wild : {1e9f, 1.5e19f, INFINITY, NAN}) {
    std::vector<Float32> tone = Tone(0.015625, 44100, 0.5);
    const Float32 expected = Peak(ProcessMono(unit, tone), 40000);
    std::fill_n(&tone[100], 5, wild);
    EXPECT_NEAR(Peak(ProcessMono(unit, tone), 40000), expected, 1e-3) << wild;
    EXPECT_NEAR(unit.Parameter(kDynamicsParameter_InputLevel), -6.02, 0.1) << wild;
  }
}

TEST(DynamicsProcessor, CompressesNothingInSilence) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_DynamicsProcessor, {});
  EndingSource source{50};
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{EndingSource::Render, &source}, kUnitScope_Input);
  ChannelSamples samples(1, 500);
  for (int slice = 0; slice < 5000; ++slice) {
    const AudioTimeStamp time = SampleTime(500.0 * slice);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 500, &samples.Prepare()), 0);
    if (slice == 49) {
      EXPECT_GT(unit.Parameter(kDynamicsParameter_CompressionAmount), 1);
    }
  }
  EXPECT_NEAR(unit.Parameter(kDynamicsParameter_CompressionAmount), 0, 0.01);
}

TEST(DynamicsProcessor, StatesKeepTheirThresholdsAndOldOnesAreRescaled) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_DynamicsProcessor);
  EXPECT_EQ(unit.Parameter(kDynamicsParameter_CompressionThreshold), -35) << "the first preset";
  EXPECT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{6, nullptr}), kUnitError_InvalidPropertyValue);
  const auto state = unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  ASSERT_EQ(unit.Set(kUnitProperty_ClassInfo, state), 0);
  EXPECT_EQ(unit.Parameter(kDynamicsParameter_CompressionThreshold), -35);
  const QLStringRef key = QLStringCreateWithUTF8("ThresholdOK");
  QLDictionaryRemoveValue(static_cast<QLDictionaryRef>(state), key);
  QLRelease(key);
  ASSERT_EQ(unit.Set(kUnitProperty_ClassInfo, state), 0);
  EXPECT_EQ(unit.Parameter(kDynamicsParameter_CompressionThreshold), -17.5);
  QLRelease(state);
}

TEST(Distortion, EchoesAndOutlivesAnyParameter) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_Distortion, {});
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{13, nullptr}), 0);
  EXPECT_NEAR(unit.Get<Float64>(kUnitProperty_TailTime), 0.4733, 1e-6);
  ProcessMono(unit, std::vector<Float32>(44100));  // the settings glide
  std::vector<Float32> click(44100);
  click[0] = 0.5f;
  click = ProcessMono(unit, click);
  const size_t echo = std::max_element(click.begin() + 1000, click.end()) - click.begin();
  EXPECT_NEAR(echo, 0.4733 * 44100, 2);

  for (UInt32 id = 0; id < 16; ++id) {
    for (const Float32 wild : {INFINITY, -INFINITY, 1e30f, 0.0f, -1.0f}) {
      const Float32 before = unit.Parameter(id);
      AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, wild, 0);
      ProcessMono(unit, Noise(2000, 0.1f));
      AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, before, 0);
      const std::vector<Float32> after = ProcessMono(unit, Noise(2000, 0.1f));
      ASSERT_TRUE(std::isfinite(after.back())) << "parameter " << id << " = " << wild;
    }
  }
}

TEST(Distortion, CarriersRunOnFromSliceToSlice) {
  const std::vector<Float32> tone = Tone(0.01, 4096, 0.5);
  const auto play = [&](UInt32 slice) {
    const Unit unit = OpenMonoEffect(kUnitSubtype_Distortion, {});
    EXPECT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{18, nullptr}), 0);
    return ProcessMono(unit, tone, slice);
  };
  EXPECT_EQ(play(512), play(1024));
}

TEST(Distortion, ShortestDelaysDoNotEchoLate) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_Distortion, {}, 8000);
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{14, nullptr}), 0);
  AudioUnitSetParameter(unit, kDistortionParameter_Delay, kUnitScope_Global, 0, 0.1f, 0);
  ProcessMono(unit, std::vector<Float32>(8000));
  std::vector<Float32> click(8000);
  click[0] = 0.5f;
  EXPECT_LT(Peak(ProcessMono(unit, click), 4000), 1e-4f);
}

/// Slow carriers keep their strength.
TEST(Distortion, SlowRingModulatorDoesNotGrow) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_Distortion, {});
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{21, nullptr}), 0);
  AudioUnitSetParameter(unit, kDistortionParameter_RingFrequency1, kUnitScope_Global, 0, 0.5f, 0);
  AudioUnitSetParameter(unit, kDistortionParameter_RingFrequency2, kUnitScope_Global, 0, 0.5f, 0);
  Float32 peak = 0;
  for (int second = 0; second < 60; ++second) {
    const Float32 now = Peak(ProcessMono(unit, Tone(0.01, 44100, 0.05)));
    if (second == 4) peak = now;
    ASSERT_LT(second < 5 ? 0 : now, 1.1f * peak + 1e-6f) << second;
  }
}

}  // namespace
