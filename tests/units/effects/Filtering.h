#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "support/Files.h"
#include "support/Units.h"
#include "utility/MediaServer.h"

/// The units of the media server are there for this program, too.
inline const bool kIsServer = (gComponentVisibilityMask |= kComponentFlag_MediaServerOnly);

/// Noise that fills the range up to the peak, the same every time.
inline std::vector<Float32> Noise(UInt32 frames, Float32 peak) {
  std::mt19937 generator(99);
  std::uniform_real_distribution<Float32> value(-peak, peak);
  std::vector<Float32> noise(frames);
  for (Float32& sample : noise) sample = value(generator);
  return noise;
}

inline Float32 Peak(const std::vector<Float32>& samples, size_t from = 0) {
  Float32 peak = 0;
  for (size_t i = from; i < samples.size(); ++i) peak = std::max(peak, std::abs(samples[i]));
  return peak;
}

/// What sox makes of one channel at 44,100 Hz.
inline std::vector<Float32> Sox(const std::vector<Float32>& input, const std::string& effects) {
  const TemporaryFolder folder;
  const auto* bytes = reinterpret_cast<const UInt8*>(input.data());
  WriteWholeFile(folder / "in.f32", {bytes, input.size() * sizeof(Float32)});
  RunTool("sox -D -r 44100 -c 1 " + folder / "in.f32" + " " + folder / "out.f32" + " " + effects);
  const std::vector<UInt8> output = ReadWholeFile(folder / "out.f32");
  std::vector<Float32> samples(output.size() / sizeof(Float32));
  std::memcpy(samples.data(), output.data(), samples.size() * sizeof(Float32));
  return samples;
}

/// Runs one channel through an initialized effect, in slices.
inline std::vector<Float32> ProcessMono(const Unit& unit, const std::vector<Float32>& samples, UInt32 slice = 512) {
  const Float32* next = samples.data();
  const auto feed = [](void* source, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                       AudioBufferList* data) -> OSStatus {
    auto& from = *static_cast<const Float32**>(source);
    std::memcpy(data->buffers[0].data, from, frames * sizeof(Float32));
    from += frames;
    return 0;
  };
  EXPECT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{feed, &next}, kUnitScope_Input), 0);

  static Float64 sNow = 0;
  std::vector<Float32> output(samples.size());
  for (UInt32 start = 0; start < samples.size(); start += slice) {
    const UInt32 frames = std::min<UInt32>(slice, samples.size() - start);
    AudioBufferList list{1, {{1, static_cast<UInt32>(frames * sizeof(Float32)), &output[start]}}};
    const AudioTimeStamp time = SampleTime(sNow += frames);
    EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, frames, &list), 0);
  }
  return output;
}

/// One channel of noise for some renders, then silence that it only tells of: the buffers stay as they were.
struct EndingSource {
  UInt32 rendersLeft;

  static OSStatus Render(void* self, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32 frames,
                         AudioBufferList* data) {
    UInt32& left = static_cast<EndingSource*>(self)->rendersLeft;
    if (left > 0) {
      std::ranges::copy(Noise(frames, 0.5f), static_cast<Float32*>(data->buffers[0].data));
      --left;
    } else {
      *flags |= kRenderAction_OutputIsSilence;
    }
    return 0;
  }
};

/// An effect for one channel of Float32 samples, with these global parameters.
struct ParameterSetting {
  UInt32 id;
  Float32 value;
};
inline Unit OpenMonoEffect(OSType subtype, const std::vector<ParameterSetting>& settings, Float64 sampleRate = 44100) {
  Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, subtype);
  const HvStreamBasicDescription format(sampleRate, HvStreamBasicDescription::kFloat32, 1, false);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
  }
  for (const auto& [id, value] : settings) {
    EXPECT_EQ(AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0), 0);
  }
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}
