#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "Mixer.h"
#include "support/Sine.h"

namespace {

using enum HvStreamBasicDescription::CommonPCMFormat;
using testing::Each;
using testing::ElementsAre;

constexpr Float64 kRate = 44100;
constexpr UInt32 kSlice = 512;

/// A 3D mixer with one mono sound of a second. All sounds and outputs are numbers with full scale at 1.
class SpatialMixer : public testing::Test {
 protected:
  void SetUp() override { Play(0.5); }

  void Play(double value) {
    mSource.Fill([=] { return value; });
    mMixer.Play(0, mSource);
  }
  void Set(UInt32 parameter, Float32 value) { mMixer.SetParameter(parameter, value, 0); }
  void SetGlobal(UInt32 parameter, Float32 value) { mMixer.SetParameter(parameter, value, 0, kUnitScope_Global); }

  /// Both sides, one after the other.
  std::array<std::vector<double>, 2> Render(UInt32 slices = 1) {
    std::array<std::vector<double>, 2> sides;
    for (; slices > 0; --slices) {
      mMixer.Render(mOutput, kSlice);
      for (UInt32 frame = 0; frame < kSlice; ++frame) {
        for (UInt32 side : {0, 1}) sides[side].push_back(mOutput.Get(frame, side));
      }
    }
    return sides;
  }
  /// What a steady sound gives on both sides in the end.
  std::array<double, 2> Levels() {
    const auto sides = Render(4);
    return {sides[0].back(), sides[1].back()};
  }

  Sound mSource{kInt16, 1, true, 44100, kRate};
  Sound mOutput{kFixed824, 2, false, kSlice, kRate};
  Mixer mMixer{mOutput.Format(), kUnitSubtype_3DMixer};
};

TEST_F(SpatialMixer, PlacesASoundByGains) {
  mMixer.Initialize();
  EXPECT_THAT(Levels(), Each(5931520 * 0x1p-24));
  const struct {
    Float32 azimuth, distance;
    double left, right;
  } cases[] = {
      {0, 0, 5931520 * 0x1p-24, 5931520 * 0x1p-24},
      {90, 1, 0, 0.5},
      {90, 0, 5931520 * 0x1p-24, 5931520 * 0x1p-24},  // at the listener there are no sides
      {90, 0.5f, 0.353553 / 2, (0.5 + 0.353553) / 2},
      {-90, 1, 0.5, 0},
      {270, 1, 0.5, 0},
      {180, 1, 0.353553, 0.353553},
      {45.9f, 1, 0, 0.5},
      {90, 1000, 0, 0.0005},
      {90, 1e6f, 0, 0.0005},
  };
  for (const auto& [azimuth, distance, left, right] : cases) {
    SCOPED_TRACE(testing::Message() << azimuth << " degrees, " << distance << " m");
    Set(k3DMixerParameter_Azimuth, azimuth);
    Set(k3DMixerParameter_Distance, distance);
    mMixer.Rewind();
    const auto [leftLevel, rightLevel] = Levels();
    EXPECT_NEAR(leftLevel, left, 2e-5);
    EXPECT_NEAR(rightLevel, right, 2e-5);
  }
}

TEST_F(SpatialMixer, FallsWithTheDistance) {
  mMixer.Initialize();
  Set(k3DMixerParameter_Azimuth, 90);
  const struct {
    UInt32 model;
    AUDistanceParameters parameters;
    Float32 distance;
    double gain;
  } cases[] = {
      {kDistanceModel_Power, {1, 1000, 60}, 10, std::pow(10, -1.3)},
      {kDistanceModel_Exponential, {2, 101, 20}, 4, std::pow(2, -2 * 9 / 99.0)},
      {kDistanceModel_Inverse, {1, 101, 20}, 101, 0.1},
      {kDistanceModel_Linear, {10, 110, 20}, 60, 0.5},
      {kDistanceModel_Linear, {10, 110, 20}, 200, 0},
      {7, {1, 1000, 60}, 100, 1},
  };
  for (const auto& [model, parameters, distance, gain] : cases) {
    SCOPED_TRACE(testing::Message() << "model " << model << ", " << distance << " m");
    ASSERT_EQ(mMixer.unit.Set(kUnitProperty_DistanceModel, model, kUnitScope_Input), 0);
    ASSERT_EQ(mMixer.unit.Set(kUnitProperty_DistanceParameters, parameters, kUnitScope_Input), 0);
    Set(k3DMixerParameter_Distance, distance);
    mMixer.Rewind();
    EXPECT_NEAR(Levels()[1], 0.5 * gain, 1e-4);
  }
}

TEST_F(SpatialMixer, HoldsItsPlaceWhenItIsLoud) {
  Play(32000 * 0x1p-15);
  Set(k3DMixerParameter_Gain, 18);
  mMixer.Initialize();
  EXPECT_NEAR(Levels()[0], 5.485, 0.001);

  Sound output(kInt16, 2, true, kSlice, kRate);
  ASSERT_EQ(
      mMixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, output.Format(), kUnitScope_Output), 0);
  mMixer.Render(output, kSlice);
  EXPECT_EQ(output.Get(kSlice - 1, 1), 1 - 0x1p-15);
}

TEST_F(SpatialMixer, FadesWhenSwitched) {
  Sound stereo{kInt16, 2, true, 44100, kRate};
  stereo.Fill([] { return 0.5; });
  const struct {
    Sound& sound;
    UInt32 algorithm;
  } cases[] = {{mSource, kPanningAlgorithm_EqualPower},
               {mSource, kPanningAlgorithm_SphericalHead},
               {stereo, kPanningAlgorithm_EqualPower}};
  for (const auto& [sound, algorithm] : cases) {
    SCOPED_TRACE(testing::Message() << sound.Format().channelsPerFrame << " channels, " << algorithm);
    ASSERT_EQ(AudioUnitUninitialize(mMixer.unit), 0);
    mMixer.Play(0, sound);
    ASSERT_EQ(mMixer.unit.Set(kUnitProperty_PanningAlgorithm, algorithm, kUnitScope_Input), 0);
    mMixer.Initialize();
    const double level = Levels()[1];
    EXPECT_GT(level, 0.3);
    for (const Float32 isOn : {0, 1}) {
      Set(k3DMixerParameter_Enable, isOn);
      EXPECT_NEAR(Render()[1][kSlice / 2], level / 2, 0.005);
      EXPECT_NEAR(Levels()[1], isOn * level, 1e-4);
    }
  }
}

/// Cycles a frame of the strongest tone, from the zeros that it passes.
double FrequencyOf(const std::vector<double>& signal) {
  size_t first = 0, last = 0, zeros = 0;
  for (size_t i = 1; i < signal.size(); ++i) {
    if (signal[i - 1] > 0 || signal[i] <= 0) continue;
    if (zeros++ == 0) first = i;
    last = i;
  }
  return (zeros - 1) / static_cast<double>(last - first);
}

TEST_F(SpatialMixer, PlaysAtOtherRates) {
  const std::vector<double> sine = Sine(44100, 0.01, 0.5);
  for (UInt32 i = 0; i < sine.size(); ++i) mSource.Set(i, 0, sine[i]);
  mMixer.Initialize();
  for (const Float32 rate : {1.0f, 1.01f, 0.25f, 2.0f, 20.0f}) {
    SCOPED_TRACE(rate);
    Set(k3DMixerParameter_PlaybackRate, rate);
    EXPECT_EQ(mMixer.unit.Parameter(k3DMixerParameter_PlaybackRate, kUnitScope_Input), std::min(rate, 8.0f));
    mMixer.Rewind();
    Render(2);
    const std::vector<double> sound = Render(6)[0];
    EXPECT_NEAR(FrequencyOf(sound), 0.01 * std::min(rate, 8.0f), 0.0005);
    // Between slices and between the pieces that a slice takes, nothing is lost and nothing comes twice.
    if (rate <= 2) {
      EXPECT_GT(SignalToNoise(sound, 0.01 * rate), 40);
    }
  }
  // A schedule gets no further.
  AudioUnitParameterEvent event{
      .scope = kUnitScope_Input, .parameterID = k3DMixerParameter_PlaybackRate, .eventType = kParameterEvent_Ramped};
  event.eventValues.ramp = {.durationInFrames = 1, .startValue = 1, .endValue = 20};
  ASSERT_EQ(AudioUnitScheduleParameters(mMixer.unit, &event, 1), 0);
  Render(2);
  EXPECT_NEAR(FrequencyOf(Render(6)[0]), 0.08, 0.0005);
}

TEST_F(SpatialMixer, PullsAUnitAsOftenAsItTakes) {
  Sound sine(kInt16, 1, true, 44100, kRate);
  const std::vector<double> samples = Sine(44100, 0.01, 0.5);
  for (UInt32 i = 0; i < samples.size(); ++i) sine.Set(i, 0, samples[i]);
  for (const UInt32 maximumFrames : {0u, kSlice, 300u}) {
    Mixer upstream(sine.Format());
    upstream.Play(0, sine);
    const auto connect = [&](const AudioUnitConnection& connection) {
      ASSERT_EQ(mMixer.unit.Set(kUnitProperty_Connection, connection, kUnitScope_Input), 0);
    };
    connect({upstream.unit, 0, 0});
    // The unit may be set up later than its connection.
    if (maximumFrames > 0) {
      ASSERT_EQ(upstream.unit.Set(kUnitProperty_MaximumFramesPerSlice, maximumFrames), 0);
    }
    upstream.Initialize();
    mMixer.Initialize();
    for (const Float32 rate : {3.1f, 1.0f}) {
      Set(k3DMixerParameter_PlaybackRate, rate);
      mMixer.Rewind();
      Render(2);
      EXPECT_GT(SignalToNoise(Render(6)[0], 0.01 * rate), 30) << maximumFrames << " frames, rate " << rate;
    }
    connect({});
    AudioUnitUninitialize(mMixer.unit);
  }
}

/// A sound that passes its own speed is neither late nor heard twice there.
TEST_F(SpatialMixer, ChangesItsRateWithoutClicks) {
  const std::vector<double> sine = Sine(44100, 0.002, 0.5);
  for (UInt32 i = 0; i < sine.size(); ++i) mSource.Set(i, 0, sine[i]);
  mMixer.Initialize();
  std::vector<double> sound;
  for (const Float32 rate : {1.2f, 1.0f, 0.9f, 1.0f, 1.1f}) {
    Set(k3DMixerParameter_PlaybackRate, rate);
    std::ranges::copy(Render(5)[0], std::back_inserter(sound));
  }
  for (size_t i = kSlice; i < sound.size(); ++i) ASSERT_NEAR(sound[i], sound[i - 1], 0.01) << i;
}

/// A source that only tells of its silence: the buffers stay as they were.
constexpr AURenderCallbackRecord kSilence{
    [](void*, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) -> OSStatus {
      *flags |= kRenderAction_OutputIsSilence;
      return 0;
    },
    nullptr};

TEST_F(SpatialMixer, TakesASilentSourceAtItsWord) {
  mMixer.Initialize();
  Render(4);
  ASSERT_EQ(mMixer.unit.Set(kUnitProperty_RenderCallback, kSilence, kUnitScope_Input), 0);
  EXPECT_THAT(Render()[0], Each(0));
}

/// Some slices of a slow sound need no new frame.
TEST_F(SpatialMixer, PlaysHoweverSlowly) {
  const std::vector<double> sine = Sine(44100, 0.01, 0.5);
  for (UInt32 i = 0; i < sine.size(); ++i) mSource.Set(i, 0, sine[i]);
  mMixer.Initialize();
  Set(k3DMixerParameter_PlaybackRate, 0.01f);
  std::vector<double> sound;
  for (int slice = 0; slice < 800; ++slice) {
    mMixer.Render(mOutput, 64);
    for (UInt32 frame = 0; frame < 64; ++frame) sound.push_back(mOutput.Get(frame, 0));
  }
  EXPECT_GT(SignalToNoise(sound, 0.0001), 40);
}

double Decibels(const std::vector<double>& signal) {
  double sum = 0;
  for (const double sample : signal) sum += sample * sample;
  return 10 * std::log10(sum / signal.size());
}

TEST_F(SpatialMixer, PutsAHeadBetweenTheEars) {
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_PanningAlgorithm, kPanningAlgorithm_SphericalHead, kUnitScope_Input),
            0);
  mMixer.Initialize();
  Set(k3DMixerParameter_Distance, 1);
  const auto play = [&](auto sample) {
    for (UInt32 i = 0; i < 44100; ++i) mSource.Set(i, 0, sample(i));
    mMixer.Rewind();
    Render(4);
    return Render(4);
  };
  const struct {
    Float32 azimuth, elevation;
    int later;  // at the left ear, in frames
  } cases[] = {{90, 0, 29}, {-90, 0, -29}, {30, 0, 12}, {150, 0, 12}, {0, 0, 0}, {90, 90, 0}};
  for (const auto& [azimuth, elevation, later] : cases) {
    SCOPED_TRACE(testing::Message() << azimuth << " degrees, " << elevation << " up");
    Set(k3DMixerParameter_Azimuth, azimuth);
    Set(k3DMixerParameter_Elevation, elevation);
    const auto [left, right] = play([](UInt32 i) { return i % 1000 == 0 ? 0.9 : 0; });
    const auto peak = [](const std::vector<double>& ear) { return std::ranges::max_element(ear) - ear.begin(); };
    EXPECT_NEAR((peak(left) - peak(right)) % 1000, later, 1);
  }
  Set(k3DMixerParameter_Azimuth, 90);
  Set(k3DMixerParameter_Elevation, 0);
  for (const auto& [hertz, lower] : {std::pair{5000.0, 8.7}, {1000.0, 2.6}}) {
    const auto [left, right] =
        play([hertz](UInt32 i) { return 0.5 * std::sin(2 * std::numbers::pi * hertz * i / kRate); });
    EXPECT_NEAR(Decibels(right) - Decibels(left), lower, 0.5);
  }
}

TEST_F(SpatialMixer, HearsThroughWalls) {
  mMixer.Initialize();
  for (const UInt32 wall : {k3DMixerParameter_Occlusion, k3DMixerParameter_Obstruction}) {
    const auto levelAt = [&](double hertz) {
      for (UInt32 i = 0; i < 44100; ++i) {
        mSource.Set(i, 0, 0.5 * std::cos(2 * std::numbers::pi * hertz * i / kRate));
      }
      mMixer.Rewind();
      Render(2);
      return Decibels(Render(4)[0]);
    };
    const double low = levelAt(0), high = levelAt(5000);
    Set(wall, -40);
    EXPECT_NEAR(levelAt(0) - low, -5, 0.1);
    EXPECT_NEAR(levelAt(5000) - high, -20, 0.1);
    // Taken away, the wall is still heard for a while.
    Set(wall, 0);
    EXPECT_LT(Decibels(Render()[0]) - high, -15);
    Render(50);
    EXPECT_NEAR(Decibels(Render()[0]) - high, 0, 0.01);
  }
}

TEST_F(SpatialMixer, HasARoomWithEchoes) {
  const auto echoes = [&] {
    for (UInt32 i = 0; i < 44100; ++i) mSource.Set(i, 0, i < 100 ? 0.5 : 0);
    mMixer.Rewind();
    Render(10);
    return Decibels(Render(4)[0]);
  };
  mMixer.Initialize();
  EXPECT_EQ(echoes(), -INFINITY);
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_ReverbRoom, 13), 0);  // there is none
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_HasReverb, 1), 0);
  EXPECT_EQ(mMixer.unit.Get<UInt32>(kUnitProperty_ReverbRoom), 13u);
  EXPECT_EQ(echoes(), -INFINITY);

  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_ReverbRoom, 3), 0);
  const double level = echoes();
  EXPECT_GT(level, -80);
  EXPECT_LT(level, -20);
  SetGlobal(k3DMixerParameter_ReverbGain, -10);
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_ReverbRoom, 3), 0);
  EXPECT_NEAR(echoes(), level - 10, 0.1);
  Set(k3DMixerParameter_ReverbBlend, 0);
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_ReverbRoom, 3), 0);
  EXPECT_EQ(echoes(), -INFINITY);
}

TEST_F(SpatialMixer, ForgetsItsEchoesWhenItBeginsAnew) {
  const auto setReverb = [&](UInt32 isOn) { ASSERT_EQ(mMixer.unit.Set(kUnitProperty_HasReverb, isOn), 0); };
  SetGlobal(k3DMixerParameter_ReverbFilterGain, 12);
  setReverb(1);
  mMixer.Initialize();
  for (const int way : {0, 1, 2}) {
    Play(0.5);
    Render(20);
    ASSERT_EQ(mMixer.unit.Set(kUnitProperty_RenderCallback, kSilence, kUnitScope_Input), 0);
    if (way == 0) {
      ASSERT_EQ(AudioUnitReset(mMixer.unit, kUnitScope_Global, 0), 0);
    } else if (way == 1) {
      ASSERT_EQ(AudioUnitUninitialize(mMixer.unit), 0);
      mMixer.Initialize();
    } else {
      setReverb(0);
      setReverb(1);
    }
    EXPECT_THAT(Render()[0], Each(0)) << way;
  }
}

TEST_F(SpatialMixer, FadesWhatItsEchoesHearWhenSwitched) {
  for (UInt32 i = 0; i < 44100; ++i) mSource.Set(i, 0, 0.5 * std::cos(2 * std::numbers::pi * 100 * i / kRate));
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_HasReverb, 1), 0);
  Set(k3DMixerParameter_ReverbBlend, 100);
  mMixer.Initialize();
  Render(55);
  Set(k3DMixerParameter_Enable, 0);
  const std::vector<double> echoes = Render(20)[1];
  double sharpest = 0;
  for (size_t i = 2; i < echoes.size(); ++i) {
    sharpest = std::max(sharpest, std::abs(echoes[i] - 2 * echoes[i - 1] + echoes[i - 2]));
  }
  EXPECT_LT(sharpest, 0.001);
}

TEST_F(SpatialMixer, FiltersItsEchoes) {
  for (UInt32 i = 0; i < 44100; ++i) mSource.Set(i, 0, 0.1 * std::sin(2 * std::numbers::pi * 2000 * i / kRate));
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_HasReverb, 1), 0);
  Set(k3DMixerParameter_ReverbBlend, 100);
  mMixer.Initialize();
  Render(40);
  const double level = Decibels(Render(4)[0]);
  SetGlobal(k3DMixerParameter_ReverbFilterGain, -20);
  SetGlobal(k3DMixerParameter_ReverbFilterBandwidth, 1);
  Render(30);
  EXPECT_NEAR(Decibels(Render(4)[0]), level - 20, 3);
}

TEST_F(SpatialMixer, StaysAliveWhateverItIsTold) {
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_HasReverb, 1), 0);
  mMixer.Initialize();
  const std::vector<double> sound = Render(4)[0];
  for (const UInt32 algorithm : {kPanningAlgorithm_EqualPower, kPanningAlgorithm_SphericalHead}) {
    ASSERT_EQ(mMixer.unit.Set(kUnitProperty_PanningAlgorithm, algorithm, kUnitScope_Input), 0);
    for (const Float32 value : {INFINITY, -INFINITY, 1e30f, -1.0f}) {
      for (const UInt32 parameter : {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 11}) {
        const Float32 before = mMixer.unit.Parameter(parameter, kUnitScope_Input);
        Set(parameter, value);
        Render();
        Set(parameter, before);
        Render();
      }
      for (const UInt32 parameter : {9, 14, 15, 16}) {
        const Float32 before = mMixer.unit.Parameter(parameter);
        SetGlobal(parameter, value);
        SetGlobal(k3DMixerParameter_ReverbFilterGain, 3);
        Render();
        SetGlobal(parameter, before);
        SetGlobal(k3DMixerParameter_ReverbFilterGain, 0);
      }
    }
  }
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_PanningAlgorithm, 0, kUnitScope_Input), 0);
  ASSERT_EQ(mMixer.unit.Set<UInt32>(kUnitProperty_HasReverb, 0), 0);
  Render(60);
  mMixer.Rewind();
  EXPECT_NEAR(Levels()[0], 0.353553, 1e-4);
}

TEST(SpatialMixerUnit, RendersAtEverySampleRate) {
  for (const Float64 rate : {0.1, 1.0, 1e12}) {
    Sound source(kInt16, 1, true, 1000, rate), output(kFixed824, 2, false, 10, rate);
    Mixer mixer(output.Format(), kUnitSubtype_3DMixer);
    mixer.Play(0, source);
    ASSERT_EQ(mixer.unit.Set(kUnitProperty_PanningAlgorithm, kPanningAlgorithm_SphericalHead, kUnitScope_Input), 0);
    mixer.Initialize();
    mixer.Render(output, 10);
    EXPECT_EQ(output.Get(9, 0), 0);
  }
}

TEST(SpatialMixerUnit, TakesTheFormatsThatItCanMix) {
  const Unit unit = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_3DMixer);
  constexpr UInt32 kPacked = kStreamFormat_Packed, kSigned = kStreamFormat_SignedInteger | kPacked,
                   kSplit = kStreamFormat_NonInterleaved;
  const struct {
    const char* name;
    UInt32 frameBytes, channels, bits, flags;
    OSStatus input, output;
  } cases[] = {
      {"8 bits", 2, 2, 8, kPacked, 0, kUnitError_FormatNotSupported},
      {"16 bits", 2, 1, 16, kSigned, 0, kUnitError_FormatNotSupported},
      {"16 bits, interleaved", 4, 2, 16, kSigned, 0, 0},
      {"16 bits, split", 2, 2, 16, kSigned | kSplit, 0, kUnitError_FormatNotSupported},
      {"24 bits", 3, 1, 24, kSigned, kUnitError_FormatNotSupported, kUnitError_FormatNotSupported},
      {"8.24", 4, 2, 32, kSigned | kSplit | 24 << kStreamFormat_FractionShift, kUnitError_FormatNotSupported, 0},
      {"float", 4, 2, 32, kStreamFormat_Float | kPacked | kSplit, kUnitError_FormatNotSupported,
       kUnitError_FormatNotSupported},
      {"three channels", 6, 3, 16, kSigned, kUnitError_FormatNotSupported, kUnitError_FormatNotSupported},
  };
  for (const auto& [name, frameBytes, channels, bits, flags, input, output] : cases) {
    SCOPED_TRACE(name);
    const AudioStreamBasicDescription format =
        Format(44100, kFormatID_LinearPCM, frameBytes, 1, frameBytes, channels, bits, flags);
    EXPECT_EQ(unit.Set(kUnitProperty_StreamFormat, format, kUnitScope_Input), input);
    EXPECT_EQ(unit.Set(kUnitProperty_StreamFormat, format, kUnitScope_Output), output);
  }
}

TEST(SpatialMixerUnit, KnowsItsParameters) {
  const Unit unit = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_3DMixer);
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 32u);
  const auto set = [&](UInt32 id, UInt32 scope, UInt32 element) {
    return AudioUnitSetParameter(unit, id, scope, element, 45, 0);
  };
  EXPECT_EQ(set(k3DMixerParameter_ReverbBlend, kUnitScope_Input, 31), 0);
  EXPECT_EQ(unit.Parameter(k3DMixerParameter_ReverbBlend, kUnitScope_Input, 31), 45);
  EXPECT_EQ(set(k3DMixerParameter_ReverbBlend, kUnitScope_Input, 32), 0);
  EXPECT_EQ(set(k3DMixerParameter_ReverbGain, kUnitScope_Input, 0), kUnitError_InvalidParameter);
  EXPECT_EQ(set(k3DMixerParameter_Azimuth, kUnitScope_Global, 0), kUnitError_InvalidParameter);
  EXPECT_EQ(set(k3DMixerParameter_Gain, kUnitScope_Output, 1), kUnitError_InvalidElement);
  Float32 value;
  EXPECT_EQ(AudioUnitGetParameter(unit, 0, kUnitScope_Input, 32, &value), kUnitError_InvalidElement);

  // They are saved, too.
  const Unit restored = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_3DMixer);
  const auto state = unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  ASSERT_EQ(restored.Set(kUnitProperty_ClassInfo, state), 0);
  QLRelease(state);
  EXPECT_EQ(restored.Parameter(k3DMixerParameter_ReverbBlend, kUnitScope_Input, 31), 45);
}

}  // namespace
