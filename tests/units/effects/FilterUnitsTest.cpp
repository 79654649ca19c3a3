#include <cmath>

#include "Filtering.h"

namespace {

Float32 LargestDifference(const std::vector<Float32>& left, const std::vector<Float32>& right) {
  EXPECT_EQ(left.size(), right.size());
  Float32 largest = 0;
  for (size_t i = 0; i < left.size(); ++i) largest = std::max(largest, std::abs(left[i] - right[i]));
  return largest;
}

struct FilterCase {
  OSType subtype;
  std::vector<ParameterSetting> settings;
  std::string sox;
  Float32 tolerance = 1e-6f;
};

class Filters : public testing::TestWithParam<FilterCase> {};

TEST_P(Filters, AgreeWithSox) {
  const FilterCase& test = GetParam();
  const std::vector<Float32> noise = Noise(8000, 0.05f);
  const Unit unit = OpenMonoEffect(test.subtype, test.settings);
  const std::vector<Float32> expected = Sox(noise, test.sox);
  EXPECT_LE(LargestDifference(ProcessMono(unit, noise), expected), test.tolerance) << test.sox;
  EXPECT_GT(LargestDifference(noise, expected), 0.001f) << "it does nothing";
}

INSTANTIATE_TEST_SUITE_P(
    , Filters,
    testing::Values(
        FilterCase{kUnitSubtype_LowPassFilter, {{0, 1000}, {1, 6}}, "lowpass 1000 0.501187q"},
        FilterCase{kUnitSubtype_LowPassFilter, {{0, 3}, {1, -12}}, "lowpass 10 3.981072q"},
        FilterCase{kUnitSubtype_HighPassFilter, {{0, 4000}, {1, 0}}, "highpass 4000 1q"},
        FilterCase{kUnitSubtype_LowShelfFilter, {{0, 150}, {1, 9}}, "bass 9 150 0.70710678q"},
        FilterCase{kUnitSubtype_HighShelfFilter, {{0, 11000}, {1, -15}}, "treble -15 11000 0.70710678q"},
        FilterCase{kUnitSubtype_BandPassFilter, {{0, 1000}, {1, 600}}, "lowpass 1189.2071 1q highpass 840.89642 1q"}));

std::vector<ParameterSetting> Band(Float32 type, Float32 frequency, Float32 gain, Float32 bandwidth) {
  return {{kNBandEQParameter_BypassBand + 3, 0},
          {kNBandEQParameter_FilterType + 3, type},
          {kNBandEQParameter_Frequency + 3, frequency},
          {kNBandEQParameter_Gain + 3, gain},
          {kNBandEQParameter_Bandwidth + 3, bandwidth}};
}

INSTANTIATE_TEST_SUITE_P(
    NBandEQ, Filters,
    testing::Values(FilterCase{kUnitSubtype_NBandEQ, Band(0, 3000, 12, 1), "equalizer 3000 0.686538q 12", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(1, 2000, 0, 1), "lowpass 2000 0.70710678q", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(2, 700, 0, 1), "highpass 700 0.70710678q", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(3, 2000, 0, 1.5), "lowpass 2000 1.5o", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(4, 2000, 0, 1.5), "highpass 2000 1.5o", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(5, 3000, 0, 2), "bandpass 3000 2o", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(6, 3000, 0, 2), "bandreject 3000 2o", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(7, 600, 6, 0), "bass 6 600 0.70710678q", 2e-5f},
                    FilterCase{kUnitSubtype_NBandEQ, Band(8, 5000, -6, 0), "treble -6 5000 0.70710678q", 2e-5f}));

TEST(NBandEQ, TellsOfTheBandsInUseOnly) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_NBandEQ);
  UInt32 size = 0;
  const auto count = [&] {
    EXPECT_EQ(AudioUnitGetPropertyInfo(unit, kUnitProperty_ParameterList, kUnitScope_Global, 0, &size, nullptr), 0);
    return size / sizeof(UInt32);
  };
  EXPECT_EQ(count(), 40u);
  AudioUnitSetParameter(unit, kNBandEQParameter_FilterType, kUnitScope_Global, 0, 1, 0);
  EXPECT_EQ(count(), 38u);
  EXPECT_EQ(AudioUnitSetParameter(unit, kNBandEQParameter_Gain + 8, kUnitScope_Global, 0, 1, 0),
            kUnitError_InvalidParameter);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_NumberOfBands, 17), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_NumberOfBands, 9), 0);
  EXPECT_EQ(unit.Parameter(kNBandEQParameter_BypassBand + 8), 1);
  EXPECT_NEAR(unit.Parameter(kNBandEQParameter_Frequency + 8), 760.3, 0.1);
}

TEST(NBandEQ, AnswersItsFrequencyResponseAndKeepsFilteringWhenInitializedAgain) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_NBandEQ, Band(0, 1000, 12, 1));
  const AudioUnitFrequencyResponseBin asked[] = {{1000, 0}, {0, 0}, {30, 0}, {-1, 0}, {1000, 0}};
  ASSERT_EQ(AudioUnitSetProperty(unit, kUnitProperty_FrequencyResponse, kUnitScope_Global, 0, asked, sizeof asked), 0);
  AudioUnitFrequencyResponseBin bins[5];
  UInt32 size = sizeof bins;
  ASSERT_EQ(AudioUnitGetProperty(unit, kUnitProperty_FrequencyResponse, kUnitScope_Global, 0, bins, &size), 0);
  EXPECT_NEAR(bins[0].magnitude, 12, 1e-4);
  EXPECT_EQ(bins[1].magnitude, -200);
  EXPECT_NEAR(bins[2].magnitude, 0, 0.1);
  EXPECT_EQ(bins[4].magnitude, 0);

  const std::vector<Float32> noise = Noise(1000, 0.1f);
  const std::vector<Float32> first = ProcessMono(unit, noise);
  AudioUnitUninitialize(unit);
  AudioUnitInitialize(unit);
  EXPECT_EQ(ProcessMono(unit, noise), first);
}

/// A band goes on from the sound that passed it, whatever it does to it from now on.
TEST(NBandEQ, ChangesWithoutClicks) {
  const auto settings = [](UInt32 band, Float32 type, Float32 frequency, Float32 gain) {
    return std::vector<ParameterSetting>{{kNBandEQParameter_BypassBand + band, 0},
                                         {kNBandEQParameter_FilterType + band, type},
                                         {kNBandEQParameter_Frequency + band, frequency},
                                         {kNBandEQParameter_Gain + band, gain}};
  };
  struct Case {
    const char* name;
    std::vector<ParameterSetting> before, after;
  };
  for (const auto& [name, before, after] :
       {Case{"a little more gain", settings(3, 7, 500, 6), settings(3, 7, 500, 6.1f)},
        Case{"the lowest low pass", settings(3, 1, 10000, 0), settings(3, 1, 20, 0)},
        Case{"the first band", settings(3, 7, 500, 6), settings(0, 7, 500, 6)},
        Case{"the first band that does anything", {}, settings(3, 7, 500, 6)},
        Case{"the band that did something", settings(3, 0, 100, 12), {{kNBandEQParameter_BypassBand + 3, 1}}},
        Case{"another type", settings(3, 7, 500, 12), settings(3, 1, 1000, 0)}}) {
    std::vector<Float32> tone(44100);
    for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.1 * std::cos(2 * M_PI * 100 * i / 44100);
    for (const UInt32 slice : {512, 1}) {
      const Unit unit = OpenMonoEffect(kUnitSubtype_NBandEQ, before);
      std::vector<Float32> output = ProcessMono(unit, tone, slice);
      for (const auto& [id, value] : after) AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0);
      const std::vector<Float32> later = ProcessMono(unit, tone, slice);
      output.insert(output.end(), later.begin(), later.end());
      Float32 steepest = 0, peak = 0;
      for (size_t i = 22050; i < output.size(); ++i) {
        steepest = std::max(steepest, std::abs(output[i] - output[i - 1]));
        peak = std::max(peak, std::abs(output[i]));
      }
      EXPECT_LT(peak, 0.9f) << name;
      EXPECT_LT(steepest, 1.3f * peak * 2 * M_PI * 100 / 44100) << name << ", slices of " << slice;
    }
  }
}

TEST(FilterUnits, ProcessNothingWhileBypassed) {
  for (const OSType subtype : {kUnitSubtype_LowPassFilter, kUnitSubtype_HighPassFilter, kUnitSubtype_BandPassFilter,
                               kUnitSubtype_LowShelfFilter, kUnitSubtype_HighShelfFilter, kUnitSubtype_ParametricEQ}) {
    const Unit unit = OpenMonoEffect(subtype, {{0, 500}});
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
    const std::vector<Float32> noise = Noise(512, 0.5f);
    std::vector<Float32> samples = noise;
    AudioBufferList list{1, {{1, 512 * sizeof(Float32), samples.data()}}};
    const AudioTimeStamp time = SampleTime(0);
    EXPECT_EQ(AudioUnitProcess(unit, nullptr, &time, 512, &list), 0);
    EXPECT_EQ(samples, noise) << HvX4CCString(subtype);
  }
}

TEST(FilterUnits, OpenAndCloseWithoutABurst) {
  std::vector<Float32> tone(22050);
  for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.3 * std::sin(2 * M_PI * 5000 * i / 44100);
  for (const OSType subtype : {kUnitSubtype_LowPassFilter, kUnitSubtype_HighPassFilter, kUnitSubtype_BandPassFilter}) {
    const Unit unit = OpenMonoEffect(subtype, {{0, 100}});
    for (const Float32 frequency : {100, 20000, 100, 1000}) {
      AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, frequency, 0);
      EXPECT_LT(Peak(ProcessMono(unit, tone)), 0.45f) << HvX4CCString(subtype) << " goes to " << frequency;
    }
  }
}

/// Numbers that no sound needs must not end the sound.
TEST(FilterUnits, OutliveAnyParameter) {
  for (const OSType subtype : {kUnitSubtype_LowPassFilter, kUnitSubtype_HighPassFilter, kUnitSubtype_BandPassFilter,
                               kUnitSubtype_LowShelfFilter, kUnitSubtype_HighShelfFilter, kUnitSubtype_ParametricEQ}) {
    const Unit unit = OpenMonoEffect(subtype, {});
    for (const Float32 wild : {INFINITY, -INFINITY, 1e30f, -1e30f, 0.0f}) {
      for (const UInt32 id : {0, 1}) {
        const Float32 before = unit.Parameter(id);
        AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, wild, 0);
        ProcessMono(unit, Noise(2000, 0.1f));
        AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, before, 0);
        const std::vector<Float32> after = ProcessMono(unit, Noise(2000, 0.1f));
        EXPECT_LT(std::abs(after.back()), 10) << HvX4CCString(subtype) << " parameter " << id << " = " << wild;
      }
    }
  }
}

}  // namespace
