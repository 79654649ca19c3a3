/*
 * Checks the multichannel mixer unit from outside: what it renders, how its levels move, and which
 * formats, matrices, parameters and saved states it takes. Many tests set up a Mixer, render into
 * a Sound and compare samples, or read back the matrix that the unit has worked out. The fixture
 * MixerLevels plays a steady 1, so that a rendered sample is itself the level between input and
 * output. The order of calls matters there: a level that is changed before the first render holds
 * at once, while one that is changed during play glides.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "Mixer.h"
#include "Sonorix/AudioFormat.h"

namespace {

using enum HvStreamBasicDescription::CommonPCMFormat;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

constexpr UInt32 kFrames = 100;

// Kind, channels and layout are those of the output. The sounds that go in draw their own by
// chance, with samples between minus and plus the amplitude.
struct SumCase {
  Sound::Kind kind;
  UInt32 channels;
  bool isInterleaved;
  int sounds;
  double amplitude;
};

class MixerSum : public testing::TestWithParam<SumCase> {};

// Works out the mix in double precision beside the unit and compares each sample. Every round has
// new formats, matrices and gains.
TEST_P(MixerSum, IsThatOfAllSounds) {
  const SumCase& test = GetParam();
  // A fixed seed makes a failing round come again on the next run.
  std::mt19937 generator(static_cast<unsigned>(test.sounds));
  const auto random = [&](double low, double high) { return std::uniform_real_distribution<>(low, high)(generator); };
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    Sound output(test.kind, test.channels, test.isInterleaved, kFrames);
    Mixer mixer(output.Format());
    std::vector<double> expected(kFrames * test.channels);
    std::vector<std::unique_ptr<Sound>> sounds;
    double tolerance = 1e-5;
    for (int bus = 0; bus < test.sounds; ++bus) {
      const auto kind = Sound::Kind(1 + generator() % 3);
      const UInt32 channels = 1 + generator() % 5;
      // Other layouts would be refused: the mixer takes no interleaved floats and no more than two
      // interleaved channels, as TakesTheFormatsThatItCanMix shows.
      const bool isInterleaved = kind != kFloat32 && channels <= 2 && generator() % 2 == 0;
      // The unit holds a pointer to the sound. Behind a unique_ptr its address stays the same when
      // the vector grows.
      Sound& sound = *sounds.emplace_back(std::make_unique<Sound>(kind, channels, isInterleaved, kFrames));
      sound.Fill([&] { return random(-test.amplitude, test.amplitude); });
      mixer.Play(bus, sound);
      std::vector<Float32> matrix(channels * test.channels);
      // About a third of the levels are exactly 0, so that channels without a way to the output
      // occur as well.
      for (Float32& level : matrix) level = generator() % 3 == 0 ? 0 : random(-1, 1);
      ASSERT_EQ(mixer.SetMatrix(bus, matrix), 0);
      const Float32 gain = random(0, 1);
      mixer.SetGain(bus, gain);
      // Here i counts output samples frame by frame. With a stereo output, i = 5 is the right side
      // of frame 2, and source channel 1 reaches it through matrix[1 * 2 + 1].
      for (UInt32 i = 0; i < expected.size(); ++i) {
        for (UInt32 channel = 0; channel < channels; ++channel) {
          expected[i] +=
              sound.Get(i / test.channels, channel) * matrix[channel * test.channels + i % test.channels] * gain;
        }
      }
      // The allowance grows with the channels that are added up: a source of three channels brings
      // 6 * 2^-15, about 0.00018, to a 16-bit output.
      if (test.kind == kInt16) tolerance += 2 * channels * 0x1p-15;
      if (kind == kInt16) tolerance += channels * 0x1p-14;  // so fine are the levels of its samples
    }
    // Gains and matrices are set before the first render, so they hold from frame 0. A glide would
    // spoil the comparison with constant levels.
    mixer.Initialize();
    mixer.Render(output, kFrames);
    for (UInt32 i = 0; i < expected.size(); ++i) {
      ASSERT_NEAR(output.Get(i / test.channels, i % test.channels), output.Hold(expected[i]), tolerance) << i;
    }
  }
}

// Eight sounds of up to five channels can reach 40 and so go far beyond full scale. The last two
// cases cannot: five channels of two sounds at 0.1, or of one sound at 0.2, add up to 1 at most.
INSTANTIATE_TEST_SUITE_P(, MixerSum,
                         testing::Values(SumCase{kFloat32, 2, false, 8, 1}, SumCase{kFloat32, 6, false, 8, 1},
                                         SumCase{kFixed824, 2, true, 8, 1}, SumCase{kFixed824, 3, false, 8, 1},
                                         SumCase{kInt16, 2, true, 8, 1}, SumCase{kInt16, 1, true, 8, 1},
                                         SumCase{kInt16, 2, true, 2, 0.1}, SumCase{kInt16, 1, true, 1, 0.2}));

/// Plays a steady sound on the first input.
class MixerLevels : public testing::Test {
 protected:
  // The unit is initialized but has rendered nothing yet, so a test can still change levels
  // without a glide.
  MixerLevels() {
    mSource.Fill([] { return 1; });
    mMixer.Play(0, mSource);
    mMixer.Initialize();
  }

  /// What the left side gives for a number of frames.
  std::vector<double> Render(UInt32 frames) {
    mMixer.Render(mOutput, frames);
    std::vector<double> left;
    // The two sides must be equal. NaN is not equal to itself, so it fails here too, even where a
    // test does not look at the result.
    for (UInt32 i = 0; i < frames; ++i) {
      left.push_back(mOutput.Get(i, 0));
      EXPECT_EQ(mOutput.Get(i, 1), left.back());
    }
    return left;
  }
  // Expects the distance to the new level to shrink by the same factor with each frame, beginning
  // with the old level itself. From 1 to 0.5 the first frame is 1 and the second 0.5 + 0.5 *
  // 0.9929, about 0.99645.
  void ExpectGlide(double from, double to) {
    constexpr double kLeftAt44100 = 0.99290535747885;  // of the distance, after a frame
    double distance = from - to;
    for (int slice = 0; slice < 4; ++slice) {
      // Decided once for a slice: when a slice begins closer than 1e-5, its levels must be exactly
      // the goal. A distance of 0.5 is about 0.013 after 512 frames, 0.00034 after 1024 and
      // 0.0000089 after 1536, so the fourth slice has to be exact.
      const bool isThere = std::abs(distance) < 1e-5;
      for (const double level : Render(512)) {
        ASSERT_NEAR(level, isThere ? to : to + distance, isThere ? 0 : 1e-5) << "slice " << slice;
        distance *= kLeftAt44100;
      }
    }
  }

  // Declared before the mixer and so destroyed after it, since the unit has a pointer to this
  // sound.
  Sound mSource{kFloat32, 2, false, 10000};
  // Its 512 frames are the most that a test may ask of Render at once.
  Sound mOutput{kFloat32, 2, false, 512};
  Mixer mMixer{Format(44100, kFloat32, 2, false)};
};

TEST_F(MixerLevels, GlideWhileItPlays) {
  // This render is what makes the next changes glide. Without it they would hold at once, as in
  // JumpBeforeItPlays.
  EXPECT_THAT(Render(512), Each(1));
  mMixer.SetGain(0, 0.5f);
  ExpectGlide(1, 0.5);
  ASSERT_EQ(mMixer.SetMatrix(0, {0.25f, 0, 0, 0.25f}), 0);
  // Gain and matrix multiply: 0.5 * 0.25 is 0.125.
  ExpectGlide(0.5, 0.125);
  mMixer.SetParameter(kMixerParameter_Enable, 0, 0);
  // Switching an input off glides to 0 like any other change of its level.
  ExpectGlide(0.125, 0);
}

TEST_F(MixerLevels, JumpBeforeItPlays) {
  mMixer.SetGain(0, 0.5f);
  EXPECT_THAT(Render(10), Each(0.5));
  mMixer.SetParameter(kMixerParameter_Gain, 0.5f, 0, kUnitScope_Output);
  // The reset makes the unit forget the level it had reached, so the gain of the output holds from
  // the next frame: 0.5 * 0.5 is 0.25. The time of the mixer runs on, which a steady source does
  // not show.
  ASSERT_EQ(AudioUnitReset(mMixer.unit, kUnitScope_Global, 0), 0);
  EXPECT_THAT(Render(10), Each(0.25));
  // Another source does not begin at the level of the one before it.
  mMixer.SetGain(0, 1);
  // Setting the callback anew counts as another source, even with the same sound. The input is
  // then at 1 at once, and the 0.5 of the output remains.
  mMixer.Play(0, mSource);
  EXPECT_THAT(Render(10), Each(0.5));
}

/// A sound does not begin at the level that it had before it was silent.
TEST_F(MixerLevels, JumpInSilence) {
  bool isSilent = false;
  const auto play = [](void* silent, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32 frames,
                       AudioBufferList* data) -> OSStatus {
    // The buffers are filled with ones even when the flag says silence, so a 0 in the output can
    // come only from heeding the flag.
    if (*static_cast<bool*>(silent)) *flags |= kRenderAction_OutputIsSilence;
    for (const AudioBuffer& buffer : Buffers(*data)) std::fill_n(static_cast<Float32*>(buffer.data), frames, 1);
    return 0;
  };
  ASSERT_EQ(mMixer.unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{play, &isSilent}, kUnitScope_Input),
            0);
  // The first round goes from level 1 to 0 and the second from 0 to 0.5, each time during silence.
  // A glide left over from before would show in the first frames after it.
  for (const Float32 gain : {0.0f, 0.5f}) {
    Render(512);
    isSilent = true;
    mMixer.SetGain(0, gain);
    EXPECT_THAT(Render(512), Each(0));
    isSilent = false;
    EXPECT_THAT(Render(512), Each(gain));
  }
}

// Infinity times a factor below one is still infinity, and infinity minus infinity is NaN. A glide
// that did nothing but shrink its distance would therefore not find its way back to a finite
// level.
TEST_F(MixerLevels, ComeBackFromInfinity) {
  Render(10);
  mMixer.SetGain(0, INFINITY);
  Render(10);
  mMixer.SetParameter(kMixerParameter_Enable, 0, 0);
  Render(10);
  mMixer.SetGain(0, 0.5f);
  mMixer.SetParameter(kMixerParameter_Enable, 1, 0);
  // These 4096 frames give the glide time to end, since the last check wants exactly 0.5.
  for (int i = 0; i < 8; ++i) Render(512);
  EXPECT_THAT(Render(512), Each(0.5));
}

TEST_F(MixerLevels, FollowScheduledEvents) {
  Render(10);
  const AudioUnitParameterEvent event{
      .scope = kUnitScope_Input,
      .element = 0,
      .parameterID = kMixerParameter_Gain,
      .eventType = kParameterEvent_Ramped,
      .eventValues = {.ramp = {.startBufferOffset = 100, .durationInFrames = 200, .startValue = 1, .endValue = 0.5f}}};
  ASSERT_EQ(AudioUnitScheduleParameters(mMixer.unit, &event, 1), 0);
  // Neither the offset of 100 nor the length of 200 frames shows in the levels. The gain takes the
  // end of the ramp at the start of the slice and glides there as after SetGain.
  ExpectGlide(1, 0.5);
}

TEST(Mixer, PansToWhereARampEnds) {
  Sound source(kFloat32, 1, false, 100), output(kFloat32, 2, false, 100);
  Mixer mixer(output.Format());
  mixer.Play(0, source);
  mixer.Initialize();
  const AudioUnitParameterEvent event{
      .scope = kUnitScope_Input,
      .element = 0,
      .parameterID = kMixerParameter_Pan,
      .eventType = kParameterEvent_Ramped,
      .eventValues = {.ramp = {.startBufferOffset = 0, .durationInFrames = 100, .startValue = 0, .endValue = 0.5f}}};
  ASSERT_EQ(AudioUnitScheduleParameters(mixer.unit, &event, 1), 0);
  mixer.Render(output, 100);
  // The pan follows a quarter circle: 0.5 stands for 67.5 degrees, whose cosine 0.3827 goes to the
  // left and whose sine 0.9239 to the right.
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {0.3826834f, 0.9238795f}));
}

// Follows the matrix of an input through changes of channels, pan and layout. The steps build on
// each other, because the unit stays the same.
TEST(Mixer, FindsTheWayOfEachChannel) {
  Mixer mixer(Format(48000, kFloat32, 2, false));
  EXPECT_EQ(mixer.unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 8u);
  EXPECT_THAT(mixer.Matrix(7), ElementsAre(1, 0, 0, 1));
  const auto setChannels = [&](UInt32 channels, UInt32 scope = kUnitScope_Input) {
    ASSERT_EQ(mixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat,
                                                          Format(48000, kFloat32, channels, false), scope),
              0);
  };
  setChannels(1);
  // Without a pan a mono input goes whole to both sides. Once the pan is set, even to 0, the power
  // is shared instead, with 0.7071 for each side.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(1, 1));
  mixer.SetParameter(kMixerParameter_Pan, 0, 0);
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {0.7071068f, 0.7071068f}));
  mixer.SetParameter(kMixerParameter_Pan, 0.5f, 0);
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {0.3826834f, 0.9238795f}));
  setChannels(2);
  ASSERT_EQ(mixer.SetMatrix(0, {0.5f, 0.25f, 0.25f, 0.5f}), 0);
  mixer.SetParameter(kMixerParameter_Pan, 0.75f, 0);
  // With two channels the pan weakens the far side and leaves the near one alone. At 0.75 the left
  // column is multiplied by 1 - 0.75: 0.5 becomes 0.125 and 0.25 becomes 0.0625.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(0.125f, 0.25f, 0.0625f, 0.5f));
  setChannels(3);
  mixer.SetParameter(kMixerParameter_Pan, 1, 0);
  // Three channels are not panned, and without a layout the third has no way to the output.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(1, 0, 0, 1, 0, 0));
  // The bitmap 7 has three bits set, one for each channel. Now that the third is known as the
  // centre, it goes to both sides at 0.7071.
  constexpr AudioChannelLayout kWithCentre{kChannelLayoutTag_UseBitmap, 7, 0, {}};
  ASSERT_EQ(mixer.unit.Set(kUnitProperty_ChannelLayout, kWithCentre, kUnitScope_Input), 0);
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {1.0f, 0.0f, 0.0f, 1.0f, 0.7071068f, 0.7071068f}));
  setChannels(1, kUnitScope_Output);
  // Bus 1 still has two channels, and both now share the single output.
  EXPECT_THAT(mixer.Matrix(1), Pointwise(FloatNear(1e-6f), {0.7071068f, 0.7071068f}));
}

// Gives one input a pan, one a matrix and one a layout, and then changes rate and sample kind but
// not the number of channels. All three settings must remain.
TEST(Mixer, KeepsPanAndMatrixWhenAFormatComes) {
  Mixer mixer(Format(44100, kFloat32, 2, false));
  const auto setFormat = [&](Float64 rate, UInt32 channels, UInt32 scope, UInt32 bus) {
    const Format format(rate, kFixed824, channels, false);
    ASSERT_EQ(mixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope, bus), 0);
  };
  constexpr AudioChannelLayout kHeadphones{kChannelLayoutTag_StereoHeadphones, 0, 0, {}};
  mixer.SetParameter(kMixerParameter_Pan, 1, 0);
  ASSERT_EQ(mixer.SetMatrix(1, {0, 1, 1, 0}), 0);
  ASSERT_EQ(mixer.unit.Set(kUnitProperty_ChannelLayout, kHeadphones, kUnitScope_Input, 2), 0);
  for (const UInt32 bus : {0, 1, 2}) setFormat(48000, 2, kUnitScope_Input, bus);
  setFormat(48000, 2, kUnitScope_Output, 0);
  // Pan 1 multiplies the left column of the plain stereo matrix by 0 and leaves the right one as
  // it is.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(0, 0, 0, 1));
  EXPECT_THAT(mixer.Matrix(1), ElementsAre(0, 1, 1, 0));
  EXPECT_EQ(mixer.unit.Get<AudioChannelLayout>(kUnitProperty_ChannelLayout, kUnitScope_Input, 2).layoutTag,
            kHeadphones.layoutTag);

  // Another number of channels needs a new matrix. It has the pan as well, once there are sides.
  setFormat(48000, 1, kUnitScope_Input, 0);
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {0.0f, 1.0f}));
  setFormat(48000, 1, kUnitScope_Output, 0);
  // A mono output has no sides, so the pan does not show in the matrix. The unit still remembers
  // it, as the return to two channels proves.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(1));
  setFormat(48000, 2, kUnitScope_Output, 0);
  EXPECT_THAT(mixer.Matrix(0), Pointwise(FloatNear(1e-6f), {0.0f, 1.0f}));
}

/// Both channels of a new input reach a mono output, whether or not a format is set.
TEST(Mixer, NewInputsAreWhole) {
  Mixer mixer(Format(44100, kFloat32, 1, false));
  // A ninth input goes beyond the eight that a new mixer has, so bus 8 is made by this call.
  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_ElementCount, 9, kUnitScope_Input), 0);
  // The first pass looks at the input as it was made, the second after the stereo format was set.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(mixer.Matrix(8), Pointwise(FloatNear(1e-6f), {0.7071068f, 0.7071068f}));
    const Format stereo(44100, kFloat32, 2, false);
    ASSERT_EQ(mixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, stereo, kUnitScope_Input, 8), 0);
  }
}

// Each case tells the status for the input and for the output. They differ for three separate
// 16-bit channels, which the mixer reads but does not write.
TEST(Mixer, TakesTheFormatsThatItCanMix) {
  const Unit unit = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer);
  const struct {
    Format format;
    OSStatus input, output;
  } cases[] = {
      {{48000, kFloat32, 20, false}, 0, 0},
      {{48000, kFloat32, 1, true}, kUnitError_FormatNotSupported, kUnitError_FormatNotSupported},
      {{48000, kFixed824, 6, false}, 0, 0},
      {{48000, kFixed824, 2, true}, 0, 0},
      {{48000, kFixed824, 3, true}, kUnitError_FormatNotSupported, kUnitError_FormatNotSupported},
      {{48000, kInt16, 2, true}, 0, 0},
      {{48000, kInt16, 3, true}, kUnitError_FormatNotSupported, kUnitError_FormatNotSupported},
      {{48000, kInt16, 3, false}, 0, kUnitError_FormatNotSupported},
  };
  for (const auto& [format, input, output] : cases) {
    char text[200];
    SCOPED_TRACE(format.AsString(text, sizeof text));
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, kUnitScope_Input), input);
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, kUnitScope_Output), output);
  }
}

TEST(Mixer, RefusesWhatItDoesNotKnow) {
  const Unit unit = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer);
  // The first three levels are good and the fourth is not a number. Whether the fault is seen
  // depends on how many bytes a call passes on.
  const Float32 matrix[] = {1, 0, 0, NAN};
  const auto set = [&](UInt32 property, UInt32 scope, UInt32 element, UInt32 size) {
    return AudioUnitSetProperty(unit, property, scope, element, matrix, size);
  };
  // Twelve bytes are three levels, but stereo to stereo needs four.
  EXPECT_EQ(set(kUnitProperty_MixMatrix, kUnitScope_Input, 0, 12), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(set(kUnitProperty_MixMatrix, kUnitScope_Input, 0, 16), kUnitError_InvalidPropertyValue);
  // Scope and element are judged before the levels, for the same NaN is passed here and in the
  // next call.
  EXPECT_EQ(set(kUnitProperty_MixMatrix, kUnitScope_Output, 0, 16), kUnitError_InvalidScope);
  EXPECT_EQ(set(kUnitProperty_MixMatrix, kUnitScope_Input, 8, 16), kUnitError_InvalidElement);
  EXPECT_EQ(set(kUnitProperty_Metering, kUnitScope_Input, 0, 3), kParameterError);
  EXPECT_EQ(set(kUnitProperty_ElementCount, kUnitScope_Output, 0, 4), kUnitError_PropertyNotWritable);
  Float32 value;
  EXPECT_EQ(AudioUnitGetParameter(unit, 9, kUnitScope_Input, 0, &value), kUnitError_InvalidParameter);
  EXPECT_EQ(AudioUnitGetParameter(unit, 0, kUnitScope_Input, 8, &value), kUnitError_InvalidElement);
  // Meter ids count up by channel from their base, and a stereo input has only the channels 0 and
  // 1.
  EXPECT_EQ(AudioUnitGetParameter(unit, kMixerParameter_PeakBeforeGain + 2, kUnitScope_Input, 0, &value),
            kUnitError_InvalidParameter);
}

TEST(Mixer, DescribesItsParameters) {
  const Unit unit = OpenBuiltInUnit(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer);
  using List = std::array<UInt32, 6>;
  EXPECT_THAT(unit.Get<List>(kUnitProperty_ParameterList, kUnitScope_Input), ElementsAre(0, 1, 1000, 2000, 3000, 4000));
  const auto describe = [&](UInt32 id, UInt32 scope) {
    return unit.Get<AudioUnitParameterInfo>(kUnitProperty_ParameterInfo, scope, id);
  };
  // The default that is told is not the value that a new unit has, which is 1.
  EXPECT_EQ(describe(kMixerParameter_Gain, kUnitScope_Output).defaultValue, 0);
  EXPECT_EQ(unit.Parameter(kMixerParameter_Gain, kUnitScope_Output), 1);
  const AudioUnitParameterInfo meter = describe(kMixerParameter_Average, kUnitScope_Output);
  // Meters can be read but not written, so the writable flag must be absent.
  EXPECT_EQ(meter.flags, kParameterFlag_HasNameString | kParameterFlag_Readable);
  EXPECT_EQ(meter.minimum, -120);
  EXPECT_EQ(describe(kMixerParameter_Peak, kUnitScope_Global).unit, UInt32{kParameterUnit_Decibels});
  AudioUnitParameterInfo info;
  UInt32 size = sizeof info;
  // The peak before the gain belongs to inputs, so the output does not know it.
  EXPECT_EQ(AudioUnitGetProperty(unit, kUnitProperty_ParameterInfo, kUnitScope_Output, kMixerParameter_PeakBeforeGain,
                                 &info, &size),
            kUnitError_InvalidParameter);
}

// Reads the meters before the unit is initialized, after a render with metering off, and after one
// with metering on. The left side plays 0.5 and the right is silent.
TEST(Mixer, MetersWhatGoesInAndOut) {
  Sound source(kInt16, 2, true, 1000), output(kFloat32, 2, false, 1000);
  source.Fill([side = 0]() mutable { return side++ % 2 == 0 ? 0.5 : 0; });
  Mixer mixer(output.Format());
  mixer.Play(0, source);
  const auto input = [&](UInt32 id) { return mixer.unit.Parameter(id, kUnitScope_Input); };
  EXPECT_EQ(input(kMixerParameter_PeakBeforeGain), -160);
  EXPECT_EQ(mixer.unit.Parameter(kMixerParameter_Peak, kUnitScope_Output), -120);
  mixer.SetGain(0, 0.5f);
  mixer.Initialize();
  EXPECT_EQ(mixer.unit.Get<UInt32>(kUnitProperty_Metering), 0u);
  mixer.Render(output, 100);
  EXPECT_EQ(input(kMixerParameter_PeakBeforeGain), -120);

  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_Metering, 1, kUnitScope_Input), 0);
  // Metering that is switched on for one input leaves the other scopes off.
  EXPECT_EQ(mixer.unit.Get<UInt32>(kUnitProperty_Metering), 0u);
  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_Metering, 1), 0);
  EXPECT_EQ(mixer.unit.Get<UInt32>(kUnitProperty_Metering, kUnitScope_Output), 1u);
  // After the first 100 frames these 900 bring the source exactly to its end.
  mixer.Render(output, 900);
  // 20 * log10(0.5) is -6.02 dB. The gain of 0.5 halves the peak again, to 0.25 or -12.04 dB.
  EXPECT_NEAR(input(kMixerParameter_PeakBeforeGain), -6.02, 0.01);
  EXPECT_NEAR(input(kMixerParameter_Peak), -12.04, 0.01);
  EXPECT_NEAR(mixer.unit.Parameter(kMixerParameter_Peak, kUnitScope_Output), -12.04, 0.01);
  // Silence reads differently by place: -120 before the gain and at the output, but minus infinity
  // after the gain of an input.
  EXPECT_EQ(input(kMixerParameter_PeakBeforeGain + 1), -120);
  EXPECT_EQ(input(kMixerParameter_Peak + 1), -INFINITY);
  EXPECT_EQ(mixer.unit.Parameter(kMixerParameter_Peak + 1, kUnitScope_Output), -120);
}

/// An input's frames last as long as the output's, whatever its format tells.
TEST(Mixer, MetersFallAlikeOnBothSides) {
  Sound source(kFloat32, 1, false, 1000, 8000), output(kFloat32, 1, false, 1000, 48000);
  source.Fill([] { return 0.5; });
  Mixer mixer(output.Format());
  mixer.Play(0, source);
  mixer.Initialize();
  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_Metering, 1), 0);
  mixer.Render(output, 1000);
  // A meter that went by the input's own rate would take 1000 frames for 125 ms, while the output
  // counts about 21 ms, and the averages would part.
  EXPECT_EQ(mixer.unit.Parameter(kMixerParameter_Average, kUnitScope_Input),
            mixer.unit.Parameter(kMixerParameter_Average, kUnitScope_Output));
}

OSStatus Fail(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) { return -1; }
// Sets the flag and leaves the buffers as they are, so whatever they hold must not be heard.
OSStatus SayNothing(void*, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
  *flags |= kRenderAction_OutputIsSilence;
  return 0;
}
/// Fills half of what is asked for.
OSStatus RunOut(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    // The smaller size tells the mixer how much there is: 10 frames of 40 bytes become 20 bytes,
    // or 5 samples.
    buffer.dataByteSize /= 2;
    std::fill_n(static_cast<Float32*>(buffer.data), buffer.dataByteSize / sizeof(Float32), 0.25f);
  }
  return 0;
}

TEST(Mixer, IsSilentWhereItGetsNoSound) {
  for (const Sound::Kind kind : {kFloat32, kFixed824, kInt16}) {
    SCOPED_TRACE(kind);
    Sound source(kFloat32, 1, false, 1000), output(kind, 2, kind == kInt16, 10);
    source.Fill([] { return 0.5; });
    Mixer mixer(output.Format());
    mixer.Initialize();
    const auto render = [&] {
      // Old samples of 0.9 would show wherever the mixer left the output untouched.
      output.Fill([] { return 0.9; });
      return mixer.Render(output, 10);
    };
    EXPECT_EQ(render(), UInt32{kRenderAction_OutputIsSilence});
    EXPECT_EQ(output.Get(9, 1), 0);

    mixer.Play(0, source);
    // The sound on bus 0 goes to the right side only, so the left shows whether bus 1 adds
    // something of its own.
    ASSERT_EQ(mixer.SetMatrix(0, {0, 1}), 0);
    // After the reset the new matrix holds from the first frame, which is where the checks look.
    ASSERT_EQ(AudioUnitReset(mixer.unit, kUnitScope_Global, 0), 0);
    for (const AURenderCallback silent : {Fail, SayNothing}) {
      ASSERT_EQ(
          mixer.unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{silent, nullptr}, kUnitScope_Input, 1),
          0);
      // Bus 0 still sounds, so the flag for silence must be gone. The failure of bus 1 does not
      // fail the render, whose status Render checks.
      EXPECT_EQ(render(), 0u);
      EXPECT_EQ(output.Get(0, 0), 0);
      EXPECT_EQ(output.Get(0, 1), 0.5);
    }
    // RunOut writes floats, so bus 1 needs a float format before it gets that callback.
    ASSERT_EQ(
        mixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, source.Format(), kUnitScope_Input, 1),
        0);
    ASSERT_EQ(
        mixer.unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{RunOut, nullptr}, kUnitScope_Input, 1), 0);
    render();
    // Frame 4 is the last that RunOut fills: 0.5 + 0.25. From frame 5 on bus 0 is alone.
    EXPECT_EQ(output.Get(4, 1), 0.75);
    EXPECT_EQ(output.Get(5, 1), 0.5);
  }
}

TEST(Mixer, HoldsLoudSoundAtFullScale) {
  for (const int sounds : {2, 5}) {
    Sound source(kInt16, 2, true, 10), output(kInt16, 2, true, 10);
    source.Fill([side = 0]() mutable { return side++ % 2 == 0 ? 0.9 : -0.9; });
    Mixer mixer(output.Format());
    for (int bus = 0; bus < sounds; ++bus) mixer.Play(bus, source);
    // The sum is 0.9 * 8 + 0.9 = 8.1 for two sounds and 10.8 for five. It must stop at the largest
    // and smallest 16-bit sample and not wrap round.
    mixer.SetGain(0, 8);
    mixer.Initialize();
    mixer.Render(output, 10);
    EXPECT_EQ(output.Get(5, 0), 1 - 0x1p-15);
    EXPECT_EQ(output.Get(5, 1), -1);
  }
}

TEST(Mixer, KeepsItsBuses) {
  Sound source(kFloat32, 2, false, 1000), output(kFloat32, 2, false, 10);
  source.Fill([] { return 0.25; });
  Mixer mixer(output.Format());
  for (const UInt32 bus : {0, 5}) mixer.Play(bus, source);
  // A lower count is accepted, but the mixer still tells 8 inputs. Bus 5 lies beyond the 4 and
  // loses its source, so the next render gives 0.25 and not 0.5.
  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_ElementCount, 4, kUnitScope_Input), 0);
  EXPECT_EQ(mixer.unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 8u);
  mixer.Initialize();
  mixer.Render(output, 10);
  EXPECT_EQ(output.Get(0, 0), 0.25);
  // Others come while it plays.
  ASSERT_EQ(mixer.unit.Set<UInt32>(kUnitProperty_ElementCount, 40, kUnitScope_Input), 0);
  mixer.Play(39, source);
  EXPECT_EQ(mixer.unit.Parameter(kMixerParameter_PeakBeforeGain, kUnitScope_Input, 39), -120);
  mixer.Render(output, 10);
  // Bus 0 and bus 39 make 0.25 each. Bus 5 has not come back with the higher count.
  EXPECT_EQ(output.Get(0, 0), 0.5);
}

// The format grows from 2 to 30 channels without a new Initialize, so the unit has to make room
// for them by itself.
TEST(Mixer, OutputMayGetMoreChannelsWhileItPlays) {
  Sound source(kFloat32, 1, false, 1000), output(kFloat32, 2, false, 10), wide(kFloat32, 30, false, 10);
  source.Fill([] { return 0.25; });
  Mixer mixer(output.Format());
  mixer.Play(0, source);
  mixer.Initialize();
  mixer.Render(output, 10);
  ASSERT_EQ(mixer.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, wide.Format(), kUnitScope_Output),
            0);
  mixer.Render(wide, 10);
  EXPECT_EQ(wide.Get(9, 29), 0);
}

TEST(Mixer, IsHeardAsItWasSaved) {
  const Mixer saved(Format(48000, kFloat32, 2, false)), restored(Format(48000, kFloat32, 2, false));
  // Mixer's own setter is not const, so the unit is called directly. Input 2 is panned to the
  // right.
  ASSERT_EQ(AudioUnitSetParameter(saved.unit, kMixerParameter_Pan, kUnitScope_Input, 2, 1, 0), 0);
  const auto state = saved.unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  ASSERT_EQ(restored.unit.Set(kUnitProperty_ClassInfo, state), 0);
  // The state that was read belongs to the caller and has to be released.
  QLRelease(state);
  EXPECT_THAT(restored.Matrix(2), ElementsAre(0, 0, 0, 1));
  EXPECT_THAT(restored.Matrix(1), ElementsAre(1, 0, 0, 1));
}

TEST(Mixer, TakesItsStateBackWhereNothingCanBePanned) {
  const Mixer mixer(Format(48000, kFloat32, 4, false)), restored(Format(48000, kFloat32, 4, false));
  // With four output channels a pan is refused. Taking back a whole state must succeed
  // nevertheless.
  ASSERT_EQ(AudioUnitSetParameter(mixer.unit, kMixerParameter_Pan, kUnitScope_Input, 0, 1, 0), kParameterError);
  const auto state = mixer.unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  EXPECT_EQ(restored.unit.Set(kUnitProperty_ClassInfo, state), 0);
  QLRelease(state);
}

/// Sets the pan from inside the render, as schedules of the media server do.
OSStatus Turn(void* mixer, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) std::memset(buffer.data, 0, buffer.dataByteSize);
  return AudioUnitSetParameter(static_cast<AudioUnit>(mixer), kMixerParameter_Pan, kUnitScope_Input, 0, 1, 0);
}

// A unit that held a plain lock while it renders and took it again to set a parameter would hang
// here.
TEST(Mixer, PansInsideARender) {
  Sound output(kFloat32, 2, false, 10);
  Mixer mixer(output.Format());
  const AURenderCallbackRecord callback{Turn, static_cast<AudioUnit>(mixer.unit)};
  ASSERT_EQ(mixer.unit.Set(kUnitProperty_RenderCallback, callback, kUnitScope_Input), 0);
  mixer.Initialize();
  mixer.Render(output, 10);
  // A failing callback does not fail the render, so the matrix is what shows that the pan was
  // taken.
  EXPECT_THAT(mixer.Matrix(0), ElementsAre(0, 0, 0, 1));
}

}  // namespace
