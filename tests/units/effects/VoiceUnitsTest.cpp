#include <cmath>

#include "Filtering.h"
#include "support/EchoEngine.h"
#include "support/RealTime.h"
#include "units/effects/PolynomialFit.h"
#include "utility/HvQLCollections.h"

namespace {

Float64 Amplitude(Float64 rms) { return std::sqrt(2) * std::pow(10, rms / 20); }

/// Processes a sine and tells the level of its last frames, in dB of an effective value of 1.
template <class Sample = Float32>
Float64 LevelAfter(const Unit& unit, UInt32 frames, UInt32 slice, Float64 frequency, Float64 amplitude,
                   UInt32 measured) {
  const Float64 scale = std::is_integral_v<Sample> ? 0x1p24 : 1;
  static Float64 sNow = 0;
  std::vector<Sample> samples(slice);
  Float64 power = 0;
  for (UInt32 start = 0; start < frames; start += slice) {
    for (UInt32 i = 0; i < slice; ++i) {
      samples[i] = static_cast<Sample>(scale * amplitude * std::sin(2 * M_PI * frequency * (start + i)));
    }
    AudioBufferList list{1, {{1, static_cast<UInt32>(slice * sizeof(Sample)), samples.data()}}};
    const AudioTimeStamp time = SampleTime(sNow += slice);
    const RealTime realTime;
    EXPECT_EQ(AudioUnitProcess(unit, nullptr, &time, slice, &list), 0);
    if (start + measured < frames) continue;
    for (const Sample sample : samples) power += std::pow(sample / scale, 2);
  }
  return 10 * std::log10(power / measured);
}

TEST(GainControl, BringsSpeechBetweenItsCuts) {
  struct Case {
    Float64 input, output;
  };
  for (const auto& [input, output] :
       {Case{-47, -47}, Case{-44, -32}, Case{-35, -30}, Case{-27, -27}, Case{-20, -24}, Case{-6, -24}}) {
    const Unit unit = OpenMonoEffect(kUnitSubtype_GainControl, {});
    EXPECT_NEAR(LevelAfter(unit, 15 * 44096, 64, 1000 / 44100.0, Amplitude(input), 44096), output, 0.1) << input;
  }
}

/// After a reset the parameters count as before.
TEST(GainControl, KeepsItsParametersInAReset) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_GainControl, {{SONORIX_4CC("preg"), 6}, {SONORIX_4CC("lken"), 0}});
  for (int i = 0; i < 2; ++i) {
    EXPECT_NEAR(LevelAfter(unit, 640, 64, 1000 / 44100.0, Amplitude(-60), 640), -54, 0.1);
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  }
}

/// Long blocks leave the detectors hardly a block, and a short time constant must not stop the slow gain.
TEST(GainControl, WorksWithAnyBlockSize) {
  for (const UInt32 block : {16, 4096}) {
    const Unit unit = OpenMonoEffect(kUnitSubtype_GainControl,
                                     {{SONORIX_4CC("blks"), Float32(block)}, {SONORIX_4CC("slbs"), 0.1f}}, 8000);
    const UInt32 slice = std::min(block, 1024u);
    EXPECT_NEAR(LevelAfter(unit, 96 * 1024, slice, 0.125, Amplitude(-35), slice * 8), -30, 0.6) << block;
  }
}

struct SpeakerCase {
  SInt32 preset;
  Float32 hasThermalProtection;
  Float64 frequency, amplitude;
  Float64 gain;  // dB
};

template <class Sample>
void ExpectSpeakerGains(HvStreamBasicDescription::CommonPCMFormat samples) {
  for (const SpeakerCase& test :
       {SpeakerCase{0, 1, 200, 1, -6.73}, SpeakerCase{0, 1, 1000, 0.5, -0.92}, SpeakerCase{0, 1, 4000, 0.1, 0},
        SpeakerCase{1, 1, 200, 1, -6.78}, SpeakerCase{1, 1, 1000, 0.5, -1.26}, SpeakerCase{1, 0, 200, 1, -5.14}}) {
    // Another kind of samples comes after an initialization with this one.
    const Unit unit = OpenMonoEffect(kUnitSubtype_SpeakerProtection, {{18, test.hasThermalProtection}});
    AudioUnitUninitialize(unit);
    const HvStreamBasicDescription format(48000, samples, 1, false);
    for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
      ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
    }
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{test.preset, nullptr}), 0);
    const Float64 level = LevelAfter<Sample>(unit, 480000, 480, test.frequency / 48000, test.amplitude, 48000);
    EXPECT_NEAR(level - 20 * std::log10(test.amplitude / std::sqrt(2)), test.gain, 0.1)
        << "preset " << test.preset << ", " << test.frequency << " Hz";
  }
}

TEST(SpeakerProtection, HoldsBackWhatTheSpeakerCannotStand) {
  ExpectSpeakerGains<Float32>(HvStreamBasicDescription::kFloat32);
  ExpectSpeakerGains<SInt32>(HvStreamBasicDescription::kFixed824);
}

TEST(SpeakerProtection, HearsAgainAfterOneWildSample) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_SpeakerProtection, {});
  for (const Float32 wild : {INFINITY, NAN}) {
    std::vector<Float32> samples = Noise(2048, 0.1f);
    samples[100] = wild;
    ProcessMono(unit, samples);
    const std::vector<Float32> after = ProcessMono(unit, Noise(44100, 0.1f));
    EXPECT_GT(*std::max_element(after.end() - 1000, after.end()), 0.01f) << wild;
  }
}

QLDictionaryRef ConstantsOf(QLPropertyListRef state) {
  QLDictionaryRef constants = nullptr;
  EXPECT_TRUE(HvDictionary(QLAs<QLDictionaryRef>(state)).GetDictionary("Speaker-Protection-Constants", constants));
  return constants;
}

TEST(SpeakerProtection, StatesKeepItsConstantsAndImpossibleOnesAreLeftOut) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_SpeakerProtection);
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{2, nullptr}), 0);
  const auto restored = [&](const char* key, auto value) {
    const auto state = QLRef::Adopt(unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo));
    HvQLDictionary constants(ConstantsOf(state), false, true);
    if constexpr (std::is_same_v<decltype(value), Float64>) {
      constants.AddFloat64(key, value);
    } else {
      constants.AddCString(key, value);
    }
    EXPECT_EQ(unit.Set(kUnitProperty_ClassInfo, static_cast<QLPropertyListRef>(state)), 0);
    const auto saved = QLRef::Adopt(unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo));
    Float64 result = 0;
    EXPECT_TRUE(HvDictionary(ConstantsOf(saved)).GetFloat64(key, result));
    return result;
  };
  EXPECT_EQ(restored("ct", 0.1), 0.1);
  EXPECT_EQ(restored("kt", "2100"), 2100);
  EXPECT_EQ(restored("Leb", 0.0), 0);
  for (const Float64 impossible : {0.0, -5.0, Float64{NAN}, Float64{INFINITY}}) {
    EXPECT_EQ(restored("x_lim", impossible), 0.3);
  }
}

TEST(PolynomialFit, FindsTheParabolaAndTheMeanOfPointsInOnePlace) {
  Float32 terms[3];
  polyfit(std::vector<Float32>{0, 1, 3}, std::vector<Float32>{1, 0, 10}, terms);
  EXPECT_NEAR(terms[0], 2, 1e-5);
  EXPECT_NEAR(terms[1], -3, 1e-5);
  EXPECT_NEAR(terms[2], 1, 1e-5);
  polyfit(std::vector<Float32>{2, 2, 2}, std::vector<Float32>{1, 2, 6}, terms);
  EXPECT_EQ(std::vector(terms, terms + 3), (std::vector<Float32>{0, 0, 3}));
}

TEST(VolumeCompressor, GivesNoiseLessGainThanSpeech) {
  struct Case {
    Float64 input, output;
    std::vector<ParameterSetting> settings;
    SInt32 preset = -1;
  };
  enum { kKneeX = 12, kVolume = 14 };
  for (const auto& [input, output, settings, preset] :
       {Case{-20, -50}, Case{-60, -91.5}, Case{-20, -9, {{kVolume, 1}}, 0},
        Case{-20, -20, {{kKneeX, 1}, {kVolume, 1}}}}) {
    const Unit unit = OpenMonoEffect(kUnitSubtype_VolumeCompressor, settings, 8000);
    if (preset >= 0) unit.Set(kUnitProperty_PresentPreset, AUPreset{preset, nullptr});
    EXPECT_NEAR(LevelAfter(unit, 256, 64, 0.125, Amplitude(input), 64), output, 0.1) << input;
    // The rest of a block keeps the gain.
    EXPECT_NEAR(LevelAfter(unit, 1000, 200, 0.125, Amplitude(input), 200), output, 0.1) << input;
  }
}

TEST(EchoController, GivesWholeBlocksToItsEngineAndPassesTheRest) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_EchoController);
  EXPECT_EQ(AudioUnitInitialize(unit), kUnitError_FormatNotSupported) << "there is no engine";
  EchoEngine engine;
  ASSERT_EQ(AudioUnitInitialize(unit), 0);

  static Float64 sNow = 0;
  const auto process = [&](UInt32 frames, UInt32 inputs) {
    ChannelSamples microphone(1, frames, 0.5f), loudspeaker(1, frames, 0.25f), output(1, frames);
    const AudioBufferList* lists[] = {&microphone.Prepare(), &loudspeaker.Prepare()};
    AudioBufferList* outputs[] = {&output.Prepare()};
    const AudioTimeStamp time = SampleTime(sNow += frames);
    EXPECT_EQ(AudioUnitProcessMultiple(unit, nullptr, &time, frames, inputs, lists, 1, outputs), 0);
    EXPECT_EQ(output[0], std::vector<Float32>(frames, 0.5f));
    return engine.TakeBlocks();
  };
  EXPECT_EQ(process(480, 2), 1u);
  EXPECT_EQ(process(479, 2), 0u);
  EXPECT_EQ(process(480, 1), 0u);

  AudioUnitSetParameter(unit, 2, kUnitScope_Global, 0, 3, 0);
  AudioUnitSetParameter(unit, 1, kUnitScope_Global, 0, 100, 0);
  EXPECT_EQ(process(100, 2), 1u);
  EXPECT_EQ(engine.Level(), 3u);
  AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, 0, 0);
  EXPECT_EQ(process(100, 2), 1u);
  EXPECT_EQ(unit.Parameter(4), EchoEngine::kFilterSize);
  AudioUnitSetParameter(unit, 1, kUnitScope_Global, 0, 0, 0);
  EXPECT_EQ(process(100, 2), 0u) << "no engine works on empty blocks";
}

}  // namespace
