#include <cmath>

#include "Filtering.h"
#include "support/Sound.h"
#include "units/effects/PresetFilters.h"
#include "units/effects/SpecialRender.h"
#include "utility/ByteWriter.h"
#include "utility/HvQLCollections.h"

namespace {

TEST(LyrraEQ, DesignsTheFiltersThatSavedStatesName) {
  struct Case {
    UInt32 index;
    Float64 sampleRate;
    SInt32 b0, b1, b2, a1, a2;
  };
  for (const Case& expected : {Case{3, 44100, 16927440, -32823911, 15911723, -32827715, 16058143},
                               Case{3, 48000, 16915334, -32882945, 15980508, -32886161, 16115409},
                               Case{17, 44100, 16777216, -29915596, 13444603, -29915596, 13444603},
                               Case{17, 48000, 16777216, -30205562, 13688988, -30205562, 13688988},
                               Case{49, 44100, 30263007, -45394027, 17262401, -22219327, 7573491},
                               Case{49, 48000, 30486242, -46863528, 18221559, -23027428, 8094486}}) {
    SCOPED_TRACE(testing::Message() << expected.index << " at " << expected.sampleRate);
    const BiquadCoefficients section = DesignPresetFilter(expected.index, expected.sampleRate);
    EXPECT_EQ(section.b0 * (1 << 24), expected.b0);
    EXPECT_EQ(section.b1 * (1 << 24), expected.b1);
    EXPECT_EQ(section.b2 * (1 << 24), expected.b2);
    EXPECT_EQ(section.a1 * (1 << 24), expected.a1);
    EXPECT_EQ(section.a2 * (1 << 24), expected.a2);
  }
}

Float32 LevelAt(const Unit& unit, Float64 hertz) {
  std::vector<Float32> sine(22050);
  for (size_t i = 0; i < sine.size(); ++i) sine[i] = 0.1 * std::sin(2 * M_PI * hertz * i / 44100);
  sine = ProcessMono(unit, sine);
  const Float32 peak = *std::max_element(sine.begin() + 11025, sine.end());
  return 20 * std::log10(peak / 0.1f);
}

void Choose(const Unit& unit, SInt32 preset) {
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{preset, nullptr}), 0);
}

TEST(LyrraEQ, PresetsSoundAsNamedAndStatesBringThemBack) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_LyrraEQ, {});
  EXPECT_NEAR(LevelAt(unit, 40), 0, 0.01) << "disabled at first";
  Choose(unit, 2);
  EXPECT_NEAR(LevelAt(unit, 30), 0, 0.2) << "the boost, less the room made for it";
  EXPECT_NEAR(LevelAt(unit, 8000), -6, 0.05);

  const auto state = unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  const Unit other = OpenMonoEffect(kUnitSubtype_LyrraEQ, {});
  ASSERT_EQ(other.Set(kUnitProperty_ClassInfo, state), 0);
  QLRelease(state);
  EXPECT_EQ(other.Parameter(0), 3);
  EXPECT_NEAR(LevelAt(other, 8000), -6, 0.05);

  AudioUnitSetParameter(other, 0, kUnitScope_Global, 0, 3, 0);
  EXPECT_NEAR(LevelAt(other, 8000), 0, 0.05) << "a filter of the user's own choice needs no room";
  EXPECT_EQ(AudioUnitSetParameter(other, 0, kUnitScope_Global, 0, 54, 0), kUnitError_InvalidPropertyValue);
}

TEST(LyrraEQ, StatesMayNameFiltersThatThereAreNot) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_LyrraEQ, {});
  const QLRef state = QLRef::Adopt(unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo));
  for (const Float32 filter : {54.0f, 1e6f, INFINITY, -2.0f}) {
    ByteWriter data;
    for (const UInt32 word : {UInt32{kUnitScope_Global}, 0u, 1u, 0u, std::bit_cast<UInt32>(filter)}) data.Be32(word);
    const QLRef parameters = QLRef::Adopt(QLDataCreate(data.Data(), data.Size()));
    QLDictionarySetValue(QLAs<QLDictionaryRef>(state), HvQLKey("data"), parameters);
    ASSERT_EQ(unit.Set(kUnitProperty_ClassInfo, state.Get()), 0);
    const std::vector<Float32> noise = Noise(1000, 0.5f);
    EXPECT_EQ(ProcessMono(unit, noise), noise) << filter;
  }
}

TEST(LyrraEQ, ListsItsPresets) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_LyrraEQ);
  const auto presets = unit.Get<QLArrayRef>(kUnitProperty_FactoryPresets);
  ASSERT_EQ(QLArrayGetCount(presets), 23u);
  const auto* last = static_cast<const AUPreset*>(QLArrayGetValueAtIndex(presets, 22));
  EXPECT_EQ(last->presetNumber, 22);
  char name[32];
  QLStringGetCString(last->presetName, name, sizeof name, kQLEncoding_UTF8);
  EXPECT_STREQ(name, "Vocal Booster");
  QLRelease(presets);
}

OSStatus Thousand(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    std::fill_n(static_cast<SInt16*>(buffer.data), buffer.dataByteSize / sizeof(SInt16), 1000);
  }
  return 0;
}

/// A sound from its frame at the time on.
OSStatus GiveSound(void* sound, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames, AudioBufferList* data) {
  auto& from = *static_cast<Sound*>(sound);
  const size_t frameSize = from.Format().bytesPerFrame;
  const auto* bytes = static_cast<const UInt8*>(from.List().buffers[0].data);
  std::memcpy(data->buffers[0].data, bytes + static_cast<size_t>(time->sampleTime) * frameSize, frames * frameSize);
  return 0;
}

/// The mixer engine's way in gives sound whatever is chosen, and makes two channels of one.
TEST(LyrraEQ, RendersForTheEngine) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_LyrraEQ);
  const HvStreamBasicDescription mono(44100, HvStreamBasicDescription::kInt16, 1, true);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, mono, scope), 0);
  }
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Thousand, nullptr}, kUnitScope_Input);
  const auto render = unit.Get<AUSpecialRenderCallback>(kUnitProperty_SpecialRenderCallback);
  std::vector<SInt16> samples(2048);
  AudioBufferList list{1, {{2, 4096, samples.data()}}};
  const AudioTimeStamp time = SampleTime(0);
  EXPECT_EQ(render.procedure(render.client, &time, &list, 1024), kUnitError_FormatNotSupported) << "not initialized";
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ASSERT_EQ(render.procedure(render.client, &time, &list, 1024), 0);
  EXPECT_EQ(samples, std::vector<SInt16>(2048, 1000));

  Choose(unit, 20);
  for (int i = 0; i < 20; ++i) ASSERT_EQ(render.procedure(render.client, &time, &list, 1024), 0);
  EXPECT_NEAR(samples[2047], 501, 3);
  EXPECT_EQ(samples[2046], samples[2047]);
}

/// The engine goes to and fro between its own way and renders whenever a second sound begins or ends.
TEST(LyrraEQ, ChangesWithoutClicks) {
  for (const auto samples : {HvStreamBasicDescription::kInt16, HvStreamBasicDescription::kFixed824}) {
    for (const UInt32 channels : {1, 2}) {
      SCOPED_TRACE(testing::Message() << samples << ", " << channels << " channels");
      Sound tone(samples, channels, true, 44100), output(samples, 2, true, 441);
      for (UInt32 i = 0; i < channels * 44100; ++i) {
        tone.Set(i / channels, i % channels, 0.5 * std::cos(2 * M_PI * 100 * (i / channels) / 44100));
      }
      const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_LyrraEQ);
      for (const auto& [sound, scope] : {std::pair(&tone, kUnitScope_Input), {&output, kUnitScope_Output}}) {
        HvStreamBasicDescription format = sound->Format();
        format.sampleRate = 44100;
        ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
      }
      unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{GiveSound, &tone}, kUnitScope_Input);
      ASSERT_EQ(AudioUnitInitialize(unit), 0);
      const auto direct = unit.Get<AUSpecialRenderCallback>(kUnitProperty_SpecialRenderCallback);

      std::vector<double> heard;
      for (int slice = 0; slice < 100; ++slice) {
        const AudioTimeStamp time = SampleTime(441 * slice);
        if (slice == 5) Choose(unit, 5);
        if (slice == 50) Choose(unit, 6);
        if (slice == 60) Choose(unit, 2);  // fewer filters
        if (slice == 70) Choose(unit, 0);
        if (slice == 85) Choose(unit, 17);
        if (slice % 20 < 10) {
          ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 441, &output.List()), 0);
        } else {
          ASSERT_EQ(direct.procedure(direct.client, &time, &output.List(), 441), 0);
        }
        for (UInt32 i = 0; i < 441; ++i) {
          ASSERT_EQ(output.Get(i, 0), output.Get(i, 1));
          heard.push_back(output.Get(i, 0));
        }
      }
      for (size_t i = 1; i < heard.size(); ++i) ASSERT_NEAR(heard[i], heard[i - 1], 0.05) << i;
    }
  }
}

}  // namespace
