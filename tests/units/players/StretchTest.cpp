#include <cmath>

#include "platform/runtime/QLRef.h"
#include "support/Units.h"

namespace {

/// A source of one channel that counts what was taken from it.
struct Source {
  Float32 (*sample)(UInt64 frame);
  UInt64 frames = 0;

  static OSStatus Render(void* self, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames,
                         AudioBufferList* data) {
    auto& source = *static_cast<Source*>(self);
    if (source.fails) return -1;
    source.time = time->sampleTime + frames;
    for (UInt32 i = 0; i < frames; ++i) {
      const Float32 sample = source.sample(source.frames++);
      for (AudioBuffer& buffer : Buffers(*data)) {
        if (source.isFixed) {
          static_cast<SInt32*>(buffer.data)[i] = static_cast<SInt32>(sample * (1 << 24));
        } else {
          static_cast<Float32*>(buffer.data)[i] = sample;
        }
      }
    }
    return 0;
  }
  bool isFixed = false;
  bool fails = false;
  Float64 time = 0;  // up to which it was asked
};

Float32 Tone(UInt64 frame) { return 0.5 * std::sin(2 * M_PI * 441 * frame / 44100); }
Float32 Count(UInt64 frame) { return (frame + 1) / 65536.0f; }

Unit OpenStretcher(OSType subtype, Source& source, Float32 rate, Float64 sampleRate = 44100) {
  Unit unit = OpenBuiltInUnit(kComponentType_FormatConverterUnit, subtype);
  const HvStreamBasicDescription format(
      sampleRate, source.isFixed ? HvStreamBasicDescription::kFixed824 : HvStreamBasicDescription::kFloat32, 1, false);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
  }
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Source::Render, &source}, kUnitScope_Input);
  AudioUnitSetParameter(unit, kStretchParameter_Rate, kUnitScope_Global, 0, rate, 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}

std::vector<Float32> Play(AudioUnit unit, UInt32 frames, Float64 start = 0) {
  std::vector<Float32> output(frames);
  for (UInt32 at = 0; at < frames; at += 500) {
    const UInt32 count = std::min<UInt32>(500, frames - at);
    AudioBufferList list{1, {{1, static_cast<UInt32>(count * sizeof(Float32)), &output[at]}}};
    const AudioTimeStamp time = SampleTime(start + at);
    EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, count, &list), 0);
  }
  return output;
}

/// From its rising zero crossings.
Float64 PitchOf(const std::vector<Float32>& samples, size_t from) {
  Float64 first = -1, last = 0;
  int periods = -1;
  for (size_t i = from + 1; i < samples.size(); ++i) {
    if (samples[i - 1] >= 0 || samples[i] < 0) continue;
    last = i - samples[i] / (samples[i] - samples[i - 1]);
    if (first < 0) first = last;
    ++periods;
  }
  return 44100 * periods / (last - first);
}

TEST(OverlapAddTime, IsTheDelayedInputAtItsOwnSpeed) {
  Source source{Count};
  const Unit unit = OpenStretcher(kUnitSubtype_OverlapAddTime, source, 1);
  const std::vector<Float32> output = Play(unit, 20000);
  for (UInt32 i = 768; i < 20000; ++i) ASSERT_NEAR(output[i], Count(i - 768), 1e-6) << i;
}

TEST(OverlapAddTime, GoesOnWhereTheSourceFailed) {
  Source source{Count};
  const Unit unit = OpenStretcher(kUnitSubtype_OverlapAddTime, source, 1);
  Play(unit, 2048);
  std::vector<Float32> output(512);
  AudioBufferList list{1, {{1, 2048, output.data()}}};
  for (const Float64 start : {2048, 2560, 3072}) {
    source.fails = start < 3072;
    const AudioTimeStamp time = SampleTime(start);
    EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 512, &list), source.fails ? -1 : 0);
  }
  for (UInt32 i = 0; i < 512; ++i) ASSERT_NEAR(output[i], Count(2048 + i - 768), 1e-6) << i;
}

TEST(OverlapAddTime, KeepsThePitch) {
  for (const Float32 rate : {0.7f, 0.8f, 1.3f, 1.9f}) {
    Source source{Tone};
    const Unit unit = OpenStretcher(kUnitSubtype_OverlapAddTime, source, rate);
    const std::vector<Float32> output = Play(unit, 88200);
    EXPECT_NEAR(1200 * std::log2(PitchOf(output, 4410) / 441), 0, 5) << rate;
    EXPECT_NEAR(source.frames / 88200.0, rate, 0.03) << rate;
  }
}

/// A rate from nowhere must neither read the source to its end nor stop the sound for good.
TEST(OverlapAddTime, OutlivesAnyRate) {
  for (const Float32 wild : {1e9f, -1e9f, INFINITY, 0.0f}) {
    Source source{Tone};
    const Unit unit = OpenStretcher(kUnitSubtype_OverlapAddTime, source, 1);
    Play(unit, 4000);
    AudioUnitSetParameter(unit, kStretchParameter_Rate, kUnitScope_Global, 0, wild, 0);
    Play(unit, 4000, 4000);
    EXPECT_LT(source.frames, 4000000u) << wild;
    AudioUnitSetParameter(unit, kStretchParameter_Rate, kUnitScope_Global, 0, 1.5f, 0);
    EXPECT_NEAR(PitchOf(Play(unit, 220500, 8000), 180000), 441, 2) << wild;
  }
}

TEST(SimpleTime, SnapsToItsSpeedsAndTakesInputAccordingly) {
  struct Case {
    Float32 asked, rate;
  };
  for (const auto& [asked, rate] : {Case{0.1f, 0.5f}, Case{0.6f, 0.666667f}, Case{0.8f, 0.8f}, Case{1.05f, 1},
                                    Case{1.2f, 1.25f}, Case{1.74f, 1.5f}, Case{3, 2}}) {
    Source source{Tone};
    const Unit unit = OpenStretcher(kUnitSubtype_SimpleTime, source, asked);
    EXPECT_EQ(unit.Parameter(kStretchParameter_Rate), rate);
    const std::vector<Float32> output = Play(unit, 441000);
    EXPECT_NEAR(source.frames / 441000.0, rate, 0.03);
    EXPECT_LT(*std::max_element(output.begin(), output.end()), 0.5001f);
  }
}

TEST(SimpleTime, ChangesItsSpeedWithoutClicks) {
  for (const Float32 before : {0.5f, 0.8f, 1.0f, 1.5f}) {
    for (const Float32 after : {0.5f, 0.8f, 1.0f, 2.0f}) {
      Source source{Tone};
      const Unit unit = OpenStretcher(kUnitSubtype_SimpleTime, source, before);
      std::vector<Float32> output = Play(unit, 30'000);
      AudioUnitSetParameter(unit, kStretchParameter_Rate, kUnitScope_Global, 0, after, 0);
      const std::vector<Float32> later = Play(unit, 30'000, 30'000);
      output.insert(output.end(), later.begin(), later.end());
      for (size_t i = 1; i < output.size(); ++i) ASSERT_NEAR(output[i], output[i - 1], 0.04f) << before << after << i;
    }
  }
}

TEST(SimpleTime, PlaysAtARestoredSpeed) {
  Source source{Tone};
  const Unit fast = OpenStretcher(kUnitSubtype_SimpleTime, source, 2);
  const Unit unit = OpenStretcher(kUnitSubtype_SimpleTime, source, 1);
  const QLRef state = QLRef::Adopt(fast.Get<QLTypeRef>(kUnitProperty_ClassInfo));
  ASSERT_EQ(unit.Set(kUnitProperty_ClassInfo, state.Get()), 0);
  Play(unit, 44100);
  EXPECT_NEAR(source.frames / 44100.0, 2, 0.1);
}

/// The mixer behind it leaves out what is called silent.
TEST(OverlapAddTime, CallsNoSoundSilence) {
  bool isSilent = false;
  const auto play = [](void* silent, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32 frames,
                       AudioBufferList* data) -> OSStatus {
    const bool ends = *static_cast<bool*>(silent);
    if (ends) *flags |= kRenderAction_OutputIsSilence;
    std::fill_n(static_cast<Float32*>(data->buffers[0].data), frames, ends ? 0 : 0.5f);
    return 0;
  };
  Source none{Tone};
  const Unit unit = OpenStretcher(kUnitSubtype_OverlapAddTime, none, 1.7f, 8000);
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{play, &isSilent}, kUnitScope_Input), 0);
  for (const UInt32 slice : {1100u, 700u, 30u}) {
    isSilent = false;
    Play(unit, 10000);
    isSilent = true;
    UInt32 flags = 0;
    for (UInt32 at = 0; at < 20000; at += slice) {
      ChannelSamples output(1, slice);
      const AudioTimeStamp time = SampleTime(10000 + at);
      ASSERT_EQ(AudioUnitRender(unit, &flags, &time, 0, slice, &output.Prepare()), 0);
      if (flags & kRenderAction_OutputIsSilence) {
        ASSERT_EQ(output[0], std::vector<Float32>(slice)) << at;
      }
    }
    EXPECT_EQ(flags, kRenderAction_OutputIsSilence);
  }
}

/// Neither old sound nor old times, nor the room that another rate needed.
TEST(Stretchers, BeginAnewWhenInitializedAgain) {
  for (const OSType subtype : {kUnitSubtype_SimpleTime, kUnitSubtype_OverlapAddTime}) {
    for (const Float64 firstRate : {8000, 192000}) {
      Source source{Tone}, other{Tone};
      const Unit unit = OpenStretcher(subtype, source, 1.25f, firstRate);
      Play(unit, 20000, 5000);
      AudioUnitUninitialize(unit);
      for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output})
        unit.Set(kUnitProperty_SampleRate, 8000.0, scope);
      ASSERT_EQ(AudioUnitInitialize(unit), 0);
      source.frames = 0;
      EXPECT_EQ(Play(unit, 5000), Play(OpenStretcher(subtype, other, 1.25f, 8000), 5000)) << firstRate;
      EXPECT_EQ(source.time, source.frames) << firstRate;
    }
  }
}

/// The crossfades keep a constant level, and the pieces between them are the input's own.
TEST(SimpleTime, CrossfadesWithoutALossOfLevel) {
  Source source{[](UInt64) { return 1.0f; }, 0, true};
  const Unit unit = OpenStretcher(kUnitSubtype_SimpleTime, source, 2);
  std::vector<SInt32> output(20000);
  AudioBufferList list{1, {{1, 4000, output.data()}}};
  for (UInt32 at = 0; at < 20000; at += 1000) {
    list.buffers[0] = {1, 4000, &output[at]};
    const AudioTimeStamp time = SampleTime(at);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 1000, &list), 0);
  }
  for (const SInt32 sample : output) ASSERT_TRUE(sample == 0x01000000 || sample == 0x00FFFF00) << sample;
}

TEST(SimpleTime, PassesOnFrameByFrameAtItsOwnSpeedAndRefusesRatesWithoutPieces) {
  Source source{Count};
  const Unit unit = OpenStretcher(kUnitSubtype_SimpleTime, source, 1);
  const std::vector<Float32> output = Play(unit, 3000);
  for (UInt32 i = 0; i < 3000; ++i) ASSERT_EQ(output[i], Count(i));

  for (const OSType subtype : {kUnitSubtype_SimpleTime, kUnitSubtype_OverlapAddTime}) {
    const Unit slow = OpenBuiltInUnit(kComponentType_FormatConverterUnit, subtype);
    for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) slow.Set(kUnitProperty_SampleRate, 20.0, scope);
    EXPECT_EQ(AudioUnitInitialize(slow), kUnitError_FormatNotSupported);
  }
}

/// They would take all memory, or never end a render.
TEST(Stretchers, RefuseAnInfiniteRate) {
  for (const OSType subtype : {kUnitSubtype_SimpleTime, kUnitSubtype_OverlapAddTime, kUnitSubtype_Varispeed}) {
    const Unit unit = OpenBuiltInUnit(kComponentType_FormatConverterUnit, subtype);
    for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
      ASSERT_EQ(unit.Set<Float64>(kUnitProperty_SampleRate, INFINITY, scope), 0);
    }
    EXPECT_EQ(AudioUnitInitialize(unit), kUnitError_FormatNotSupported);
  }
}

}  // namespace
