#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <thread>

#include "support/RealTime.h"
#include "support/Sine.h"
#include "support/Units.h"
#include "units/framework/HvComponent.h"
#include "units/io/AUGenericOutput.h"
#include "units/io/AUIOHelper.h"

using testing::Each;
using testing::ElementsAre;

namespace {

using Format = HvStreamBasicDescription;

Unit OpenSystemUnit(OSType type, OSType subtype) {
  return Unit(HvComponent(type, subtype, kComponentManufacturer_Quorvel).Component());
}
Unit OpenConverterUnit() { return OpenSystemUnit(kComponentType_FormatConverterUnit, kUnitSubtype_FormatConverter); }

Format Float(UInt32 channels, bool interleaved = false, Float64 rate = 44100) {
  return {rate, Format::kFloat32, channels, interleaved};
}

OSStatus SetFormats(const Unit& unit, const Format& input, const Format& output) {
  const OSStatus status = unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, input, kUnitScope_Input);
  return status ? status : unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, output, kUnitScope_Output);
}

OSStatus SetSource(const Unit& unit, AURenderCallback procedure) {
  return unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{procedure, nullptr}, kUnitScope_Input);
}

/// Gives every channel a value of its own: 1, 2 and so on.
OSStatus Numbers(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  UInt32 first = 1;
  for (AudioBuffer& buffer : Buffers(*data)) {
    for (UInt32 i = 0; i < frames * buffer.numberChannels; ++i) {
      static_cast<Float32*>(buffer.data)[i] = first + i % buffer.numberChannels;
    }
    first += buffer.numberChannels;
  }
  return 0;
}

/// 441 Hz at 44100.
OSStatus Sine(void*, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    for (UInt32 i = 0; i < frames; ++i) {
      static_cast<Float32*>(buffer.data)[i] = 0.5 * std::sin(2 * std::numbers::pi * 0.01 * (time->sampleTime + i));
    }
  }
  return 0;
}

OSStatus Silence(void*, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  FillWithSilence(*data);
  *flags |= kRenderAction_OutputIsSilence;
  return 0;
}

OSStatus RenderAt(AudioUnit unit, Float64 time, UInt32 frames, AudioBufferList& data, UInt32* flags = nullptr,
                  UInt32 bus = 0) {
  const AudioTimeStamp stamp = SampleTime(time);
  const RealTime realTime;
  return AudioUnitRender(unit, flags, &stamp, bus, frames, &data);
}

TEST(ConverterUnit, TakesTheShortestWay) {
  const struct {
    const char* name;
    Format input, output;
    std::vector<SInt32> map;
    bool hasConverter;
    std::vector<Float32> frame;  // one value a channel
  } cases[] = {
      {"same format", Float(2), Float(2), {}, false, {1, 2}},
      {"swapped channels", Float(2), Float(2), {1, 0}, false, {2, 1}},
      {"map with a gap", Float(3), Float(3), {2, -1, 0}, false, {3, 0, 1}},
      {"short map", Float(2), Float(2), {1}, false, {2, 0}},
      {"map beyond the input", Float(2), Float(2), {7, 0}, false, {0, 1}},
      {"more outputs than inputs", Float(1), Float(2), {}, false, {1, 0}},
      {"one channel twice", Float(2), Float(2), {1, 1}, true, {2, 2}},
      {"interleaved, swapped", Float(2, true), Float(2, true), {1, 0}, true, {2, 1}},
      {"interleaved to not", Float(2, true), Float(2), {}, true, {1, 2}},
      {"converted and mapped beyond the input", Float(2, true), Float(2), {1, 5}, true, {2, 0}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const Unit unit = OpenConverterUnit();
    ASSERT_EQ(SetFormats(unit, test.input, test.output), 0);
    ASSERT_EQ(SetSource(unit, Numbers), 0);
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    if (!test.map.empty()) {
      ASSERT_EQ(AudioUnitSetProperty(unit, kUnitProperty_ChannelMap, kUnitScope_Output, 0, test.map.data(),
                                     test.map.size() * sizeof(SInt32)),
                0);
    }
    // Once with the caller's buffers, once with the unit's.
    for (const bool hasBuffers : {true, false}) {
      constexpr UInt32 kFrames = 8;
      Float32 memory[3 * kFrames];
      std::fill(std::begin(memory), std::end(memory), 99);
      BufferListStorage list(test.output);
      for (UInt32 i = 0; i < test.output.NumberBuffers(); ++i) {
        list[i].dataByteSize = kFrames * test.output.bytesPerFrame;
        list[i].data = hasBuffers ? memory + i * kFrames : nullptr;
      }
      ASSERT_EQ(RenderAt(unit, hasBuffers ? 0 : kFrames, kFrames, list.List()), 0);
      for (UInt32 channel = 0; channel < test.frame.size(); ++channel) {
        const bool isInterleaved = test.output.IsInterleaved();
        const auto* samples = static_cast<const Float32*>(list[isInterleaved ? 0 : channel].data);
        EXPECT_EQ(samples[isInterleaved ? 2 * 5 + channel : 5], test.frame[channel]) << "channel " << channel;
      }
    }
    QLDataRef description = nullptr;
    UInt32 size = sizeof description;
    EXPECT_EQ(AudioUnitGetProperty(unit, FourCC("$acd"), kUnitScope_Global, 0, &description, &size),
              test.hasConverter ? 0 : -1);
    if (description) QLRelease(description);
  }
}

TEST(ConverterUnit, ChangesTheSampleRate) {
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(1), Float(1, false, 22050)), 0);
  ASSERT_EQ(SetSource(unit, Sine), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  // Twice as many frames come in as go out.
  EXPECT_GE(unit.Get<UInt32>(kUnitProperty_MaximumFramesPerSlice), 2 * 1156);

  std::vector<Float32> sound;
  for (int i = 0; i < 20; ++i) {
    ChannelSamples samples(1, 256);
    ASSERT_EQ(RenderAt(unit, i * 256, 256, samples.Prepare()), 0);
    sound.insert(sound.end(), samples[0].begin(), samples[0].end());
  }
  // A sine keeps to its recurrence, wherever the slices end.
  const Float64 step = 2 * std::cos(2 * std::numbers::pi * 0.02);
  for (size_t i = 1000; i + 2 < sound.size(); ++i) ASSERT_NEAR(sound[i + 2], step * sound[i + 1] - sound[i], 2e-3) << i;
  EXPECT_NEAR(*std::max_element(sound.begin(), sound.end()), 0.5, 0.01);

  // The filter's tail is no silence yet.
  ASSERT_EQ(SetSource(unit, Silence), 0);
  std::vector<bool> silent;
  for (int i = 20; i < 23; ++i) {
    ChannelSamples samples(1, 20);
    UInt32 flags = 0;
    ASSERT_EQ(RenderAt(unit, i * 256, 20, samples.Prepare(), &flags), 0);
    silent.push_back(flags & kRenderAction_OutputIsSilence);
  }
  EXPECT_THAT(silent, ElementsAre(false, false, true));
}

TEST(ConverterUnit, KeepsATonePureAtAnotherSampleRate) {
  constexpr double kFrequency = 3000;
  constexpr AURenderCallback tone = [](void*, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames,
                                       AudioBufferList* data) {
    const auto sine = ::Sine(frames + static_cast<size_t>(time->sampleTime), kFrequency / 16000, 0.5);
    std::copy(sine.end() - frames, sine.end(), static_cast<Float32*>(data->buffers[0].data));
    return OSStatus{0};
  };
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(1, false, 16000), Float(1)), 0);
  ASSERT_EQ(SetSource(unit, tone), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::vector<double> heard;
  for (int i = 0; i < 20; ++i) {
    ChannelSamples samples(1, 512);
    const AudioTimeStamp time = SampleTime(i * 512);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 512, &samples.Prepare()), 0);
    if (i > 1) heard.insert(heard.end(), samples[0].begin(), samples[0].end());
  }
  EXPECT_GT(SignalToNoise(heard, kFrequency / 44100), 80);
}

void Count(void* count, AudioUnit, UInt32, UInt32, UInt32) { ++*static_cast<int*>(count); }

TEST(ConverterUnit, KeepsItsSettings) {
  const Unit unit = OpenConverterUnit();
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_RenderQuality), kSampleRateQuality_Highest);  // which a saved state keeps
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_RateConverterComplexity), FourCC("norm"));
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, 1, kUnitScope_Input), kUnitError_InvalidScope);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_StartInputTimeAtZero, 5), 0);
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_StartInputTimeAtZero), 1);

  const auto mapSize = [&] {
    UInt32 size = 0;
    const OSStatus status =
        AudioUnitGetPropertyInfo(unit, kUnitProperty_ChannelMap, kUnitScope_Output, 0, &size, nullptr);
    return status ? status : static_cast<OSStatus>(size);
  };
  int changes = 0;
  ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_ChannelMap, Count, &changes), 0);
  EXPECT_EQ(mapSize(), kUnitError_PropertyNotInUse);
  const SInt32 map[] = {1, 0};
  ASSERT_EQ(unit.Set(kUnitProperty_ChannelMap, map, kUnitScope_Output), 0);
  EXPECT_EQ(mapSize(), 8);
  EXPECT_EQ(unit.Set(kUnitProperty_ChannelMap, map, kUnitScope_Output, 1), kUnitError_InvalidElement);
  ASSERT_EQ(AudioUnitSetProperty(unit, kUnitProperty_ChannelMap, kUnitScope_Output, 0, nullptr, 0), 0);
  EXPECT_EQ(mapSize(), kUnitError_PropertyNotInUse);
  EXPECT_EQ(changes, 2);

  Format packets = Float(2);
  packets.framesPerPacket = 1024;
  EXPECT_EQ(SetFormats(unit, packets, Float(2)), kUnitError_FormatNotSupported);
}

TEST(ConverterUnit, ABusWithoutAConversionDoesNotRender) {
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(2), Float(2)), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ChannelSamples samples(2, 8);
  EXPECT_EQ(RenderAt(unit, 0, 8, samples.Prepare()), kUnitError_NoConnection);
  ASSERT_EQ(SetSource(unit, Numbers), 0);
  Format unknown = Float(2);
  unknown.formatID = FourCC("none");
  EXPECT_NE(SetFormats(unit, unknown, Float(2)), 0);
  EXPECT_EQ(RenderAt(unit, 8, 8, samples.Prepare()), kUnitError_NoConnection);
  ASSERT_EQ(SetFormats(unit, Float(2), Float(2)), 0);
  EXPECT_EQ(RenderAt(unit, 16, 8, samples.Prepare()), 0);
}

TEST(ConverterUnit, ASourceMayChangeItsFormat) {
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(1), Float(1, false, 22050)), 0);
  constexpr AURenderCallback change = [](void* client, UInt32* flags, const AudioTimeStamp* time, UInt32 bus,
                                         UInt32 frames, AudioBufferList* data) -> OSStatus {
    const Float64 rate = static_cast<SInt64>(time->sampleTime) % 2 ? 48000 : 32000;
    EXPECT_EQ(static_cast<const Unit*>(client)->Set(kUnitProperty_SampleRate, rate, kUnitScope_Input), 0);
    return Numbers(nullptr, flags, time, bus, frames, data);
  };
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{change, const_cast<Unit*>(&unit)},
                     kUnitScope_Input),
            0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ChannelSamples samples(1, 64);
  const AudioTimeStamp time = SampleTime(0);
  AudioUnitRender(unit, nullptr, &time, 0, 64, &samples.Prepare());
  ASSERT_EQ(SetSource(unit, Numbers), 0);
  EXPECT_EQ(RenderAt(unit, 64, 64, samples.Prepare()), 0);
}

/// The source may be set up last, and a former one may have gone by then.
TEST(ConverterUnit, AsksAUnitForNoMoreThanThatGivesAtOnce) {
  const Unit source = OpenConverterUnit(), unit = OpenConverterUnit();
  std::optional<const Unit> former = OpenConverterUnit();
  for (const Unit* one : {&source, &*former}) ASSERT_EQ(SetFormats(*one, Float(1), Float(1)), 0);
  ASSERT_EQ(SetSource(source, Sine), 0);
  ASSERT_EQ(SetFormats(unit, Float(1), Float(1, false, 16000)), 0);
  const auto connect = [&](AudioUnit from) {
    return unit.Set(kUnitProperty_Connection, AudioUnitConnection{from, 0, 0}, kUnitScope_Input);
  };
  ASSERT_EQ(connect(*former), 0);
  former.reset();
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ASSERT_EQ(connect(source), 0);
  ASSERT_EQ(source.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 500), 0);
  ASSERT_EQ(AudioUnitInitialize(source), 0);
  constexpr UInt32 kFrames = 1024;  // 2822 of the source's
  ChannelSamples samples(1, kFrames);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(RenderAt(unit, i * kFrames, kFrames, samples.Prepare()), 0);
}

TEST(ConverterUnit, CannotFeedItself) {
  const Unit units[] = {OpenConverterUnit(), OpenConverterUnit()};
  for (const Unit& unit : units) ASSERT_EQ(SetFormats(unit, Float(1), Float(1)), 0);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(units[i].Set(kUnitProperty_Connection, AudioUnitConnection{units[1 - i], 0, 0}, kUnitScope_Input), 0);
    ASSERT_EQ(AudioUnitInitialize(units[i]), 0);
  }
  ChannelSamples samples(1, 8);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(RenderAt(units[0], i, 8, samples.Prepare()), kUnitError_NoConnection);
}

TEST(GenericOutput, TellsWhetherItRuns) {
  static std::vector<UInt32> sStates;
  sStates.clear();
  {
    const Unit unit = OpenSystemUnit(kComponentType_OutputUnit, kUnitSubtype_GenericOutput);
    const AudioUnitPropertyListener note = [](void*, AudioUnit output, UInt32 id, UInt32, UInt32) {
      UInt32 isRunning, size = sizeof isRunning;
      ASSERT_EQ(AudioUnitGetProperty(output, id, kUnitScope_Global, 0, &isRunning, &size), 0);
      sStates.push_back(isRunning);
    };
    ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_IsRunning, note, nullptr), 0);
    ASSERT_EQ(AudioOutputUnitStop(unit), 0);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(AudioOutputUnitStart(unit), 0);
    EXPECT_THAT(sStates, ElementsAre(1));
    ASSERT_EQ(AudioOutputUnitStop(unit), 0);
    ASSERT_EQ(AudioOutputUnitStart(unit), 0);
  }
  EXPECT_THAT(sStates, ElementsAre(1, 0, 1, 0));
}

/// An output unit that also records, on bus 1.
class Recorder : public AUGenericOutput {
 public:
  explicit Recorder(AudioComponentInstance instance) : AUGenericOutput(instance, 2, 2) { sLast = this; }

  void Initialize() override {
    AUGenericOutput::Initialize();
    helper.Initialize();
  }
  OSStatus RenderBus(UInt32& flags, const AudioTimeStamp& time, UInt32 bus, UInt32 frames) override {
    return bus == 1 && helper.NeedsRateConversion() ? helper.RenderBus(frames)
                                                    : AUGenericOutput::RenderBus(flags, time, bus, frames);
  }

  AUIOHelper helper{*this};
  static inline Recorder* sLast;
};

/// What an application gets of each captured slice.
struct Heard {
  AudioUnit unit;
  Float64 time = -1;
  UInt32 frames = 0;
  std::vector<Float32> sound{};

  static OSStatus Take(void* self, UInt32*, const AudioTimeStamp* time, UInt32 bus, UInt32 frames, AudioBufferList*) {
    auto& heard = *static_cast<Heard*>(self);
    ChannelSamples samples(1, frames);
    EXPECT_EQ(AudioUnitRender(heard.unit, nullptr, time, bus, frames, &samples.Prepare()), 0);
    heard.time = time->sampleTime;
    heard.frames = frames;
    heard.sound.insert(heard.sound.end(), samples[0].begin(), samples[0].end());
    return 0;
  }
};

TEST(IOHelper, PresentsWhatWasCaptured) {
  for (const Float64 rate : {44100., 22050.}) {
    const Unit unit = OpenUnit<Recorder, AUOutputLookup>();
    Recorder& recorder = *Recorder::sLast;
    const auto setFormat = [&](UInt32 scope, Float64 sampleRate) {
      return unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, Float(1, false, sampleRate), scope, 1);
    };
    ASSERT_EQ(setFormat(kUnitScope_Input, 44100), 0);
    ASSERT_EQ(setFormat(kUnitScope_Output, rate), 0);
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    Heard heard{unit};
    recorder.helper.SetInputAvailableCallback({Heard::Take, &heard});

    constexpr UInt32 kFrames = 256, kSlices = 20;
    ChannelSamples captured(1, kFrames);
    for (UInt32 i = 0; i < kSlices; ++i) {
      const AudioTimeStamp time = SampleTime(1000 + i * kFrames);
      AudioBufferList& list = captured.Prepare();
      Sine(nullptr, nullptr, &time, 0, kFrames, &list);
      recorder.helper.NotifyInputAvailable(time, kFrames, list);
    }
    const Float64 turn = 2 * std::numbers::pi * 0.01 * 44100 / rate;
    ASSERT_NEAR(heard.sound.size(), kSlices * kFrames * rate / 44100, 40);
    for (size_t i = 1000; i + 2 < heard.sound.size(); ++i) {
      ASSERT_NEAR(heard.sound[i + 2], 2 * std::cos(turn) * heard.sound[i + 1] - heard.sound[i], 2e-3) << i;
    }
    if (rate == 44100) {
      EXPECT_EQ(heard.time, 1000 + (kSlices - 1) * kFrames);
      EXPECT_EQ(heard.frames, kFrames);
      EXPECT_EQ(RenderAt(unit, 0, 2 * kFrames, ChannelSamples(1, 2 * kFrames).Prepare(), nullptr, 1),
                kUnitError_CannotDoInCurrentContext);
    } else {
      EXPECT_EQ(heard.time + heard.frames, 1000 + heard.sound.size());
    }
  }
}

/// An application that plays what it records, at a sample rate of its own.
TEST(IOHelper, OutputFetchesInputWithoutAGap) {
  constexpr UInt32 kFrames = 512;
  constexpr struct {
    Float64 device, application;
  } kRates[] = {{44100, 48000}, {44100, 96000}, {48000, 44100}, {192000, 8000}, {8000, 192000}};
  for (const auto& [device, application] : kRates) {
    const Unit unit = OpenUnit<Recorder, AUOutputLookup>();
    const auto setFormat = [&](UInt32 scope, UInt32 bus, Float64 rate) {
      ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, Float(1, false, rate), scope, bus),
                0);
    };
    setFormat(kUnitScope_Input, 1, device);
    setFormat(kUnitScope_Output, 1, application);
    setFormat(kUnitScope_Input, 0, application);
    setFormat(kUnitScope_Output, 0, device);
    const AURenderCallback fetch = [](void* self, UInt32* flags, const AudioTimeStamp* time, UInt32, UInt32 frames,
                                      AudioBufferList* data) {
      return AudioUnitRender(static_cast<AudioUnit>(self), flags, time, 1, frames, data);
    };
    const AURenderCallbackRecord callback{fetch, static_cast<AudioUnit>(unit)};
    ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, callback, kUnitScope_Input, 0), 0);
    const UInt32 mostFrames = 2 * kFrames * 192 / 8;
    ASSERT_EQ(unit.Set(kUnitProperty_MaximumFramesPerSlice, mostFrames), 0);
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    Heard heard{unit};
    Recorder::sLast->helper.SetInputAvailableCallback({Heard::Take, &heard});

    UInt32 cycle = 0;
    std::vector<Float32> played;
    const auto run = [&](bool isHeard, AURenderCallback source) {
      const AudioTimeStamp time = SampleTime(cycle++ * kFrames);
      ChannelSamples captured(1, kFrames), output(1, kFrames);
      AudioBufferList& list = captured.Prepare();
      source(nullptr, nullptr, &time, 0, kFrames, &list);
      Recorder::sLast->helper.NotifyInputAvailable(time, kFrames, list);
      if (!isHeard) return;
      ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, kFrames, &output.Prepare()), 0);
      played.insert(played.end(), output[0].begin(), output[0].end());
    };
    const auto expectSine = [&](const std::vector<Float32>& sound, size_t start, Float64 rate) {
      const Float64 turn = 2 * std::numbers::pi * 0.01 * device / rate;
      ASSERT_GT(sound.size(), start + 100);
      for (size_t i = start; i + 2 < sound.size(); ++i) {
        ASSERT_NEAR(sound[i + 2], 2 * std::cos(turn) * sound[i + 1] - sound[i], 1e-2)
            << device << " " << application << " " << i << " of " << sound.size();
      }
    };
    while (cycle < 60) run(true, Sine);
    expectSine(played, 3 * kFrames, device);
    expectSine(heard.sound, heard.sound.size() / 20, application);

    // A pause leaves no delay behind.
    const AURenderCallback click = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                                      AudioBufferList* data) {
      std::fill_n(static_cast<Float32*>(data->buffers[0].data), frames, 1.0f);
      return OSStatus{0};
    };
    const AURenderCallback silence = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                                        AudioBufferList* data) {
      std::fill_n(static_cast<Float32*>(data->buffers[0].data), frames, 0.0f);
      return OSStatus{0};
    };
    while (cycle < 70) run(false, silence);
    played.clear();
    run(true, click);
    run(true, silence);
    EXPECT_GT(*std::ranges::max_element(played), 0.5) << device << " " << application;
  }
}

TEST(ConverterUnitThreads, FormatsChangeWhileItRenders) {
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(2), Float(2)), 0);
  ASSERT_EQ(SetSource(unit, Numbers), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::atomic<bool> isDone{false};
  std::thread changes([&] {
    for (int i = 0; i < 300; ++i) {
      EXPECT_EQ(unit.Set(kUnitProperty_SampleRate, i % 2 ? 44100. : 32000., kUnitScope_Input), 0);
      EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, i % 128), 0);
      unit.Get<Float64>(kUnitProperty_Latency);
    }
    isDone = true;
  });
  ChannelSamples samples(2, 64);
  for (int i = 0; !isDone; ++i) {
    const AudioTimeStamp time = SampleTime(i * 64);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 64, &samples.Prepare()), 0);
  }
  changes.join();
}

TEST(ConverterUnitThreads, CallsComeOneAfterAnother) {
  const Unit unit = OpenConverterUnit();
  ASSERT_EQ(SetFormats(unit, Float(2), Float(2)), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const auto change = [&] {
    for (SInt32 i = 0; i < 100; ++i) {
      const std::vector<SInt32> map(2 + i % 64, i % 2);
      ASSERT_EQ(AudioUnitSetProperty(unit, kUnitProperty_ChannelMap, kUnitScope_Output, 0, map.data(),
                                     map.size() * sizeof(SInt32)),
                0);
      SInt32 first[2];
      UInt32 size = sizeof first;
      ASSERT_EQ(AudioUnitGetProperty(unit, kUnitProperty_ChannelMap, kUnitScope_Output, 0, first, &size), 0);
      ASSERT_EQ(first[0], first[1]);
      ASSERT_EQ(SetFormats(unit, Float(2, false, i % 2 ? 48000 : 44100), Float(1 + i % 2)), 0);
    }
  };
  std::thread other(change);
  change();
  other.join();
}

}  // namespace
