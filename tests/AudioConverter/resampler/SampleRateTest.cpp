#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "AudioConverter/Converter.h"
#include "support/Sine.h"
#include "utility/HvQLCollections.h"

namespace {

using Samples = std::vector<double>;

double FullScale(const Format& format) { return format.IsFloat() ? 1 : 32768; }

/// The same samples in every channel, as 32-bit floats or 16-bit integers.
Audio MakeAudio(const Format& format, const Samples& samples) {
  Audio audio(format, static_cast<UInt32>(samples.size()));
  for (Bytes& run : audio.runs) {
    for (size_t i = 0; i < samples.size() * format.ChannelsPerBuffer(); ++i) {
      const double value = samples[i / format.ChannelsPerBuffer()] * FullScale(format);
      if (format.IsFloat()) {
        reinterpret_cast<Float32*>(run.data())[i] = static_cast<Float32>(value);
      } else {
        reinterpret_cast<SInt16*>(run.data())[i] = static_cast<SInt16>(std::lrint(value));
      }
    }
  }
  return audio;
}

Samples LastChannel(const Audio& audio) {
  const UInt32 channels = audio.format.ChannelsPerBuffer();
  Samples samples(audio.Frames());
  for (size_t i = 0; i < samples.size(); ++i) {
    const size_t index = i * channels + channels - 1;
    const Bytes& run = audio.runs.back();
    samples[i] = audio.format.IsFloat() ? reinterpret_cast<const Float32*>(run.data())[index]
                                        : reinterpret_cast<const SInt16*>(run.data())[index] / 32768.0;
  }
  return samples;
}

template <class Value>
OSStatus Set(AudioConverterRef converter, UInt32 propertyID, Value value) {
  return AudioConverterSetProperty(converter, propertyID, sizeof value, &value);
}
template <class Value>
Value Get(AudioConverterRef converter, UInt32 propertyID, Value value = {}) {
  UInt32 size = sizeof value;
  EXPECT_EQ(AudioConverterGetProperty(converter, propertyID, &size, &value), 0);
  return value;
}

/// Everything to the end of the input, some frames a call.
Audio ConvertAll(Converter& converter, const Audio& input, const Format& destination, std::function<UInt32()> frames) {
  Converter::Input reader = Reader(input);
  Audio output(destination);
  UInt32 before;
  do {
    before = output.Frames();
    EXPECT_EQ(converter.Fill(reader, frames(), output), 0);
  } while (output.Frames() != before);
  return output;
}

Format Floats(Float64 rate, UInt32 channels = 2, bool interleaved = true) {
  return {rate, Format::kFloat32, channels, interleaved};
}
Format Shorts(Float64 rate, UInt32 channels = 2, bool interleaved = true) {
  return {rate, Format::kInt16, channels, interleaved};
}

TEST(SampleRate, SinesKeepTheirFrequencyAndStayClean) {
  struct Case {
    Format source;
    Format destination;
    UInt32 quality;
    double hertz;
    double leastRatio;  // in dB
  };
  const Case kCases[] = {
      {Shorts(44100), Shorts(48000), 0, 1000, 60},
      {Shorts(44100), Shorts(48000), 32, 1000, 60},
      {Shorts(44100), Shorts(48000), 64, 1000, 48},
      {Shorts(44100), Shorts(48000), 96, 1000, 78},
      {Shorts(44100), Shorts(48000), 127, 1000, 83},
      {Shorts(44100), Shorts(48000), 127, 10000, 79},
      {Floats(44100), Floats(48000), 0, 1000, 60},
      {Floats(44100), Floats(48000), 127, 1000, 84},
      {Floats(48000), Floats(44100), 127, 10000, 78},
      {Floats(44100, 1), Shorts(22050, 1), 127, 1000, 80},
      {Shorts(8000, 3, false), Floats(44100, 3), 127, 440, 80},
      {Floats(11025, 2, false), Shorts(96000, 2, false), 127, 100, 70},  // more phases than a filter has
      {Floats(384000), Floats(1000), 0, 50, 60},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.source.sampleRate << " to " << test.destination.sampleRate << ", quality "
                                    << test.quality << ", " << test.hertz << " Hz");
    const auto frames = static_cast<size_t>(std::max(8000.0, test.source.sampleRate / 4));
    const Audio input = MakeAudio(test.source, Sine(frames, test.hertz / test.source.sampleRate, 0.9));
    Converter converter(test.source, test.destination);
    EXPECT_EQ(Set(converter, kConverterProperty_SampleRateQuality, test.quality), 0);
    Samples output = LastChannel(ConvertAll(converter, input, test.destination, [] { return 1000; }));
    output.resize(output.size() - 20);
    output.erase(output.begin(), output.begin() + 20);
    EXPECT_GE(SignalToNoise(output, test.hertz / test.destination.sampleRate), test.leastRatio);
    EXPECT_GE(*std::max_element(output.begin(), output.end()), 0.85);
  }
}

TEST(SampleRate, FallingRatesDropWhatTheNewOneCannotHold) {
  struct Quality {
    UInt32 lowest, highest;
    double kept, tolerance;  // tones are given as parts of half the new rate, levels in dB
    double dropped, most;
  };
  constexpr Quality kQualities[] = {
      {33, 64, 0.8, 1, 1.25, -50}, {65, 96, 0.875, 2, 1.25, -70}, {97, 127, 0.875, 1, 1.125, -70}};
  const auto level = [](const Format& source, const Format& destination, UInt32 quality, double part) {
    Converter converter(source, destination);
    EXPECT_EQ(Set(converter, kConverterProperty_SampleRateQuality, quality), 0);
    const double frequency = part * destination.sampleRate / 2 / source.sampleRate;
    const Audio input = MakeAudio(source, Sine(20000, frequency, 0.5));
    const Samples output = LastChannel(ConvertAll(converter, input, destination, [] { return 1000; }));
    double power = 0;
    for (size_t i = 100; i + 100 < output.size(); ++i) power += output[i] * output[i] / (output.size() - 200);
    return 10 * std::log10(power / 0.125 + 1e-12);
  };
  for (const auto& [from, to] :
       {std::pair{44100, 16000}, {48000, 16000}, {44100, 8000}, {96000, 44100}, {47952, 22255}}) {
    for (const Quality& test : kQualities) {
      for (const UInt32 quality : {test.lowest, test.highest}) {
        SCOPED_TRACE(testing::Message() << from << " to " << to << ", quality " << quality);
        EXPECT_NEAR(level(Shorts(from, 1), Shorts(to, 1), quality, test.kept), 0, test.tolerance);
        EXPECT_NEAR(level(Floats(from, 1), Floats(to, 1), quality, test.kept), 0, test.tolerance);
        EXPECT_LE(level(Shorts(from, 1), Shorts(to, 1), quality, test.dropped), test.most);
        EXPECT_LE(level(Floats(from, 1), Floats(to, 1), quality, test.dropped), test.most);
      }
    }
  }
}

TEST(SampleRate, BlocksMakeNoDifference) {
  std::mt19937 random(1);
  for (const UInt32 quality : {0, 64, 127}) {
    for (const auto& [from, to] : {std::pair{44100, 48000}, {48000, 44100}, {48000, 8000}, {8000, 48000}}) {
      const Format source = Shorts(from);
      const Format destination = Shorts(to, 2, false);
      Samples samples(from / 10);
      for (double& sample : samples) sample = std::uniform_real_distribution<double>(-1, 1)(random);
      const Audio input = MakeAudio(source, samples);

      Converter converter(source, destination);
      Set(converter, kConverterProperty_SampleRateQuality, quality);
      const Audio whole = ConvertAll(converter, input, destination, [] { return 20000; });
      EXPECT_EQ(whole.Frames(), to / 10) << from << " to " << to << ", quality " << quality;
      AudioConverterReset(converter);
      const Audio pieces = ConvertAll(converter, input, destination, [&] { return 1 + random() % 700; });
      EXPECT_TRUE(pieces == whole) << from << " to " << to << ", quality " << quality;
    }
  }
}

TEST(SampleRate, PrimeMethodsSetTheDelay) {
  constexpr UInt32 kFrames = 400;
  constexpr UInt32 kClick = 100;
  constexpr UInt32 kTaps = 8;
  const Format source = Floats(24000, 1);
  const Format destination = Floats(48000, 1);
  Samples click(kFrames);
  click[kClick] = 1;
  const Audio input = MakeAudio(source, click);
  struct Case {
    UInt32 method;
    UInt32 clickAt;
    UInt32 frames;
  };
  for (const Case& test : {Case{kConverterPrimeMethod_Pre, 2 * kClick - kTaps, 2 * (kFrames - kTaps)},
                           {kConverterPrimeMethod_Normal, 2 * kClick, 2 * kFrames},
                           {kConverterPrimeMethod_None, 2 * kClick + kTaps, 2 * (kFrames + kTaps)}}) {
    Converter converter(source, destination);
    Set(converter, kConverterProperty_SampleRateQuality, UInt32{96});
    EXPECT_EQ(Set(converter, kConverterProperty_PrimeMethod, test.method), 0);
    const Samples output = LastChannel(ConvertAll(converter, input, destination, [] { return 64; }));
    EXPECT_EQ(output.size(), test.frames) << test.method;
    EXPECT_EQ(std::max_element(output.begin(), output.end()) - output.begin(), test.clickAt) << test.method;
  }
}

TEST(SampleRate, TellsHowMuchInputAnOutputNeeds) {
  Converter converter(Shorts(44100), Shorts(48000));
  // 147 frames become 160. A filter of 4 taps looks 2 frames ahead.
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_InputSizeForOutputSize, 160 * 4), (147 + 2) * 4u);
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_InputSizeForOutputSize, 160 * 4 - 1), (147 + 2) * 4u);
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_OutputSizeForInputSize, (147 + 2) * 4), 160 * 4u);
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_OutputSizeForInputSize, 2 * 4), 0u);
}

TEST(SampleRate, RatesMustNotLieTooFarApart) {
  struct Case {
    Float64 from, to;
    OSStatus status;
  };
  for (const Case& test : {Case{44100, 10, kConverterError_OutputRateOutOfRange},
                           {10, 44100, kConverterError_InputRateOutOfRange},
                           {0.5, 0.25, kConverterError_FormatNotSupported},
                           {1000, 44100, 0}}) {
    const Format source = Shorts(test.from);
    const Format destination = Shorts(test.to);
    AudioConverterRef converter = nullptr;
    EXPECT_EQ(AudioConverterNew(&source, &destination, &converter), test.status) << test.from << " to " << test.to;
    if (converter) AudioConverterDispose(converter);
  }
}

TEST(SampleRate, SettingsAreKeptAndChecked) {
  Converter converter(Shorts(44100), Shorts(48000));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_SampleRateQuality), 64u);
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_PrimeMethod), UInt32{kConverterPrimeMethod_Normal});
  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateQuality, UInt32{128}), kParameterError);
  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateInitialPhase, 1.0), kParameterError);
  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateInitialPhase, std::nan("")), kParameterError);
  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateInitialPhase, 0.5f), kConverterError_BadPropertySize);

  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateQuality, UInt32{100}), 0);
  EXPECT_EQ(Set(converter, kConverterProperty_SampleRateInitialPhase, 0.5), 0);
  EXPECT_EQ(Set(converter, kConverterProperty_Downmix, UInt32{1}), 0);  // builds the steps anew
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_SampleRateQuality), 100u);
  EXPECT_EQ(Get<Float64>(converter, kConverterProperty_SampleRateInitialPhase), 0.5);
}

TEST(SampleRate, SettingsTravelAsDictionaries) {
  Converter without(Shorts(44100), Floats(44100));
  EXPECT_EQ(Get<QLArrayRef>(without, kConverterProperty_Settings, reinterpret_cast<QLArrayRef>(&without)), nullptr);

  Converter converter(Shorts(44100), Shorts(48000));
  Set(converter, kConverterProperty_SampleRateQuality, UInt32{100});
  const QLRef settings = QLRef::Adopt(Get<QLArrayRef>(converter, kConverterProperty_Settings));
  ASSERT_EQ(QLArrayGetCount(settings), 1u);
  const HvDictionary step(QLAs<QLDictionaryRef>(QLArrayGetValueAtIndex(settings, 0)));
  HvQLArray parameters(nullptr, false, false);
  ASSERT_TRUE(step.GetHvQLArray("parameters", parameters));
  ASSERT_EQ(parameters.Size(), 2u);
  HvQLDictionary quality(nullptr, false, false);
  ASSERT_TRUE(parameters.GetHvQLDictionary(0, quality));
  UInt32 choice;
  EXPECT_TRUE(quality.GetUInt32("current value", choice));
  EXPECT_EQ(choice, 3u);

  // A choice stands for the quality in its middle.
  Converter other(Shorts(44100), Shorts(48000));
  EXPECT_EQ(Set(other, kConverterProperty_Settings, settings.Get()), 0);
  EXPECT_EQ(Get<UInt32>(other, kConverterProperty_SampleRateQuality), 96u);
}

}  // namespace
