#include <gmock/gmock.h>

#include <cmath>

#include "Filtering.h"

// What all effects have in common.

namespace {

/// What effects leave of a sound is not silence, however long it lasts. In the end it is.
TEST(Effects, DoNotCallTheirEchoesSilence) {
  const Unit echo = OpenMonoEffect(kUnitSubtype_Distortion, {});
  ASSERT_EQ(echo.Set(kUnitProperty_PresentPreset, AUPreset{13, nullptr}), 0);
  // Tuned to the period of the source's noise.
  const Unit bell = OpenMonoEffect(kUnitSubtype_NBandEQ, {{kNBandEQParameter_BypassBand, 0},
                                                          {kNBandEQParameter_FilterType, 5},
                                                          {kNBandEQParameter_Frequency, 88.2f},
                                                          {kNBandEQParameter_Bandwidth, 0.05f}});
  const Unit lowPass = OpenMonoEffect(kUnitSubtype_LowPassFilter, {{0, 88.2f}, {1, 30}});
  const Unit parametric = OpenMonoEffect(kUnitSubtype_ParametricEQ, {{0, 88.2f}, {1, 20}, {2, 20}});
  const Unit preset = OpenMonoEffect(kUnitSubtype_LyrraEQ, {});
  ASSERT_EQ(preset.Set(kUnitProperty_PresentPreset, AUPreset{2, nullptr}), 0);
  struct Case {
    const char* name;
    const Unit& unit;
    int slices;  // in which the sound is still heard
    bool ends = true;
  };
  for (const auto& [name, unit, slices, ends] :
       {Case{"echo", echo, 100, false}, Case{"bell", bell, 10}, Case{"low pass", lowPass, 5},
        Case{"parametric", parametric, 5}, Case{"preset", preset, 0}}) {
    EndingSource source{50};
    unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{EndingSource::Render, &source}, kUnitScope_Input);
    ChannelSamples samples(1, 500);
    int loudSlices = 0;
    UInt32 flags = 0;
    for (int slice = 0; slice < 250; ++slice) {
      const AudioTimeStamp time = SampleTime(500.0 * slice);
      flags = 0;
      ASSERT_EQ(AudioUnitRender(unit, &flags, &time, 0, 500, &samples.Prepare()), 0);
      const Float32 peak = Peak(samples[0]);
      ASSERT_FALSE(peak > 1e-6f && flags & kRenderAction_OutputIsSilence) << name << ", slice " << slice;
      if (slice == 50) {
        EXPECT_GT(peak, 1e-3f) << name;
      }
      if (slice > 50) loudSlices += peak > 1e-3f;
    }
    EXPECT_GE(loudSlices, slices) << name;
    if (ends) {
      EXPECT_EQ(flags, kRenderAction_OutputIsSilence) << name;
    }
  }
}

TEST(Effects, ForgetWhatTheyHeardBeforeAResetOrABypass) {
  struct Case {
    OSType subtype;
    std::vector<ParameterSetting> settings = {};
    SInt32 preset = -1;
  };
  for (const auto& [subtype, settings, preset] :
       {Case{kUnitSubtype_NBandEQ, {{kNBandEQParameter_BypassBand, 0}, {kNBandEQParameter_Gain, 24}}},
        Case{kUnitSubtype_LyrraEQ, {}, 2}, Case{kUnitSubtype_LowPassFilter}, Case{kUnitSubtype_PeakLimiter},
        Case{kUnitSubtype_DynamicsProcessor}, Case{kUnitSubtype_Distortion, {}, 13}, Case{kUnitSubtype_MatrixReverb}}) {
    const Unit unit = OpenMonoEffect(subtype, settings);
    if (preset >= 0) {
      ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{preset, nullptr}), 0);
    }
    for (const bool bypasses : {false, true}) {
      ProcessMono(unit, Noise(2000, 0.5f));
      if (bypasses) {
        ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
        ProcessMono(unit, Noise(2000, 0.5f));
        ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 0), 0);
      } else {
        ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
      }
      EXPECT_LT(Peak(ProcessMono(unit, std::vector<Float32>(2000))), 1e-6f) << HvX4CCString(subtype) << bypasses;
    }
  }
}

/// What filters hold of a high tone is no low wave for those that come after them.
TEST(Effects, ChangeTheirFiltersWithoutBursts) {
  using Settings = std::vector<ParameterSetting>;
  struct Case {
    const char* name;
    OSType subtype;
    Settings before, after;
    SInt32 presetBefore = -1, presetAfter = -1;
  };
  const auto band = [](Float32 bypass, Float32 type, Float32 frequency, Float32 gain = 0) {
    return Settings{{kNBandEQParameter_BypassBand, bypass},
                    {kNBandEQParameter_FilterType, type},
                    {kNBandEQParameter_Frequency, frequency},
                    {kNBandEQParameter_Gain, gain}};
  };
  for (const auto& [name, subtype, before, after, presetBefore, presetAfter] :
       {Case{"a band's frequency", kUnitSubtype_NBandEQ, band(0, 1, 10000), band(0, 1, 20)},
        Case{"a band that is switched on", kUnitSubtype_NBandEQ, {}, band(0, 1, 200)},
        Case{"a band's gain", kUnitSubtype_NBandEQ, band(0, 8, 200), band(0, 8, 200, -20)},
        Case{"the low pass", kUnitSubtype_LowPassFilter, {{0, 10000}}, {{0, 50}}},
        Case{"a preset", kUnitSubtype_LyrraEQ, {}, {}, 3, 5}}) {
    const Unit unit = OpenMonoEffect(subtype, before);
    const auto choose = [&](SInt32 preset) {
      if (preset >= 0) {
        ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{preset, nullptr}), 0);
      }
    };
    choose(presetBefore);
    std::vector<Float32> tone(4411);  // it does not end at a zero
    for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.3 * std::sin(2 * M_PI * 5000 * i / 44100);
    ProcessMono(unit, tone);
    for (const auto& [id, value] : after) AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0);
    choose(presetAfter);
    EXPECT_LT(Peak(ProcessMono(unit, tone)), 0.9f) << name;
  }
}

/// Whatever comes at a frame of the next render is refused, heard and told as if it came at once.
TEST(Effects, CheckAndTellScheduledChanges) {
  const auto schedule = [](const Unit& unit, UInt32 id, Float32 value) {
    AudioUnitParameterEvent event{kUnitScope_Global, 0, id, kParameterEvent_Immediate, {}};
    event.eventValues.immediate = {.bufferOffset = 100, .value = value};
    return AudioUnitScheduleParameters(unit, &event, 1);
  };
  const Unit limiter = OpenMonoEffect(kUnitSubtype_PeakLimiter, {});
  EXPECT_EQ(schedule(limiter, kLimiterParameter_LimitingAmount, 1), kUnitError_InvalidParameter) << "a meter";
  ProcessMono(limiter, Noise(512, 0.5f));

  const Unit equalizer = OpenMonoEffect(kUnitSubtype_NBandEQ, {});
  EXPECT_EQ(schedule(equalizer, kNBandEQParameter_Gain + 8, 1), kUnitError_InvalidParameter) << "of no band in use";
  int lists = 0;
  const auto count = [](void* client, AudioUnit, UInt32, UInt32, UInt32) { ++*static_cast<int*>(client); };
  ASSERT_EQ(AudioUnitAddPropertyListener(equalizer, kUnitProperty_ParameterList, count, &lists), 0);
  EXPECT_EQ(schedule(equalizer, kNBandEQParameter_FilterType, 1), 0);
  ProcessMono(equalizer, Noise(512, 0.5f));
  EXPECT_EQ(lists, 1);
}

TEST(Effects, RefuseRatesThatAreNone) {
  for (const OSType subtype :
       {kUnitSubtype_LowPassFilter, kUnitSubtype_ParametricEQ, kUnitSubtype_NBandEQ, kUnitSubtype_LyrraEQ,
        kUnitSubtype_PeakLimiter, kUnitSubtype_DynamicsProcessor, kUnitSubtype_Distortion, kUnitSubtype_MatrixReverb}) {
    const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, subtype);
    for (const Float64 rate : {0.0, -1.0, Float64{NAN}, Float64{INFINITY}, 44100.0}) {
      for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
        ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, rate, scope), 0);
      }
      EXPECT_EQ(AudioUnitInitialize(unit), rate == 44100 ? 0 : kUnitError_FormatNotSupported)
          << HvX4CCString(subtype) << " at " << rate;
      AudioUnitUninitialize(unit);
    }
  }
}

}  // namespace
