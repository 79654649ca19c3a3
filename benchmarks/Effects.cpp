// Effects beside their peers on one channel of noise at 44.1 kHz: the equaliser and sox, the limiter and the compressor
// and LADSPA plug-ins, the time stretcher and SoundTouch. Items are frames.

#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <ladspa.h>
#include <soundtouch/SoundTouch.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "Sonorix/AudioUnit.h"
#include "units/framework/HvComponent.h"
#include "utility/HvBufferList.h"

namespace {

constexpr UInt32 kFrames = 512;
constexpr UInt32 kRate = 44100;

// Ten seconds, 441,000 samples between -0.5 and 0.5, made once. The random numbers are not seeded,
// so a run gets the same noise as the last.
const std::vector<Float32>& Noise() {
  static const std::vector<Float32> noise = [] {
    std::vector<Float32> samples(10 * kRate);
    for (Float32& sample : samples) sample = static_cast<Float32>(std::rand()) / RAND_MAX - 0.5f;
    return samples;
  }();
  return noise;
}

struct Setting {
  UInt32 id;
  Float32 value;
};

// The input callback of the units. The position belongs to the caller and moves on by as many
// frames as the unit asks for, which need not be 512.
OSStatus Play(void* position, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  auto& next = *static_cast<size_t*>(position);
  // Starts over when the rest is too short for a whole request. With 512 frames a time, 861 blocks
  // are used and the last 168 samples left out.
  if (next + frames > Noise().size()) next = 0;
  std::memcpy(data->buffers[0].data, &Noise()[next], frames * sizeof(Float32));
  next += frames;
  return 0;
}

// Sets a unit up and renders it block by block. Formats, input and parameters are all set before
// the unit is initialised.
void RunUnit(benchmark::State& state, OSType type, OSType subtype, const std::vector<Setting>& settings) {
  AudioUnit unit;
  AudioComponentInstanceNew(HvComponent(type, subtype, kComponentManufacturer_Quorvel).Component(), &unit);
  const AudioStreamBasicDescription format =
      HvStreamBasicDescription(kRate, HvStreamBasicDescription::kFloat32, 1, false);
  // The callback record points to this, so it must live as long as the unit renders.
  size_t position = 0;
  const AURenderCallbackRecord source{Play, &position};
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    AudioUnitSetProperty(unit, kUnitProperty_StreamFormat, scope, 0, &format, sizeof format);
  }
  AudioUnitSetProperty(unit, kUnitProperty_RenderCallback, kUnitScope_Input, 0, &source, sizeof source);
  for (const auto& [id, value] : settings) AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, value, 0);
  AudioUnitInitialize(unit);

  std::array<Float32, kFrames> output;
  AudioTimeStamp time{};
  time.flags = kAudioTimeStamp_SampleTimeValid;
  for (auto _ : state) {
    // Built anew for each render, so that the unit always finds the full size and this output
    // buffer.
    AudioBufferList list{1, {{1, sizeof output, output.data()}}};
    if (AudioUnitRender(unit, nullptr, &time, 0, kFrames, &list)) state.SkipWithError("no sound");
    // Each render asks for the time that follows the last, as continuous playing would.
    time.sampleTime += kFrames;
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
  AudioComponentInstanceDispose(unit);
}

void Equaliser(benchmark::State& state) {
  std::vector<Setting> bands;
  for (UInt32 band = 0; band < 8; ++band) {
    // A parameter's number is its base plus the band. Bypass 0 switches the band on, so that all
    // eight do their work.
    bands.push_back({kNBandEQParameter_BypassBand + band, 0});
    bands.push_back({kNBandEQParameter_Gain + band, 3});
  }
  RunUnit(state, kComponentType_EffectUnit, kUnitSubtype_NBandEQ, bands);
}
BENCHMARK(Equaliser);

/// Eight sections as well. What the program does without any is taken off.
void SoxEqualiser(benchmark::State& state) {
  // The process number keeps benchmarks that run at the same time from sharing a file.
  const std::string input = "/tmp/sonorix-bench-" + std::to_string(getpid()) + ".f32";
  // The stream is a temporary, so the file is written out and closed at the end of this statement,
  // before sox opens it.
  std::ofstream(input, std::ios::binary)
      .write(reinterpret_cast<const char*>(Noise().data()), Noise().size() * sizeof(Float32));
  const auto run = [&](int sections) {
    std::string command = "sox -D -r 44100 -c 1 " + input + " -t f32 /dev/null";
    // The bands lie an octave apart: 100, 200 and so on up to 100 << 7 = 12,800 Hz, each one
    // octave... with a Q of 1 and a gain of 3 dB, the gain used above.
    for (int i = 0; i < sections; ++i) command += " equalizer " + std::to_string(100 << i) + " 1q 3";
    const auto start = std::chrono::steady_clock::now();
    if (std::system(command.c_str()) != 0) state.SkipWithError("no sox");
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  // 50 ms with the sections and 30 ms without make 20 ms. The lower bound keeps the time positive
  // when chance makes the plain run the slower one.
  for (auto _ : state) state.SetIterationTime(std::max(run(8) - run(0), 1e-9));
  // One run of sox goes through the whole noise, not a block of 512 frames.
  state.SetItemsProcessed(state.iterations() * Noise().size());
  std::remove(input.c_str());
}
BENCHMARK(SoxEqualiser)->UseManualTime()->Iterations(10);

void Limiter(benchmark::State& state) {
  // The same 12 dB that the LADSPA limiter gets. They raise peaks of 0.5 to about 2, so there is
  // something to limit.
  RunUnit(state, kComponentType_EffectUnit, kUnitSubtype_PeakLimiter, {{kLimiterParameter_PreGain, 12}});
}
BENCHMARK(Limiter);
void Compressor(benchmark::State& state) {
  RunUnit(state, kComponentType_EffectUnit, kUnitSubtype_DynamicsProcessor, {});
}
BENCHMARK(Compressor);

void Ladspa(benchmark::State& state, const char* file, const std::vector<Float32>& controls) {
  void* const library = dlopen((std::string("/usr/lib/ladspa/") + file).c_str(), RTLD_NOW);
  // Without the library or its entry point, the benchmark is reported as skipped.
  const auto describe =
      library ? reinterpret_cast<LADSPA_Descriptor_Function>(dlsym(library, "ladspa_descriptor")) : nullptr;
  if (!describe) return state.SkipWithError("no such plug-in");
  const LADSPA_Descriptor& plugIn = *describe(0);
  const LADSPA_Handle handle = plugIn.instantiate(&plugIn, kRate);
  std::vector<Float32> values = controls;
  // Ports beyond the given controls, such as meters, get zeros to start with. The plug-in keeps
  // addresses into this vector, so it must not be resized after the ports are connected.
  values.resize(plugIn.PortCount);
  std::vector<std::array<Float32, kFrames>> audio(plugIn.PortCount);
  size_t control = 0;
  for (unsigned long port = 0; port < plugIn.PortCount; ++port) {
    const bool isAudio = LADSPA_IS_PORT_AUDIO(plugIn.PortDescriptors[port]);
    // Controls are handed out in port order, counting control ports alone, so the list given must
    // follow that order. Audio ports get a block of their own.
    plugIn.connect_port(handle, port, isAudio ? audio[port].data() : &values[control++]);
  }
  // LADSPA lets a plug-in leave this function out.
  if (plugIn.activate) plugIn.activate(handle);
  size_t position = 0;
  for (auto _ : state) {
    if (position + kFrames > Noise().size()) position = 0;
    // Every audio input gets the same noise, so a stereo plug-in does the work of two channels.
    for (unsigned long port = 0; port < plugIn.PortCount; ++port) {
      const LADSPA_PortDescriptor kind = plugIn.PortDescriptors[port];
      if (LADSPA_IS_PORT_AUDIO(kind) && LADSPA_IS_PORT_INPUT(kind)) {
        std::copy_n(&Noise()[position], kFrames, audio[port].data());
      }
    }
    position += kFrames;
    plugIn.run(handle, kFrames);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
  plugIn.cleanup(handle);
}
/// In stereo: there is no other. Gain, limit and release time; the rest are meters.
BENCHMARK_CAPTURE(Ladspa, Limiter, "fast_lookahead_limiter_1913.so", {12, 0, 0.005f});
/// RMS or peak, attack and release in ms, threshold, ratio, knee, gain.
BENCHMARK_CAPTURE(Ladspa, Compressor, "sc4m_1916.so", {0, 30, 30, -30, 4, 3, 0});

void Stretcher(benchmark::State& state) {
  RunUnit(state, kComponentType_FormatConverterUnit, kUnitSubtype_OverlapAddTime,
          {{kStretchParameter_Rate, state.range(0) / 100.0f}});
}
BENCHMARK(Stretcher)->Arg(80)->Arg(125);

void SoundTouch(benchmark::State& state) {
  soundtouch::SoundTouch stretcher;
  stretcher.setSampleRate(kRate);
  stretcher.setChannels(1);
  stretcher.setTempo(state.range(0) / 100.0);
  std::array<Float32, kFrames> output;
  size_t position = 0;
  for (auto _ : state) {
    // Input and output differ in length: at a tempo of 0.8, 512 frames become about 640, at 1.25
    // about 410. An iteration therefore feeds as many blocks as it takes, sometimes none.
    while (stretcher.numSamples() < kFrames) {
      if (position + kFrames > Noise().size()) position = 0;
      stretcher.putSamples(&Noise()[position], kFrames);
      position += kFrames;
    }
    stretcher.receiveSamples(output.data(), kFrames);
    benchmark::ClobberMemory();
  }
  // Counts the frames that come out, as RunUnit does for the stretcher.
  state.SetItemsProcessed(state.iterations() * kFrames);
}
BENCHMARK(SoundTouch)->Arg(80)->Arg(125);

}  // namespace
