#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "support/RealTime.h"
#include "support/Units.h"
#include "units/framework/AUEffectBase.h"

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

/// A complete effect: first-order low pass.
class LowPass : public AUEffectBase {
 public:
  enum { kCutoff };
  static constexpr AUParameterRow kParameters[] = {
      {kCutoff, "cutoff frequency", kParameterUnit_Hertz, 10, AUParameterMaximum::OfSampleRate(0.5), 1000}};

  explicit LowPass(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseParameters(kParameters);
  }

 private:
  struct Kernel : AUKernelBase {
    using AUKernelBase::AUKernelBase;
    void Reset() override { mLast = 0; }
    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 stride, bool& silence) override {
      if (ParametersChanged()) mPart = 1 - std::exp(-2 * std::numbers::pi * GetParameter(kCutoff) / GetSampleRate());
      for (UInt32 i = 0; i < frames * stride; i += stride) destination[i] = mLast += mPart * (source[i] - mLast);
      silence = silence && mLast == 0;
    }
    Float32 mPart = 0, mLast = 0;
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

/// Writes the parameter's value over the samples, so that its course shows.
class Tracer : public AUEffectBase {
 public:
  static constexpr AUParameterRow kParameters[] = {{0, "value", kParameterUnit_Generic, 0, 1000, 0}};
  explicit Tracer(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseParameters(kParameters);
  }
  Float64 GetTailTime() override { return 0.02; }
  Float64 GetLatency() override { return 0.01; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kAny[] = {{-1, -2}};
    return kAny;
  }

 private:
  struct Kernel : AUKernelBase {
    using AUKernelBase::AUKernelBase;
    void Process(const Float32*, Float32* destination, UInt32 frames, UInt32, bool&) override {
      std::fill_n(destination, frames, GetParameter(0));
    }
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

/// Cuts off what is too loud, with one kernel for mono and stereo, interleaved or not.
class Clipper : public AUEffectBase {
 public:
  enum : UInt32 { kLevel = SONORIX_4CC("levl") };
  static constexpr AUParameterRow kParameters[] = {{kLevel, "clip level", kParameterUnit_LinearGain, 0, 1, 0.5}};

  explicit Clipper(AudioComponentInstance instance) : AUEffectBase(instance) {
    UseFormat({44100, HvStreamBasicDescription::kFloat32, 2, true});
    UseParameters(kParameters);
    UseOnlyOneKernel();
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    return SamplesOf(format) == HvStreamBasicDescription::kFloat32 && format.channelsPerFrame <= 2;
  }

 private:
  struct Kernel : AUKernelBase {
    using AUKernelBase::AUKernelBase;
    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 channels, bool&) override {
      const Float32 level = mUnit.ShouldBypassEffect() ? INFINITY : GetParameter(kLevel);
      for (UInt32 i = 0; i < frames * channels; ++i) destination[i] = std::clamp(source[i], -level, level);
    }
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

/// A source that counts its frames from 1.
OSStatus Ramp(void*, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    for (UInt32 i = 0; i < frames; ++i) static_cast<Float32*>(buffer.data)[i] = time->sampleTime + i + 1;
  }
  return 0;
}

OSStatus Silence(void*, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  FillWithSilence(*data);
  *flags |= kRenderAction_OutputIsSilence;
  return 0;
}

template <class Class>
Unit OpenEffect(AURenderCallback source) {
  Unit unit = OpenUnit<Class, AUBaseProcessLookup>();
  EXPECT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{source, nullptr}, kUnitScope_Input), 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}

OSStatus RenderAt(AudioUnit unit, Float64 time, UInt32 frames, AudioBufferList& data, UInt32* flags = nullptr) {
  const AudioTimeStamp stamp = SampleTime(time);
  return AudioUnitRender(unit, flags, &stamp, 0, frames, &data);
}

TEST(Effect, FiltersEveryChannelAndDescribesItsParameter) {
  const Unit unit = OpenEffect<LowPass>(Ramp);
  ChannelSamples output(2, 64);
  {
    RealTime realTime;
    ASSERT_EQ(RenderAt(unit, 0, 64, output.Prepare()), 0);
  }
  const Float32 part = 1 - std::exp(-2 * std::numbers::pi * 1000 / 44100);
  EXPECT_NEAR(output[0][0], part, 1e-6);
  EXPECT_NEAR(output[1][1], part + part * (2 - part), 1e-6);

  const auto info = unit.Get<AudioUnitParameterInfo>(kUnitProperty_ParameterInfo, kUnitScope_Global, LowPass::kCutoff);
  EXPECT_STREQ(info.name, "cutoff frequency");
  EXPECT_EQ(info.maximum, 22050);
  EXPECT_EQ(info.flags, 0xC8000000);
  EXPECT_EQ(AudioUnitSetParameter(unit, 1, kUnitScope_Global, 0, 1, 0), kUnitError_InvalidParameter);
}

/// A source may lend memory of its own, and give less than it was asked for.
TEST(Effect, FramesThatTheSourceLeavesOutAreSilent) {
  const auto lendTwo = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
    static const std::vector<Float32> sound = {0.25, -0.25};
    for (AudioBuffer& buffer : Buffers(*data)) buffer = {1, 8, const_cast<Float32*>(sound.data())};
    return OSStatus{0};
  };
  const Unit unit = OpenEffect<LowPass>(Ramp);
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
  ChannelSamples output(2, 4);
  ASSERT_EQ(RenderAt(unit, 0, 4, output.Prepare()), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{lendTwo, nullptr}, kUnitScope_Input), 0);
  ASSERT_EQ(RenderAt(unit, 4, 4, output.Prepare()), 0);
  EXPECT_THAT(output[0], ElementsAre(0.25, -0.25, 0, 0));
  EXPECT_THAT(output[1], ElementsAre(0.25, -0.25, 0, 0));
}

TEST(Effect, BypassPassesTheInputAndForgetsTheFiltersPast) {
  const Unit unit = OpenEffect<LowPass>(Ramp);
  for (const UInt32 inPlace : {0, 1}) {
    ASSERT_EQ(unit.Set(kUnitProperty_InPlaceProcessing, inPlace), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
    ChannelSamples output(2, 4);
    ASSERT_EQ(RenderAt(unit, 8, 4, output.Prepare()), 0);
    EXPECT_THAT(output[1], ElementsAre(9, 10, 11, 12));

    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 0), 0);
    ASSERT_EQ(RenderAt(unit, 0, 4, output.Prepare()), 0);
    const Float32 first = output[0][0];
    ASSERT_EQ(RenderAt(unit, 4, 4, output.Prepare()), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 0), 0);
    ASSERT_EQ(RenderAt(unit, 0, 4, output.Prepare()), 0);
    EXPECT_EQ(output[0][0], first);
  }
  const UInt16 tooSmall = 1;
  EXPECT_EQ(AudioUnitSetProperty(unit, kUnitProperty_InPlaceProcessing, 0, 0, &tooSmall, sizeof tooSmall),
            kUnitError_InvalidPropertyValue);
}

TEST(Effect, ScheduledParametersSplitTheRender) {
  const Unit unit = OpenEffect<Tracer>(Ramp);
  AudioUnitParameterEvent events[2] = {{0, 0, 0, kParameterEvent_Ramped, {}}, {0, 0, 0, kParameterEvent_Ramped, {}}};
  events[0].eventValues.ramp = {.startBufferOffset = 4, .durationInFrames = 4, .startValue = 100, .endValue = 200};
  events[1].eventValues.ramp = {.startBufferOffset = 6, .durationInFrames = 1, .startValue = 7, .endValue = 8};
  ASSERT_EQ(AudioUnitSetParameter(unit, 0, 0, 0, 1, 0), 0);
  ASSERT_EQ(AudioUnitScheduleParameters(unit, events, 2), 0);
  ChannelSamples output(2, 10);
  ASSERT_EQ(RenderAt(unit, 0, 10, output.Prepare()), 0);
  EXPECT_THAT(output[1], ElementsAre(1, 1, 1, 1, 100, 100, 7, 8, 8, 8));

  // The ramp holds where it ended, and its events are used up.
  AudioUnitParameterEvent change{0, 0, 0, kParameterEvent_Immediate, {}};
  change.eventValues.immediate = {.bufferOffset = 6, .value = 5};
  ASSERT_EQ(AudioUnitScheduleParameters(unit, &change, 1), 0);
  change.eventValues.immediate = {.bufferOffset = 13, .value = 6};  // in the render after that
  ASSERT_EQ(AudioUnitScheduleParameters(unit, &change, 1), 0);
  AudioUnitUninitialize(unit);
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 10), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  change.parameterID = 77;
  EXPECT_EQ(AudioUnitScheduleParameters(unit, &change, 1), kUnitError_InvalidParameter);
  ASSERT_EQ(RenderAt(unit, 10, 10, output.Prepare()), 0);
  EXPECT_THAT(output[0], ElementsAre(8, 8, 8, 8, 8, 8, 5, 5, 5, 5));
  ASSERT_EQ(RenderAt(unit, 20, 10, output.Prepare()), 0);
  EXPECT_THAT(output[0], ElementsAre(5, 5, 5, 6, 6, 6, 6, 6, 6, 6));
  change = {0, 0, 0, kParameterEvent_Immediate, {}};
  change.eventValues.immediate = {.bufferOffset = 1'000'000, .value = 8};  // in no render: counts at once
  ASSERT_EQ(AudioUnitScheduleParameters(unit, &change, 1), 0);

  // A ramp that cannot be done fails one render, not all that follow.
  events[0].parameterID = 77;
  ASSERT_EQ(AudioUnitScheduleParameters(unit, events, 1), 0);
  EXPECT_EQ(RenderAt(unit, 30, 10, output.Prepare()), kUnitError_InvalidParameter);
  EXPECT_EQ(RenderAt(unit, 40, 10, output.Prepare()), 0);
  EXPECT_THAT(output[0], Each(8));
}

TEST(Effect, ProcessingUsesUpScheduledParameters) {
  const Unit unit = OpenEffect<Tracer>(Ramp);
  AudioUnitParameterEvent event{0, 0, 0, kParameterEvent_Ramped, {}};
  event.eventValues.ramp = {.startBufferOffset = 0, .durationInFrames = 20, .startValue = 100, .endValue = 200};
  ChannelSamples samples(2, 10);
  AudioBufferList& data = samples.Prepare();
  AudioTimeStamp time = SampleTime(0);
  {
    const RealTime realTime;
    for (int i = 0; i < 200; ++i) ASSERT_EQ(AudioUnitScheduleParameters(unit, &event, 1), 0);
    ASSERT_EQ(AudioUnitProcess(unit, nullptr, &time, 10, &data), 0);
  }
  EXPECT_THAT(samples[1], Each(150));
  ASSERT_EQ(RenderAt(unit, 10, 10, samples.Prepare()), 0);
  EXPECT_THAT(samples[1], Each(150));
}

TEST(Effect, SilenceIsReportedAfterLatencyAndTail) {
  const Unit unit = OpenEffect<Tracer>(Silence);
  ChannelSamples output(2, 512);
  std::vector<bool> silent;
  for (int i = 0; i < 5; ++i) {
    UInt32 flags = 0;
    ASSERT_EQ(RenderAt(unit, i * 512, 512, output.Prepare(), &flags), 0);
    silent.push_back(flags & kRenderAction_OutputIsSilence);
  }
  EXPECT_THAT(silent, ElementsAre(false, false, false, true, true));
}

/// What a caller's flags say of silence is the last render's answer, or what AudioUnitProcess is told of its input.
TEST(Effect, OldSilenceIsNoSilentInput) {
  const Unit unit = OpenEffect<Tracer>(Ramp);
  ChannelSamples samples(2, 512);
  UInt32 flags = 0;
  for (int i = 0; i < 5; ++i) {
    flags |= kRenderAction_OutputIsSilence;
    ASSERT_EQ(RenderAt(unit, i * 512, 512, samples.Prepare(), &flags), 0);
    EXPECT_EQ(flags, 0u) << i;
  }
  for (int i = 5; i < 10; ++i) {
    flags = kRenderAction_OutputIsSilence;
    const AudioTimeStamp time = SampleTime(i * 512);
    ASSERT_EQ(AudioUnitProcess(unit, &flags, &time, 512, &samples.Prepare()), 0);
  }
  EXPECT_EQ(flags, kRenderAction_OutputIsSilence);
}

TEST(Effect, OutputsWithoutAnInputAreSilent) {
  const Unit unit = OpenUnit<Tracer, AUBaseProcessLookup>();
  auto format = unit.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Input);
  format.channelsPerFrame = 1;
  ASSERT_EQ(unit.Set(kUnitProperty_StreamFormat, format, kUnitScope_Input), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Ramp, nullptr}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ASSERT_EQ(AudioUnitSetParameter(unit, 0, 0, 0, 5, 0), 0);
  ChannelSamples output(2, 4, 99);
  ASSERT_EQ(RenderAt(unit, 0, 4, output.Prepare()), 0);
  EXPECT_THAT(output[0], Each(5));
  EXPECT_THAT(output[1], Each(0));
}

TEST(Effect, InputAndOutputMustFit) {
  const Unit units[] = {OpenUnit<LowPass>(), OpenUnit<Clipper>()};
  const AudioStreamBasicDescription inputs[] = {
      HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 1, false),
      HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 2, false)};
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(units[i].Set(kUnitProperty_StreamFormat, inputs[i], kUnitScope_Input), 0);
    EXPECT_EQ(AudioUnitInitialize(units[i]), kUnitError_FormatNotSupported);
  }
}

TEST(Effect, ProcessesTheCallersBuffers) {
  for (const bool isInterleaved : {true, false}) {
    const Unit unit = OpenUnit<Clipper, AUBaseProcessMultipleLookup>();
    const HvStreamBasicDescription format(44100, HvStreamBasicDescription::kFloat32, 2, isInterleaved);
    for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
      ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
    }
    Float32 samples[4], copy[4];
    const auto prepare = [&](Float32* data, BufferListStorage& list) -> AudioBufferList& {
      for (UInt32 i = 0; i < format.NumberBuffers(); ++i) {
        list[i] = {99, 2 * format.bytesPerFrame, data ? data + 2 * i : nullptr};  // callers seldom count channels
      }
      return list.List();
    };
    Float64 time = 0;
    const auto process = [&](Float32* data, UInt32 flags = 0) {
      std::ranges::copy(std::initializer_list<Float32>{-1, 0.25, 1, 0.75}, samples);
      BufferListStorage list(format);
      const AudioTimeStamp stamp = SampleTime(++time);
      return AudioUnitProcess(unit, &flags, &stamp, 2, &prepare(data, list));
    };
    EXPECT_EQ(process(samples), kUnitError_Uninitialized);
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    ASSERT_EQ(process(samples), 0);
    EXPECT_THAT(samples, ElementsAre(-0.5, 0.25, 0.5, 0.5));
    EXPECT_EQ(process(nullptr), -50);

    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
    ASSERT_EQ(process(samples, kRenderAction_DoNotCheckArguments), 0);
    EXPECT_THAT(samples, ElementsAre(-1, 0.25, 1, 0.75));

    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 0), 0);
    BufferListStorage from(format), to(format);
    const AudioBufferList* input = &prepare(samples, from);
    AudioBufferList* output = &prepare(copy, to);
    const AudioTimeStamp stamp = SampleTime(100);
    ASSERT_EQ(AudioUnitProcessMultiple(unit, nullptr, &stamp, 2, 1, &input, 1, &output), 0);
    EXPECT_THAT(copy, ElementsAre(-0.5, 0.25, 0.5, 0.5));
    EXPECT_THAT(samples, ElementsAre(-1, 0.25, 1, 0.75));
  }
}

}  // namespace
